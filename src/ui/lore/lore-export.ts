/*
 * Gathers a novel's entries and custom details, turns them into one Markdown text with `loreText`
 * and hands that to the bridge for writing. The hook returns the function that starts an export,
 * and `useExportNotices` wraps the whole run, from reading the lists to the answer of the bridge.
 */
import type { LoreEntryType } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { useExportNotices } from '../kit/notices/export-notices';
import { readWholeList } from '../kit/records/whole-list';
import { useSavingRegister } from '../kit/saving/SavingStatusProvider';
import { useOpenNovel } from '../novel/NovelEditorProvider';
import { loreText } from './lore-text';

/** Exports entries of some types to a file that the writer chooses. */
export function useLoreExport() {
  const translate = useTexts();
  const { saveNow } = useSavingRegister();
  const novel = useOpenNovel();
  const runExport = useExportNotices('lore.sidebar.exported');
  return async (label: string, types: readonly LoreEntryType[]) => {
    // Without an open novel the call ends silently, with no notice.
    if (!novel) return;
    const filter = { novelId: novel.id, seriesId: novel.seriesId ?? undefined };
    // The types are left out of the filter on purpose: `loreText` selects by type itself, but
    // needs the other entries to name references.
    const choice = { filter, sort: { field: 'name', order: 'ASC' } } as const;
    await runExport(async () => {
      saveNow();
      const [entries, details] = await Promise.all([
        readWholeList('loreEntries', choice),
        readWholeList('loreFields', choice),
      ]);
      const title = `${novel.title} - ${label}`;
      const content = loreText({ title, entries, types, details }, translate);
      return bridge.novelExport.exportLore({ title, content });
    });
  };
}
