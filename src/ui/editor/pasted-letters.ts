import { pluginExtension } from './plugin-extension';

const asTyped = (text: string) => text.normalize().replaceAll('\u00ad', '');

/**
 * Gives pasted words the letters that the writer would type. Some programs copy "й" as "и" with a breve, or invisible
 * hyphens inside words, in which no search, name of the lore or dictionary would find the word again.
 */
export const PastedLetters = pluginExtension('pastedLetters', () => ({
  props: { transformPastedHTML: asTyped, transformPastedText: asTyped },
}));
