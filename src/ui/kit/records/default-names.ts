import { texts } from '../../i18n';

/** Under these names the program stores what nobody has named yet, and under these keys the page shows them. */
const namesOfNew = {
  act: ['Untitled Act', 'novels.manuscript.novelViewSwitcher.untitledAct'],
  chapter: ['Untitled Chapter', 'novels.manuscript.novelViewSwitcher.untitledChapter'],
  section: ['Untitled Section', 'fancyEditor.collapsibleBlock.untitledSection'],
  entry: ['Untitled Entry', 'lore.unnamedEntry'],
  input: ['New Input', 'prompts.inputsTab.newInput'],
  chat: ['New chat', 'chat.sidebar.newStandard'],
} as const;

export type Titled = keyof typeof namesOfNew;

/** The title as the page shows it: the name of a new one in its own language, what the writer chose as it is. */
export function shownTitle<Title extends string | null | undefined>(
  kind: Titled,
  title: Title,
): Title | string {
  const [stored, key] = namesOfNew[kind];
  return title === stored ? texts.translate(key) : title;
}

export const isNameOfNew = (title: string) =>
  Object.values(namesOfNew).some(([stored, key]) => title === stored || title === texts.translate(key));
