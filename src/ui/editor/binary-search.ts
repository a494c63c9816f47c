/** Finds the first item for which `isMatch` is true, by binary search. It must be true for all later items as well. */
export function binarySearch<Item>(items: ArrayLike<Item>, isMatch: (item: Item) => boolean): number {
  let low = 0;
  let high = items.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (isMatch(items[middle]!)) high = middle;
    else low = middle + 1;
  }
  return low;
}
