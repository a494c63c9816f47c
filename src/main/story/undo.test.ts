/*
 * Checks undo and redo against a real SQLite file in a temporary folder, with the real models
 * around one shared log; only the prompts are a mock. The tests change the story through the
 * models, go back and forth through the history service, and compare table rows, titles or texts
 * with what they saw before. The folder, the database handles and the services are module
 * variables which are set anew before each test, and start can be called again to reopen the same
 * file. The clock is faked and moves only when a test moves it.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { insertSmallNovel, paragraph } from '../../../test/support/small-novel';
import { UndoHistoryModel } from '../records/undo-log';
import { type DatabaseHandles, openDatabase } from '../storage/database';
import { applyMigrations } from '../storage/migrations';
import { ActsModel } from './acts';
import { ChaptersModel } from './chapters';
import { LabelsModel } from './labels';
import { LoreEntriesModel } from './lore-entries';
import { LoreFieldSelectOptionsModel } from './lore-field-options';
import { LoreFieldsModel } from './lore-fields';
import { LoreMentionService } from './lore-mentions';
import { NotesModel } from './notes';
import { NovelRevisionsModel } from './novel-revisions';
import { NovelsModel } from './novels';
import { ScenesToLabelsModel, ScenesToLoreEntriesModel } from './scene-links';
import { SceneRevisionsModel } from './scene-revisions';
import { ScenesModel } from './scenes';
import { UndoHistoryService } from './undo';

/**
 * The models and the history have to share one log, since the history can only take back what the
 * models have recorded in it. They share the novel revisions for the same reason: what one stores,
 * another has to find.
 */
function buildServices({ db }: DatabaseHandles) {
  const log = new UndoHistoryModel(db);
  const mentions = new LoreMentionService(db);
  const novelRevisionsModel = new NovelRevisionsModel(db);
  const services = {
    undoHistoryModel: log,
    notesModel: new NotesModel(db, mentions, log),
    scenesModel: new ScenesModel(db, mentions, log),
    novelsModel: new NovelsModel(db, log, novelRevisionsModel),
    promptsModel: { remove: vi.fn(), restoreSnapshot: vi.fn() },
    loreEntriesModel: new LoreEntriesModel(db, mentions, log),
    actsModel: new ActsModel(db, log),
    chaptersModel: new ChaptersModel(db, log),
    scenesToLabelsModel: new ScenesToLabelsModel(db, log),
    scenesToLoreEntriesModel: new ScenesToLoreEntriesModel(db, log),
    sceneRevisionsModel: new SceneRevisionsModel(db, log, novelRevisionsModel),
    novelRevisionsModel,
    loreFieldsModel: new LoreFieldsModel(db, log),
    loreFieldSelectOptionsModel: new LoreFieldSelectOptionsModel(db, log),
    labelsModel: new LabelsModel(db, log),
  };
  return { ...services, history: new UndoHistoryService(db, services) };
}

let folder: string;
let handles: DatabaseHandles;
let story: ReturnType<typeof buildServices>;

/**
 * Opens the database in the present folder and builds fresh services on it. On a second call the
 * file is already filled, so the new services know only what was stored, as after a restart of the
 * program.
 */
function start() {
  handles = openDatabase(join(folder, 'story.db'));
  applyMigrations(handles.sqlite, resolve(import.meta.dirname, '../../../resources/migrations'));
  story = buildServices(handles);
}

beforeEach(() => {
  // Only Date is faked. Real timers and promises keep running, so awaiting an undo needs no help
  // from the test.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T10:00:00.000Z') });
  vi.spyOn(console, 'info').mockImplementation(() => {});
  folder = mkdtempSync(join(tmpdir(), 'undo-'));
  start();
  // Needs the tables, so it comes after start. The ids 'novel', 'act', 'chapter', 'dawn', 'noon'
  // and 'dusk' that the tests use without creating them belong to this small novel.
  insertSmallNovel(handles.db, { dawn: 'Ann rowed out.', noon: 'Tom waited.', dusk: 'Ann came back.' });
});

afterEach(() => {
  // Closed before the folder is deleted, because some systems refuse to remove a file that is
  // still open.
  handles.sqlite.close();
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * Puts a minute between two changes without waiting for it, so that their dates differ clearly.
 */
const pause = () => vi.advanceTimersByTime(60_000);

/**
 * The undo log and the revisions are left out, since they do change when work is undone. A table
 * missing from this list is not compared at all.
 */
const storyTables = `novels acts chapters scenes labels novels_to_labels scenes_labels notes lore_groups
  lore_entries lore_fields lore_field_select_options lore_entries_to_lore_fields lore_entries_relations
  scenes_to_lore_entries`.split(/\s+/);

/** Every row without its timestamps; rows that only hang on others also without their generated ids. */
function rows(visibleOnly = true) {
  // With visibleOnly, rows whose state is not 'active' are dropped, while tables without a state
  // column count in full. Sorting the rows as JSON makes the comparison independent of the order
  // in which they were inserted again.
  const read = (table: string) => {
    const all = handles.sqlite.prepare(`select * from ${table}`).all() as Record<string, unknown>[];
    return all
      .filter((row) => !visibleOnly || !('state' in row) || row.state === 'active')
      .map(({ created_at, updated_at, ...row }) =>
        table === 'lore_entries_to_lore_fields' ? { ...row, id: 0 } : row,
      )
      .map((row) => JSON.stringify(row))
      .sort();
  };
  return Object.fromEntries(storyTables.map((table) => [table, read(table)]));
}

/**
 * Counts single entries, not steps: a group of three changes adds three. Undoing lowers the
 * number, and redoing raises it again.
 */
const standing = () =>
  handles.sqlite.prepare('select count(*) from undo_history where undone_at is null').pluck().get() as number;

test('a day of work is undone step by step to its start, and made again to its end', async () => {
  const ids: Record<string, string> = {};
  const s = () => story;
  // The order matters: many steps use ids that earlier ones have put into the shared record, and
  // some touch things that later ones delete. Each step has to leave at least one new entry in the
  // log.
  const day: (() => unknown)[] = [
    () => (ids.act = s().actsModel.create({ novelId: 'novel', title: 'Two' }).id),
    () => s().actsModel.update(ids.act!, { title: 'The flood' }),
    () => (ids.chapter = s().chaptersModel.create({ actId: ids.act!, title: 'Rain' }).id),
    () => (ids.scene = s().scenesModel.create({ chapterId: ids.chapter!, subtitle: 'Clouds' }).id),
    () => s().scenesModel.update(ids.scene!, { summary: 'Tom and Ann talk.' }),
    () => s().scenesModel.update('dawn', { pov: { type: 'first_person' }, subtitle: 'Early' }),
    () => s().scenesModel.reorder('chapter', ['dusk', 'dawn', 'noon']),
    () => (ids.ann = s().loreEntriesModel.create({ name: 'Anna', novelId: 'novel', type: 'character' }).id),
    () => s().loreEntriesModel.update(ids.ann!, { name: 'Ann', description: 'Rows.' }),
    () => (ids.tom = s().loreEntriesModel.create({ name: 'Tom', novelId: 'novel' }).id),
    () => (ids.field = s().loreFieldsModel.create({ name: 'Side', type: 'dropdown', novelId: 'novel' }).id),
    ...['north', 'south', 'east'].map((label) => () => {
      // Stored under the label itself, so that later steps can speak of ids.north, ids.south and
      // ids.east.
      ids[label] = s().loreFieldSelectOptionsModel.create({ loreFieldId: ids.field!, label }).id;
    }),
    () =>
      s().loreEntriesModel.update(ids.ann!, {
        fields: { [ids.field!]: { select: { values: [ids.north!] } } },
      }),
    () => s().loreFieldSelectOptionsModel.remove(ids.south!),
    () => s().loreFieldsModel.reorderOptions(ids.field!, [ids.east!]),
    () => s().loreFieldSelectOptionsModel.update(ids.north!, { label: 'Upstream' }),
    () => s().loreFieldsModel.update(ids.field!, { name: 'Bank' }),
    () => s().scenesToLoreEntriesModel.create({ sceneId: 'dawn', loreEntryId: ids.ann! }),
    () => (ids.draft = s().labelsModel.create({ label: 'Draft', color: 'blue', position: 3 }).id),
    () => (ids.done = s().labelsModel.create({ label: 'Done', position: 5 }).id),
    () => s().scenesToLabelsModel.create({ sceneId: 'dawn', labelId: ids.draft! }),
    () => s().labelsModel.reorder([ids.done!, ids.draft!]),
    () => s().labelsModel.update(ids.draft!, { label: 'Rough' }),
    () => s().scenesModel.remove('noon'),
    () =>
      s().chaptersModel.move({
        chapterId: ids.chapter!,
        fromActId: ids.act!,
        toActId: 'act',
        fromOrder: [],
        toOrder: [ids.chapter!, 'chapter'],
      }),
    () =>
      s().scenesModel.move({
        sceneId: 'dusk',
        fromChapterId: 'chapter',
        toChapterId: ids.chapter!,
        fromOrder: ['dawn'],
        toOrder: ['dusk', ids.scene!],
      }),
    () => (ids.note = s().notesModel.create({ novelId: 'novel', content: paragraph('Ask Ann') }).id),
    () => s().notesModel.update(ids.note!, { name: 'Questions' }),
    () => s().notesModel.update(ids.note!, { content: paragraph('Ask Tom') }),
    () => s().notesModel.remove(ids.note!),
    () => s().scenesToLabelsModel.remove(`dawn:${ids.draft}`),
    () => s().scenesToLabelsModel.create({ sceneId: 'dusk', labelId: ids.draft! }),
    () => s().labelsModel.remove(ids.draft!),
    () => s().loreEntriesModel.remove(ids.ann!),
    () => s().loreFieldsModel.remove(ids.field!),
    () => s().actsModel.reorder('novel', [ids.act!, 'act']),
    () => s().chaptersModel.update('chapter', { title: 'Water again' }),
    () => s().chaptersModel.remove(ids.chapter!),
    () => s().novelsModel.update('novel', { structureMode: 'chapters_scenes' }),
    () => s().novelsModel.update('novel', { structureMode: 'scenes_only' }),
    () => s().scenesModel.update('dawn', { summary: 'Ann rows.' }),
  ];
  const stages = [];
  for (const work of day) {
    // Both are noted before the work is done: the rows to return to, and the number of entries
    // that stood then.
    stages.push({ before: rows(), steps: standing() });
    await work();
    pause();
    // One piece of work may record several entries, so the number only has to grow. The source of
    // the step serves as the message, which shows the one that failed.
    expect(standing(), work.toString()).toBeGreaterThan(stages.at(-1)!.steps);
  }
  // Hidden rows are included here, so the redo also has to reproduce what lies deleted at the end
  // of the day.
  const end = rows(false);

  // Everything from here on has to work from the stored log alone, as nothing remembered by the
  // first services is left.
  handles.sqlite.close();
  start();
  for (const { before, steps } of stages.reverse()) {
    // Runs until as many entries stand as before this piece of work, however many it has recorded.
    // Only visible rows are compared, because a creation that was undone may leave a hidden row
    // behind.
    while (standing() > steps) await story.history.undo();
    expect(rows()).toEqual(before);
  }
  expect(await story.history.undo()).toBeNull();
  // The redo answers null when nothing is left to make again, which ends the loop.
  while (await story.history.redo());
  expect(rows(false)).toEqual(end);
});

/**
 * The titles of the act and of the chapter, in this order. Before any change they are 'One' and
 * 'Water'.
 */
const titles = () =>
  ['act', 'chapter'].map((id) => (id === 'act' ? story.actsModel : story.chaptersModel).getOne(id)?.title);

test('undoing an entry takes back what was done to the same thing since, and redo makes it again in order', async () => {
  for (const title of ['B', 'C', 'D']) {
    story.actsModel.update('act', { title });
    pause();
  }
  story.chaptersModel.update('chapter', { title: 'Rain' });
  // The list begins with the latest entry: the chapter's 'Rain', then the act's 'D', 'C' and 'B'.
  const [, , c, b] = story.history.list();
  // Undoing 'C' has to take 'D' back with it, which leaves the act at 'B'. The chapter's rename is
  // newer too but concerns something else, so it stays.
  expect(await story.history.undo({ id: c!.id })).toMatchObject({ id: c!.id, undoneAt: expect.any(String) });
  expect(titles()).toEqual(['B', 'Rain']);
  // An entry that is already undone cannot be undone again, and 'B', which still stands, cannot be
  // made again. Both calls answer null and change nothing.
  expect(await story.history.undo({ id: c!.id })).toBeNull();
  expect(await story.history.redo({ id: b!.id })).toBeNull();

  // The older of the two undone entries comes first: 'C', then 'D'.
  await story.history.redo();
  expect(titles()).toEqual(['C', 'Rain']);
  await story.history.redo();
  expect(titles()).toEqual(['D', 'Rain']);
});

test('a group is undone and made again as one', async () => {
  const options = { undoGroupId: 'chat_message:1', source: 'chat_tool' } as const;
  story.actsModel.update('act', { title: 'Flood' }, options);
  const { id } = story.notesModel.create({ novelId: 'novel' }, options);
  story.chaptersModel.update('chapter', { title: 'Rain' }, options);
  pause();
  // One call takes back all three changes, although they concern an act, a note and a chapter.
  expect(await story.history.undo()).toMatchObject({ performedByChatTool: true });
  expect([titles(), story.notesModel.getOne(id)]).toEqual([['One', 'Water'], null]);
  await story.history.redo();
  // The note returns under its old id, so whatever refers to it still fits.
  expect([titles(), story.notesModel.getOne(id)?.id]).toEqual([['Flood', 'Rain'], id]);

  // Once one part of it has been changed anew, the whole can no longer be made again.
  await story.history.undo();
  // A new change to the act alone blocks the whole group. The chapter stays at 'Water', since
  // redoing only its part would leave the group half made.
  story.actsModel.update('act', { title: 'Drought' });
  expect(await story.history.redo()).toBeNull();
  expect(story.history.list({ status: 'redo' })).toEqual([]);
  expect(titles()).toEqual(['Drought', 'Water']);
});

test('what is renamed before and after a change of structure gets its first title back', async () => {
  const options = { undoGroupId: 'chat_message:4' };
  story.chaptersModel.update('chapter', { title: 'Rain' }, options);
  story.novelsModel.update('novel', { structureMode: 'chapters_scenes' }, options);
  story.chaptersModel.update('chapter', { title: 'Flood' }, options);
  // The title went from 'Water' to 'Rain', then the structure changed, then it became 'Flood'. The
  // two renames lie on either side of that change, and undoing the group has to pass all three to
  // end at 'Water'.
  await story.history.undo();
  expect(titles()).toEqual(['One', 'Water']);
});

test.each([
  ['act', 'chapters_scenes'],
  ['act', 'scenes_only'],
  ['chapter', 'scenes_only'],
] as const)(
  'a novel without any %s is as it was when a change to %s is undone',
  async (kind, structureMode) => {
    // The kind serves twice: it picks the model, as in actsModel, and it is also the id of the
    // thing to remove, 'act' or 'chapter'.
    story[`${kind}sModel`].remove(kind);
    pause();
    // Taken after the removal, so the state to return to is the novel that already lacks its act
    // or chapter.
    const before = rows();
    story.novelsModel.update('novel', { structureMode });
    const [act] = story.actsModel.list({ filter: { novelId: 'novel' } }).data;
    // The new structure may have left the act without a chapter. One is then created, as the scene
    // below needs a place.
    const chapterId = act!.chapters![0]?.id ?? story.chaptersModel.create({ actId: act!.id }).id;
    story.scenesModel.create({ chapterId, subtitle: 'Night' });
    const after = rows();
    // The second round shows that a redo leaves entries behind which can be undone once more with
    // the same result.
    for (let round = 0; round < 2; round += 1) {
      // Stops at one standing entry, the removal made at the start, which must not be undone here.
      while (standing() > 1) await story.history.undo();
      expect(rows()).toEqual(before);
      while (await story.history.redo());
      expect(rows()).toEqual(after);
    }
  },
);

test('two reorderings stay two steps when a scene has left the chapter in between', async () => {
  const { id: other } = story.chaptersModel.create({ actId: 'act' });
  // Keeps the new chapter apart from the group that follows. It belongs to the state which is
  // compared at the end.
  pause();
  const before = rows();
  const options = { undoGroupId: 'chat_message:3' };
  story.scenesModel.reorder('chapter', ['noon', 'dusk', 'dawn'], options);
  const places = {
    fromChapterId: 'chapter',
    toChapterId: other,
    fromOrder: ['noon', 'dawn'],
    toOrder: ['dusk'],
  };
  story.scenesModel.move({ sceneId: 'dusk', ...places }, options);
  // The two orders cover different scenes: the first lists noon, dusk and dawn, the second only
  // dawn and noon, as dusk has left. Joined into one step they could not be undone correctly
  // around the move between them.
  story.scenesModel.reorder('chapter', ['dawn', 'noon'], options);
  await story.history.undo();
  expect(rows()).toEqual(before);
});

test('a link to something that was undone before it stands in nobody’s way', async () => {
  const { id } = story.labelsModel.create({ label: 'Draft' });
  story.scenesToLabelsModel.create({ sceneId: 'dawn', labelId: id });
  const [, creation] = story.history.list();
  // The label goes first, out of its turn, while its link to the scene still stands. The next undo
  // then has to cope with a link whose label is already gone.
  await story.history.undo({ id: creation!.id });
  await story.history.undo();
  // Neither redo may fail, whichever of the two comes first. Only the label is checked afterwards,
  // not the link.
  while (await story.history.redo());
  expect(story.labelsModel.getOne(id)?.label).toBe('Draft');
});

test('a group of which one part cannot be undone stays as it is', async () => {
  const groupId = 'chat_message:2';
  // No step exists for the action 'scene.content', so this part is bound to fail. The cast is
  // needed because the types do not allow such an entry.
  const broken = { entityType: 'scene', entityId: 'dawn', actionType: 'scene.content', groupId } as never;
  story.undoHistoryModel.record(handles.db, broken);
  story.actsModel.update('act', { title: 'Flood' }, { undoGroupId: groupId });
  await expect(story.history.undo()).rejects.toThrow('Unsupported undo action: scene.content');
  // The rename in the same group could have been undone by itself, yet the act has to keep
  // 'Flood': a group is taken back as a whole or not at all.
  expect(titles()).toEqual(['Flood', 'Water']);
  // Two entries were recorded, but the list shows the group as one.
  expect(story.history.list()).toHaveLength(1);
});

test('undoing the rename of a deleted act brings the act back, in every structure mode', async () => {
  const { id } = story.actsModel.create({ novelId: 'novel', title: 'Two' });
  story.actsModel.update(id, { title: 'Flood' });
  pause();
  story.actsModel.remove(id);
  const [deletion, rename] = story.history.list();
  // The deletion is newer than the rename and still stands. Undoing the rename has to bring the
  // act back first, so that it can bear its old title.
  await story.history.undo({ id: rename!.id });
  expect(story.actsModel.getOne(id)?.title).toBe('Two');
  // The deletion counts as undone as well, although nobody asked for it by its id.
  expect(story.undoHistoryModel.getById(deletion!.id)?.undoneAt).not.toBeNull();
  // The first redo makes the rename again and the second the deletion, so the act is gone once
  // more.
  await story.history.redo();
  await story.history.redo();
  expect(story.actsModel.getOne(id)).toBeNull();

  story.novelsModel.update('novel', { structureMode: 'chapters_scenes' });
  // The same rename is undone again, now in a structure without acts of its own, and the act still
  // has to get its title back.
  await story.history.undo({ id: rename!.id });
  expect(story.actsModel.getOne(id)?.title).toBe('Two');
});

test('the text of a scene goes back and forth between its revisions, here or in the editor', async () => {
  // Writes the text and stores a revision of it, because undo and redo of a text move between
  // revisions.
  const write = (text: string) => {
    story.scenesModel.update('dawn', { content: paragraph(text) });
    story.sceneRevisionsModel.create({ sceneId: 'dawn', content: paragraph(text) });
    pause();
  };
  const text = () => JSON.stringify(story.scenesModel.getOne('dawn')?.content);
  for (const words of ['One.', 'Two.']) write(words);
  await story.history.undo();
  expect(text()).toContain('One.');
  await story.history.redo();
  expect(text()).toContain('Two.');

  const sync = (words: string) => {
    const content = paragraph(words);
    // The paragraph gets an id that the stored one does not have, so a revision has to be
    // recognized by its words.
    content.content![0]!.attrs = { id: 'new' };
    return story.history.syncSceneRevision({ sceneId: 'dawn', content })?.undoneAt;
  };
  // 'One.' marks the step to 'Two.' as undone. 'Three.' is in no revision yet and leaves it so,
  // and 'Two.' makes it stand again, which shows as null rather than a date.
  expect(['One.', 'Three.', 'Two.'].map(sync)).toEqual([expect.any(String), expect.any(String), null]);

  write('Three.');
  const stepsAfter = (words: string) => {
    sync(words);
    return standing();
  };
  // Three revisions have two steps between them. 'Two.' leaves one standing and 'One.' none; going
  // forward, 'Two.' gives one again and 'Three.' both.
  expect(['Two.', 'One.', 'Two.', 'Three.'].map(stepsAfter)).toEqual([1, 0, 1, 2]);
  // Nothing was written for this scene, so there is no step to move to.
  expect(story.history.syncSceneRevision({ sceneId: 'dusk', content: null })).toBeNull();
});

test('prompts come back through the service that keeps them', async () => {
  const { promptsModel, undoHistoryModel } = story;
  const change = { entityType: 'prompt', entityId: 'p' } as const;
  // The entry is recorded by hand, since the mocked prompts model writes nothing to the log.
  undoHistoryModel.record(handles.db, {
    ...change,
    actionType: 'prompt.delete',
    before: { id: 'p', name: 'Plot' },
  });
  await story.history.undo();
  // The snapshot has to arrive with its fields intact, and the options have to tell the service
  // that this write comes from an undo and is to skip the undo log.
  expect(promptsModel.restoreSnapshot).toHaveBeenCalledWith(
    expect.objectContaining({ id: 'p', name: 'Plot' }),
    expect.objectContaining({ source: 'undo', skipUndo: true }),
  );
  await story.history.redo();
  // Making the deletion again needs only the id, this time with 'redo' as its source.
  expect(promptsModel.remove).toHaveBeenCalledWith('p', expect.objectContaining({ source: 'redo' }));
});
