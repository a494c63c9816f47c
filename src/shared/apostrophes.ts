/**
 * Replaces the printed apostrophe and the Ukrainian letter ʼ with the apostrophe of the keyboard, so that names,
 * filters and searches treat them alike. The length of the text stays the same.
 */
export const plainApostrophes = (text: string) => text.replace(/[’ʼ‘]/g, "'");

/**
 * The letters before which a Ukrainian apostrophe stands inside a word: "Мар'яна" contains no "Яна", and "Лук'ян" no
 * "Лук".
 */
export const AFTER_APOSTROPHE = '[яюєї]';
