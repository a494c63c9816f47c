import { setImmediate as nextTurn } from 'node:timers/promises';

const AT_ONCE = 8;

/** A few at a time, and a turn for everybody else between them. The results keep the order of the items. */
export async function inTurns<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results = new Array<Result>(items.length);
  const waiting = items.entries();
  const workThrough = async () => {
    for (const [index, item] of waiting) {
      results[index] = await work(item);
      await nextTurn();
    }
  };
  await Promise.all(Array.from({ length: AT_ONCE }, workThrough));
  return results;
}
