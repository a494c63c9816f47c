import { useTranslate } from 'react-admin';

/**
 * Returns a function for the texts in the writer's language: after `const text = useTexts('chat.search')`, `text('next')`
 * is the text `chat.search.next`. Without a group, it takes whole keys.
 *
 * The end of a key may tell translators where its text stands: `action_command` after `toggle_theme` is a button,
 * `title_settings` a heading of the settings, and `action_instruction_settings` the advice below it.
 */
export function useTexts(group?: string) {
  const translate = useTranslate();
  return group ? (name: string, values?: object) => translate(`${group}.${name}`, values) : translate;
}
