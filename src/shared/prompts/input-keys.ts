/** `Number of words` becomes `numberOfWords`. Capitals stay capitals, and a hyphen stays where it is. */
export function toCamelCase(text: string | null | undefined): string {
  const joined = (text ?? '').replace(/[A-Z]|\b\w/g, (letter, at: number) =>
    at === 0 ? letter.toLowerCase() : letter.toUpperCase(),
  );
  return joined.replace(/\s+/g, '');
}

/** The name under which a template finds what the writer has put into an input. */
export function inputKeyOf({ key, name }: { key?: unknown; name?: string | null }): string {
  return (typeof key === 'string' && key.trim()) || toCamelCase(name?.trim());
}
