/*
 * Tests how texts of scenes and snapshots of a whole novel are stored as revisions, and how this
 * fits together with undo and redo. Each test gets a new world from setUp: a test database, the
 * models built on it, and a novel with an act, a chapter and a scene. A change of text takes two
 * calls, first the update of the scene and then the creation of its revision, which the helpers
 * write and apply combine. The tests then compare ids, texts, row counts and the undo log.
 */
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { buildStory } from '../app/story';
import { DeferredLogger } from '../storage/logging';
import { novelRevisionsTable, sceneRevisionsTable } from '../storage/schema';

/**
 * Without marks the key exists but is undefined, which toEqual ignores when a stored text is
 * compared with this one.
 */
const text = (words: string, marks?: object[]) => ({
  type: 'doc',
  content: [{ type: 'paragraph', content: [{ type: 'text', text: words, marks }] }],
});

function setUp() {
  const handles = createTestDatabase();
  const { db } = handles;
  const {
    undoLog: undo,
    undoHistory,
    novelRevisions,
    sceneRevisions,
    scenes,
    acts,
    novels,
  } = buildStory(handles);
  const novel = novels.create({ title: 'Novel' });
  // Creating the novel has already made an act with a chapter and a scene, and the non-null
  // assertions below rely on that.
  const [act] = acts.list().data;
  const [chapter] = act!.chapters!;
  const sceneId = chapter!.scenes![0]!.id;
  // Gives the number of rows as [scene revisions, novel revisions], so a test can show that a call
  // has stored nothing.
  const count = () =>
    [sceneRevisionsTable, novelRevisionsTable].map((table) => db.select().from(table).all().length);
  // Saves the text in the scene first and then stores it as a revision. The second call also takes
  // an automatic revision of the novel, which several tests count on.
  const write = (words: string) => {
    scenes.update(sceneId, { content: text(words) });
    return sceneRevisions.create({ sceneId, content: text(words) });
  };
  /** Stores an accepted text of a model, which may continue an earlier one. */
  const apply = (words: string, undoGroupId: string, earlier?: [continues: string, before: string]) => {
    scenes.update(sceneId, { content: text(words) });
    const part = { source: 'ai', undoGroupId } as const;
    // The first value names the undo group that this part continues, the second is the text that
    // undoing should bring back. Without them, applied is undefined and the part stands for
    // itself.
    const applied = earlier && { ...part, continues: earlier[0], textBefore: text(earlier[1]) };
    const { source, undoGroupId: __undoGroupId } = part;
    sceneRevisions.create({ sceneId, content: text(words), source, __undoGroupId }, { applied });
  };
  return {
    db,
    undo,
    undoHistory,
    novelRevisions,
    sceneRevisions,
    scenes,
    acts,
    novel,
    act: act!,
    chapter: chapter!,
    sceneId,
    count,
    write,
    apply,
  };
}
let world: ReturnType<typeof setUp>;
beforeEach(() => {
  world = setUp();
});

it('records a text for undo even if a revision of the novel has stored it before', () => {
  const { undo, novelRevisions, scenes, sceneId, novel, write } = world;
  const first = write('One');
  scenes.update(sceneId, { content: text('Two') });
  // This stores the text Two before write does. The later write must still log exactly one step
  // from One to Two, although the text is no longer new.
  novelRevisions.createAuto({ novelId: novel.id });
  const second = write('Two');
  expect(undo.list()).toMatchObject([
    { before: { revisionId: first.id }, after: { revisionId: second.id }, entityId: sceneId },
  ]);
});

it('keeps the text that a tool has accepted and replaced in a revision of the novel', () => {
  const { novelRevisions, sceneRevisions, scenes, sceneId, novel, write } = world;
  write('One');
  const pending = text('Rain', [{ type: 'aiInteraction' }]).content;
  const content = { type: 'doc', content: [...text('One').content, ...pending] };
  scenes.update(sceneId, { content, edit: { knownDate: scenes.getOne(sceneId)!.updatedAt } });
  novelRevisions.createAuto({ novelId: novel.id });
  // No revision is created by hand after this update, yet Two must appear in the newest snapshot.
  // An update with a source and an undo group therefore has to store its text itself.
  scenes.update(sceneId, { content: text('Two') }, { source: 'chat_tool', undoGroupId: 'reply' });
  const kept = novelRevisions
    .list({ filter: { novelId: novel.id } })
    .data.map(({ sceneRevisionMap }) => sceneRevisions.getOne(sceneRevisionMap![sceneId]!)!.contentText);
  // The newest snapshot comes first. The middle one holds both paragraphs, joined by a blank line,
  // so the accepted words survive their replacement.
  expect(kept.slice(0, 3)).toEqual(['Two', 'One\n\nRain', 'One']);
});

it('records a text for undo that was undone and is written again', async () => {
  const { undo, undoHistory, sceneId, write } = world;
  write('One');
  const second = write('Two');
  await undoHistory.undo();
  // The text is already stored, so its revision is used again, but going from One to Two is a
  // change and must be back in the log.
  expect(write('Two').id).toBe(second.id);
  expect(undo.list()).toMatchObject([{ after: { revisionId: second.id }, entityId: sceneId }]);
});

it('stores one revision of the novel for all changes of a group', () => {
  const { novelRevisions, sceneRevisions, scenes, sceneId, chapter, novel, write } = world;
  write('One');
  const other = scenes.create({ chapterId: chapter.id }).id;
  // The setup has already added snapshots, so the test compares with this length instead of a
  // fixed number.
  const before = novelRevisions.history(novel.id).length;
  for (const id of [sceneId, other]) {
    scenes.update(id, { content: text('All at once') });
    sceneRevisions.create({ sceneId: id, content: text('All at once'), __undoGroupId: 'group' });
  }
  // Two scenes change under the same group id, so the history grows by 1 and not by 2.
  expect(novelRevisions.history(novel.id)).toHaveLength(before + 1);
});

it('stores each text once and records each change for undo', () => {
  const { undo, sceneRevisions, scenes, sceneId, novel, write, count } = world;
  const first = write('One');
  expect(first).toMatchObject({ novelId: novel.id, source: 'auto', contentText: 'One' });
  // The first text has no earlier revision to go back to, so there is no step to log.
  expect(undo.list()).toEqual([]);
  expect(write('One').id).toBe(first.id);
  scenes.update(sceneId, { content: text('Two') });
  // The two sources differ on purpose: 'ai' belongs to the revision and shows up under after,
  // while 'chat_tool' belongs to the undo step itself.
  const second = sceneRevisions.create(
    { sceneId, content: text('Two'), source: 'ai', __undoGroupId: 'turn' },
    { source: 'chat_tool' },
  );
  expect(undo.list()).toMatchObject([
    {
      actionType: 'scene.content.revision',
      entityId: sceneId,
      before: { revisionId: first.id },
      after: { revisionId: second.id, source: 'ai' },
      groupId: 'turn',
      source: 'chat_tool',
    },
  ]);
  // Three calls have stored a text by now, One twice and Two once, which makes two rows.
  expect(count()[0]).toBe(2);
  // The total counts all matches, even though the page holds just the newest one.
  expect(sceneRevisions.list({ filter: { sceneId }, perPage: 1 })).toMatchObject({
    total: 2,
    data: [{ id: second.id }],
  });
  // Unknown ids are left out of the result, while creating a revision for an unknown scene throws.
  expect(sceneRevisions.getMany([first.id, 'none']).map(({ id }) => id)).toEqual([first.id]);
  expect(() => sceneRevisions.create({ sceneId: 'none' })).toThrow('Scene not found for revision');
});

it('stores a change in several parts as one undo step and one revision, without the words typed in between', async () => {
  const { undoHistory, novelRevisions, sceneRevisions, scenes, sceneId, novel, write, apply } = world;
  write('old, old');
  const revisions = () => sceneRevisions.list({ filter: { sceneId } }).data.map((each) => each.contentText);
  // Creates a revision from the scene's current text, as a save after an undo would. The redo
  // calls below still have to work, so this must not count as a change.
  const present = () =>
    sceneRevisions.create({ sceneId, content: scenes.getOne(sceneId)!.content }).contentText;
  const snapshots = novelRevisions.history(novel.id).length;
  apply('new, old', 'first');
  apply('new, typed, new', 'second', ['first', 'old, typed, old']);
  // The text 'new, old' is gone. The joined change leads straight from 'old, typed, old' to 'new,
  // typed, new', and both parts together add one snapshot.
  expect(revisions()).toEqual(['new, typed, new', 'old, typed, old', 'old, old']);
  expect(novelRevisions.history(novel.id)).toHaveLength(snapshots + 1);

  await undoHistory.undo();
  expect(present()).toBe('old, typed, old');
  // The typed words are a step of their own, so it takes a second undo to remove them.
  await undoHistory.undo();
  expect(present()).toBe('old, old');
  await undoHistory.redo();
  await undoHistory.redo();
  expect(present()).toBe('new, typed, new');

  // The next part must not undo this other change.
  apply('new, typed, new, beat', 'beat');
  // This part continues 'second', but 'beat' lies in between. It must become a separate step: the
  // first undo takes back just the last word, the next one the beat.
  apply('new, typed, new, beat, new', 'third', ['second', 'new, typed, new, beat']);
  await undoHistory.undo();
  expect(present()).toBe('new, typed, new, beat');
  await undoHistory.undo();
  expect(present()).toBe('new, typed, new');
});

it('stores a change in several parts as one revision, even if typed words got their own in between', () => {
  const { novelRevisions, sceneRevisions, sceneId, novel, write, apply } = world;
  write('old, old');
  const snapshots = novelRevisions.history(novel.id).length;
  apply('new, old', 'first');
  write('new, typed, old');
  // The text before is one that the scene has never held: it has the typed word but not the first
  // replacement. It gets stored as an 'auto' revision, so that undo can return to it.
  apply('new, typed, new', 'second', ['first', 'old, typed, old']);
  const revisions = sceneRevisions.list({ filter: { sceneId } }).data;
  // Of the earlier texts, 'new, old' has been dropped as a mere stage of the change, while the
  // typed text with its own revision stays.
  expect(revisions.map(({ source, contentText }) => `${source}: ${contentText}`)).toEqual([
    'ai: new, typed, new',
    'auto: old, typed, old',
    'auto: new, typed, old',
    'auto: old, old',
  ]);
  // Three texts were written since the count, but the two parts of the change count once, which
  // gives 2.
  expect(novelRevisions.history(novel.id)).toHaveLength(snapshots + 2);
});

it('records no undo step when an editor adds ids to a text', async () => {
  const { undo, undoHistory, sceneRevisions, scenes, sceneId, write } = world;
  const named = (words: string) => ({
    type: 'doc',
    content: [{ ...text(words).content[0]!, attrs: { id: 'block', textAlign: null } }],
  });
  write('One');
  write('Two');
  const steps = undo.list().length;
  // The first text differs from the stored one just by its attributes and adds no step. The second
  // has new words and adds one.
  for (const content of [named('Two'), named('Three')]) {
    scenes.update(sceneId, { content });
    sceneRevisions.create({ sceneId, content });
  }
  expect(undo.list()).toHaveLength(steps + 1);
  // Undo returns to Two with its ids, not to the plain text first stored, and then to One, which
  // never had ids.
  for (const words of [named('Two'), text('One')]) {
    await undoHistory.undo();
    expect(sceneRevisions.getCurrentText(sceneId)).toEqual(words);
  }
  // The step to Two was logged before the ids were added, yet redo must bring them back.
  for (const words of ['Two', 'Three']) {
    await undoHistory.redo();
    expect(sceneRevisions.getCurrentText(sceneId)).toEqual(named(words));
  }
});

it('keeps the redo when an editor adds ids to an undone text, also after a revision of the novel', async () => {
  const { undoHistory, novelRevisions, sceneRevisions, scenes, sceneId, novel, write } = world;
  write('One');
  write('Two');
  await undoHistory.undo();
  const content = { type: 'doc', content: [{ ...text('One').content[0]!, attrs: { id: 'block' } }] };
  scenes.update(sceneId, { content });
  // The snapshot stores the text with ids first, so the next call finds it already there. Neither
  // call may count as a new change, as that would discard the redo of Two.
  novelRevisions.create({ novelId: novel.id });
  sceneRevisions.create({ sceneId, content });
  await undoHistory.redo();
  expect(sceneRevisions.getCurrentText(sceneId)).toEqual(text('Two'));
  await undoHistory.undo();
  expect(sceneRevisions.getCurrentText(sceneId)).toMatchObject({ content: [{ attrs: { id: 'block' } }] });
});

it('compares a new text with the one that undo has restored', async () => {
  const { undo, undoHistory, write, count } = world;
  const first = write('One');
  write('Two');
  const third = write('Three');
  await undoHistory.undo();
  await undoHistory.undo();
  const before = count();
  // The scene shows One again, although Three is the text stored last. A comparison with Three
  // would wrongly see a change here.
  expect(write('One').id).toBe(first.id);
  // Going from One to Three is a change, but both texts are stored, so the row counts stay the
  // same.
  expect(write('Three').id).toBe(third.id);
  expect(count()).toEqual(before);
  const fourth = write('Four');
  const step = { before: { revisionId: third.id }, after: { revisionId: fourth.id } };
  expect(undo.getLatestUndoable()).toMatchObject(step);
  // Writing something new after an undo leaves nothing to redo.
  expect(undo.list({ status: 'redo' })).toEqual([]);
});

it('stores an automatic revision of the novel only when its structure or a text has changed', () => {
  const { novelRevisions, scenes, acts, novel, chapter, act, sceneId, count, write } = world;
  // An act that was removed again must not appear in the structure expected below.
  const hidden = acts.create({ novelId: novel.id, title: 'Hidden' });
  acts.remove(hidden.id);
  const other = scenes.create({ chapterId: chapter.id, subtitle: 'Other' });
  const revision = write('One');
  const [auto] = novelRevisions.list({ filter: { novelId: novel.id } }).data;
  expect(auto).toMatchObject({ source: 'auto', label: null });
  expect(auto!.structure).toEqual({
    structureMode: 'acts_chapters_scenes',
    acts: [
      {
        id: act.id,
        title: 'Untitled Act',
        numerate: true,
        position: 1,
        chapters: [
          {
            id: chapter.id,
            title: 'Untitled Chapter',
            numerate: true,
            position: 1,
            scenes: [
              { id: sceneId, subtitle: null, position: 1 },
              { id: other.id, subtitle: 'Other', position: 2 },
            ],
          },
        ],
      },
    ],
  });
  expect(auto!.sceneRevisionMap[sceneId]).toBe(revision.id);
  // The second scene has no text yet but still gets an entry in the map.
  expect(Object.keys(auto!.sceneRevisionMap)).toHaveLength(2);

  const before = count();
  expect(novelRevisions.createAuto({ novelId: novel.id }).id).toBe(auto!.id);
  // Bold changes the formatting and not the words, so the automatic call returns the existing
  // snapshot and adds no rows.
  scenes.update(sceneId, { content: text('One', [{ type: 'bold' }]) });
  expect(novelRevisions.createAuto({ novelId: novel.id }).id).toBe(auto!.id);
  expect(count()).toEqual(before);

  // A revision made by hand is stored even though nothing has changed.
  expect(novelRevisions.create({ novelId: novel.id, label: 'Draft' })).toMatchObject({
    source: 'manual',
    label: 'Draft',
    structure: auto!.structure,
    sceneRevisionMap: auto!.sceneRevisionMap,
  });
  scenes.update(other.id, { content: text('New') });
  expect(novelRevisions.createAuto({ novelId: novel.id }).sceneRevisionMap[other.id]).not.toBe(
    auto!.sceneRevisionMap[other.id],
  );
  // One more scene revision for New, and two more of the novel: the draft and the automatic one
  // after it.
  expect(count()).toEqual([before[0]! + 1, before[1]! + 2]);
  expect(() => novelRevisions.create({ novelId: 'none' })).toThrow('Novel not found for revision snapshot');
});

it('stores a text even if the revision of the novel fails', () => {
  const { novelRevisions, write } = world;
  // The spy sits on the prototype, so it catches the report whichever logger instance writes it,
  // and keeps it out of the test output.
  const report = vi.spyOn(DeferredLogger.prototype, 'error').mockImplementation(() => {});
  vi.spyOn(novelRevisions, 'createAuto').mockImplementation(() => {
    throw new Error('No snapshot');
  });
  expect(write('One').contentText).toBe('One');
  expect(report).toHaveBeenCalledOnce();
});

it('always lists named revisions, with their original numbers', () => {
  const { novelRevisions, novel } = world;
  const add = (label?: string) => novelRevisions.create({ novelId: novel.id, label });
  add();
  add('First draft');
  add(' ');
  for (let count = 0; count < 200; count += 1) add();
  const entries = novelRevisions.history(novel.id);
  // The 203 calls get the numbers 1 to 203. The history holds the newest 200, from 4 to 203, and
  // also number 2 for its label. Number 3 is missing because a blank label does not count as a
  // name.
  expect(entries).toHaveLength(201);
  expect(entries.slice(-2)).toMatchObject([{ number: 4 }, { number: 2, label: 'First draft' }]);
  expect(entries[0]).toMatchObject({ number: 203, source: 'manual' });
  expect(novelRevisions.history('none')).toEqual([]);

  const older = novelRevisions.history(novel.id, { before: 4 });
  expect(older.map(({ number }) => number)).toEqual([3, 2, 1]);
  // Asking by id finds number 1, which the plain history leaves out, and its number stays the
  // same.
  expect(novelRevisions.history(novel.id, { ids: [older[2]!.id] })).toEqual([older[2]]);
});

it('keeps the texts of a revision of the novel when the clock is set back', () => {
  const { novelRevisions, sceneRevisions, sceneId, novel, write, apply } = world;
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-10-25T10:00:00Z') });
  onTestFinished(() => void vi.useRealTimers());
  write('old');
  vi.setSystemTime(Date.parse('2026-10-25T08:00:00Z'));
  // This text is dated two hours before the one it replaces, so dates no longer tell the order.
  apply('new', 'first');
  const { sceneRevisionMap } = novelRevisions.create({ novelId: novel.id, label: 'Draft' });
  // Joining the parts would normally drop 'new' as a stage in between. The draft refers to that
  // revision, so it has to stay.
  apply('new, new', 'second', ['first', 'old']);
  expect(sceneRevisions.getOne(sceneRevisionMap[sceneId]!)?.contentText).toBe('new');
});

it('stores revisions of the novel even if the date of an earlier text is damaged', () => {
  const { db, novelRevisions, sceneRevisions, scenes, sceneId, novel, write } = world;
  write('One');
  // Without a condition, this damages the date of each scene revision stored so far.
  db.update(sceneRevisionsTable).set({ createdAt: 'damaged' }).run();
  scenes.update(sceneId, { content: text('Two') });
  const { sceneRevisionMap } = novelRevisions.create({ novelId: novel.id });
  expect(sceneRevisions.getOne(sceneRevisionMap[sceneId]!)?.contentText).toBe('Two');
});

it('keeps the order of revisions when the clock is set back', () => {
  const { novelRevisions, sceneId, novel, write, count } = world;
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse('2026-10-25T10:00:00Z') });
  onTestFinished(() => void vi.useRealTimers());
  write('One');
  vi.setSystemTime(Date.parse('2026-10-25T08:00:00Z'));
  const two = write('Two');
  const [scenes, novels] = count();
  // By date, One would be the newest text. The snapshot must still point to Two, and neither this
  // call nor the next write may add a row.
  const now = novelRevisions.createAuto({ novelId: novel.id });
  expect(now.sceneRevisionMap).toEqual({ [sceneId]: two.id });
  expect(write('Two').id).toBe(two.id);
  expect(count()).toEqual([scenes, novels]);
});
