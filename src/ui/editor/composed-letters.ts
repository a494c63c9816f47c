import { pluginExtension } from './plugin-extension';

const compose = (text: string) => text.normalize();

/**
 * Joins letters with their accents in pasted text. Some programs copy "й" as "и" with a breve, in which no search, name
 * of the lore or dictionary would find the word again.
 */
export const ComposedLetters = pluginExtension('composedLetters', () => ({
  props: { transformPastedHTML: compose, transformPastedText: compose },
}));
