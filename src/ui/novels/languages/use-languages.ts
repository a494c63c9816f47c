/*
 * Joins the list of languages, in the writer's order, to the bridge that stores its changes, and
 * supplies what a new row starts with: an id, a position and an unused name.
 */
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { useEditableList } from '../../kit/lists/editable-list';
import { useWholeList } from '../../kit/records/whole-list';
import { languageOrder } from '../language-choices';

export function useLanguages() {
  const text = useTexts('system.settings.languages');
  const list = useWholeList('languages', languageOrder);
  const newName = () => {
    const untitled = text('untitled');
    // Until the list has loaded, `data` is undefined and any name counts as free.
    const isFree = (name: string) => !list.data?.some((language) => language.name === name);
    let name = untitled;
    for (let number = 2; !isFree(name); number += 1) name = `${untitled} ${number}`;
    return name;
  };
  return useEditableList({
    name: 'languages',
    list,
    text,
    nameField: (id) => `[data-language-id="${id}"] input`,
    begin: (id, position) => ({ id, name: newName(), position }),
    store: {
      ...bridge.languages,
      // The editable list passes a bare array of ids, while the bridge takes an object.
      reorder: (orderedLanguageIds) => bridge.languages.reorder({ orderedLanguageIds }),
    },
  });
}
