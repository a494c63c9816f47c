/*
 * Runs undo and redo through the services of a whole story, on a database file in a temporary
 * folder. Tests start from the same small novel, with the act `act`, the chapter `chapter` and the
 * scenes `dawn`, `noon` and `dusk`, which has no history yet. They change records, call
 * `story.undoHistory`, and compare the tables or what the services return with an earlier state.
 * Faked dates decide which changes may merge and which come first. Some tests build the story
 * again on the same data, to show that the stored history is enough without anything kept in
 * memory.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MutationOptions } from '#shared/records/common';
import type { AppliedChange } from '#shared/records/revisions';
import type { EntitySearchRequest } from '#shared/records/search';
import { insertSmallNovel, paragraph } from '../../../../test/support/small-novel';
import { readStoryRows } from '../../../../test/support/story-rows';
import { docToPlainText, type EditorDocument } from '../../../shared/documents/index';
import { buildStory } from '../../app/story';
import { type DatabaseHandles, openDatabase } from '../../storage/database';
import { applyMigrations } from '../../storage/migrations';

let folder: string;
let handles: DatabaseHandles;
let story: ReturnType<typeof buildStory>;

/**
 * Tests call this again after closing the database, as a restart of the program would. The file
 * stays the same, while what the services kept in memory, such as the time of the last undo, is
 * gone.
 */
function start() {
  handles = openDatabase(join(folder, 'story.db'));
  applyMigrations(handles.sqlite, resolve(import.meta.dirname, '../../../../resources/migrations'));
  story = buildStory(handles);
}

beforeEach(() => {
  // Timers stay real, so that services which wait for one are not held up. The clock itself moves
  // only when a test moves it.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T10:00:00.000Z') });
  folder = mkdtempSync(join(tmpdir(), 'undo-'));
  start();
  insertSmallNovel(handles.db, { dawn: 'Ann rowed out.', noon: 'Tom waited.', dusk: 'Ann came back.' });
});

afterEach(() => {
  // The database must be closed before its folder is deleted, since some systems refuse to remove
  // an open file.
  handles.sqlite.close();
  rmSync(folder, { recursive: true });
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * A minute is far longer than the two seconds within which changes without a group are merged, so
 * what follows a pause gets its own entry.
 */
const pause = () => vi.advanceTimersByTime(60_000);

const rows = (visibleOnly = true) => readStoryRows(handles.sqlite, visibleOnly);

/**
 * Counted in the table itself, because `list` is limited to 200 entries and leaves out some
 * actions.
 */
const countApplied = () =>
  handles.sqlite.prepare('select count(*) from undo_history where undone_at is null').pluck().get() as number;

test('every kind of change can be undone and redone step by step', async () => {
  const ids: Record<string, string> = {};
  const s = () => story;
  // Functions rather than calls, since many steps need ids that earlier ones have put into `ids`.
  // The order matters for the same reason: moving a step before the one that creates its record
  // would pass `undefined`.
  const day: (() => unknown)[] = [
    () => (ids.act = s().acts.create({ novelId: 'novel', title: 'Two' }).id),
    () => s().acts.update(ids.act!, { title: 'The flood' }),
    () => (ids.chapter = s().chapters.create({ actId: ids.act!, title: 'Rain' }).id),
    () => (ids.scene = s().scenes.create({ chapterId: ids.chapter!, subtitle: 'Clouds' }).id),
    () => s().scenes.update(ids.scene!, { summary: 'Tom and Ann talk.' }),
    () => s().scenes.update('dawn', { pov: { type: 'first_person' }, subtitle: 'Early' }),
    () => s().scenes.reorder('chapter', ['dusk', 'dawn', 'noon']),
    () => (ids.ann = s().loreEntries.create({ name: 'Anna', novelId: 'novel', type: 'character' }).id),
    () => s().loreEntries.update(ids.ann!, { name: 'Ann', description: 'Rows.' }),
    () => (ids.tom = s().loreEntries.create({ name: 'Tom', novelId: 'novel' }).id),
    () => (ids.field = s().loreFields.create({ name: 'Side', type: 'dropdown', novelId: 'novel' }).id),
    ...['north', 'south', 'east'].map((label) => () => {
      // Kept under the label, because later steps select `north`, delete `south` and move `east`.
      ids[label] = s().loreFieldSelectOptions.create({ loreFieldId: ids.field!, label }).id;
    }),
    () =>
      s().loreEntries.update(ids.ann!, {
        fields: { [ids.field!]: { select: { values: [ids.north!] } } },
      }),
    () => s().loreFieldSelectOptions.remove(ids.south!),
    () => s().loreFields.reorderOptions(ids.field!, [ids.east!]),
    () => s().loreFieldSelectOptions.update(ids.north!, { label: 'Upstream' }),
    () => s().loreFields.update(ids.field!, { name: 'Bank' }),
    () => s().scenesToLoreEntries.create({ sceneId: 'dawn', loreEntryId: ids.ann! }),
    () => (ids.draft = s().labels.create({ label: 'Draft', color: 'blue', position: 3 }).id),
    () => (ids.done = s().labels.create({ label: 'Done', position: 5 }).id),
    () => s().scenesToLabels.create({ sceneId: 'dawn', labelId: ids.draft! }),
    () => s().labels.reorder([ids.done!, ids.draft!]),
    () => s().labels.update(ids.draft!, { label: 'Rough' }),
    () => s().scenes.remove('noon'),
    () =>
      s().chapters.move({
        chapterId: ids.chapter!,
        fromActId: ids.act!,
        toActId: 'act',
        fromOrder: [],
        toOrder: [ids.chapter!, 'chapter'],
      }),
    () =>
      s().scenes.move({
        sceneId: 'dusk',
        fromChapterId: 'chapter',
        toChapterId: ids.chapter!,
        fromOrder: ['dawn'],
        toOrder: ['dusk', ids.scene!],
      }),
    () => (ids.note = s().notes.create({ novelId: 'novel', content: paragraph('Ask Ann') }).id),
    () => s().notes.update(ids.note!, { name: 'Questions' }),
    () => s().notes.update(ids.note!, { content: paragraph('Ask Tom') }),
    () => s().notes.remove(ids.note!),
    () => s().scenesToLabels.remove(`dawn:${ids.draft}`),
    () => s().scenesToLabels.create({ sceneId: 'dusk', labelId: ids.draft! }),
    () => s().labels.remove(ids.draft!),
    () => s().loreEntries.remove(ids.ann!),
    () => s().loreFields.remove(ids.field!),
    () => s().acts.reorder('novel', [ids.act!, 'act']),
    () => s().chapters.update('chapter', { title: 'Water again' }),
    () => s().chapters.remove(ids.chapter!),
    () => s().novels.update('novel', { structureMode: 'chapters_scenes' }),
    () => s().novels.update('novel', { structureMode: 'scenes_only' }),
    () => s().scenes.update('dawn', { summary: 'Ann rows.' }),
  ];
  const stages = [];
  for (const work of day) {
    // Taken before the work, so that each stage knows both the tables and the number of entries to
    // which undo must return.
    stages.push({ before: rows(), steps: countApplied() });
    await work();
    pause();
    // A step that leaves no entry would otherwise go unnoticed until much later. The source of the
    // function serves as the message, which tells the failing step.
    expect(countApplied(), work.toString()).toBeGreaterThan(stages.at(-1)!.steps);
  }
  const end = rows(false);

  // From here on, undo has to manage with what is stored, since the services that made the changes
  // no longer exist.
  handles.sqlite.close();
  start();
  // Backwards through the day. One piece of work may have made several entries, so undo is
  // repeated until the count is the one from before it.
  for (const { before, steps } of stages.reverse()) {
    while (countApplied() > steps) await story.undoHistory.undo();
    expect(rows()).toEqual(before);
  }
  expect(await story.undoHistory.undo()).toBeNull();
  // The loop has no body: `redo` returns null once nothing is left, which ends it.
  while (await story.undoHistory.redo());
  expect(rows(false)).toEqual(end);
});

const titles = () =>
  ['act', 'chapter'].map((id) => (id === 'act' ? story.acts : story.chapters).getOne(id)?.title);

test('the undo of an older entry includes later changes of the same scope, and redo repeats them in order', async () => {
  for (const title of ['B', 'C', 'D']) {
    story.acts.update('act', { title });
    pause();
  }
  story.chapters.update('chapter', { title: 'Rain' });
  // Newest first: the chapter, then the act's renames to D, C and B. So `c` leads from B to C, and
  // `b` from the first title to B.
  const [, , c, b] = story.undoHistory.list();
  // The rename to D started from C and is undone along with it, but the entry that was asked for
  // is returned. The chapter's rename is newer still, yet has another scope and stays.
  expect(await story.undoHistory.undo({ id: c!.id })).toMatchObject({
    id: c!.id,
    undoneAt: expect.any(String),
  });
  expect(titles()).toEqual(['B', 'Rain']);
  // An entry that is undone already cannot be undone again, and `b`, which is still in effect,
  // cannot be redone. Both calls return null and change nothing.
  expect(await story.undoHistory.undo({ id: c!.id })).toBeNull();
  expect(await story.undoHistory.redo({ id: b!.id })).toBeNull();

  // Undo went from D to C and gave C the later date. Redo starts with the latest date, so C comes
  // first and the titles return in their old order.
  await story.undoHistory.redo();
  expect(titles()).toEqual(['C', 'Rain']);
  await story.undoHistory.redo();
  expect(titles()).toEqual(['D', 'Rain']);
});

test('undo takes back a redone change before those that were made earlier', async () => {
  story.chapters.update('chapter', { title: 'Rain' });
  pause();
  await story.undoHistory.undo();
  story.acts.update('act', { title: 'Flood' });
  pause();
  const [{ id } = { id: '' }] = story.undoHistory.list({ status: 'redo' });
  // The chapter was renamed before the act, but its redo is now the last thing that was done, and
  // it is this that the next undo must take back.
  await story.undoHistory.redo({ id });
  // The restart shows that this order follows from stored dates and not from memory.
  handles.sqlite.close();
  start();
  await story.undoHistory.undo();
  expect(titles()).toEqual(['Flood', 'Water']);
});

test('a group is undone and redone as a whole', async () => {
  // Three changes of different kinds share this group, so a single undo or redo has to cover them
  // all.
  const options = { undoGroupId: 'chat_message:1', source: 'chat_tool' } as const;
  story.acts.update('act', { title: 'Flood' }, options);
  const { id } = story.notes.create({ novelId: 'novel' }, options);
  story.chapters.update('chapter', { title: 'Rain' }, options);
  pause();
  expect(await story.undoHistory.undo()).toMatchObject({ performedByChatTool: true });
  expect([titles(), story.notes.getOne(id)]).toEqual([['One', 'Water'], null]);
  await story.undoHistory.redo();
  expect([titles(), story.notes.getOne(id)?.id]).toEqual([['Flood', 'Rain'], id]);

  // After a new change of one of its records, the group can no longer be redone.
  await story.undoHistory.undo();
  // This touches the act alone, but what was undone together is redone as a whole or not at all.
  // The chapter's rename and the note therefore become invalid too.
  story.acts.update('act', { title: 'Drought' });
  expect(story.undoHistory.list({ status: 'redo' })).toEqual([]);
  expect(await story.undoHistory.redo()).toBeNull();
  expect(titles()).toEqual(['Drought', 'Water']);
});

test('mentions and search follow the texts in undo and redo', async () => {
  const inLore = {
    novelId: 'novel',
    mode: 'any_word',
    caseSensitive: true,
    sort: 'relevancy',
    entityTypes: ['lore'],
    chatBranchScope: 'all',
  } satisfies Omit<EntitySearchRequest, 'query'>;
  // Reads three things that are derived from the texts: the mentions of lore entries in scenes,
  // the search index of the novel, and the search for lore entries. An undo that restored only the
  // rows themselves would leave these behind.
  const found = () => [
    ...story.loreMatches.listAll().data.map(({ sceneId, matchedText }) => `${sceneId}: ${matchedText}`),
    ...['rowed', 'swam', 'waited'].map((query) => {
      const { documents } = story.novelSearchIndex.searchNovel({ novelId: 'novel', query });
      return `${query}: ${documents.map(({ sceneId }) => sceneId)}`;
    }),
    ...['Ann', 'Bea'].map(
      (query) => `${query}: ${story.entitySearch.search({ ...inLore, query }).lore.length}`,
    ),
  ];
  const { id } = story.loreEntries.create({ novelId: 'novel', name: 'Ann' });
  for (const scene of ['dawn', 'noon', 'dusk']) story.scenes.update(scene, { summary: 'On the river.' });
  // The mentions must be complete before the first reading, or the state after the undo would be
  // compared with a half-filled one.
  await story.mentions.rescanNovel('novel');
  pause();
  const before = found();
  const options = { undoGroupId: 'chat_message:5', source: 'chat_tool' } as const;
  story.scenes.update('dawn', { content: paragraph('Bea swam.') }, options);
  story.scenes.update('dawn', { content: paragraph('Ann swam, and Ann sank.') }, options);
  story.scenes.remove('noon', options);
  story.loreEntries.update(id, { name: 'Bea' }, options);
  // Renaming an entry updates its mentions later, so reading at once could miss the matches for
  // the new name.
  await story.loreEntries.whenMentionsUpdated();
  const after = found();
  // If the reply had changed nothing here, the two comparisons below would pass without proving
  // anything.
  expect(after).not.toEqual(before);

  await story.undoHistory.undo();
  expect(found()).toEqual(before);
  await story.undoHistory.redo();
  expect(found()).toEqual(after);
});

test('renames before and after a change of structure mode are both undone', async () => {
  const options = { undoGroupId: 'chat_message:4' };
  story.chapters.update('chapter', { title: 'Rain' }, options);
  // The two renames fit together, from Water to Rain and from Rain to Flood, and have the same
  // group. Merged, they would stand on one side of this change, whose undo resets titles, so
  // `findMergeable` stops at it.
  story.novels.update('novel', { structureMode: 'chapters_scenes' }, options);
  story.chapters.update('chapter', { title: 'Flood' }, options);
  await story.undoHistory.undo();
  expect(titles()).toEqual(['One', 'Water']);
});

test.each([
  ['act', 'chapters_scenes'],
  ['act', 'scenes_only'],
  ['chapter', 'scenes_only'],
] as const)(
  'a novel without any %s can be changed to %s, and the change can be undone completely',
  async (kind, structureMode) => {
    // Removes the novel's only act or chapter, so the change of mode finds nothing to build on.
    story[`${kind}s`].remove(kind);
    pause();
    const before = rows();
    story.novels.update('novel', { structureMode });
    const [act] = story.acts.list({ filter: { novelId: 'novel' } }).data;
    // The new mode may or may not have left a chapter in the act. One is created if needed, so
    // that the scene has a place in every case.
    const chapterId = act!.chapters![0]?.id ?? story.chapters.create({ actId: act!.id }).id;
    story.scenes.create({ chapterId, subtitle: 'Night' });
    const after = rows();
    // The second round shows that entries which were redone can be undone again with the same
    // result.
    for (let round = 0; round < 2; round += 1) {
      // One entry stays in effect, the removal at the start, since `before` was read after it.
      while (countApplied() > 1) await story.undoHistory.undo();
      expect(rows()).toEqual(before);
      while (await story.undoHistory.redo());
      expect(rows()).toEqual(after);
    }
  },
);

test('a lore text that a chat has changed can be undone after an undo in its editor, which has given ids to the new paragraphs', async () => {
  // Builds a stored document from pairs of paragraph id and words. An id of null stands for a
  // paragraph that has not been given one yet.
  const text = (...lines: [string | null, string][]) =>
    JSON.stringify({
      type: 'doc',
      content: lines.map(([id, words]) => ({
        type: 'paragraph',
        attrs: { id, textAlign: null },
        content: [{ type: 'text', text: words }],
      })),
    });
  const { id } = story.loreEntries.create({
    novelId: 'novel',
    name: 'Ann',
    description: text(['a', 'Rows.']),
  });
  pause();
  const chat = { source: 'chat_tool', undoGroupId: 'chat_message:1' } as const;
  story.loreEntries.update(id, { description: text([null, 'Gulls.'], ['a', 'Rows.']) }, chat);
  pause();
  // The editor has given the chat's paragraph the id `b`, and the writer has added a word to the
  // other one.
  story.loreEntries.update(id, { description: text(['b', 'Gulls.'], ['a', 'Rows. Sings.']) });
  const edit = { step: 'undo' } as const;
  // The words are again those that the chat has left, but the ids are not: the chat's entry ends
  // with null where the text now has `b`. An exact comparison would take this for a different text
  // and refuse to undo the reply.
  story.loreEntries.update(id, { description: text(['b', 'Gulls.'], ['a', 'Rows.']), edit });
  await story.undoHistory.undo();
  expect(story.loreEntries.getOne(id)!.description).not.toContain('Gulls.');
});

test('two reorderings are not merged if a scene has left the chapter in between', async () => {
  const { id: other } = story.chapters.create({ actId: 'act' });
  pause();
  const before = rows();
  const options = { undoGroupId: 'chat_message:3' };
  story.scenes.reorder('chapter', ['noon', 'dusk', 'dawn'], options);
  const places = {
    fromChapterId: 'chapter',
    toChapterId: other,
    fromOrder: ['noon', 'dawn'],
    toOrder: ['dusk'],
  };
  // The first order ends with three scenes, and the second begins with the two that are left. An
  // entry is merged only if it ends where the next change begins, so the orders stay on either
  // side of the move, and undo passes them one by one.
  story.scenes.move({ sceneId: 'dusk', ...places }, options);
  story.scenes.reorder('chapter', ['dawn', 'noon'], options);
  await story.undoHistory.undo();
  expect(rows()).toEqual(before);
});

test.each([
  ['lacks a scene', ['dusk', 'dawn']],
  ['names a deleted scene', ['lost', 'dusk', 'noon', 'dawn']],
])('an order that %s can be undone after a later change', async (_, order) => {
  // The row of the deleted scene remains known by its id, so the second case can name it in an
  // order.
  story.scenes.create({ id: 'lost', chapterId: 'chapter' });
  story.scenes.remove('lost');
  const before = rows();
  story.scenes.reorder('chapter', order);
  const after = rows();
  // The new scene joins a chapter whose order was incomplete or named a scene too many. Its undo
  // must lead exactly to the state after that order, and a second undo to the one before.
  story.scenes.create({ chapterId: 'chapter' });
  await story.undoHistory.undo();
  expect(rows()).toEqual(after);
  await story.undoHistory.undo();
  expect(rows()).toEqual(before);
});

test('a redo skips links to records that are still undone', async () => {
  const { id } = story.labels.create({ label: 'Draft' });
  story.scenesToLabels.create({ sceneId: 'dawn', labelId: id });
  const [, creation] = story.undoHistory.list();
  // Undone out of turn, so the label is gone first and the link second. Redo starts with the
  // latest undo and thus reaches the link while its label is still missing. It has to pass over it
  // without failing and go on to the label.
  await story.undoHistory.undo({ id: creation!.id });
  await story.undoHistory.undo();
  while (await story.undoHistory.redo());
  expect(story.labels.getOne(id)?.label).toBe('Draft');
});

test.each([
  ['a label', 'scenes_labels', ['scene.delete', 'label.delete']],
  ['a codex entry', 'scenes_to_lore_entries', ['scene.delete', 'lore.entry.delete']],
  ['two codex entries', 'lore_entries_relations', ['lore.entry.delete', 'lore.entry.delete']],
  ['a new label', 'scenes_labels', ['scene.label.assign', 'label.create']],
  ['a new codex entry', 'scenes_to_lore_entries', ['scene.lore.assign', 'lore.entry.create']],
])('the links of %s return with the second of both records, in either order', async (_, table, actions) => {
  const { id: labelId } = story.labels.create({ label: 'Draft' });
  const [ann, tom] = ['Ann', 'Tom'].map((name) => story.loreEntries.create({ novelId: 'novel', name }).id);
  story.scenesToLabels.create({ sceneId: 'dawn', labelId });
  story.scenesToLoreEntries.create({ sceneId: 'dawn', loreEntryId: ann! });
  // Written straight to the table, so the relation has no entry of its own. It can return only
  // through the deletions of the two lore entries.
  handles.sqlite.prepare('insert into lore_entries_relations values (?, ?, ?)').run(ann, tom, 'lore_entry');
  const read = () => rows()[table];
  const before = read();
  // The first three cases delete both records and then undo that. The other two undo everything
  // and then redo the creation and the assignment, so the same check runs in the other direction.
  const isDeletion = actions[0]!.endsWith('delete');
  if (isDeletion) {
    story.scenes.remove('dawn');
    story.labels.remove(labelId);
    for (const id of [ann, tom]) story.loreEntries.remove(id!);
  } else while (await story.undoHistory.undo());
  const direction = isDeletion ? 'undo' : 'redo';
  const steps = story.undoHistory
    .list({ status: direction, limit: 200 })
    .filter(({ actionType }) => actions.includes(actionType));
  expect(read()).toEqual([]);
  // The list is newest first, and the second pass goes through it from the oldest. Whichever
  // record returns first finds the other still missing, so the link has to wait for the second
  // one.
  for (const order of [steps, steps.toReversed()]) {
    for (const { id } of order) await story.undoHistory[direction]({ id });
    expect(read()).toEqual(before);
    // Takes both steps back again, so that the next order starts from the same state without
    // links.
    for (const { id } of steps.toReversed()) await story.undoHistory[isDeletion ? 'redo' : 'undo']({ id });
  }
});

test('a restored scene is linked again to an archived entry when the entry becomes active', async () => {
  const { id } = story.loreEntries.create({ novelId: 'novel', name: 'Ann' });
  story.scenesToLoreEntries.create({ sceneId: 'dawn', loreEntryId: id });
  const linked = () => story.scenes.getWithNovelAndLore('dawn')!.scenesToLoreEntries.length;
  // The entry becomes active again once by a new change and once by the undo of its archiving.
  // Both ways must find the link that could not be shown before.
  for (const bringBack of [
    () => story.loreEntries.update(id, { state: 'active' }),
    () => story.undoHistory.undo(),
  ]) {
    story.loreEntries.update(id, { state: 'archived' });
    pause();
    story.scenes.remove('dawn');
    await story.undoHistory.undo();
    // The scene is back, but its entry is still archived, so the link does not count yet.
    expect(linked()).toBe(0);
    await bringBack();
    expect(linked()).toBe(1);
    pause();
  }
});

test('a group stays unchanged if a part of it cannot be undone', async () => {
  const groupId = 'chat_message:2';
  // An action that undo does not support, forced past the types. It goes into the log directly, in
  // the same group as the rename that follows.
  const broken = { entityType: 'scene', entityId: 'dawn', actionType: 'scene.content', groupId } as never;
  story.undoLog.record(broken);
  story.acts.update('act', { title: 'Flood' }, { undoGroupId: groupId });
  // One part throws, so nothing of the group may remain undone. Otherwise the act would have its
  // old title back while its entry still counted as done.
  await expect(story.undoHistory.undo()).rejects.toThrow('Unsupported undo action: scene.content');
  expect(titles()).toEqual(['Flood', 'Water']);
  // The rename can still be undone. The unsupported entry is in the log too, but lists leave it
  // out.
  expect(story.undoHistory.list()).toHaveLength(1);
});

test('the undo of a rename restores a deleted act, or its chapters in a novel without acts', async () => {
  const { id } = story.acts.create({ novelId: 'novel', title: 'Two' });
  const chapter = story.chapters.create({ actId: id });
  pause();
  story.acts.update(id, { title: 'Flood' });
  pause();
  story.acts.remove(id);
  const [deletion, rename] = story.undoHistory.list();
  // A title cannot be given back to an act that is deleted. The deletion came later and concerns
  // the same act, so it is undone with the rename.
  await story.undoHistory.undo({ id: rename!.id });
  expect(story.acts.getOne(id)?.title).toBe('Two');
  expect(story.undoLog.getById(deletion!.id)?.undoneAt).not.toBeNull();
  // Two steps were undone, so two are needed to get back: the rename, then the deletion.
  await story.undoHistory.redo();
  await story.undoHistory.redo();
  expect(story.acts.getOne(id)).toBeNull();

  story.novels.update('novel', { structureMode: 'chapters_scenes' });
  await story.undoHistory.undo({ id: rename!.id });
  // Without acts, the novel keeps a single act row. The deleted act must not become a second one
  // beside it, but its chapter has to be visible again.
  expect(story.acts.list({ filter: { novelId: 'novel' } }).data).toHaveLength(1);
  expect(story.chapters.getOne(chapter.id)?.state).toBe('active');
});

test.each(['undo', 'redo'] as const)(
  'the %s of a move restores the chapter and the act to which the scene returns',
  async (direction) => {
    const { id: actId } = story.acts.create({ novelId: 'novel' });
    const { id: toChapterId } = story.chapters.create({ actId });
    const orders = { fromOrder: ['dawn', 'dusk'], toOrder: ['noon'] };
    story.scenes.move({ sceneId: 'noon', fromChapterId: 'chapter', toChapterId, ...orders });
    const [move] = story.undoHistory.list();
    pause();
    // Done before the act is removed, so that `noon` is back in its first chapter and does not
    // vanish with the second one.
    if (direction === 'redo') await story.undoHistory.undo();
    // Takes away the place to which the scene is about to return: the first act for the undo, the
    // new one for the redo. The chapter goes with its act, so both have to be restored.
    story.acts.remove(direction === 'undo' ? 'act' : actId);
    await story.undoHistory[direction]({ id: move!.id });
    const chapter = story.chapters.getOne(direction === 'undo' ? 'chapter' : toChapterId);
    expect(chapter?.scenes?.map(({ id }) => id)).toContain('noon');
  },
);

test('undo and redo move a scene between its revisions, and so does the undo of the editor', async () => {
  // A step in a scene's text leads from one stored revision to another, so changing the text alone
  // would not be enough here.
  const write = (text: string) => {
    story.scenes.update('dawn', { content: paragraph(text) });
    story.sceneRevisions.create({ sceneId: 'dawn', content: paragraph(text) });
    pause();
  };
  const text = () => JSON.stringify(story.scenes.getOne('dawn')?.content);
  for (const words of ['One.', 'Two.']) write(words);
  await story.undoHistory.undo();
  expect(text()).toContain('One.');
  await story.undoHistory.redo();
  expect(text()).toContain('Two.');

  const sync = (words: string) => {
    const content = paragraph(words);
    // The editor's paragraph ids need not be those of the stored revision. Texts have to be
    // recognised by what they say.
    content.content![0]!.attrs = { id: 'new' };
    return story.undoHistory.syncSceneRevision({ sceneId: 'dawn', content })?.undoneAt;
  };
  // `One.` undoes the second step. `Three.` is not stored yet, and the entry returned for it is
  // still an undone one. `Two.` redoes the step, which clears its date.
  expect(['One.', 'Three.', 'Two.'].map(sync)).toEqual([expect.any(String), expect.any(String), null]);

  write('Three.');
  const stepsAfter = (words: string) => {
    sync(words);
    return countApplied();
  };
  // Three steps are in effect. Each text moves the history to the step that ends with it: back by
  // one, back by one more, then forward twice.
  expect(['Two.', 'One.', 'Two.', 'Three.'].map(stepsAfter)).toEqual([2, 1, 2, 3]);
  expect(story.undoHistory.syncSceneRevision({ sceneId: 'dusk', content: null })).toBeNull();
});

test.each([
  ['loreEntries', { novelId: 'novel', name: 'Ann' }, { description: 'Rows.' }],
  ['loreFields', { novelId: 'novel', name: 'Side', type: 'line' }, { name: 'Bank' }],
  ['labels', { label: 'Draft' }, { label: 'Rough' }],
  ['prompts', { name: 'Plot', type: 'chat' }, { name: 'Plan' }],
] as const)('%s come back as they stood when their creation was undone', async (kind, input, change) => {
  // The four services take different inputs, so they are reduced to the three methods that the
  // test needs.
  const service = story[kind] as unknown as {
    create(input: object): { id: string };
    update(id: string, patch: object): unknown;
    getOne(id: string): object | null;
  };
  const { id } = service.create(input);
  pause();
  await service.update(id, change);
  const [, creation] = story.undoHistory.list();
  await story.undoHistory.undo({ id: creation!.id });
  // Undoing a creation may archive the record instead of removing it, so either result counts as
  // gone.
  expect(service.getOne(id)).toSatisfy((left) => !left || left.state === 'archived');
  // A single redo is enough: the record returns with the later change that it had when its
  // creation was undone, not as it was first created.
  await story.undoHistory.redo();
  expect(service.getOne(id)).toMatchObject(change);
});

test('the undo of an old rename restores a deleted label on all its scenes', async () => {
  const { id: labelId } = story.labels.create({ label: 'Draft' });
  story.scenesToLabels.create({ sceneId: 'dawn', labelId });
  pause();
  story.labels.update(labelId, { label: 'Rough' });
  // Assigned after the rename, so the link is newer than the entry that will be undone. It must
  // return with the label all the same.
  story.scenesToLabels.create({ sceneId: 'noon', labelId });
  pause();
  story.labels.remove(labelId);
  const rename = story.undoHistory.list().find(({ actionType }) => actionType === 'label.update');
  // The later deletion is undone along with the rename, and with it come both links and the old
  // name.
  await story.undoHistory.undo({ id: rename!.id });
  expect(story.labels.buildSnapshot(labelId)).toMatchObject({
    label: 'Draft',
    sceneLinks: [{ sceneId: 'dawn' }, { sceneId: 'noon' }],
  });
});

test('the undo of an old rename restores a deleted field with its options', async () => {
  const { id } = story.loreFields.create({ novelId: 'novel', name: 'Side', type: 'dropdown' });
  story.loreFieldSelectOptions.create({ loreFieldId: id, label: 'North' });
  story.loreFields.update(id, { name: 'Bank' });
  story.loreFields.remove(id);
  const rename = story.undoHistory.list().find(({ actionType }) => actionType === 'lore.field.update');
  // The deletion has taken the option along with the field, so undoing it on the way to the old
  // name must bring back both.
  await story.undoHistory.undo({ id: rename!.id });
  expect(story.loreFields.getOne(id)).toMatchObject({ name: 'Side', selectOptions: [{ label: 'North' }] });
});

test('the redo of a creation keeps the later changes of an entry that is restored already', async () => {
  const { id } = story.loreEntries.create({ novelId: 'novel', name: 'Ann' });
  story.loreEntries.update(id, { description: 'Rows.' });
  story.loreEntries.remove(id);
  const creation = story.undoHistory.list().find(({ actionType }) => actionType === 'lore.entry.create');
  await story.undoHistory.undo({ id: creation!.id });
  await story.undoHistory.undo();
  // The entry exists again at this point. Repeating the creation must not write its first state
  // over it, which had no description.
  await story.undoHistory.redo({ id: creation!.id });
  expect(story.loreEntries.getOne(id)?.description).toBe('Rows.');
});

test('the undo of an old order does not move chapters back from another act', async () => {
  const [two, three] = ['Two', 'Three'].map((title) => story.chapters.create({ actId: 'act', title }).id);
  const { id: other } = story.acts.create({ novelId: 'novel' });
  story.chapters.reorder('act', [three!, two!, 'chapter']);
  pause();
  const orders = { fromOrder: [three!, 'chapter'], toOrder: [two!] };
  story.chapters.move({ chapterId: two!, fromActId: 'act', toActId: other, ...orders });
  const reorder = story.undoHistory.list().find(({ actionType }) => actionType === 'chapter.reorder');
  // Before the reordering the act held `chapter`, Two and Three. Two has since moved to the other
  // act and has to stay there, so the old order applies to the remaining two.
  await story.undoHistory.undo({ id: reorder!.id });
  const chaptersOf = (id: string) => story.acts.getOne(id)?.chapters?.map((chapter) => chapter.id);
  expect([chaptersOf('act'), chaptersOf(other)]).toEqual([['chapter', three], [two]]);
});

// Every case makes two changes and then undoes the first of them out of turn, by its id, before
// the rest. The record may by then hold a chapter or scene that was moved into it, or lie in one
// that was deleted later.
test.each<[picked: string, work: (() => unknown)[]]>([
  [
    'novel.structureMode',
    [
      () => story.novels.update('novel', { structureMode: 'chapters_scenes' }),
      () => story.chapters.remove('chapter'),
    ],
  ],
  ['scene.delete', [() => story.scenes.remove('noon'), () => story.chapters.remove('chapter')]],
  ['scene.delete', [() => story.scenes.remove('noon'), () => story.acts.remove('act')]],
  [
    'act.create',
    [
      () => story.acts.create({ novelId: 'novel' }),
      () => {
        // The new act is the second in the list, after the one of the small novel.
        const toActId = story.acts.list().data[1]!.id;
        const orders = { fromOrder: [], toOrder: ['chapter'] };
        story.chapters.move({ chapterId: 'chapter', fromActId: 'act', toActId, ...orders });
      },
    ],
  ],
  [
    'chapter.create',
    [
      () => story.chapters.create({ actId: 'act' }),
      () => {
        const toChapterId = story.chapters.list().data[1]!.id;
        const orders = { fromOrder: ['dawn', 'dusk'], toOrder: ['noon'] };
        story.scenes.move({ sceneId: 'noon', fromChapterId: 'chapter', toChapterId, ...orders });
      },
    ],
  ],
])('no text is lost when %s is undone before later changes', async (picked, work) => {
  const before = rows();
  for (const step of work) {
    step();
    pause();
  }
  const entry = story.undoHistory.list().find(({ actionType }) => actionType === picked);
  await story.undoHistory.undo({ id: entry!.id });
  // Whatever the first undo had to skip or leave in place, the remaining ones must still lead back
  // to the rows from the start.
  while (await story.undoHistory.undo());
  expect(rows()).toEqual(before);
});

test('a redone change of structure mode can be undone together with later changes', async () => {
  story.novels.update('novel', { structureMode: 'chapters_scenes' });
  await story.undoHistory.undo();
  const { id: actId } = story.acts.create({ novelId: 'novel', title: 'Two' });
  story.chapters.create({ actId, title: 'Rain' });
  pause();
  const before = rows();
  // Creating an act and a chapter has another scope, so the undone change of mode was still
  // waiting. It now meets records that did not exist when it was first made.
  const made = await story.undoHistory.redo();
  expect(story.acts.getOne(actId)).toBeNull();
  // The redo has removed the second act. Undoing it must therefore bring back that act and its
  // chapter, which the first undo had no reason to know.
  await story.undoHistory.undo({ id: made!.id });
  expect(rows()).toEqual(before);
});

test('a chapter stays visible when its move out of an act is undone after the novel has lost its acts', async () => {
  const { id: actId } = story.acts.create({ novelId: 'novel' });
  const { id: chapterId } = story.chapters.create({ actId });
  const orders = { fromOrder: [], toOrder: ['chapter', chapterId] };
  story.chapters.move({ chapterId, fromActId: actId, toActId: 'act', ...orders });
  const [move] = story.undoHistory.list();
  story.novels.update('novel', { structureMode: 'chapters_scenes' });
  // The undo would put the chapter back into an act that the novel no longer has. Left there, it
  // could not be seen any more.
  await story.undoHistory.undo({ id: move!.id });
  expect(story.chapters.getOne(chapterId)?.state).toBe('active');
});

test('the writer’s changes during a reply that changed the structure mode survive undo and redo', async () => {
  const ofReply = { source: 'chat_tool', undoGroupId: 'reply' } as const;
  story.novels.update('novel', { structureMode: 'chapters_scenes' }, ofReply);
  story.chapters.update('chapter', { title: 'Rain' }, ofReply);
  // Made by the writer between two changes of the reply and without its group. It follows at once,
  // but a change without a group is not merged into one of another author.
  story.chapters.update('chapter', { title: 'Snow' });
  story.notes.create({ novelId: 'novel', name: 'Weather' }, ofReply);
  const end = rows();
  pause();
  // The mode and the titles depend on each other, so this checks that the writer's `Snow`, too,
  // stands again at the end and not the reply's `Rain`.
  while (await story.undoHistory.undo());
  while (await story.undoHistory.redo());
  expect(rows()).toEqual(end);
});

test('a reply is undone and redone below a later one that has written the same summary', async () => {
  for (const changes of [{ summary: 'Rain.' }, { summary: 'Snow.', subtitle: 'Winter' }]) {
    const reply = { undoGroupId: `chat_message:${changes.summary}`, source: 'chat_tool' } as const;
    story.scenes.update('dawn', changes, reply);
    pause();
  }
  const first = story.undoHistory.list().at(-1);
  const end = rows();
  // Both replies have set the summary. Undoing and redoing the older one must end with `Snow.`
  // again and not with its own `Rain.`.
  await story.undoHistory.undo({ id: first!.id });
  await story.undoHistory.redo({ id: first!.id });
  expect(rows()).toEqual(end);
});

test('a reply that deletes something ends the sentence that is being typed only if it stands there', async () => {
  const reply = { undoGroupId: 'chat_message:1', source: 'chat_tool' } as const;
  const type = (text: string) => {
    const { updatedAt } = story.scenes.getOne('dawn')!;
    story.scenes.update('dawn', { content: paragraph(text), edit: { knownDate: updatedAt } });
  };
  // Left out of the history, so that the count below shows the deletion alone.
  const { id } = story.notes.create({ novelId: 'novel', name: 'Boats' }, { skipUndo: true });
  type('Ann rowed');
  story.notes.remove(id, reply);
  // The deleted note has nothing to do with the scene, so the sentence is still open and has no
  // entry yet.
  expect(story.undoHistory.list()).toHaveLength(1);
  type('Ann rowed out at five.');
  const before = rows();
  // This time the reply deletes the scene in which the writer is typing. The words have to be
  // stored first, or undoing the reply could not return to them.
  story.scenes.remove('dawn', reply);
  story.sceneRevisions.storeTyped();
  await story.undoHistory.undo();
  // The note was deleted by the same reply, before `before` was read. It comes back too, so the
  // notes are not compared.
  expect(rows()).toEqual({ ...before, notes: expect.anything() });
});

test('the second try of a reply can be redone, although it has replaced the first', async () => {
  const reply = { undoGroupId: 'chat_message:1', source: 'chat_tool' } as const;
  for (const title of ['Rain', 'Snow']) {
    story.chapters.update('chapter', { title }, reply);
    story.acts.update('act', { title }, reply);
    pause();
    // Each try is undone before the next begins. The changes of the second make the first
    // impossible to redo, although both have the same group id.
    await story.undoHistory.undo();
    pause();
  }
  await story.undoHistory.redo();
  expect(titles()).toEqual(['Snow', 'Snow']);
});

test.each([true, false])(
  'the first words typed in an imported scene can be undone, although a reply changes the novel meanwhile (this scene: %s)',
  async (changesThisScene) => {
    const reply = { undoGroupId: 'chat_message:1', source: 'chat_tool' } as const;
    const { content } = story.scenes.getOne('dawn')!;
    // Stores the scene's own text as a revision, so that the first typed words have one to return
    // to.
    story.sceneRevisions.create({ sceneId: 'dawn', content });
    const before = rows();
    const write = (words: string, options?: typeof reply) => {
      // Typed words name the date of the text on which they build. The reply writes without it.
      const edit = options ? {} : { knownDate: story.scenes.getOne('dawn')!.updatedAt };
      story.scenes.update('dawn', { content: paragraph(words), edit }, options);
    };
    write('Ann rowed out at');
    story.scenes.update('noon', { content: paragraph('Rain.') }, reply);
    // The sentence goes on after the reply has changed another scene. In the first case the reply
    // itself writes these words, in the second the writer does.
    write('Ann rowed out at five.', changesThisScene ? reply : undefined);
    story.sceneRevisions.storeTyped();
    while (await story.undoHistory.undo());
    expect(rows()).toEqual(before);
  },
);

test('typed words that depend on a reply are undone and redone together with it', async () => {
  const reply = { undoGroupId: 'chat_message:1', source: 'chat_tool' } as const;
  const text = () => docToPlainText(story.scenes.getOne('dawn')!.content as EditorDocument);
  const write = (words: string, options?: typeof reply) =>
    story.scenes.update('dawn', { content: paragraph(words) }, options);
  write('Rain.', reply);
  write('Rains.');
  story.sceneRevisions.create({ sceneId: 'dawn', content: paragraph('Rains.') });
  write('Rains. The end.', reply);
  // The writer's `Rains.` builds on the reply's `Rain.`, and the reply's last text builds on that.
  // No part can be taken out alone, so one undo goes back to the text before all three.
  await story.undoHistory.undo();
  expect(text()).toBe('Ann rowed out.');
  await story.undoHistory.redo();
  // One redo must bring back all of it, with nothing left over that would have to be redone
  // separately.
  expect([text(), story.undoHistory.list({ status: 'redo' })]).toEqual(['Rains. The end.', []]);
});

test.each(['scenes', 'notes'] as const)(
  'a later change in %s is redone with the earlier ones on which it builds, and each can be undone again',
  async (kind) => {
    const id = kind === 'scenes' ? 'dawn' : story.notes.create({ novelId: 'novel' }).id;
    const text = () => docToPlainText(story[kind].getOne(id)!.content as EditorDocument);
    const write = (words: string, options?: MutationOptions) => {
      story[kind].update(id, { content: paragraph(words) as never }, options);
      // The entry of a note holds both texts itself, while that of a scene refers to revisions,
      // which have to be stored.
      if (kind === 'scenes') story.sceneRevisions.create({ sceneId: id, content: paragraph(words) }, options);
      pause();
    };
    write('One.');
    write('Two.');
    write('Three.', { undoGroupId: 'chat_message:1', source: 'chat_tool' });
    write('Four.');
    const [fourth, third, second] = story.undoHistory.list();
    // The undo of the second change takes the third and fourth with it. Redoing either of those by
    // its id requires the ones before it, and what is still missing after that follows step by
    // step.
    for (const later of [fourth, third]) {
      await story.undoHistory.undo({ id: second!.id });
      expect(text()).toBe('One.');
      await story.undoHistory.redo({ id: later!.id });
      while (await story.undoHistory.redo());
      expect(text()).toBe('Four.');
    }
    // The changes were undone and redone together, but they remain separate entries. Each undo
    // must stop at the text before one of them.
    for (const words of ['Three.', 'Two.', 'One.']) {
      await story.undoHistory.undo();
      expect(text()).toBe(words);
    }
  },
);

test.each(['scenes', 'notes'] as const)(
  'words in %s that were undone in the editor one after another can be redone and undone in the same order',
  async (kind) => {
    const id = kind === 'scenes' ? 'dawn' : story.notes.create({ novelId: 'novel' }).id;
    const text = () => docToPlainText(story[kind].getOne(id)!.content as EditorDocument);
    const write = (words: string, step?: 'undo') => {
      const knownDate = story[kind].getOne(id)!.updatedAt;
      story[kind].update(id, { content: paragraph(words) as never, edit: { knownDate, step } });
      pause();
    };
    write('One.');
    // Ends the first sentence, so that the words typed next form a step of their own.
    story.sceneRevisions.storeTyped();
    pause();
    write('One. Two. Three. Four.');
    const texts = ['One.', 'One. Two.', 'One. Two. Three.', 'One. Two. Three. Four.'];
    // The editor goes back in smaller steps than the history, which knows the three sentences as
    // one. The stops in between have to become steps, or the redo below would jump to the full
    // text at once.
    for (const words of texts.slice(0, 3).toReversed()) write(words, 'undo');
    for (const words of texts.slice(1)) {
      await story.undoHistory.redo({ by: 'key' });
      expect(text()).toBe(words);
    }
    // The redone steps must lead back through the same texts, although they all began as one
    // stretch of typing.
    for (const words of texts.slice(0, 3).toReversed()) {
      await story.undoHistory.undo({ by: 'key' });
      expect(text()).toBe(words);
    }
  },
);

test.each(['scenes', 'notes'] as const)(
  'after a word was cut from the first text in %s and pasted back, undo can stop in between and leads to that text',
  async (kind) => {
    const first = paragraph('Ann rowed out.');
    const id = kind === 'scenes' ? 'dawn' : story.notes.create({ novelId: 'novel', content: first }).id;
    if (kind === 'scenes') story.sceneRevisions.create({ sceneId: id, content: first });
    // The novel was imported.
    handles.sqlite.exec('delete from undo_history');
    const text = () => docToPlainText(story[kind].getOne(id)!.content as EditorDocument);
    const write = (words: string, step?: 'undo' | 'redo') => {
      const knownDate = story[kind].getOne(id)!.updatedAt;
      const content = paragraph(words);
      // The stored text may lack this id or have another one, so the same words come back from the
      // editor as a slightly different document.
      content.content![0]!.attrs = { id: 'set by the editor' };
      story[kind].update(id, { content: content as never, edit: { knownDate, step } });
      pause();
    };
    // The words are those already stored and only the paragraph id is new, which is no change to
    // undo.
    write('Ann rowed out.', 'undo');
    expect(countApplied()).toBe(0);
    write('Ann out.', 'undo');
    write('Ann rowed out.', 'redo');
    write('Ann rowed out. It rained.');
    // Undo passes the same stops backwards. The text is the same before the cut and after the
    // paste, yet the stop between them must not be skipped, nor the first text taken for the later
    // one.
    for (const words of ['Ann rowed out.', 'Ann out.', 'Ann rowed out.']) {
      await story.undoHistory.undo();
      expect(text()).toBe(words);
    }
    expect(await story.undoHistory.undo()).toBeNull();
  },
);

test('the redo key brings back a change that was undone before a word was cut, pasted back and undone in a text', async () => {
  story.sceneRevisions.create({ sceneId: 'dawn', content: paragraph('Ann rowed out.') });
  handles.sqlite.exec('delete from undo_history');
  story.chapters.update('chapter', { title: 'Rain' });
  pause();
  // Keeps the id of the undone rename, which the redo key will ask for after the scene has been
  // edited.
  const { id } = (await story.undoHistory.undo())!;
  for (const [words, step] of [
    ['Ann out.', 'undo'],
    ['Ann rowed out.', 'redo'],
  ] as const) {
    pause();
    const knownDate = story.scenes.getOne('dawn')!.updatedAt;
    story.scenes.update('dawn', { content: paragraph(words), edit: { knownDate, step } });
  }
  // The scene's text has ended where it began, so it must not keep the key from redoing the older
  // change. The act's title plays no part here.
  await story.undoHistory.redo({ id, by: 'key' });
  expect(titles()).toEqual([expect.anything(), 'Rain']);
});

test('a sentence stays one step if the summary of an accepted text arrives while it is typed', async () => {
  const text = () => docToPlainText(story.scenes.getOne('dawn')!.content as EditorDocument);
  const write = (words: string, applied?: AppliedChange) => {
    const knownDate = story.scenes.getOne('dawn')!.updatedAt;
    story.scenes.update('dawn', { content: paragraph(words) as never, edit: { knownDate, applied } });
    vi.advanceTimersByTime(2000);
  };
  write('The river rose.', {
    source: 'ai',
    undoGroupId: 'accepted',
    textBefore: paragraph('Ann rowed out.'),
  });
  write('The river rose. Ann');
  // The summary belongs to the accepted text but arrives in the middle of the next sentence. A
  // change recorded as late does not call `beforeRecord`, so it does not cut the sentence in two.
  story.scenes.update('dawn', { summary: 'It rains.', __undoGroupId: 'accepted', edit: { isLate: true } });
  write('The river rose. Ann waited.');
  story.sceneRevisions.storeTyped();
  // The sentence was stored in two writes, with the summary between them, and still goes in one
  // step. The accepted text is the next one.
  await story.undoHistory.undo();
  expect(text()).toBe('The river rose.');
  await story.undoHistory.undo();
  expect(text()).toBe('Ann rowed out.');
});

test('text that was stored with a new note can be undone in the editor and redone', async () => {
  const { id } = story.notes.create({ novelId: 'novel', content: paragraph('One.') as never });
  pause();
  const text = () => docToPlainText(story.notes.getOne(id)!.content as EditorDocument);
  const write = (words: string, step?: 'undo') => {
    story.notes.update(id, { content: paragraph(words) as never, edit: { step }, __undoGroupId: 'typing' });
    pause();
  };
  write('One. Two.');
  // The note was created with `One.` already in it, but the editor can go back further, to a text
  // that was never stored. It becomes a stop of its own.
  for (const words of ['One.', 'On']) write(words, 'undo');
  const steps = { redo: ['One.', 'One. Two.'], undo: ['One.', 'On'] };
  // Going back and forth twice shows that the new stops keep their order after a redo as well.
  for (const direction of ['redo', 'undo', 'redo'] as const)
    for (const words of steps[direction]) {
      await story.undoHistory[direction]();
      expect(text()).toBe(words);
    }
});

test('permanently deleted records do not prevent the undo of earlier changes', async () => {
  story.chapters.update('chapter', { title: 'Rain' });
  story.acts.create({ novelId: 'novel' });
  pause();
  story.novels.update('novel', { structureMode: 'chapters_scenes' });
  const [, creation] = story.undoHistory.list();
  // The new act is empty and the novel no longer has acts, so undoing its creation can remove it
  // for good. The two undos that follow must get past the missing row, to the change of mode and
  // the rename.
  await story.undoHistory.undo({ id: creation!.id });
  await story.undoHistory.undo();
  await story.undoHistory.undo();
  expect(titles()).toEqual(['One', 'Water']);
});

test('an undo gives records a newer date even after the clock was set back', async () => {
  const note = story.notes.create({ novelId: 'novel', name: 'Oars' });
  const entry = story.loreEntries.create({ novelId: 'novel', name: 'Ann' });
  const dates = () =>
    [story.scenes.getOne('dawn'), story.notes.getOne(note.id), story.loreEntries.getOne(entry.id)].map(
      (row) => Date.parse(row!.updatedAt),
    );
  pause();
  story.scenes.update('dawn', { summary: 'Fog.' });
  story.notes.update(note.id, { name: 'Two oars' });
  story.loreEntries.update(entry.id, { name: 'Anna' });
  const shown = dates();
  // A day before the changes, so dates taken from the clock alone would be older than the ones
  // already shown.
  vi.setSystemTime(new Date('2026-02-28T10:00:00.000Z'));
  for (let step = 0; step < 3; step += 1) await story.undoHistory.undo();
  expect(story.loreEntries.getOne(entry.id)?.name).toBe('Ann');
  // Every record must have moved forward in time, since its content has changed once more,
  // whatever the clock says.
  expect(dates().map((date, index) => date > shown[index]!)).toEqual([true, true, true]);
});

test('redo works after the clock was set back, until another change is made', async () => {
  story.scenes.update('dawn', { summary: 'Fog.' });
  pause();
  story.scenes.update('noon', { summary: 'Rain.' });
  vi.setSystemTime(new Date('2026-02-28T10:00:00.000Z'));
  const summaries = () => ['dawn', 'noon'].map((id) => story.scenes.getOne(id)!.summary);
  // Asks for the entry at the top of the redo list, as the key does, instead of leaving the choice
  // to `redo`.
  const redoKey = () => {
    const [{ id } = { id: '' }] = story.undoHistory.list({ status: 'redo' });
    return story.undoHistory.redo({ id, by: 'key' });
  };
  for (let step = 0; step < 2; step += 1) await story.undoHistory.undo();
  for (let step = 0; step < 2; step += 1) await redoKey();
  expect(summaries()).toEqual(['Fog.', 'Rain.']);
  await story.undoHistory.undo();
  // This concerns another scene than the undone change, so the log does not make that one invalid.
  // The key must still leave `noon` without its summary, because something new was written after
  // the undo.
  story.scenes.update('dawn', { summary: 'Mist.' });
  await redoKey();
  expect(summaries()).toEqual(['Mist.', null]);
});

test('an undone text that was overwritten does not return in further undos', async () => {
  const { id } = story.loreEntries.create({ novelId: 'novel', name: 'Ann' });
  for (const summary of ['One.', 'Two.', 'Three.']) {
    pause();
    story.scenes.update('dawn', { summary });
    story.loreEntries.update(id, { name: summary });
  }
  pause();
  // Three summaries and three names are six steps, which leaves just the creation of the entry in
  // effect.
  for (let step = 0; step < 6; step += 1) await story.undoHistory.undo();
  // Both new changes start from the oldest state, not from `Three.`. Their undo must lead back
  // there and must not bring up a text that was undone before.
  story.scenes.update('dawn', { summary: 'New.' });
  story.loreEntries.update(id, { state: 'archived' });
  await story.undoHistory.undo();
  expect(story.loreEntries.getOne(id)).toMatchObject({ name: 'Ann', state: 'active' });
  await story.undoHistory.undo();
  expect(story.scenes.getOne('dawn')?.summary).toBeNull();
  // The creation of the lore entry is again the only one in effect, so neither undo has touched
  // older steps or revived any.
  expect(countApplied()).toBe(1);
});

test('words typed after an undo keep their time and place in the history, although the program closed at once', async () => {
  story.sceneRevisions.create({ sceneId: 'dawn', content: paragraph('Ann rowed out.') });
  const date = story.scenes.getOne('dawn')!.updatedAt;
  story.acts.update('act', { title: 'The flood' });
  story.chapters.update('chapter', { title: 'Rain' });
  pause();
  await story.undoHistory.undo();
  pause();
  const content = paragraph('Ann rowed out. It rained.');
  // The words are in the scene, but nothing has stored them as a step yet, since `storeTyped` is
  // not called.
  const { updatedAt } = story.scenes.update('dawn', { content, edit: { knownDate: date } });
  pause();
  // A new story on the same data stands for the next start of the program. It has to find the
  // words that were left without an entry.
  story = buildStory(handles);
  const [typed, renamed] = story.undoHistory.list();
  // The entry must carry the time of typing, not that of the restart a minute later. The rename of
  // the chapter is still undone, so the act's comes next in the list.
  expect(typed).toMatchObject({ entityId: 'dawn', createdAt: updatedAt });
  expect(renamed).toMatchObject({ entityId: 'act' });
});

test('changes of a new column can be undone', async () => {
  // The story was built before the column existed. The two triggers are dropped and the story is
  // built again, so that what it sets up can take the new column into account.
  handles.sqlite.exec('drop trigger written_lore_entries_update; drop trigger written_lore_entries_delete');
  handles.sqlite.exec("alter table lore_entries add column voice text default ''");
  story = buildStory(handles);
  const { id } = story.loreEntries.create({ novelId: 'novel', name: 'Ann' });
  // Set by SQL, since the services do not know this column. The undo of the deletion must restore
  // the row with it, or the value would silently fall back to the default.
  handles.sqlite.prepare("update lore_entries set voice = 'low' where id = ?").run(id);
  story.loreEntries.remove(id);
  await story.undoHistory.undo();
  expect(handles.sqlite.prepare('select voice from lore_entries').pluck().get()).toBe('low');
});
