/*
 * Checks the life of a note: creation with default text, updates that merge or refuse text, and a
 * deletion that undo can reverse. Each test gets its own database, a fixed clock and one lore
 * entry named Ann, so that a text with "Ann" produces a mention. Results are read from the notes
 * model, the undo log and the table of mentions, which must agree after each change.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel, paragraph } from '../../../test/support/small-novel';
import { buildStory } from '../app/story';
import { loreMatchesTable } from '../storage/schema';
import type { NotesModel } from './notes';
import type { UndoHistoryModel } from './undo/undo-log';
import type { UndoHistoryService } from './undo/undo-service';

let handles: ReturnType<typeof createTestDatabase>;
let undo: UndoHistoryModel;
let undoHistory: UndoHistoryService;
let notes: NotesModel;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-03-01T10:00:00.000Z') });
  handles = createTestDatabase();
  const story = buildStory(handles);
  undo = story.undoLog;
  undoHistory = story.undoHistory;
  notes = story.notes;
  insertSmallNovel(handles.db);
  // Stored without an undo step, so the lists of steps contain nothing but the changes of notes.
  story.loreEntries.create({ name: 'Ann', novelId: 'novel' }, { skipUndo: true });
});

afterEach(() => {
  vi.useRealTimers();
  handles.sqlite.close();
});

const steps = () => undo.list().map(({ actionType }) => actionType);
const mentioned = () => handles.db.select().from(loreMatchesTable).all().length;

test('a new note starts with one empty paragraph and belongs to a novel', () => {
  const { id, content } = notes.create({ novelId: 'novel' });
  expect(content).toEqual({
    type: 'doc',
    content: [{ type: 'paragraph', attrs: { id: expect.any(String), textAlign: null } }],
  });
  expect(notes.getOne(id)).toMatchObject({ state: 'active', name: null });
  expect(() => notes.create({ name: 'Stray' })).toThrow('Notes must belong to a novel.');
});

test('a text that cannot be stored is refused', () => {
  const { id } = notes.create({ novelId: 'novel', content: paragraph('Ask Ann') });
  let quotes: object = { type: 'paragraph' };
  // Built from the inside out in a loop, since a recursive helper would itself run out of stack at
  // this depth.
  for (let depth = 0; depth < 50_000; depth += 1) quotes = { type: 'blockquote', content: [quotes] };
  const content = { type: 'doc', content: [quotes] };
  expect(() => notes.update(id, { content })).toThrow();
  expect(() => notes.create({ novelId: 'novel', content })).toThrow();
  // Both refusals must leave the stored text as it was.
  expect(notes.getOne(id)?.content).toEqual(paragraph('Ask Ann'));
});

test('a text that continues one that was never stored is refused, and stored once that one is', () => {
  const { id } = notes.create({ novelId: 'novel', content: paragraph('Ask Ann') });
  const known = paragraph('Ask Ann about');
  // `isAhead` says that `known` was itself sent but not confirmed. The stored text is still "Ask
  // Ann", so the update is refused until `known` has been stored.
  const ahead = { content: paragraph('Ask Ann about oars'), edit: { known, isAhead: true } };
  expect(() => notes.update(id, ahead)).toThrow('during the last save');
  notes.update(id, { content: known });
  expect(notes.update(id, ahead).content).toEqual(ahead.content);
});

test('changes of name and text are recorded separately, and unchanged values are not', () => {
  const { id } = notes.create({ novelId: 'novel', name: 'To do' });
  const change = { name: 'Done', content: paragraph('Ask Ann') };
  notes.update(id, change);
  vi.advanceTimersByTime(5000);
  // The same values again add no step, yet the date still moves on by the five seconds.
  const { updatedAt } = notes.update(id, change);
  expect(steps()).toEqual(['note.content', 'note.rename', 'note.create']);
  expect(updatedAt).toBe('2026-03-01T10:00:05.000Z');

  // Changes of the same group are merged without a time limit.
  for (const name of ['x', 'xy', 'xyz']) {
    vi.advanceTimersByTime(60_000);
    notes.update(id, { name, __undoGroupId: 'typing' });
  }
  // Three updates a minute apart become one step, which keeps the name before the first and the
  // name after the last. Three earlier steps and this one make four.
  expect(undo.list()[0]).toMatchObject({
    before: { name: 'Done' },
    after: { name: 'xyz' },
    groupId: 'typing',
  });
  expect(steps()).toHaveLength(4);
});

test('a deleted note is hidden with its mentions until it is restored', async () => {
  const { id } = notes.create({ novelId: 'novel', content: paragraph('Ask Ann') });
  expect(mentioned()).toBe(1);
  notes.remove(id);
  // A second removal returns the deleted note instead of failing and adds no step, so one undo
  // below restores it.
  expect(notes.remove(id).state).toBe('deleted');
  expect([notes.getOne(id), notes.list().total, mentioned()]).toEqual([null, 0, 0]);
  expect(() => notes.update(id, { name: 'x' })).toThrow('Note to update is not active');

  await undoHistory.undo();
  expect([notes.list({ filter: { novelId: 'novel' } }).total, mentioned()]).toEqual([1, 1]);
});
