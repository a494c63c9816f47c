/** Creates a random number generator. The same seed gives the same numbers, so that a failed test can be repeated. */
export function createRandom(seed: number) {
  let state = seed * 0x9e3779b9;
  const roll = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  const below = (count: number) => Math.floor(roll() * count);
  return { below, pick: <Item>(items: readonly Item[]): Item => items[below(items.length)]! };
}
