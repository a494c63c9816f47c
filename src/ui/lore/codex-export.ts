/*
 * Returns a function that gathers the novel's lore, turns it into one text and hands that to the
 * bridge to be written to a file. Entries and custom details are read together, and codexText
 * receives the wanted types along with the full list of entries.
 */
import { useNotify, useTranslate } from 'react-admin';
import type { LoreEntryType } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { readWholeList } from '../kit/records/whole-list';
import { useSavingRegister } from '../kit/saving/SavingStatusProvider';
import { useOpenNovel } from '../novel/NovelEditorProvider';
import { codexText } from './codex-text';

/** Exports entries of some types to a file that the writer chooses, and reports the result. */
export function useCodexExport() {
  const translate = useTranslate();
  const notify = useNotify();
  const { saveNow } = useSavingRegister();
  const novel = useOpenNovel();
  const text = useTexts('novels.settings.export');

  return async (label: string, types: readonly LoreEntryType[]) => {
    // Without an open novel, the call ends silently.
    if (!novel) return;
    const filter = { novelId: novel.id, seriesId: novel.seriesId ?? undefined };
    const choice = { filter, sort: { field: 'name', order: 'ASC' } } as const;
    try {
      // Unsaved edits are sent off before the lists are read, so that the export can include them.
      saveNow();
      const [entries, details] = await Promise.all([
        readWholeList('loreEntries', choice),
        readWholeList('loreFields', choice),
      ]);
      // A novel "Dawn" with the label "Characters" gives "Dawn - Characters".
      const title = `${novel.title} - ${label}`;
      const content = codexText({ title, entries, types, details }, translate);
      const answer = await bridge.novelExport.exportLore({ title, content });
      if (answer.success) {
        notify('lore.sidebar.exported', {
          type: 'success',
          autoHideDuration: 10_000,
          messageArgs: { filePath: answer.filePath },
        });
      } else if ('canceled' in answer) notify(text('canceled'), { type: 'info' });
      else notify(messageOf(answer.error), { type: 'warning' });
    } catch (error) {
      // Failures while reading or composing end here as a warning, as do rejected bridge calls.
      notify(messageOf(error), { type: 'warning' });
    }
  };
}
