import { useMemo } from 'react';
import { useNotify } from 'react-admin';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { messageOf } from '../kit/errors';
import { useNovelPreferences } from '../kit/records/novel-preferences';
import { resolveNovelSpellcheckSettings } from './spellcheck-settings';

type CheckSettingsChange =
  Partial<SpellcheckSettings> | ((current: SpellcheckSettings) => Partial<SpellcheckSettings>);

/**
 * The check settings of a novel. A change is applied to the latest stored settings, which another window may have
 * changed.
 */
export function useCheckSettings(novelId: string | null | undefined) {
  const notify = useNotify();
  const { preferences, isLoading, error, save } = useNovelPreferences(novelId);
  const stored = preferences?.spellcheckSettings;
  const settings = useMemo(() => resolveNovelSpellcheckSettings(stored), [stored]);
  const change = (changes: CheckSettingsChange) =>
    save((current) => {
      const newest = resolveNovelSpellcheckSettings(current?.spellcheckSettings);
      return {
        spellcheckSettings: { ...newest, ...(changes instanceof Function ? changes(newest) : changes) },
      };
    }).catch((failure) =>
      notify(messageOf(failure) || 'novels.settings.spellcheck.saveError', { type: 'warning' }),
    );
  return { settings, isLoading, error, change };
}
