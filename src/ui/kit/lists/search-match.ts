import { foldText } from '#shared/text-occurrences';

/** Whether a text that was searched for stands in one of these. */
export function isFound(search: string, ...texts: (string | null | undefined)[]): boolean {
  const joined = texts.map((text) => text ?? '').join(' ');
  return foldText(joined, false).includes(foldText(search.trim(), false));
}
