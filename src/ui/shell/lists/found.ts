/** Whether a text that was searched for stands in one of these. */
export function isFound(search: string, ...texts: (string | null | undefined)[]): boolean {
  return texts
    .map((text) => text ?? '')
    .join(' ')
    .toLowerCase()
    .includes(search.trim().toLowerCase());
}
