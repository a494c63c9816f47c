/** Of things in a row, the first for which it holds, found by halving: it holds for all that follow as well. */
export function firstIndex<Thing>(things: ArrayLike<Thing>, holds: (thing: Thing) => boolean): number {
  let low = 0;
  let high = things.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (holds(things[middle]!)) high = middle;
    else low = middle + 1;
  }
  return low;
}
