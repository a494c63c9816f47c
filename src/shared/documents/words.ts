const COUNTED_BY_CHARACTER = ['zh', 'ja', 'ko'];

export function countWords(text: string, language: string): number {
  const unit = COUNTED_BY_CHARACTER.includes(language.toLowerCase()) ? /\S/gu : /\S+/g;
  return text.match(unit)?.length ?? 0;
}

/** Counts words separated by white space. It builds no list of them, so it works for texts of any length. */
export function countWhitespaceWords(text: string): number {
  const wordPattern = /\S+/g;
  let count = 0;
  while (wordPattern.test(text)) count++;
  return count;
}
