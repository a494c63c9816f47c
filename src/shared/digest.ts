/** Shortens a text to a key. Two hashes with different multipliers make it unlikely that two texts get the same one. */
export function digest(text: string): string {
  let [one, other] = [1, 2];
  for (let index = 0; index < text.length; index += 1) {
    const letter = text.charCodeAt(index);
    one = Math.imul(one ^ letter, 0x01000193);
    other = Math.imul(other ^ letter, 0x5bd1e995);
  }
  return `${text.length}:${one}:${other}`;
}
