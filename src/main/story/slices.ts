/** The longest stretch of work before other requests get their turn, in milliseconds. */
const SLICE = 15;

/** Runs the work item by item and lets the main loop go on between slices. */
export async function inSlices<Item>(items: Iterable<Item>, work: (item: Item) => void): Promise<void> {
  let started = performance.now();
  for (const item of items) {
    work(item);
    if (performance.now() - started > SLICE) {
      await new Promise((resolve) => setImmediate(resolve));
      started = performance.now();
    }
  }
}
