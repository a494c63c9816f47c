import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Database } from './database';
import { logger } from './logging';

// The program has one main loop. Long work is done in slices, and other requests are handled in between.

const SLICE_MS = 10;

type Slice = () => void;

/**
 * Lets the event loop handle other requests. A single pause takes two turns, because the first may come before the
 * requests that have arrived meanwhile.
 */
export async function yieldToEventLoop(): Promise<void> {
  await nextTurn();
  await nextTurn();
}

/** Works through the items in slices. Each slice is passed to `around`, which can open a transaction for it. */
export async function inSlices<Item>(
  items: Iterable<Item>,
  work: (item: Item) => void,
  around = (slice: Slice) => slice(),
): Promise<void> {
  const iterator = items[Symbol.iterator]();
  let next = iterator.next();
  while (!next.done) {
    around(() => {
      const end = performance.now() + SLICE_MS;
      while (!next.done && performance.now() < end) {
        work(next.value);
        next = iterator.next();
      }
    });
    await nextTurn();
  }
}

/** Like `inSlices`, with one transaction for each slice, because a commit takes longer than most writes. */
export function writeInSlices<Item>(
  db: Database,
  items: Iterable<Item>,
  write: (item: Item) => void,
): Promise<void> {
  return inSlices(items, write, (slice) => db.transaction(slice));
}

/** The follow-up work of the changes in `writeTogether`, by subject. Null outside of it. */
let followUps: Map<string, FollowUp> | null = null;

/** Work that follows from a change. `isLater` says that there may have been other changes since. */
type FollowUp = (options: { isLater: boolean }) => void;

/** Runs follow-up work at once. Inside `writeTogether` it runs after the transaction, once for each subject. */
export function afterWriting(subject: string, work: FollowUp): void {
  if (followUps) followUps.set(subject, work);
  else work({ isLater: false });
}

/**
 * Writes many changes in one transaction. Their follow-up work is done in slices afterwards. Resolves when that and all
 * promises that `write` has returned are done.
 */
export async function writeTogether(db: Database, write: () => unknown[]): Promise<void> {
  const remaining = new Map<string, FollowUp>();
  let promises: unknown[];
  followUps = remaining;
  try {
    promises = db.transaction(write);
  } finally {
    followUps = null;
  }
  await yieldToEventLoop();
  const runFollowUp = ([subject, work]: [string, FollowUp]) => {
    try {
      db.transaction(() => work({ isLater: true }));
    } catch (error) {
      logger.child('STORY').error(`The follow-up work for ${subject} has failed.`, error);
    }
  };
  await Promise.all([...promises, writeInSlices(db, remaining, runFollowUp)]);
}

const MAX_PARALLEL = 8;

/** Runs asynchronous work for several items at a time. The results have the order of the items. */
export async function mapInParallel<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results = new Array<Result>(items.length);
  const queue = items.entries();
  const workThrough = async () => {
    for (const [index, item] of queue) {
      results[index] = await work(item);
      await nextTurn();
    }
  };
  await Promise.all(Array.from({ length: MAX_PARALLEL }, workThrough));
  return results;
}
