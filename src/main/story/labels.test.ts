/*
 * Checks labels, their links to scenes and the undo entries that both leave behind. Each test gets
 * a new database with a small novel, whose scenes are "dawn" and "dusk", and the models write to
 * one shared undo log. Time is faked, because changes that follow each other closely are merged
 * into one undo entry, and the tests must decide which ones do. Undo itself runs through the
 * assembled story on the same database.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel } from '../../../test/support/small-novel';
import { buildStory } from '../app/story';
import { novelsToLabels, scenesLabelsTable, scenesTable } from '../storage/schema';
import { LabelsModel } from './labels';
import { ScenesToLabelsModel, ScenesToLoreEntriesModel } from './scene-links';
import { UndoHistoryModel } from './undo/undo-log';

let handles: ReturnType<typeof createTestDatabase>;
let undo: UndoHistoryModel;
let labels: LabelsModel;
let links: ScenesToLabelsModel;

beforeEach(() => {
  // The clock stands still until a test advances it, so the speed of the machine cannot decide
  // which changes are merged.
  vi.useFakeTimers({ now: new Date('2026-03-01T10:00:00.000Z') });
  handles = createTestDatabase();
  undo = new UndoHistoryModel(handles.db);
  labels = new LabelsModel(handles.db, undo);
  links = new ScenesToLabelsModel(handles.db, undo);
  insertSmallNovel(handles.db, { dawn: '', dusk: '' });
});

afterEach(() => {
  vi.useRealTimers();
  handles.sqlite.close();
});

/**
 * The newest entry comes first.
 */
const history = () => undo.list().map(({ actionType, description }) => `${actionType}: ${description}`);
const sceneLinks = () => handles.db.select().from(scenesLabelsTable).all();

test('the history describes changes of labels', () => {
  const { id } = labels.create({ label: 'Draft', color: 'blue' });
  labels.update(id, { label: 'First draft' });
  // No time passes between the two renames, so they share one entry. The pause of three seconds
  // keeps the change of color apart from them.
  labels.update(id, { label: 'Rough' });
  vi.advanceTimersByTime(3000);
  labels.update(id, { color: 'red' });
  vi.advanceTimersByTime(3000);
  // These values are already stored, so no entry may appear. The pause before it makes sure that
  // one would not be hidden by merging.
  labels.update(id, { label: 'Rough', color: 'red' });
  labels.remove(id);
  expect(history()).toEqual([
    'label.delete: Deleted label "Rough"',
    'label.update: Changed color for label "Rough"',
    'label.update: Renamed label "First draft" to "Rough"',
    'label.create: Created label "Draft"',
  ]);
  // The merged entry has the description of the second rename but the state before the first, so
  // an undo leads back to "Draft".
  expect(undo.list()[2]?.before).toMatchObject({ label: 'Draft' });
  expect(() => labels.update(id, { label: 'x' })).toThrow('Label to update not found');
  expect(() => labels.remove(id)).toThrow('Label to delete not found');
});

test('a renamed label keeps its position, and the undo keeps links added since', async () => {
  const { id } = labels.create({ label: 'Draft', position: 4 });
  labels.update(id, { label: 'Rough' });
  // Added after the rename, so the snapshot in the undo entry does not know this link. The undo
  // must not remove it.
  links.create({ sceneId: 'dawn', labelId: id });
  const [renamed] = undo.list().filter(({ actionType }) => actionType === 'label.update');
  await buildStory(handles).undoHistory.undo({ id: renamed!.id });
  expect(labels.getOne(id)).toEqual({ id, label: 'Draft', color: null, position: 4 });
  expect(sceneLinks()).toHaveLength(1);
});

test('a restored label gets its links back, except those to deleted records', async () => {
  const { id } = labels.create({ label: 'Draft' });
  for (const sceneId of ['dawn', 'dusk']) links.create({ sceneId, labelId: id });
  handles.db.insert(novelsToLabels).values({ novelId: 'novel', labelId: id }).run();
  labels.remove(id);
  expect(sceneLinks()).toEqual([]);
  // Plain SQL leaves no undo entry, so the deletion of the label is still the newest one and is
  // what the undo below reverts.
  handles.db.run(`delete from scenes where id = 'dusk'`);
  await buildStory(handles).undoHistory.undo();
  // The link to "dusk" is skipped, as its scene is gone, while the link to the novel returns.
  expect(sceneLinks()).toEqual([{ sceneId: 'dawn', labelId: id, state: 'active' }]);
  expect(handles.db.select().from(novelsToLabels).all()).toEqual([{ novelId: 'novel', labelId: id }]);
});

test('reordering moves the given labels to the front', () => {
  const [a, b, c, d] = ['a', 'b', 'c', 'd'].map((label, position) => labels.create({ label, position }).id);
  const order = () =>
    labels
      .list({ sort: { field: 'position', order: 'ASC' } })
      .data.map((label) => [label.label, label.position]);
  // The unknown id and the repeated one are ignored: c and a come first, then b and d in their old
  // order.
  labels.reorder([c!, 'gone', c!, a!]);
  expect(order()).toEqual([
    ['c', 0],
    ['a', 1],
    ['b', 2],
    ['d', 3],
  ]);
  // Both labels are already at the front in this order, so nothing is recorded.
  labels.reorder([c!, a!]);
  vi.advanceTimersByTime(1000);
  labels.reorder([d!]);
  const reorders = undo.list().filter(({ actionType }) => actionType === 'label.reorder');
  // One second is short enough for merging. The single entry spans both moves, from the order
  // before the first to the order after the last.
  expect(reorders).toMatchObject([{ before: { order: [a, b, c, d] }, after: { order: [d, c, a, b] } }]);
});

test('a link is created only once, restored if hidden, and deleted when removed', () => {
  const { id: labelId } = labels.create({ label: 'Draft' });
  const id = `dawn:${labelId}`;
  expect(links.create({ sceneId: 'dawn', labelId })).toEqual({
    sceneId: 'dawn',
    labelId,
    state: 'active',
    id,
  });
  // The link is already active, so this call adds no step to the history.
  links.create({ sceneId: 'dawn', labelId });
  // Hides the link without deleting its row, so that the next call has to restore it.
  handles.db.update(scenesLabelsTable).set({ state: 'deleted' }).run();
  expect(links.create({ sceneId: 'dawn', labelId }).state).toBe('active');
  expect(links.remove(id)).toMatchObject({ id, labelId });
  expect(links.remove(id)).toBeNull();

  const steps = undo.list().map(({ actionType }) => actionType);
  // The two assignments are the first creation and the restoring. The second removal found nothing
  // and left no step.
  expect(steps).toEqual(['scene.label.remove', 'scene.label.assign', 'scene.label.assign', 'label.create']);
  expect(undo.list()[0]).toMatchObject({
    novelId: 'novel',
    before: { labelId, label: 'Draft' },
    after: null,
  });
  expect(() => links.remove('dawn:')).toThrow('Invalid composite ID for scene-to-label deletion.');
});

test('a link to a missing record is refused and not recorded', () => {
  const loreLinks = new ScenesToLoreEntriesModel(handles.db, undo);
  // No lore entry has this id, so the insert fails, and the history must stay empty.
  expect(() => loreLinks.create({ sceneId: 'dawn', loreEntryId: 'nobody' })).toThrow();
  expect(undo.list()).toEqual([]);
  expect(handles.db.select().from(scenesTable).all()).toHaveLength(2);
});
