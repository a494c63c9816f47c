import type { NovelFormatSettings } from '#shared/records/preferences';
import { createRequiredContext } from '../kit/required-context';

interface FormatSettings {
  settings: NovelFormatSettings;
  updateSettings: (changes: NovelFormatSettings) => void;
  resetSettings: () => void;
}

/** The typography of the open novel, used by all rich text of the novel, notes and lore included. */
export const [FormatSettingsContext, useFormatSettings] = createRequiredContext<FormatSettings>(
  'useFormatSettings must be used within a FormatSettingsProvider',
);
