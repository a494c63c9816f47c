/*
 * Checks the undo log by itself, against a test database made anew for each test: how changes
 * merge into one entry, which entry counts as the newest, when an undone entry can no longer be
 * redone, and what the lists return. The clock is faked and starts at a fixed moment, so the merge
 * window depends on how far a test advances it. Renames are built by one helper, recorded with
 * merging allowed unless a test passes other options, and compared as short strings such as `A>D`,
 * newest first.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../../test/support/database';
import { actsTable, labelsTable, novelsTable, scenesTable, undoHistoryTable } from '../../storage/schema';
import { type UndoDraft, UndoHistoryModel, type UndoRecordOptions } from './undo-log';

let handles: ReturnType<typeof createTestDatabase>;
let log: UndoHistoryModel;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-03-01T10:00:00.000Z') });
  handles = createTestDatabase();
  log = new UndoHistoryModel(handles.db);
});

afterEach(() => {
  vi.useRealTimers();
  handles.sqlite.close();
});

const merge: UndoRecordOptions = { allowMerge: true, mergeWindowMs: 2000 };

function rename(before: string, after: string, more: Partial<UndoDraft> = {}): UndoDraft {
  return {
    entityType: 'act',
    entityId: 'act-1',
    actionType: 'act.rename',
    novelId: 'novel-1',
    before: { title: before },
    after: { title: after },
    ...more,
  };
}

function record(draft: UndoDraft, options = merge) {
  return log.record(draft, options);
}

const titles = () => log.list().map(({ before, after }) => `${before?.title}>${after?.title}`);

test('changes of the same scope are merged while each follows the last within the merge window', () => {
  record(rename('A', 'B'));
  vi.advanceTimersByTime(1500);
  record(rename('B', 'C'));
  // This is 3400 ms after the first change but 1900 after the second. Merging has moved the
  // entry's `createdAt` forward, so the window of 2000 ms starts again with each merged change.
  vi.advanceTimersByTime(1900);
  record(rename('C', 'D'));
  expect(titles()).toEqual(['A>D']);
  vi.advanceTimersByTime(2100);
  record(rename('D', 'E'));
  expect(titles()).toEqual(['D>E', 'A>D']);
});

test('the newest change stays first in the list when the clock is set back', () => {
  record(rename('A', 'B'));
  // The first entry now lies in the future, which `findMergeable` excludes. The next two take over
  // its date, since `nextDate` never goes back, and the order of insertion decides between them.
  vi.setSystemTime(Date.now() - 7_200_000);
  record(rename('B', 'C'));
  record(rename('C', 'D', { entityId: 'act-2' }));
  expect(titles()).toEqual(['C>D', 'B>C', 'A>B']);
});

test('changes of a group are merged without a time limit, but not with other groups', () => {
  record(rename('A', 'B', { groupId: 'typing' }));
  vi.advanceTimersByTime(3_600_000);
  // The shared group is enough to merge, although an hour has passed and the source differs. The
  // merged entry takes the source of the later change.
  record(rename('B', 'C', { groupId: 'typing', source: 'chat_tool' }));
  record(rename('C', 'D', { groupId: 'other' }));
  expect(titles()).toEqual(['C>D', 'A>C']);
  expect(log.list()[1]).toMatchObject({ groupId: 'typing', performedByChatTool: true });

  // A change without a group is merged into the newest entry, which keeps its group.
  record(rename('D', 'E'));
  expect(log.list()[0]).toMatchObject({ after: { title: 'E' }, groupId: 'other' });
  expect(titles()).toHaveLength(2);
});

test('the shortest merge window is a tenth of a second', () => {
  record(rename('A', 'B'));
  vi.advanceTimersByTime(90);
  // The window of 50 ms is raised to 100, so a change after 90 ms still merges.
  record(rename('B', 'C'), { allowMerge: true, mergeWindowMs: 50 });
  // The merged entry is dated 90 ms, and the window now begins at 191 - 100 = 91, just too late
  // for it.
  vi.advanceTimersByTime(101);
  record(rename('C', 'D'), { allowMerge: true, mergeWindowMs: 50 });
  expect(titles()).toEqual(['C>D', 'A>C']);
});

test('entries of the same millisecond are sorted in the order of recording', () => {
  const [first, second, third] = ['a', 'b', 'c'].map((id) => record(rename('', id, { entityId: id })));
  expect(titles()).toEqual(['>c', '>b', '>a']);
  expect(log.getLatestUndoable()?.id).toBe(third?.id);

  // Merging moves the oldest entry behind the other two by a new `rowid`, as all three have the
  // same date.
  record(rename('a', 'a2', { entityId: 'a' }));
  expect(log.getLatestUndoable()?.id).toBe(first?.id);
  // Without `allowMerge` the label `b` gets a second entry, so the range that starts at its first
  // one holds both.
  record(rename('', 'b2', { entityId: 'b' }), {});
  expect(log.listUndoableScopeRange(second!)).toHaveLength(2);
  expect(log.listUndoableScopeRange(log.getLatestUndoable()!)).toHaveLength(1);
});

test('a new change makes undone changes of the same scope impossible to redo', () => {
  const mine = record(rename('A', 'B'));
  const other = record(rename('A', 'B', { entityId: 'act-2' }));
  log.markUndone(mine.id);
  log.markUndone(other.id);
  // Without this step the new change would be dated 10:00:00.002, one millisecond after the second
  // undo.
  vi.advanceTimersByTime(10);
  record(rename('A', 'C'));
  expect(log.getById(mine.id)?.invalidatedAt).toBe('2026-03-01T10:00:00.010Z');
  expect(log.list({ status: 'redo' }).map((entry) => entry.id)).toEqual([other.id]);

  // The log does not check the state here: `markRedone` clears both dates, even of an invalid
  // entry.
  log.markRedone(mine.id);
  expect(log.getById(mine.id)).toMatchObject({ undoneAt: null, invalidatedAt: null });
});

test('an entry is rolled back with its transaction', () => {
  expect(() =>
    handles.db.transaction(() => {
      // The log writes through `handles.db` on the same connection, so its entry belongs to the
      // open transaction.
      log.record(rename('A', 'B'));
      throw new Error('The change failed.');
    }),
  ).toThrow('The change failed.');
  expect(log.list()).toEqual([]);
});

test('lists are filtered by novel, limited in length and leave out ignored actions', () => {
  // Every change has its own `entityId`, so none are merged, and 205 entries exceed the highest
  // limit of 200.
  for (let count = 0; count < 205; count++) record(rename('', `${count}`, { entityId: `${count}` }));
  record(rename('', 'elsewhere', { novelId: 'novel-2' }));
  record({ entityType: 'labels', entityId: 'global', actionType: 'label.reorder' });
  // Inserted past `record`, because the types do not allow this action. Neither the lists nor the
  // latest entry of `novel-2` may show it.
  handles.db
    .insert(undoHistoryTable)
    .values({ entityType: 'scene', entityId: 's', novelId: 'novel-2', actionType: 'scene.content' as never })
    .run();

  // No limit means 50 entries, 0 is raised to 1, and 500 is cut to 200.
  const lengths = [undefined, 0, 500].map((limit) => log.list({ limit }).length);
  expect(lengths).toEqual([50, 1, 200]);
  expect(log.list({ novelId: 'novel-2' }).map((entry) => entry.after?.title)).toEqual(['elsewhere']);
  expect(log.getLatestUndoable('novel-2')?.after?.title).toBe('elsewhere');
  expect(log.getLatestUndoable()?.actionType).toBe('label.reorder');
});

test('the history shows the current names of records, including deleted ones', () => {
  const { db } = handles;
  db.insert(novelsTable).values({ id: 'n', title: 'The Weir', tense: 'past', language: 'en' }).run();
  db.insert(actsTable).values({ id: 'a', title: 'One', novelId: 'n' }).run();
  db.insert(labelsTable).values({ id: 'l', label: 'Draft' }).run();
  db.run(`insert into chapters (id, title, act_id) values ('c', 'Two', 'a')`);
  db.insert(scenesTable).values({ id: 's', subtitle: 'Night', chapterId: 'c', state: 'deleted' }).run();

  record({ entityType: 'scene', entityId: 's', novelId: 'n', actionType: 'scene.delete' });
  record({ entityType: 'label', entityId: 'l', actionType: 'label.create' });
  record({ entityType: 'label', entityId: 'gone', actionType: 'label.delete' });
  record({ entityType: 'labels', entityId: 'global', actionType: 'label.reorder' });
  record({ entityType: 'novel', entityId: 'n', novelId: 'n', actionType: 'act.reorder' });
  // Newest first, so the reverse of the recording above. A label without a row has no name,
  // whereas the deleted scene still has its row and is found by it.
  expect(log.listWithLabels().map((entry) => [entry.entityLabel, entry.novelLabel])).toEqual([
    [null, 'The Weir'],
    [null, null],
    [null, null],
    ['Draft', null],
    ['Night', 'The Weir'],
  ]);
});
