const COUNTED_BY_CHARACTER = ['zh', 'ja', 'ko'];

export function countWords(text: string, language: string): number {
  const unit = COUNTED_BY_CHARACTER.includes(language.toLowerCase()) ? /\S/gu : /\S+/g;
  return text.match(unit)?.length ?? 0;
}
