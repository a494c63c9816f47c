/*
 * Connects the export's colour choice to the preferences of a novel. The stored list is first
 * reduced to valid colours, then useAutosave holds the current value and saves each change back as
 * a partial exportSettings object. The caller gets the colours, a change function and a flag for
 * the end of loading.
 */
import { useMemo } from 'react';
import { useNotify } from 'react-admin';
import { novelPreferences } from '#shared/channels/novels';
import { isLabelColor, LABEL_COLORS, type LabelColor } from '#shared/records/labels';
import type { NovelPreferences } from '#shared/records/preferences';
import { useTexts } from '../../../i18n/use-texts';
import { useNovelPreferences } from '../../../kit/records/novel-preferences';
import { useAutosave } from '../../../kit/saving/autosave';
import { requestOf } from '../../../kit/saving/unsent-requests';

/** The colours of the sections to export. Without a valid stored choice, these are all colours. */
function includedSectionColors(settings: NovelPreferences['exportSettings']): LabelColor[] {
  const stored = settings?.includedSectionColors;
  // A missing list becomes an empty set here, and duplicates collapse.
  const validColors = [...new Set(stored)].filter(isLabelColor);
  // A stored empty list is a real choice of no colours and stays empty. A list in which no entry
  // is a known colour falls back to all colours, as does a missing one.
  const isValidChoice = stored?.length === 0 || validColors.length > 0;
  return isValidChoice ? validColors : [...LABEL_COLORS];
}

const changeTo = (includedSectionColors: LabelColor[]) => ({ exportSettings: { includedSectionColors } });

/** The colours of the sections to export, saved with the novel. */
export function useSectionColors(novelId: string) {
  const translate = useTexts();
  const notify = useNotify();
  const { preferences, isLoading, save } = useNovelPreferences(novelId);
  const settings = preferences?.exportSettings;
  // Keeps the same array between renders while the settings object is the same.
  const stored = useMemo(() => includedSectionColors(settings), [settings]);
  const { value, change } = useAutosave({
    statusKey: `novel-export-section-colors-${novelId}`,
    stored,
    // Arrays are equal only by identity, so the contents are compared. The order counts too.
    isSame: (one, other) => one.join() === other.join(),
    save: (colors) => save(changeTo(colors)),
    asRequest: (colors) => requestOf(novelPreferences.save, { novelId, ...changeTo(colors) }),
    onFailure: (message) =>
      notify(message || translate('novels.settings.export.sectionColorsSaveError'), { type: 'warning' }),
  });
  return { colors: value, change, isRead: !isLoading };
}
