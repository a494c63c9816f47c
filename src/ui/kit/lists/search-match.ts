import { foldText } from '#shared/text-occurrences';

/** Whether a text contains the search, ignoring case and accents. */
export function isSearchMatch(search: string, ...texts: (string | null | undefined)[]): boolean {
  const joined = texts.map((text) => text ?? '').join(' ');
  return foldText(joined, false).includes(foldText(search.trim(), false));
}
