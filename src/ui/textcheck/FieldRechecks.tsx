import { useEffect } from 'react';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useNovelPreferences } from '../kit/records/novel-preferences';
import { useMarkedLore } from '../novel/lore-of-novel';
import { textCheckers } from './text-checker';

/**
 * Checks summaries, notes and all other fields again when a name in the lore or a setting of the checks changes. The text
 * of scenes is checked again by the program, which stores the result.
 */
export function FieldRechecks() {
  const novelId = useOpenNovelId();
  const names = useMarkedLore(novelId);
  const settings = useNovelPreferences(novelId).preferences?.spellcheckSettings;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the program knows the names and settings itself
  useEffect(() => {
    for (const { context, checkSoon } of textCheckers)
      if (context.novelId === novelId && context.surface !== 'default') checkSoon();
  }, [novelId, names, settings]);
  return null;
}
