const on = ['1', 'true', 'yes', 'on'];
const off = ['0', 'false', 'no', 'off'];

/** Reads an on/off word, as in an environment variable or a URL; undefined when it is neither. */
export function readSwitch(word: string | null | undefined): boolean | undefined {
  const value = word?.trim().toLowerCase() ?? '';
  if (on.includes(value)) return true;
  return off.includes(value) ? false : undefined;
}
