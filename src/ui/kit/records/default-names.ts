import { DEFAULT_CHAT_TITLE } from '#shared/records/chat-defaults';
import { texts } from '../../i18n';

/** The names that the program stores for records without a name, and the keys of their translations. */
const defaultNames = {
  act: ['Untitled Act', 'novels.manuscript.novelViewSwitcher.untitledAct'],
  chapter: ['Untitled Chapter', 'novels.manuscript.novelViewSwitcher.untitledChapter'],
  section: ['Untitled Section', 'fancyEditor.collapsibleBlock.untitledSection'],
  entry: ['Untitled Entry', 'lore.unnamedEntry'],
  input: ['New Input', 'prompts.inputsTab.newInput'],
  chat: [DEFAULT_CHAT_TITLE, 'chat.sidebar.newStandard'],
} as const;

export type Nameable = keyof typeof defaultNames;

/** The title as the page shows it. Default names are translated, names that the writer has chosen are not. */
export function shownTitle<Title extends string | null | undefined>(
  kind: Nameable,
  title: Title,
): Title | string {
  const [stored, key] = defaultNames[kind];
  return title === stored ? texts.translate(key) : title;
}

export const isDefaultName = (title: string) =>
  Object.values(defaultNames).some(([stored, key]) => title === stored || title === texts.translate(key));
