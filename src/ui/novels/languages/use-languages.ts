import { bridge } from '../../kit/bridge';
import { useKeptList } from '../../kit/lists/kept-list';
import { useWholeList } from '../../kit/whole-list';
import { languageOrder } from '../language-choices';
import { useLanguageTexts } from './texts';

export function useLanguages() {
  const text = useLanguageTexts();
  const list = useWholeList('languages', languageOrder);
  const newName = () => {
    const untitled = text('untitled');
    const isFree = (name: string) => !list.data?.some((language) => language.name === name);
    let name = untitled;
    for (let number = 2; !isFree(name); number += 1) name = `${untitled} ${number}`;
    return name;
  };
  return useKeptList({
    statusKey: 'languages-manager',
    list,
    text,
    nameField: (id) => `[data-language-id="${id}"] input`,
    store: {
      add: (position) => bridge.languages.create({ name: newName(), position }),
      update: (id, name: string) => bridge.languages.update(id, { name }),
      delete: bridge.languages.delete,
      reorder: (orderedLanguageIds) => bridge.languages.reorder({ orderedLanguageIds }),
    },
  });
}
