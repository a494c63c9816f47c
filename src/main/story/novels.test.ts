/*
 * Checks novels as a whole: what is created with them, how a change of structure mode moves their
 * acts, chapters and scenes, and how they are deleted together with their records. Each test
 * starts from a new database and the models built on it, held in `world`. Deletion has two stages
 * that the tests observe separately: `remove` hides the novel at once, and `finishRemovals` later
 * deletes its records. Several tests compare complete table contents or row counts, so a change
 * that leaves a row behind makes them fail.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { eq } from 'drizzle-orm';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { buildStory } from '../app/story';
import { openDatabase } from '../storage/database';
import { DeferredLogger } from '../storage/logging';
import {
  actsTable,
  chaptersTable,
  chatConversationsTable,
  loreEntriesRelations,
  loreEntriesTable,
  loreFieldsTable,
  loreMatchesTable,
  notesTable,
  novelPreferencesTable,
  scenesTable,
  scenesToLoreEntries,
} from '../storage/schema';
import { SeriesModel } from './series';

/**
 * The undo log and revisions get shorter names. The rest of the story and the database handles are
 * spread into the same object, so a test can mix model calls with direct queries.
 */
function setUp() {
  const handles = createTestDatabase();
  const { undoLog: undo, novelRevisions: revisions, ...story } = buildStory(handles);
  return { ...handles, ...story, undo, revisions };
}
let world: ReturnType<typeof setUp>;
beforeEach(() => {
  world = setUp();
});

it('creates a novel with an empty scene', () => {
  const { novels, acts, db } = world;
  const { id } = novels.create({ title: 'Novel', structureMode: 'scenes_only', cover: 'data:' });
  expect(novels.getOne(id)).toMatchObject({
    tense: 'past',
    language: 'en',
    structureMode: 'scenes_only',
    pov: { type: 'third_person_limited', characterId: null },
    series: null,
    viewPosition: null,
  });
  // A novel is never without structure: creating it also creates an act, a chapter and a scene,
  // even in a mode that shows scenes alone.
  const [act] = acts.list({ filter: { novelId: id } }).data;
  expect(act).toMatchObject({ title: 'Untitled Act', chapters: [{ title: 'Untitled Chapter' }] });
  expect(act!.chapters![0]!.scenes).toMatchObject([{ position: 1, content: null }]);
  const preferences = db.select().from(novelPreferencesTable).get()!;
  // The setting is stored as a JSON string. The general language "en" becomes the locale "en-US".
  expect(JSON.parse(preferences.spellcheckSettings!)).toMatchObject({ locales: ['en-US'] });
});

it('checks a novel in its own language until the writer changes the setting', () => {
  const { novels, novelPreferences } = world;
  const { id } = novels.create({ title: 'Novel', language: 'uk-UA' });
  const checks = () => {
    const { locales, quoteStyle } = novelPreferences.getForNovel(id)!.spellcheckSettings!;
    return [locales, quoteStyle];
  };
  expect(checks()).toEqual([['uk-UA'], 'angular']);
  novels.update(id, { language: 'de-DE' });
  // Both values follow the language while the writer has not set them. For German the list of
  // locales is empty, and the quotes still change.
  expect(checks()).toEqual([[], 'german']);
  const { spellcheckSettings } = novelPreferences.getForNovel(id)!;
  // From now on the locales are the writer's choice. The quote style is passed back as it was, so
  // it still counts as unset and follows the next change of language.
  novelPreferences.upsert({
    novelId: id,
    spellcheckSettings: { ...spellcheckSettings!, locales: ['en-GB'] },
  });
  novels.update(id, { language: 'uk-UA' });
  expect(checks()).toEqual([['en-GB'], 'angular']);
});

describe('a change of structure mode', () => {
  /** Two acts with two chapters each. The first chapter of each act has two scenes, one of them deleted. */
  function createStory() {
    const { novels, acts, chapters, scenes } = world;
    const novel = novels.create({ title: 'Novel' });
    const [first] = acts.list().data;
    acts.update(first!.id, { title: 'One' });
    const second = acts.create({ novelId: novel.id, title: 'Two' });
    // Removes the chapter that came with the novel, so that the outline starts with chapters a and
    // b.
    chapters.remove(first!.chapters![0]!.id);
    const deleted: string[] = [];
    for (const [act, names] of [
      [first!, 'ab'],
      [second, 'cd'],
    ] as const) {
      // Every chapter gets one scene that stays and one that is deleted, such as a1 and a2. The
      // ids of the deleted ones are collected in the order a2, b2, c2, d2, so `deleted[3]` is d2.
      for (const name of names) {
        const chapter = chapters.create({ actId: act.id, title: name });
        scenes.create({ chapterId: chapter.id, subtitle: `${name}1` });
        const deletedId = scenes.create({ chapterId: chapter.id, subtitle: `${name}2` }).id;
        scenes.remove(deletedId);
        deleted.push(deletedId);
      }
    }
    // A chapter deleted while its scene is still active. Restoring the chapter later must bring
    // lost1 back into view as well.
    const lost = chapters.create({ actId: second.id, title: 'lost' }).id;
    scenes.create({ chapterId: lost, subtitle: 'lost1' });
    chapters.remove(lost);
    const empty = acts.create({ novelId: novel.id, title: 'Empty' }).id;
    return { novel, first: first!, second, empty, lost, deleted };
  }

  const outline = () =>
    world.acts
      .list()
      .data.map((act) => [
        act.title,
        act.chapters!.map((chapter) => [chapter.title, chapter.scenes!.map((scene) => scene.subtitle)]),
      ]);
  /** All rows of the structure without their dates. */
  const rows = () =>
    [actsTable, chaptersTable, scenesTable].map((table) =>
      world.db
        .select()
        .from(table)
        .orderBy(table.id)
        .all()
        .map(({ createdAt: _, updatedAt: __, ...row }) => row),
    );
  const undoModeChange = () => world.undoHistory.undo();
  // Undoes one particular deletion although later steps exist. The list is newest first, so `find`
  // returns the latest deletion of the record.
  const bringBack = (id: string) => {
    const steps = world.undo.list({ limit: 200 });
    const deletion = steps.find(({ entityId, actionType }) => entityId === id && /delete$/.test(actionType));
    return world.undoHistory.undo({ id: deletion!.id });
  };

  it('moves all chapters to the first act, and can be undone completely', async () => {
    const { novels, chapters, db } = world;
    const { novel, first, second, empty, lost, deleted } = createStory();
    // Taken before the change and compared after the undo. Deleted rows are included, so they too
    // must return to their old parents and positions.
    const before = rows();
    novels.update(novel.id, { structureMode: 'chapters_scenes' });
    expect(outline()).toEqual([
      [
        'One',
        [
          ['a', ['a1']],
          ['b', ['b1']],
          ['c', ['c1']],
          ['d', ['d1']],
        ],
      ],
    ]);
    // The act is archived, not deleted, which allows undo to bring it back.
    expect(db.select().from(actsTable).where(eq(actsTable.id, empty)).get()?.state).toBe('archived');

    await undoModeChange();
    expect(rows()).toEqual(before);

    // Records that were deleted before the change can be restored without undoing it.
    novels.update(novel.id, { structureMode: 'chapters_scenes' });
    // The chapter was deleted from the second act, which the new mode no longer shows. It must
    // therefore come back in the first.
    await bringBack(lost);
    expect(chapters.getOne(lost)?.actId).toBe(first.id);
    await bringBack(deleted[3]!);
    expect(outline()[0]![1]).toContainEqual(['lost', ['lost1']]);
    expect(outline()[0]![1]).toContainEqual(['d', ['d1', 'd2']]);
    // Restoring records that came from the second act must not revive the act itself.
    expect(world.acts.getOne(second.id)).toBeNull();
  });

  it('moves all scenes to one chapter, and can be undone completely', async () => {
    const { novels } = world;
    const { novel, deleted } = createStory();
    const before = rows();
    novels.update(novel.id, { structureMode: 'scenes_only' });
    expect(outline()).toEqual([['', [['', ['a1', 'b1', 'c1', 'd1']]]]]);
    await undoModeChange();
    expect(rows()).toEqual(before);

    novels.update(novel.id, { structureMode: 'scenes_only' });
    // Chapter d has been dissolved, so its scene comes back at the end of the one remaining
    // chapter.
    await bringBack(deleted[3]!);
    expect(outline()).toEqual([['', [['', ['a1', 'b1', 'c1', 'd1', 'd2']]]]]);
  });

  it('back to acts moves nothing, and a deleted act comes back if the novel has acts', async () => {
    const { novels, acts } = world;
    const { novel, second, empty } = createStory();
    acts.remove(empty);
    acts.remove(second.id);
    novels.update(novel.id, { structureMode: 'chapters_scenes' });
    // The mode has no acts at this point, so undoing the deletion must not add a second one to the
    // outline.
    await bringBack(second.id);
    expect(outline()).toHaveLength(1);
    const flat = rows();
    // Chapters stay in the first act, because going back to acts does not distribute them again.
    // Apart from dates, which `rows` leaves out, no row of the structure changes.
    novels.update(novel.id, { structureMode: 'acts_chapters_scenes' });
    expect(rows()).toEqual(flat);
    // With acts in use again, the same kind of undo does show the restored act.
    await bringBack(empty);
    expect(outline().map(([title]) => title)).toEqual(['One', 'Empty']);
  });

  it('succeeds even if no revision can be stored', () => {
    const { novels, revisions, undo } = world;
    const { id } = novels.create({ title: 'Novel' });
    // Silences the logger and counts its calls: the failure must be reported once instead of
    // stopping the change.
    const report = vi.spyOn(DeferredLogger.prototype, 'error').mockImplementation(() => {});
    vi.spyOn(revisions, 'createAuto').mockImplementation(() => {
      throw new Error('No snapshot');
    });
    novels.update(id, { structureMode: 'scenes_only' });
    expect(report).toHaveBeenCalledOnce();
    // The step is recorded without a revision to refer to, and still holds the old mode.
    expect(undo.getLatestUndoable()?.before).toEqual({
      structureMode: 'acts_chapters_scenes',
      revisionId: null,
    });
  });
});

it('changes only the fields of the patch', () => {
  const { novels } = world;
  const { id } = novels.create({ title: 'Novel', tense: 'present', pov: { type: 'first_person' } });
  expect(novels.update(id, { title: 'Renamed' })).toMatchObject({
    tense: 'present',
    pov: { type: 'first_person' },
  });
  // Null clears a value, whereas a key missing from the patch, as above, leaves it alone.
  expect(novels.update(id, { pov: null }).pov).toBeNull();
  expect(() => novels.update('none', { title: 'X' })).toThrow('Novel with id none not found');
});

it('deletes a novel with all of its records, and no others', async () => {
  const { novels, db, sqlite, acts, mentions } = world;
  const [kept, removedNovel] = [novels.create({ title: 'Kept' }), novels.create({ title: 'Gone' })];
  // Records of both novels will be linked to this scene. The links of the removed novel must then
  // be found through its lore entry, since the scene itself stays.
  const keptScene = acts.list({ filter: { novelId: kept.id } }).data[0]!.chapters![0]!.scenes![0]!;
  for (const novelId of [kept.id, removedNovel.id]) {
    const [entry, note] = [`entry-${novelId}`, `note-${novelId}`];
    db.insert(loreEntriesTable).values({ id: entry, novelId }).run();
    db.insert(loreEntriesRelations).values({ loreEntryId: entry, relatedId: entry }).run();
    db.insert(loreFieldsTable).values({ name: 'Age', type: 'line', novelId }).run();
    db.insert(notesTable).values({ id: note, novelId }).run();
    // The conversation refers both to the novel and to its lore entry, so a wrong order of
    // deletion could break on the second reference.
    db.insert(chatConversationsTable).values({ title: 'Chat', novelId, characterLoreEntryId: entry }).run();
    db.insert(scenesToLoreEntries).values({ sceneId: keptScene.id, loreEntryId: entry }).run();
  }
  // The search for mentions of the new names must finish first.
  await mentions.whenMentionsUpdated();
  for (const novelId of [kept.id, removedNovel.id]) {
    const [entry, note] = [`entry-${novelId}`, `note-${novelId}`];
    const match = { startIndex: 0, endIndex: 1, matchedText: 'x', loreEntryId: entry };
    // Written by hand, so that each novel has exactly one match in a note and one in the
    // manuscript. The second points at the kept scene even for the removed novel.
    db.insert(loreMatchesTable)
      .values([
        { ...match, sourceType: 'note', sourceId: note },
        { ...match, sourceType: 'manuscript', sourceId: keptScene.id, sceneId: keptScene.id },
      ])
      .run();
  }
  // Gives the removed novel undo steps and a revision, which have to disappear with it.
  novels.update(removedNovel.id, { structureMode: 'scenes_only' });
  // The names come from the database itself, so a table added later is checked without changing
  // this test. Search tables are left out, as their row counts do not follow the novels.
  const tables = sqlite
    .prepare(
      `SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE '%fts%' AND name NOT LIKE 'sqlite%'`,
    )
    .pluck()
    .all() as string[];
  const counts = () =>
    Object.fromEntries(
      tables.map((name) => [name, sqlite.prepare(`SELECT count(*) FROM ${name}`).pluck().get()]),
    );
  const both = counts();

  expect(novels.remove(removedNovel.id).title).toBe('Gone');
  await novels.finishRemovals();
  // These tables are not halved but must end up empty, since the structure of the kept novel was
  // never changed.
  const history = { undo_history: 0, undo_rows: 0, outline_changes: 0 };
  const shared = { ...history, novel_revisions: 0, scene_revisions: 0 };
  // Both novels received the same records, so half of each count must remain. A leftover row or
  // one deleted too many shows up under the name of its table.
  const half = Object.fromEntries(tables.map((name) => [name, (both[name] as number) / 2]));
  expect(counts()).toEqual({ ...half, ...shared });
  expect(novels.list().data.map((novel) => novel.title)).toEqual(['Kept']);
  expect(() => novels.remove(removedNovel.id)).toThrow(`Novel with id ${removedNovel.id} not found`);
});

it('finishes an interrupted deletion at the next start', async () => {
  const { novels, acts, sqlite } = world;
  const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-test-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  novels.create({ title: 'Kept' });
  const removedNovel = novels.create({ title: 'Gone' });
  novels.remove(removedNovel.id);
  // Deliberately not awaited: the deletion has begun but is not finished when the database is
  // copied below.
  const removal = novels.finishRemovals();
  const expected = { data: [{ title: 'Kept' }], total: 1 };
  expect(novels.list()).toMatchObject(expected);
  const file = join(folder, 'app.db');
  // `serialize` returns the whole database at this moment, which imitates a program that stopped
  // in the middle of the deletion.
  writeFileSync(file, sqlite.serialize());
  // The original finishes its own deletion here, so that it can serve as the expected result for
  // the copy.
  await removal;

  const copy = openDatabase(file);
  onTestFinished(() => void copy.sqlite.close());
  const next = buildStory(copy);
  // The novel is hidden right after the start, before the remaining records are gone. The two acts
  // below prove that one of them still belongs to it.
  expect(next.novels.list()).toMatchObject(expected);
  expect(next.acts.list().total).toBe(2);
  await next.novels.finishRemovals();
  expect(next.novels.getOne(removedNovel.id)).toBeNull();
  // Deletion after a restart must lead to the same acts as one that ran without interruption.
  expect(next.acts.list()).toEqual(acts.list());
});

it('deletes a novel even if the disk is full', async () => {
  const { novels, acts, sqlite } = world;
  const { id } = novels.create({ title: 'Gone' });
  // The trigger makes each deletion of an act fail. Being temporary, it belongs to this connection
  // and is not part of the stored schema.
  sqlite.exec(
    "create temp trigger full before delete on acts begin select raise(abort, 'disk is full'); end",
  );
  novels.remove(id);
  // This must resolve in spite of the error. The novel stays hidden, and its act remains until a
  // later call succeeds.
  await novels.finishRemovals();
  expect(novels.list().total).toBe(0);
  expect(novels.getOne(id)).toBeNull();
  expect(acts.list().total).toBe(1);
  sqlite.exec('drop trigger full');
  await novels.finishRemovals();
  expect(acts.list().total).toBe(0);
});

it('refuses to delete a series that contains a novel', async () => {
  const { novels, db } = world;
  const series = new SeriesModel(db);
  const saga = series.create({ title: 'Saga' });
  series.create({ title: 'Another' });
  expect(series.update(saga.id, { description: 'Long' })).toMatchObject({
    title: 'Saga',
    description: 'Long',
  });
  expect(series.list()).toMatchObject({ data: [{ title: 'Another' }, { title: 'Saga' }], total: 2 });
  const novel = novels.create({ title: 'Novel', seriesId: saga.id });
  expect(novels.getOne(novel.id)?.series?.title).toBe('Saga');
  // The refusal comes from the foreign key in the database, so the test matches SQLite's message.
  expect(() => series.remove(saga.id)).toThrow(/FOREIGN KEY/);
  novels.remove(novel.id);
  // The series can be deleted once no novel row refers to it, so the second stage has to finish
  // first. Hiding the novel is not enough to rely on.
  await novels.finishRemovals();
  expect(series.remove(saga.id).title).toBe('Saga');
  expect(() => series.update(saga.id, { title: 'X' })).toThrow('Series to update not found');
  expect(() => series.remove(saga.id)).toThrow('Series to delete not found');
});
