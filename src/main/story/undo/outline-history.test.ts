/*
 * Undoes and redoes steps through a built story on an SQLite database, so that recording, noting
 * and restoring are tested together. Each test starts with four scenes in one chapter and compares
 * the outline as a text. A story built again on the same handles has the rows but no outlines in
 * memory, so it must read them back.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../../test/support/database';
import { createRandom } from '../../../../test/support/seeded-random';
import { insertSmallNovel } from '../../../../test/support/small-novel';
import { buildStory } from '../../app/story';
import type { DatabaseHandles } from '../../storage/database';
import { DeferredLogger } from '../../storage/logging';
import { WholeOutline } from './outline';

let handles: DatabaseHandles;
let story: ReturnType<typeof buildStory>;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T10:00:00.000Z') });
  handles = createTestDatabase();
  story = buildStory(handles);
  insertSmallNovel(handles.db, {
    dawn: 'Ann rows.',
    noon: 'Tom waits.',
    dusk: 'Rain.',
    night: 'Ann sleeps.',
  });
});

afterEach(() => {
  handles.sqlite.close();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Puts a bar between chapters but nothing between acts. An empty chapter still counts: with
 * nothing in the second one, the text is 'dawn noon dusk night | '.
 */
const outline = () =>
  story.acts
    .outline('novel')
    .flatMap(({ chapters }) => chapters!.map(({ scenes }) => scenes!.map(({ id }) => id).join(' ')))
    .join(' | ');

test('a step below many others is undone and redone alone', async () => {
  const { pick } = createRandom(1);
  const start = outline();
  story.chapters.create({ id: 'two', actId: 'act' });
  story.scenes.create({ id: 'new', chapterId: 'chapter' });
  for (let move = 0; move < 120; move += 1) {
    vi.advanceTimersByTime(60_000);
    const sceneId = pick(['dawn', 'noon', 'dusk', 'night']);
    const fromChapterId = story.scenes.getOne(sceneId)!.chapterId;
    const toChapterId = fromChapterId === 'two' ? 'chapter' : 'two';
    story.scenes.move({ sceneId, fromChapterId, toChapterId, fromOrder: [], toOrder: [sceneId] });
  }
  const end = outline();
  // The list has to begin with the latest step, since the creation was only the second one and the
  // offset would skip it otherwise.
  const creation = story.undoHistory
    .list({ limit: 200, offset: 50 })
    .find(({ entityId }) => entityId === 'new');
  for (let round = 0; round < 2; round += 1) {
    await story.undoHistory.undo({ id: creation!.id });
    expect(outline()).toBe(end.replace(/ ?\bnew\b/, ''));
    await story.undoHistory.redo({ id: creation!.id });
    expect(outline()).toBe(end);
    story = buildStory(handles);
  }
  // count(outline) leaves out nulls, so this proves that a whole outline was stored. With more
  // than 100 changes, the one at index 99 gets it: its distance is 1, whose logarithm is 0.
  expect(handles.sqlite.prepare('select count(outline) from outline_changes').pluck().get()).toBeGreaterThan(
    0,
  );
  while (await story.undoHistory.undo());
  expect(outline()).toBe(start);
  while (await story.undoHistory.redo());
  expect(outline()).toBe(end);
});

test('a scene is kept even if its step cannot be noted, and later ones can be undone', async () => {
  const report = vi.spyOn(DeferredLogger.prototype, 'error').mockImplementationOnce(() => {});
  // The first creation fails while it is noted, and the history forgets what it has read. The
  // second one reads the outline again, with the first scene already in it, so undoing takes away
  // only 'last'.
  vi.spyOn(WholeOutline.prototype, 'changeInto').mockImplementationOnce(() => {
    throw new Error('No outline');
  });
  story.scenes.create({ id: 'new', chapterId: 'chapter' });
  story.scenes.create({ id: 'last', chapterId: 'chapter' });
  expect(report).toHaveBeenCalledOnce();
  await story.undoHistory.undo();
  expect(outline()).toBe('dawn noon dusk night new');
});

test('an unreadable row of an old step keeps no other step from being undone', async () => {
  const report = vi.spyOn(DeferredLogger.prototype, 'error').mockImplementationOnce(() => {});
  story.scenes.create({ id: 'old', chapterId: 'chapter' });
  story.scenes.create({ id: 'new', chapterId: 'chapter' });
  // Without noted changes, the novel looks like one from before they existed, and its outline must
  // be worked out from the rows of its steps, one of which is now broken JSON.
  handles.sqlite.exec(`
    delete from outline_changes;
    update undo_rows set after_json = '{' where row_key = '["old"]'`);
  story = buildStory(handles);
  await story.undoHistory.undo();
  expect(report).toHaveBeenCalledOnce();
  expect(outline()).toBe('dawn noon dusk night old');
});
