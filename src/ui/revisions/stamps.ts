const stamps = new WeakMap<object, number>();
let last = 0;

/** A number for a state of something: the same as long as it stays the same object. */
export function stampOf(state: object): number {
  const known = stamps.get(state);
  if (known) return known;
  last += 1;
  stamps.set(state, last);
  return last;
}
