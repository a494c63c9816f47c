import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react';
import type { NovelFormatSettings } from '#shared/records/preferences';
import { isSameValue } from '#shared/same-value';
import { FormatSettingsContext } from '../editor/format-settings';
import { useSessionStorageState } from '../kit/frame/stored-state';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useNovelPreferences } from '../kit/records/novel-preferences';
import { defaultFormatSettings } from './format-options';

/**
 * Provides the typography of the open novel. A novel without settings of its own takes over the current ones. Choices
 * are saved at once, but only after the stored settings have been read, which they would otherwise overwrite.
 */
export function FormatSettingsProvider({ children }: { children: ReactNode }) {
  const novelId = useOpenNovelId();
  const { preferences, isLoading, error, save } = useNovelPreferences(novelId);
  const [settings, setSettings] = useSessionStorageState<NovelFormatSettings>(
    'novel.formatSettings',
    defaultFormatSettings,
  );
  const [shownNovelId, setShownNovelId] = useState<string | null>(null);
  const isRead = Boolean(novelId) && !isLoading && !error;
  if (isRead && shownNovelId !== novelId) {
    setShownNovelId(novelId);
    const rememberCursorPosition = preferences?.rememberViewPosition ?? true;
    setSettings({ ...settings, ...preferences?.formatSettings, rememberCursorPosition });
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: a choice is saved once, because one that the program refuses would be sent again and again
  useEffect(() => {
    if (!isRead || shownNovelId !== novelId) return;
    const { rememberViewPosition, formatSettings } = preferences ?? {};
    const chosen = { rememberViewPosition: settings.rememberCursorPosition, formatSettings: settings };
    if (isSameValue({ rememberViewPosition, formatSettings }, chosen)) return;
    save(chosen).catch((reason) => console.warn('Failed to persist novel preferences', reason));
  }, [settings, shownNovelId]);

  const updateSettings = useCallback(
    (changes: NovelFormatSettings) => setSettings((current) => ({ ...current, ...changes })),
    [setSettings],
  );
  const resetSettings = useCallback(() => setSettings(defaultFormatSettings), [setSettings]);
  const value = useMemo(
    () => ({ settings, updateSettings, resetSettings }),
    [settings, updateSettings, resetSettings],
  );
  return <FormatSettingsContext value={value}>{children}</FormatSettingsContext>;
}
