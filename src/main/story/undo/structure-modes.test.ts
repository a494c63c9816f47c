/*
 * Runs the real story services on a test database and checks what undo and redo do to the visible
 * outline when the structure mode changes in between. Outlines are written and compared as text,
 * with scenes separated by spaces, chapters by bars and acts by slashes. Two tables of fixed cases
 * and two single tests cover known situations, and random walks look for others. Most of them end
 * with a full way back, which undoes what is still done and redoes it stage by stage.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { StructureMode } from '#shared/records/novels';
import { createTestDatabase } from '../../../../test/support/database';
import { createRandom } from '../../../../test/support/seeded-random';
import { insertSmallNovel } from '../../../../test/support/small-novel';
import { buildStory } from '../../app/story';
import type { DatabaseHandles } from '../../storage/database';

let handles: DatabaseHandles;
/**
 * The helpers below read this variable at each call, so a test that assigns newly built services
 * to it switches all of them over.
 */
let story: ReturnType<typeof buildStory>;

beforeEach(() => {
  // Only Date is faked, so promises and real timers in the services go on as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T10:00:00.000Z') });
  handles = createTestDatabase();
  story = buildStory(handles);
  insertSmallNovel(handles.db);
});

afterEach(() => {
  handles.sqlite.close();
  vi.useRealTimers();
});

/**
 * The faked date stands still by itself. Moving it on by a minute gives successive changes
 * different dates.
 */
const pause = () => vi.advanceTimersByTime(60_000);

/** Writes the acts, chapters and scenes of an outline such as "a b | c / d e". Their ids are act1, one, a and so on. */
function write(outline: string) {
  // The setup stays out of the history. Otherwise the way back would undo it too and never end at
  // the start outline.
  const silent = { skipUndo: true };
  story.acts.remove('act', silent);
  // The chapter ids run on across acts: in "a b | c / d e" the second act holds chapter three. An
  // outline can have four chapters at most.
  const chapterIds = ['one', 'two', 'three', 'four'];
  for (const [index, act] of outline.split(' / ').entries()) {
    const actId = `act${index + 1}`;
    story.acts.create({ id: actId, novelId: 'novel' }, silent);
    for (const chapter of act.split(' | ')) {
      const chapterId = chapterIds.shift()!;
      story.chapters.create({ id: chapterId, actId }, silent);
      for (const id of chapter.split(' ')) story.scenes.create({ id, chapterId }, silent);
    }
  }
}

const acts = () => story.acts.list({ filter: { novelId: 'novel' } }).data;
/**
 * The reverse of `write`, read from what the writer sees. Titles are left out, and an empty
 * chapter shows as an empty piece between two bars.
 */
const outline = () =>
  acts()
    .map(({ chapters }) => chapters!.map(({ scenes }) => scenes!.map(({ id }) => id).join(' ')).join(' | '))
    .join(' / ');

const changeMode = (structureMode: StructureMode) => story.novels.update('novel', { structureMode });
/**
 * The default suits a novel that shows scenes only, where chapter one holds them all.
 */
const addScene = (id: string, chapterId = 'one') => story.scenes.create({ id, chapterId });
const addChapter = (id: string) => story.chapters.create({ id, actId: 'act1' });
const sortScenes = (order: string) => story.scenes.reorder('one', order.split(' '));
const sortChapters = (order: string) => story.chapters.reorder('act1', order.split(' '));

/** Undoes or redoes the step of this kind, as if it were chosen from the menu. */
async function pick(status: 'undo' | 'redo', actionType: string) {
  // The first entry of this kind in the list is taken, even if other steps were made after it.
  // Without one, the next line throws and the test fails.
  const step = story.undoHistory.list({ status }).find((entry) => entry.actionType === actionType);
  await story.undoHistory[status]({ id: step!.id });
}

/** Undoes all steps one by one and redoes them. Each redo must lead back to where the undo was made. */
async function expectWayBack(start: string) {
  const stages = [];
  // The outline is read before each undo and put in front once the undo has succeeded. After two
  // steps with the outlines S1 and S2, the list is S1, S2, which is the order in which the redos
  // must show them.
  for (let now = outline(); await story.undoHistory.undo(); now = outline()) stages.unshift(now);
  expect(outline()).toBe(start);
  for (const stage of stages) {
    await story.undoHistory.redo();
    expect(outline()).toBe(stage);
  }
}

// Each case works in the given mode and then takes back the mode change alone. A new scene goes to
// the chapter of the scene before it: "a b c X e" becomes "a b | c X / e", as X follows c. At the
// very start it joins the scene behind it instead.
test.each<[changes: string, mode: StructureMode, work: (() => unknown)[], after: string]>([
  ['new scenes at the end', 'scenes_only', [() => addScene('X'), () => addScene('Y')], 'a b | c / d e X Y'],
  [
    'a new scene at the start',
    'scenes_only',
    [() => addScene('X'), () => sortScenes('X a b c d e')],
    'X a b | c / d e',
  ],
  [
    'a new scene behind another one in the middle',
    'scenes_only',
    [
      () => addScene('X'),
      () => sortScenes('a b X c d e'),
      () => addScene('Y'),
      () => sortScenes('a b X Y c d e'),
    ],
    'a b X Y | c / d e',
  ],
  [
    'a new scene before the last one',
    'scenes_only',
    [() => story.scenes.remove('d'), () => addScene('X'), () => sortScenes('a b c X e')],
    'a b | c X / e',
  ],
  [
    'a new scene, and the one before it deleted',
    'scenes_only',
    [() => addScene('X'), () => story.scenes.remove('e')],
    'a b | c / d X',
  ],
  [
    'a new scene, and the one before it moved',
    'scenes_only',
    [() => addScene('X'), () => sortScenes('a e b c d X')],
    'a e b | c / d X',
  ],
  [
    'a new chapter',
    'chapters_scenes',
    [() => addChapter('four'), () => addScene('X', 'four')],
    'a b | c / d e | X',
  ],
])(
  'the undo of a change of structure mode keeps the order of the story: %s',
  async (_, structureMode, work, expected) => {
    const start = 'a b | c / d e';
    write(start);
    changeMode(structureMode);
    for (const change of work) {
      pause();
      change();
    }
    // The outline as the new mode shows it after all the work, to which each redo of the mode must
    // return.
    const flat = outline();
    // The second round starts from what a redo has written, so a redo that restores the outline
    // only roughly would show up here.
    for (let round = 0; round < 2; round += 1) {
      await pick('undo', 'novel.structureMode');
      expect(outline()).toBe(expected);
      // New services on the same database remember nothing in memory, so the redo has to work from
      // stored data alone.
      story = buildStory(handles);
      await pick('redo', 'novel.structureMode');
      expect(outline()).toBe(flat);
    }
    // The mode stays undone here, so the way back begins with a step missing from the middle of
    // the history.
    await pick('undo', 'novel.structureMode');
    await expectWayBack(start);
  },
);

const toScenes = () => changeMode('scenes_only');
const toChapters = () => changeMode('chapters_scenes');
const undoMode = () => pick('undo', 'novel.structureMode');
const redoMode = () => pick('redo', 'novel.structureMode');
/**
 * With several mode changes in the list this takes the entry at its far end, while `undoMode`
 * takes the one nearest its beginning.
 */
const undoFirstMode = () => {
  const steps = story.undoHistory.list({ status: 'undo' });
  const { id } = steps.findLast(({ actionType }) => actionType === 'novel.structureMode')!;
  return story.undoHistory.undo({ id });
};
/**
 * The start outline of the next table uses the chapters one to three, so four is a new id there.
 */
const fillNewChapter = [() => addChapter('four'), () => addScene('X', 'four')];

// Each description completes the title of the test. In the first case the flat order "a b c d f e"
// swaps the last two scenes, and the undo of the mode carries that into chapter three. In the
// cases with Y, X stands behind f in the single chapter when Y is added after it, so when chapters
// are shown again both belong to chapter four: "a b c d e f | X Y".
test.each<[what: string, work: (() => unknown)[], after: string]>([
  [
    'a scene that was dragged within its chapter',
    [toScenes, () => sortScenes('a b c d f e'), undoMode],
    'a b | c d | f e',
  ],
  [
    'all scenes in the first chapter, and no empty one beside it',
    [() => addChapter('four'), toScenes, toChapters],
    'a b c d e f',
  ],
  [
    'a deleted scene that comes back before the one written in its place',
    [() => story.scenes.remove('f'), () => addScene('X', 'three'), () => pick('undo', 'scene.delete')],
    'a b | c d | e f X',
  ],
  [
    'a scene that was dragged there and back',
    [toScenes, () => sortScenes('a b c f d e'), () => sortScenes('a b c d e f'), undoMode],
    'a b | c d | e f',
  ],
  [
    'the scenes of a restored chapter, and a new one',
    [
      () => story.chapters.remove('two'),
      toScenes,
      () => pick('undo', 'chapter.delete'),
      () => addScene('X'),
      undoMode,
    ],
    'a b | c d | e f X',
  ],
  [
    'a scene that was written in a novel without chapters',
    [
      () => ['one', 'two', 'three'].map((id) => story.chapters.remove(id)),
      toScenes,
      () => addScene('X', acts()[0]!.chapters![0]!.id),
      undoMode,
      toScenes,
    ],
    'X',
  ],
  [
    'all scenes but those of a chapter that is deleted again',
    [
      () => story.chapters.remove('one'),
      () => story.undoHistory.undo(),
      toScenes,
      () => pick('redo', 'chapter.delete'),
    ],
    'c d e f',
  ],
  [
    'all scenes, if the first chapter is taken back',
    [
      () => addChapter('four'),
      () => sortChapters('four one two three'),
      toScenes,
      () => pick('undo', 'chapter.create'),
    ],
    'a b c d e f',
  ],
  [
    'a scene whose move is taken back',
    [
      () =>
        story.scenes.move({
          sceneId: 'a',
          fromChapterId: 'one',
          toChapterId: 'three',
          fromOrder: ['b'],
          toOrder: ['e', 'a', 'f'],
        }),
      toScenes,
      () => pick('undo', 'scene.move'),
    ],
    'a b c d e f',
  ],
  [
    'a new chapter, which a novel without chapters does not show',
    [toScenes, toChapters, () => addChapter('four'), () => addScene('X', 'four'), undoMode],
    'a b c d e f X',
  ],
  [
    'a new chapter, which returns with the redo',
    [
      toScenes,
      toChapters,
      () => addChapter('four'),
      () => addScene('X', 'four'),
      undoMode,
      () => pick('redo', 'novel.structureMode'),
    ],
    'a b c d e f | X',
  ],
  [
    'a new chapter, if a scene is added before the redo',
    [toScenes, toChapters, ...fillNewChapter, undoMode, () => addScene('Y'), redoMode],
    'a b c d e f | X Y',
  ],
  [
    'a new chapter, if the mode is chosen again instead of the redo',
    [toScenes, toChapters, ...fillNewChapter, undoMode, () => addScene('Y'), toChapters],
    'a b c d e f | X Y',
  ],
  [
    'all chapters, if a mode is chosen whose undone change had shown one chapter for them',
    [toScenes, toChapters, ...fillNewChapter, undoFirstMode, toChapters],
    'a b | c d | e f | X',
  ],
  [
    'all chapters and a new act, if a mode is chosen whose undone change had shown one chapter for them',
    [
      () => story.novels.update('novel', { structureMode: 'chapters_scenes' }, { skipUndo: true }),
      toScenes,
      () => changeMode('acts_chapters_scenes'),
      () => story.acts.create({ id: 'act2', novelId: 'novel' }),
      () => story.chapters.create({ id: 'four', actId: 'act2' }),
      () => addScene('X', 'four'),
      undoFirstMode,
      () => changeMode('acts_chapters_scenes'),
    ],
    'a b | c d | e f / X',
  ],
  [
    'a new chapter, if the first of two changes of mode is undone',
    [toScenes, toChapters, ...fillNewChapter, undoFirstMode],
    'a b | c d | e f | X',
  ],
  [
    'the scenes of a new chapter together, if its creation is undone and redone',
    [
      ...fillNewChapter,
      toScenes,
      toChapters,
      () => pick('undo', 'chapter.create'),
      () => pick('redo', 'chapter.create'),
    ],
    'a b c d e f X',
  ],
  [
    'the order of chapters that was undone before the mode',
    [
      () => sortChapters('two one three'),
      toChapters,
      () => story.chapters.remove('one'),
      undoMode,
      () => pick('undo', 'chapter.reorder'),
      redoMode,
    ],
    'c d | e f',
  ],
])('undo and redo around a change of structure mode keep %s', async (_, work, expected) => {
  const start = 'a b | c d | e f';
  write(start);
  for (const change of work) {
    // Some steps are asynchronous and build on each other, so each one must be finished before the
    // next starts.
    await change();
    pause();
  }
  expect(outline()).toBe(expected);
  // Steps that the case itself has left undone are not part of this way back, yet undoing the
  // others must still end at the start.
  await expectWayBack(start);
});

test('a change of structure mode that is redone after the first chapter was deleted shows the other scenes', async () => {
  write('a | b');
  toScenes();
  await undoMode();
  // In the flat view the first chapter held both scenes. Its deletion may take only a along, since
  // b belongs to chapter two.
  story.chapters.remove('one');
  await pick('redo', 'novel.structureMode');
  expect(outline()).toBe('b');
});

// Guards the row numbers by which new steps are told from those that already belong to a state.
// SQLite can give a deleted row's number to a new row, so a number remembered from another novel
// could hide a later step.
test('scenes that were added after the deletion of another novel stay at the end of the story', async () => {
  write('a b | c d');
  toScenes();
  const { id } = story.novels.create({ title: 'The Ferry' });
  const [act] = story.acts.outline(id);
  // Say that the mode change has row 1 and these scenes get rows 2 to 4. If the redo below
  // remembered 4 as the last step, X could later get row 2 and be overlooked.
  for (let count = 0; count < 3; count += 1) story.scenes.create({ chapterId: act!.chapters![0]!.id });
  await undoMode();
  await redoMode();
  story.novels.remove(id);
  // The numbers become free only when the rows are really deleted, so the removal has to be
  // complete before X is added.
  await story.novels.finishRemovals();
  addScene('X');
  await undoMode();
  expect(outline()).toBe('a b | c d X');
});

/** The seeds. `SEEDS=500` runs more of them. */
const seeds = Array.from({ length: Number(process.env.SEEDS ?? 40) }, (_, index) => index + 1);

/** The visible story with its titles. */
const titledOutline = () =>
  acts().map(({ title, chapters }) => [
    title,
    chapters!.map((chapter) => [chapter.title, chapter.scenes!.map(({ id }) => id)]),
  ]);

// The number in the title is the seed from which the walk draws its choices, so a failing walk can
// be found again by it.
test.each(seeds)(
  'walk %i through the structure modes loses no scene, no title and no order',
  async (seed) => {
    const { pick: choose, below } = createRandom(seed);
    // The log serves as the message of failing checks. It also grows with every step, which keeps
    // ids such as new0 and new3 distinct.
    const done: string[] = [];
    const start = 'a b | c d / e f | g';
    write(start);
    const chapters = () => acts().flatMap((act) => act.chapters!);
    const scenes = () => chapters().flatMap((chapter) => chapter.scenes!.map(({ id }) => id));
    const move = <Item>(items: Item[]) => {
      const [item] = items.splice(below(items.length), 1);
      // The upper bound is one more than the items left, so that the item can also land at the
      // end.
      return items.toSpliced(below(items.length + 1), 0, item!);
    };
    const chooseStep = async (status: 'undo' | 'redo') => {
      const steps = story.undoHistory.list({ status });
      const modes = steps.filter(({ actionType }) => actionType === 'novel.structureMode');
      if (!steps.length) return;
      // Mode changes are listed three times, as they are the point of the walk. Among four steps
      // with one mode change, that one is 3 of 6 entries.
      const { id, actionType } = choose([...steps, ...modes, ...modes]);
      const before = scenes();
      await story.undoHistory[status]({ id });
      done.push(`${status} ${actionType}`);
      // Switching the mode back or forth may regroup the visible scenes, but must neither lose one
      // nor change their order.
      if (actionType === 'novel.structureMode') expect(scenes(), done.join(', ')).toEqual(before);
    };
    const ways: Record<string, () => unknown> = {
      changeMode: () => changeMode(choose(['acts_chapters_scenes', 'chapters_scenes', 'scenes_only'])),
      // If there is no chapter, the step does nothing but still counts as one of the walk.
      addScene: () => chapters().length && addScene(`new${done.length}`, choose(chapters()).id),
      moveScene: () => {
        const chapter = choose(chapters().filter((one) => one.scenes!.length));
        if (chapter) story.scenes.reorder(chapter.id, move(chapter.scenes!.map(({ id }) => id)));
      },
      removeScene: () => scenes().length && story.scenes.remove(choose(scenes())),
      // At least one visible chapter is left by this step.
      removeChapter: () => chapters().length > 1 && story.chapters.remove(choose(chapters()).id),
      addChapter: () => {
        // A novel that shows scenes only has no place for a new chapter.
        const hasChapters =
          acts().length > 0 && story.novels.getOne('novel')!.structureMode !== 'scenes_only';
        if (hasChapters) story.chapters.create({ actId: choose(acts()).id, title: 'New' });
      },
      renameChapter: () =>
        chapters().length && story.chapters.update(choose(chapters()).id, { title: choose(['B', 'C']) }),
      undo: () => chooseStep('undo'),
      redo: () => chooseStep('redo'),
      undoAndRedo: async () => {
        const [before, undoable] = [titledOutline(), story.undoHistory.list({ status: 'undo' })];
        const undone = story.undoHistory.list({ status: 'redo' }).length;
        if (undoable.length) await story.undoHistory.undo({ id: choose(undoable).id });
        // Steps that were undone earlier stay so: if the redo list had two entries before and has
        // three now, the loop ends when it is back at two.
        while (story.undoHistory.list({ status: 'redo' }).length > undone) await story.undoHistory.redo();
        // Titles are compared here as well, which the way back at the end does not do.
        expect(titledOutline(), done.join(', ')).toEqual(before);
      },
    };
    for (let step = 0; step < 12; step += 1) {
      // The ten ways are joined by four extra entries, which makes undo 3 of 14 and a mode change
      // or an undo with its redo 2 of 14 each.
      const way = choose([...Object.keys(ways), 'changeMode', 'undo', 'undo', 'undoAndRedo']);
      await ways[way]!();
      done.push(way);
      pause();
      const { structureMode } = story.novels.getOne('novel')!;
      // Checked after each step, since undoing the creation or deletion of a chapter could
      // otherwise reveal a second one in a mode that shows a single chapter.
      if (structureMode === 'scenes_only') expect(chapters(), done.join(', ')).toHaveLength(1);
      if (structureMode !== 'acts_chapters_scenes') expect(acts(), done.join(', ')).toHaveLength(1);
    }
    await expectWayBack(start);
  },
);
