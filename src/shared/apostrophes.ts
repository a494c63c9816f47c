/**
 * Replaces the printed apostrophe and the Ukrainian letter ʼ with the apostrophe of the keyboard, so that names,
 * filters and searches treat them alike. The length of the text stays the same.
 */
export const plainApostrophes = (text: string) => text.replace(/[’ʼ‘]/g, "'");
