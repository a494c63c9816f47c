/**
 * The keyboard has one apostrophe, a printed text another, and Ukrainian writes a letter of its own. To names, filters
 * and searches they are one. Every character keeps its place.
 */
export const plainApostrophes = (text: string) => text.replace(/[’ʼ‘]/g, "'");
