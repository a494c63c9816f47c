import { createContext, useContext } from 'react';
import type { NovelFormatSettings } from '#shared/records/preferences';

interface FormatSettings {
  settings: NovelFormatSettings;
  updateSettings: (changes: NovelFormatSettings) => void;
  resetSettings: () => void;
}

/** The typography of the open novel, used by all rich text of the novel, notes and lore included. */
export const FormatSettingsContext = createContext<FormatSettings | null>(null);

export function useFormatSettings(): FormatSettings {
  const formatSettings = useContext(FormatSettingsContext);
  if (!formatSettings) throw new Error('useFormatSettings must be used within a FormatSettingsProvider');
  return formatSettings;
}
