/** Converts `Number of words` to `numberOfWords`. Existing capitals and hyphens stay. */
export function toCamelCase(text: string | null | undefined): string {
  const joined = (text ?? '').replace(/[A-Z]|\b\w/g, (letter, at: number) =>
    at === 0 ? letter.toLowerCase() : letter.toUpperCase(),
  );
  return joined.replace(/\s+/g, '');
}

/** The name of an input in templates: its key, or one derived from its name. */
export function inputKeyOf({ key, name }: { key?: unknown; name?: string | null }): string {
  return (typeof key === 'string' && key.trim()) || toCamelCase(name?.trim());
}
