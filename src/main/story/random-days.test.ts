/*
 * Plays days of random work on a story, each from its own seed, and checks undo and redo against
 * the database. The rows are read before and after the work; undoing everything must give the
 * first state, redoing everything the second. Each day has its own test database.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { openRandomDay } from '../../../test/support/random-day';
import { readStoryRows } from '../../../test/support/story-rows';
import type { DatabaseHandles } from '../storage/database';

// Just Date is faked, so promises and real timers still run while the tests move the clock by
// hand.
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T10:00:00.000Z') });
});
afterEach(() => vi.useRealTimers());

/** `DAYS=500` tries more of them, `FROM=77 DAYS=1` the one that has failed. */
const from = Number(process.env.FROM ?? 1);
const seeds = Array.from({ length: Number(process.env.DAYS ?? 20) }, (_, index) => from + index);

async function tryDay(
  seed: number,
  live: (day: ReturnType<typeof openRandomDay>, handles: DatabaseHandles) => Promise<void>,
) {
  const handles = createTestDatabase();
  const day = openRandomDay(handles, seed);
  try {
    await live(day, handles);
  } catch (error) {
    // The list of actions is printed before the error goes on, to show what led to the failure.
    console.error(`Day ${seed}: ${day.done.join(' ')}`);
    throw error;
  }
  handles.sqlite.close();
}

async function work(day: ReturnType<typeof openRandomDay>, steps: number) {
  for (let step = 0; step < steps; step += 1) {
    await day.act();
    vi.advanceTimersByTime(day.pick([500, 60_000]));
    if (!day.below(20)) day.restart();
  }
}

async function undoAll(day: ReturnType<typeof openRandomDay>) {
  let steps = 0;
  while (await day.story.undoHistory.undo()) steps += 1;
  return steps;
}

test.each(seeds)('what was done on day %i is undone to its start and made again to its end', (seed) =>
  tryDay(seed, async (day, { sqlite }) => {
    const start = readStoryRows(sqlite);
    await work(day, 40);
    const end = readStoryRows(sqlite);
    // The second round undoes steps that redo has restored, which a single round would not cover.
    for (let round = 0; round < 2; round += 1) {
      await undoAll(day);
      expect(readStoryRows(sqlite), 'start').toEqual(start);
      day.restart();
      while (await day.story.undoHistory.redo());
      expect(readStoryRows(sqlite), 'end').toEqual(end);
    }
  }),
);
