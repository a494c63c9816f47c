import { useState } from 'react';
import { useNotify, useRefresh } from 'react-admin';
import type { Language } from '#shared/records/languages';
import { bridge } from '../../shell/bridge';
import { messageOf } from '../../shell/errors';
import { usePendingWork } from '../../shell/pending-work';
import { useWholeList } from '../../shell/whole-list';
import { languageOrder } from '../language-choices';
import { useLanguageTexts } from './texts';

const none: Language[] = [];

/** The list of languages with all that can be done to it. Each change is told to the writer when it fails. */
export function useLanguages() {
  const text = useLanguageTexts();
  const notify = useNotify();
  const refresh = useRefresh();
  const track = usePendingWork('languages-manager');
  const { data = none, isPending, error } = useWholeList('languages', languageOrder);
  const [{ shown, stored }, setLists] = useState({ shown: data, stored: data });
  if (stored !== data) setLists({ shown: data, stored: data });
  const [newId, setNewId] = useState<string | null>(null);
  const tell = (failure: string) => notify(failure, { type: 'error' });

  const add = async () => {
    try {
      const language = { name: text('untitled'), position: shown.length };
      const { data: added } = await track(bridge.languages.create(language));
      setNewId(added.id);
      refresh();
    } catch {
      tell(text('createError'));
    }
  };

  const rename = async (id: string, name: string) => {
    try {
      await track(bridge.languages.update(id, { name }));
      refresh();
    } catch (failure) {
      tell(text('updateError'));
      throw failure;
    }
  };

  const remove = async (id: string) => {
    try {
      await track(bridge.languages.delete(id));
      refresh();
    } catch (failure) {
      tell(messageOf(failure).trim() || text('deleteError'));
    }
  };

  const reorder = async (ordered: Language[]) => {
    const orderedLanguageIds = ordered.map(({ id }) => id);
    if (orderedLanguageIds.every((id, index) => id === shown[index]?.id)) return;
    setLists({ shown: ordered, stored });
    try {
      await track(bridge.languages.reorder({ orderedLanguageIds }));
      notify(text('reorderSuccess'), { type: 'info', autoHideDuration: 2000 });
    } catch {
      setLists({ shown: stored, stored });
      tell(text('reorderError'));
    }
    refresh();
  };

  const forgetNew = () => setNewId(null);
  return { languages: shown, isPending, error, newId, forgetNew, add, rename, remove, reorder };
}
