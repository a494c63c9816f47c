/*
 * Runs acts, chapters and scenes through the real models over a test database and checks the rows,
 * the undo log and the derived tables together. Before each test `setUp` stores a new world with a
 * novel and the first act, chapter and scene that come with it, so no test sees the rows of
 * another. Changes go through the models, and where a test needs a state that they would not
 * produce, it writes to the tables directly. Deletions are taken back through the undo history, by
 * way of `bringBack`, because restoring is a matter of undo and not of the models.
 */
import { eq, sql } from 'drizzle-orm';
import { beforeEach, describe, expect, it, test, vi } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel } from '../../../test/support/small-novel';
import { buildStory } from '../app/story';
import {
  actsTable,
  type chaptersTable,
  labelsTable,
  loreEntriesTable,
  novelSearchDocumentsTable,
  novelViewPositionsTable,
  scenesLabelsTable,
  scenesTable,
  scenesToLoreEntries,
} from '../storage/schema';
import { LoreMatchesModel } from './lore-matches';

/**
 * Creating a novel is enough to get an act, a chapter and a scene, so the rest is read from the
 * list and not created. The `!` marks fail here at once if that ever changes.
 */
function setUp() {
  const handles = createTestDatabase();
  const { db, sqlite } = handles;
  const { undoLog: undo, undoHistory, novels, acts, chapters, scenes } = buildStory(handles);
  const novel = novels.create({ title: 'Novel' });
  const act = acts.list({ filter: { novelId: novel.id } }).data[0]!;
  const chapter = act.chapters![0]!;
  const scene = chapter.scenes![0]!;
  return { db, sqlite, undo, undoHistory, novels, acts, chapters, scenes, novel, act, chapter, scene };
}

const text = (words: string) => ({
  type: 'doc',
  content: [{ type: 'paragraph', content: [{ type: 'text', text: words }] }],
});

let world: ReturnType<typeof setUp>;
beforeEach(() => {
  world = setUp();
});

/** Undoes the deletion of a record. */
function bringBack(id: string) {
  const { undo, undoHistory } = world;
  // The pattern accepts the deletion of an act, a chapter or a scene alike. The record must have
  // been deleted before, since `deletion!` has no fallback.
  const deletion = undo
    .list()
    .find(({ entityId, actionType }) => entityId === id && /delete$/.test(actionType));
  return undoHistory.undo({ id: deletion!.id });
}

/** The visible rows of a parent in the form `name:position`. */
const places = (table: typeof actsTable | typeof chaptersTable | typeof scenesTable) =>
  world.db
    .select()
    .from(table)
    .where(eq(table.state, 'active'))
    .all()
    .sort((one, other) => one.position - other.position)
    .map((row) => `${'title' in row ? row.title : row.subtitle}:${row.position}`);

test('the outline contains no texts, which are read by id', () => {
  const { acts, scenes, novel, scene } = world;
  // The update returns the new date, which both the outline and the separate reading of texts must
  // then report. A page can thus tell from the outline whether a text that it holds is outdated.
  const { updatedAt } = scenes.update(scene.id, { content: text('Low tide.') });
  const [act] = acts.outline(novel.id);
  const [outlined] = act!.chapters![0]!.scenes!;
  expect(outlined).toMatchObject({ id: scene.id, updatedAt, scenesLabels: [], scenesToLoreEntries: [] });
  expect(outlined).not.toHaveProperty('content');
  // An unknown id is left out of the result without an error, so the result can be shorter than
  // the list of ids.
  expect(scenes.texts([scene.id, 'no such scene'])).toEqual([
    { id: scene.id, content: text('Low tide.'), updatedAt },
  ]);
});

describe('positions', () => {
  const addScenes = (...names: string[]) =>
    names.map((subtitle) => world.scenes.create({ chapterId: world.chapter.id, subtitle }).id);

  it('are updated when a row is deleted or restored', async () => {
    const { scenes, scene } = world;
    scenes.update(scene.id, { subtitle: 'a' });
    // Four scenes exist now, a to d at places 1 to 4. The last one needs no variable, as it only
    // shows how the rows behind a change move.
    const [b, c] = addScenes('b', 'c', 'd');
    scenes.remove(b!);
    // The gap closes at once: c moves from 3 to 2 and d from 4 to 3.
    expect(places(scenesTable)).toEqual(['a:1', 'c:2', 'd:3']);
    scenes.remove(c!);
    await bringBack(b!);
    expect(places(scenesTable)).toEqual(['a:1', 'b:2', 'd:3']);
    // When c was deleted it had place 2, because b was already gone. Now b has that place again,
    // and c must come after it, at 3, with d pushed on to 4.
    await bringBack(c!);
    expect(places(scenesTable)).toEqual(['a:1', 'b:2', 'c:3', 'd:4']);
  });

  it.each([7, -2])('of a row that returns from place %i stay without gaps', async (position) => {
    const { scenes, scene, db } = world;
    scenes.update(scene.id, { subtitle: 'a' });
    const [, x] = addScenes('b', 'x');
    scenes.remove(x!);
    // The place is changed while the row is deleted, so it is outside the range of the visible
    // rows when the row returns: 7 is far behind the end and -2 before the start. In both cases
    // the row is expected last, at 3.
    db.update(scenesTable).set({ position }).where(eq(scenesTable.id, x!)).run();
    await bringBack(x!);
    expect(places(scenesTable)).toEqual(['a:1', 'b:2', 'x:3']);
  });

  it('of a new row come after the last visible one', () => {
    const { acts, novel, act, db } = world;
    db.update(actsTable).set({ position: 5 }).where(eq(actsTable.id, act.id)).run();
    // The place in the request does not count. The last visible act is at 5, so the new one gets 5
    // + 1 = 6, though there is only one other act.
    expect(acts.create({ novelId: novel.id, position: 1 })).toMatchObject({
      position: 6,
      title: 'Untitled Act',
      numerate: true,
    });
  });

  it('are set by a list, which is recorded for undo only if the order differs', () => {
    const { scenes, chapters, chapter, scene, act, undo, novel } = world;
    const [b, c] = addScenes('b', 'c');
    const order = [scene.id, b!, c!];
    scenes.reorder(chapter.id, order);
    // The list was already in this order, so the latest step is still the creation of scene c.
    expect(undo.getLatestUndoable()?.actionType).toBe('scene.create');
    scenes.reorder(chapter.id, [c!, scene.id, b!]);
    expect(undo.getLatestUndoable()).toMatchObject({
      actionType: 'scene.reorder',
      entityId: chapter.id,
      novelId: novel.id,
      before: { order },
      after: { order: [c, scene.id, b] },
    });

    const target = chapters.create({ actId: act.id, title: 'Two' });
    // Both orders describe the chapters after the move. The log entry must hold the orders from
    // before it as well: c, a, b in the old chapter and nothing in the new one. Without them an
    // undo could not put c back in front.
    const move = {
      fromChapterId: chapter.id,
      toChapterId: target.id,
      fromOrder: [scene.id, b!],
      toOrder: [c!],
    };
    scenes.move({ sceneId: c!, ...move });
    expect(chapters.getOne(target.id)?.scenes?.map(({ id, position }) => [id, position])).toEqual([[c, 1]]);
    expect(undo.getLatestUndoable()).toMatchObject({
      actionType: 'scene.move',
      entityId: c,
      before: { ...move, fromOrder: [c, scene.id, b], toOrder: [] },
      after: move,
    });

    chapters.remove(target.id);
    // The target is deleted by now. The move must fail as a whole, as a visible scene in a deleted
    // chapter would disappear from the story.
    const lateMove = { ...move, sceneId: b!, fromOrder: [scene.id], toOrder: [b!] };
    expect(() => scenes.move(lateMove)).toThrow('New chapter of the scene not found');
    expect(scenes.getOne(b!)?.chapterId).toBe(chapter.id);
  });

  it('of acts are separate in each novel', () => {
    const { acts, novels, act, novel } = world;
    const other = novels.create({ title: 'Other' });
    const [foreign] = acts.list({ filter: { novelId: other.id } }).data;
    // The list names an act of another novel first. It is skipped and not counted, so the own act
    // gets place 1 and not 2.
    acts.reorder(novel.id, [foreign!.id, act.id]);
    expect(acts.getOne(foreign!.id)).toMatchObject({ novelId: other.id, position: 1 });
    expect(acts.getOne(act.id)?.position).toBe(1);
  });
});

describe('the contents of a deleted act', () => {
  it('are restored with it, except those deleted before', async () => {
    const { db, acts, chapters, scenes, novel, act, chapter, scene } = world;
    const { createdAt, updatedAt } = novel;
    const entry = { novelId: novel.id, createdAt, updatedAt };
    db.insert(loreEntriesTable)
      .values([
        { ...entry, id: 'mira', name: 'Mira' },
        { ...entry, id: 'old', name: 'Old' },
      ])
      .run();
    db.insert(labelsTable).values({ id: 'draft', label: 'Draft' }).run();
    db.insert(scenesLabelsTable).values({ sceneId: scene.id, labelId: 'draft' }).run();
    db.insert(scenesToLoreEntries)
      .values([
        { sceneId: scene.id, loreEntryId: 'mira' },
        { sceneId: scene.id, loreEntryId: 'old' },
      ])
      .run();
    const position = { novelId: novel.id, entryType: 'act', entryId: act.id, sceneId: scene.id } as const;
    db.insert(novelViewPositionsTable).values(position).run();
    // Mira is named once in the text and once in the summary, which gives the two mentions counted
    // below.
    scenes.update(scene.id, { content: text('Mira waits.'), summary: 'Of Mira' });
    const lost = chapters.create({ actId: act.id, title: 'Lost' });
    const lostScene = scenes.create({ chapterId: lost.id });
    // This chapter is deleted on its own before the act, so its deletion is a separate undo step.
    // Restoring the act must not bring it back.
    chapters.remove(lost.id);
    const mentions = new LoreMatchesModel(db);
    // A function, because the same three tables are counted before the deletion, after it and
    // after the return.
    const counts = () => [
      mentions.listAll('mira').total,
      db.select().from(novelSearchDocumentsTable).all().length,
      db.select().from(novelViewPositionsTable).all().length,
    ];
    expect(counts()).toEqual([2, 2, 1]);

    expect(acts.remove(act.id)).toMatchObject({ state: 'deleted' });
    expect(counts()).toEqual([0, 0, 0]);
    expect([acts.getOne(act.id), chapters.getOne(chapter.id), scenes.getOne(scene.id)]).toEqual([
      null,
      null,
      null,
    ]);

    // The entry is archived while the act is deleted. Its link to the scene comes back with the
    // act, but an entry that is no longer active must not show up through it.
    db.update(loreEntriesTable).set({ state: 'archived' }).where(eq(loreEntriesTable.id, 'old')).run();
    await bringBack(act.id);
    const [back] = acts.list({ filter: { novelId: novel.id } }).data;
    expect(back!.chapters!.map(({ id }) => id)).toEqual([chapter.id]);
    const [shown] = back!.chapters![0]!.scenes!;
    expect(shown!.scenesLabels!.map((link) => link.label!.label)).toEqual(['Draft']);
    expect(shown!.scenesToLoreEntries!.map((link) => link.loreEntry!.name)).toEqual(['Mira']);
    // Mentions and search documents are built again on return. The view position is not, since it
    // was removed for good and not just hidden.
    expect(counts()).toEqual([2, 2, 0]);

    // The chapter can return now that its act is visible again, and it brings its own scene along.
    await bringBack(lost.id);
    expect(scenes.getOne(lostScene.id)).not.toBeNull();
  });

  it('stay hidden if the transaction fails', () => {
    const { acts, act, undo, sqlite } = world;
    // The bytes of the whole database are compared, so a change left behind in any table would be
    // noticed, not only one in the acts.
    const before = sqlite.serialize();
    // The log is part of the same transaction as the deletion. If it cannot store the step,
    // nothing may be deleted, or the act would be gone with no way to undo it.
    vi.spyOn(undo, 'record').mockImplementation(() => {
      throw new Error('Disk full');
    });
    expect(() => acts.remove(act.id)).toThrow('Disk full');
    expect(sqlite.serialize().equals(before)).toBe(true);
  });
});

it('merges quick renames into one entry, and stores the group that a page sends', () => {
  const { acts, act, undo } = world;
  acts.update(act.id, { title: 'One', numerate: false });
  acts.update(act.id, { title: 'Two', __undoGroupId: 'burst' });
  acts.update(act.id, { numerate: true });
  // An array must match in length too, so there are exactly two renames, the newest first. The
  // update of `numerate` alone adds none.
  expect(undo.list().filter((entry) => entry.actionType === 'act.rename')).toMatchObject([
    { before: { title: 'One' }, after: { title: 'Two' }, groupId: 'burst' },
    { before: { title: 'Untitled Act' }, after: { title: 'One' }, groupId: null },
  ]);
  expect(acts.getOne(act.id)).toMatchObject({ title: 'Two', numerate: true });
});

it('names missing records in errors', () => {
  const { acts, chapters, scenes } = world;
  // The keys are the names expected in the messages, so one loop covers all three models. Even an
  // empty change must fail for an unknown id, while reading one just gives null.
  for (const [name, model] of Object.entries({ Act: acts, Chapter: chapters, Scene: scenes })) {
    expect(() => model.update('none', {})).toThrow(`${name} to update not found`);
    expect(() => model.remove('none')).toThrow(`${name} to delete not found`);
    expect(model.getOne('none')).toBeNull();
  }
});

it('leaves out only the damaged scene', () => {
  const handles = createTestDatabase();
  const { db } = handles;
  insertSmallNovel(db, { dawn: 'Ann rows.', noon: 'Tom waits.' });
  // Raw SQL gets a value past the models that the scene schema rejects. One bad field must cost
  // only its own scene: the act, the chapter and the scene `noon` stay.
  db.run(sql`update scenes set pov = '{"type":7}' where id = 'dawn'`);
  const [act] = buildStory(handles).acts.outline('novel');
  expect(act!.chapters![0]!.scenes!.map(({ id }) => id)).toEqual(['noon']);
});
