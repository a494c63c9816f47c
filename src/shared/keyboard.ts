/** The Latin letter of a key on any keyboard layout: Ctrl+Z is Ctrl+Я on a Ukrainian one. */
export function letterOf({ key, code }: { key: string; code: string }): string {
  return /^[a-z]$/i.test(key) ? key.toLowerCase() : (/^Key([A-Z])$/.exec(code)?.[1]?.toLowerCase() ?? '');
}
