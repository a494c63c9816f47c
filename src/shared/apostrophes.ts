/**
 * Replaces the printed apostrophe and the Ukrainian letter ʼ with the apostrophe of the keyboard, so that names,
 * filters and searches treat them alike. The length of the text stays the same.
 */
export const plainApostrophes = (text: string) => text.replace(/[’ʼ‘]/g, "'");

/** Also replaces no-break spaces and hyphens, which look like others. Pasted text and texts of models have many. */
export const plainCharacters = (text: string) =>
  plainApostrophes(text)
    .replace(/[\u00a0\u202f]/g, ' ')
    .replaceAll('\u2011', '-');

/**
 * The letters before which a Ukrainian apostrophe stands inside a word: "Мар'яна" contains no "Яна", and "Лук'ян" no
 * "Лук".
 */
export const AFTER_APOSTROPHE = '[яюєї]';
