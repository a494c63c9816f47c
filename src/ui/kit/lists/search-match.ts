/*
 * Matches folded text by containment, so a search can span neighbouring texts.
 */
import { foldText } from '#shared/text-occurrences';

export function isSearchMatch(search: string, ...texts: (string | null | undefined)[]): boolean {
  const joined = texts.map((text) => text ?? '').join(' ');
  return foldText(joined).includes(foldText(search.trim()));
}
