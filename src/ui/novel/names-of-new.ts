import { texts } from '../i18n';

/** Under these names the program stores what nobody has named yet. */
const namesOfNew = new Map([
  ['Untitled Act', 'novels.manuscript.novelViewSwitcher.untitledAct'],
  ['Untitled Chapter', 'novels.manuscript.novelViewSwitcher.untitledChapter'],
  ['Untitled Section', 'fancyEditor.collapsibleBlock.untitledSection'],
  ['Untitled Entry', 'lore.unnamedEntry'],
]);

/** The title as the page shows it: the names above in its own language, what the writer chose as it is. */
export function shownTitle<Title extends string | null | undefined>(title: Title): Title | string {
  const key = title && namesOfNew.get(title);
  return key ? texts.translate(key) : title;
}

export const isNameOfNew = (title: string) =>
  [...namesOfNew.keys()].some((name) => name === title || shownTitle(name) === title);
