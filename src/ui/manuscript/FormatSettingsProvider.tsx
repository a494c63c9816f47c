import { type ReactNode, useCallback, useEffect, useMemo, useState } from 'react';
import type { NovelFormatSettings, NovelPreferences } from '#shared/records/preferences';
import { FormatSettingsContext } from '../editor/format-settings';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useNovelPreferences } from '../kit/records/novel-preferences';
import { defaultFormatSettings } from './format-options';

const sessionKey = 'novel.formatSettings';

/**
 * Provides the typography of the open novel. A novel without settings of its own takes over the current ones. Choices
 * are saved at once, but only after the stored settings have been read, which they would otherwise overwrite.
 */
export function FormatSettingsProvider({ children }: { children: ReactNode }) {
  const novelId = useOpenNovelId();
  const { preferences, isLoading, error, save } = useNovelPreferences(novelId);
  const [settings, setSettings] = useState(readSessionCopy);
  const [readFor, setReadFor] = useState<string | null>(null);
  const isRead = Boolean(novelId) && !isLoading && !error;
  if (isRead && readFor !== novelId) {
    setReadFor(novelId);
    setSettings(withStored(settings, preferences));
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: a choice is saved once; one that fails would come for ever
  useEffect(() => {
    if (!isRead || readFor !== novelId) return;
    writeSessionCopy(settings);
    const rememberViewPosition = settings.rememberCursorPosition;
    const stored = preferences ?? { rememberViewPosition: null, formatSettings: null };
    if (stored.rememberViewPosition === rememberViewPosition && isSame(stored.formatSettings, settings))
      return;
    save({ rememberViewPosition, formatSettings: settings }).catch((reason) =>
      console.warn('Failed to persist novel preferences', reason),
    );
  }, [settings, readFor]);

  const updateSettings = useCallback(
    (changes: NovelFormatSettings) => setSettings((current) => ({ ...current, ...changes })),
    [],
  );
  const resetSettings = useCallback(() => setSettings(defaultFormatSettings), []);
  const value = useMemo(
    () => ({ settings, updateSettings, resetSettings }),
    [settings, updateSettings, resetSettings],
  );
  return <FormatSettingsContext value={value}>{children}</FormatSettingsContext>;
}

const isSettings = (value: unknown): value is NovelFormatSettings =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

function withStored(inUse: NovelFormatSettings, preferences: NovelPreferences | null): NovelFormatSettings {
  const stored = isSettings(preferences?.formatSettings) ? preferences.formatSettings : {};
  const rememberCursorPosition = preferences?.rememberViewPosition ?? true;
  return { ...inUse, ...stored, rememberCursorPosition };
}

const isSame = (one: unknown, other: NovelFormatSettings) =>
  isSettings(one) &&
  Object.keys({ ...one, ...other }).every(
    (name) => one[name as keyof NovelFormatSettings] === other[name as keyof NovelFormatSettings],
  );

function readSessionCopy(): NovelFormatSettings {
  try {
    const copy: unknown = JSON.parse(sessionStorage.getItem(sessionKey) ?? 'null');
    if (isSettings(copy)) return { ...defaultFormatSettings, ...copy, rememberCursorPosition: true };
  } catch (error) {
    console.warn('Failed to read format settings from sessionStorage', error);
  }
  return defaultFormatSettings;
}

function writeSessionCopy(settings: NovelFormatSettings) {
  try {
    sessionStorage.setItem(sessionKey, JSON.stringify(settings));
  } catch (error) {
    console.warn('Failed to persist format settings to sessionStorage', error);
  }
}
