import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Database } from './storage/database';
import { logger } from './storage/logging';

// The program has one main loop. Work that takes long goes in pieces, and other requests get their turn in between.

/** The longest piece, in milliseconds. */
const SLICE = 10;

type Slice = () => void;

/** Between two long pieces. The turn that follows a request at once still comes before those that have waited meanwhile. */
export async function letOthersIn(): Promise<void> {
  await nextTurn();
  await nextTurn();
}

/** Works through the items. `around` stands around each slice of the work. */
export async function inSlices<Item>(
  items: Iterable<Item>,
  work: (item: Item) => void,
  around = (slice: Slice) => slice(),
): Promise<void> {
  const left = items[Symbol.iterator]();
  let next = left.next();
  while (!next.done) {
    around(() => {
      const end = performance.now() + SLICE;
      for (; !next.done && performance.now() < end; next = left.next()) work(next.value);
    });
    await nextTurn();
  }
}

/** One transaction for each slice: a commit costs more than most of what it holds. */
export function writeInSlices<Item>(
  db: Database,
  items: Iterable<Item>,
  write: (item: Item) => void,
): Promise<void> {
  return inSlices(items, write, (slice) => db.transaction(slice));
}

/** Of the changes that are being written together, by what each is about. */
let followUps: Map<string, FollowUp> | null = null;

/** Work that a change brings about. It is told whether others may have written since. */
type FollowUp = (isLater: boolean) => void;

/** Does it at once, or when all of `writeTogether` is stored: then once for each subject. */
export function onceWritten(subject: string, work: FollowUp): void {
  if (followUps) followUps.set(subject, work);
  else work(false);
}

/**
 * Many changes in one transaction. The work that they bring about comes in slices; so may that for which a change has
 * answered a promise. Resolves when all of it is done.
 */
export async function writeTogether(db: Database, write: () => unknown[]): Promise<void> {
  const left = new Map<string, FollowUp>();
  let promised: unknown[];
  followUps = left;
  try {
    promised = db.transaction(write);
  } finally {
    followUps = null;
  }
  await letOthersIn();
  const tryOut = ([subject, work]: [string, FollowUp]) => {
    try {
      db.transaction(() => work(true));
    } catch (error) {
      logger.child('STORY').error(`What a change of ${subject} brings about has failed.`, error);
    }
  };
  await Promise.all([...promised, writeInSlices(db, left, tryOut)]);
}

const AT_ONCE = 8;

/** For work that waits for something itself: a few at a time. The results keep the order of the items. */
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
