import { bridge } from '../../shell/bridge';
import { useKeptList } from '../../shell/lists/kept-list';
import { useWholeList } from '../../shell/whole-list';
import { languageOrder } from '../language-choices';
import { useLanguageTexts } from './texts';

export function useLanguages() {
  const text = useLanguageTexts();
  return useKeptList({
    statusKey: 'languages-manager',
    list: useWholeList('languages', languageOrder),
    text,
    store: {
      add: (position) => bridge.languages.create({ name: text('untitled'), position }),
      update: (id, name: string) => bridge.languages.update(id, { name }),
      delete: bridge.languages.delete,
      reorder: (orderedLanguageIds) => bridge.languages.reorder({ orderedLanguageIds }),
    },
  });
}
