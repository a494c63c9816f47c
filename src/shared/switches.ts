const on = ['1', 'true', 'yes', 'on'];
const off = ['0', 'false', 'no', 'off'];

/** What a setting says that is given as a word, in a variable or an address. Nothing when it says neither. */
export function readSwitch(word: string | null | undefined): boolean | undefined {
  const said = word?.trim().toLowerCase() ?? '';
  if (on.includes(said)) return true;
  return off.includes(said) ? false : undefined;
}
