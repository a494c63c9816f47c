/**
 * Replaces characters that look like one of the keyboard, so that names, filters and searches treat them alike: the
 * printed apostrophe, quotation marks and hyphen, the Ukrainian letter ʼ, and no-break spaces and hyphens, of which pasted
 * text and texts of models have many. The length of the text stays the same.
 */
export const plainCharacters = (text: string) =>
  text
    .replace(/[’ʼ‘]/g, "'")
    .replace(/[“”„«»]/g, '"')
    .replace(/[\u00a0\u202f]/g, ' ')
    .replace(/[\u2010\u2011]/g, '-');

/**
 * The letters before which a Ukrainian apostrophe stands inside a word: "Мар'яна" contains no "Яна", and "Лук'ян" no
 * "Лук".
 */
export const AFTER_APOSTROPHE = '[яюєї]';
