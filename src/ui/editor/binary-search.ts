/** Finds the first item for which `holds` is true, by binary search. It must be true for all later items as well. */
export function binarySearch<Thing>(things: ArrayLike<Thing>, holds: (thing: Thing) => boolean): number {
  let low = 0;
  let high = things.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (holds(things[middle]!)) high = middle;
    else low = middle + 1;
  }
  return low;
}
