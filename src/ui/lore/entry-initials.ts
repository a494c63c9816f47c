const firstTwo = (text: string) => text.slice(0, 2).toUpperCase();

/** Two letters or digits that stand for an entry where there is no room for its name. */
export function entryInitials(name: string | null | undefined, fallback: string): string {
  const [first = '', second] = (name?.trim() || fallback).match(/[a-z\d]+/gi) ?? [];
  if (second) return firstTwo(first.charAt(0) + second.charAt(0));
  return firstTwo(first || fallback.replace(/[^a-z\d]/gi, ''));
}
