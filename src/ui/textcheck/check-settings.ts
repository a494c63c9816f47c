/*
 * Gives a component the resolved check settings of one novel together with a function that saves a
 * partial change and shows a warning if saving fails.
 */
import { useMemo } from 'react';
import { useNotify } from 'react-admin';
import type { SpellcheckSettingsChange } from '#shared/records/textcheck';
import { messageOf } from '../kit/errors';
import { useNovelPreferences } from '../kit/records/novel-preferences';
import { resolveNovelSpellcheckSettings } from './spellcheck-settings';

/** The check settings of a novel. */
export function useCheckSettings(novelId: string | null | undefined) {
  const notify = useNotify();
  const { preferences, isLoading, error, save } = useNovelPreferences(novelId);
  const stored = preferences?.spellcheckSettings;
  // The result stays the same object between renders until the stored value changes.
  const settings = useMemo(() => resolveNovelSpellcheckSettings(stored), [stored]);
  // The rejection is handled here, so callers can ignore the promise.
  const change = (spellcheckSettings: SpellcheckSettingsChange) =>
    save({ spellcheckSettings }).catch((failure) =>
      notify(messageOf(failure) || 'novels.settings.spellcheck.saveError', { type: 'warning' }),
    );
  return { settings, isLoading, error, change };
}
