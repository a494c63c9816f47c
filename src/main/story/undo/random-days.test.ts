/*
 * Lives through random but repeatable days of editing on a fresh database and compares the story
 * rows before and after undo and redo. The first test takes a whole day back and forward again.
 * The second undoes and redoes picked entries out of order, with new changes in between, checks
 * the structure after each, and at the end checks the search and mentions and undoes the rest.
 * Both tests run inside `tryDay`, let `work` make the changes and use snapshots from
 * `readStoryRows` as their measure.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createTestDatabase } from '../../../../test/support/database';
import { openRandomDay } from '../../../../test/support/random-day';
import { readStoryRows } from '../../../../test/support/story-rows';
import type { DatabaseHandles } from '../../storage/database';

beforeEach(() => {
  // Only `Date` is faked, so real timers and promises still run while the tests await the story.
  // The clock jumps only when `work` advances it.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T10:00:00.000Z') });
});
afterEach(() => vi.useRealTimers());

/** The seeds. `DAYS=500` runs more of them, `FROM=77 DAYS=1` only the one that has failed. */
const from = Number(process.env.FROM ?? 1);
const seeds = Array.from({ length: Number(process.env.DAYS ?? 20) }, (_, index) => from + index);

async function tryDay(
  seed: number,
  live: (day: ReturnType<typeof openRandomDay>, handles: DatabaseHandles) => Promise<void>,
) {
  const handles = createTestDatabase();
  const day = openRandomDay(handles, seed);
  try {
    await live(day, handles);
  } catch (error) {
    // The list of actions is printed only for a day that fails, along with the seed that repeats
    // it through `FROM`.
    console.error(`Day ${seed}: ${day.done.join(' ')}`);
    throw error;
  }
  handles.sqlite.close();
}

async function work(day: ReturnType<typeof openRandomDay>, steps: number) {
  for (let step = 0; step < steps; step += 1) {
    await day.act();
    // Half a second lies within each merge window of `mergeWindowOf`, the shortest being 1500 ms,
    // and a minute lies beyond the longest of 8000 ms. So a day can have both merged and separate
    // entries.
    vi.advanceTimersByTime(day.pick([500, 60_000]));
    if (!day.below(20)) day.restart();
  }
}

async function undoAll(day: ReturnType<typeof openRandomDay>) {
  let steps = 0;
  // Without an id, `undo` is called until its result is falsy, which must mean that nothing is
  // left to undo.
  while (await day.story.undoHistory.undo()) steps += 1;
  return steps;
}

test.each(seeds)('all changes of day %i can be undone and redone', (seed) =>
  tryDay(seed, async (day, { sqlite }) => {
    const start = readStoryRows(sqlite);
    await work(day, 40);
    const end = readStoryRows(sqlite);
    // A redo stores the rows of its step anew, so the second round checks that these can be undone
    // and redone as well.
    for (let round = 0; round < 2; round += 1) {
      await undoAll(day);
      expect(readStoryRows(sqlite), 'start').toEqual(start);
      day.restart();
      while (await day.story.undoHistory.redo());
      expect(readStoryRows(sqlite), 'end').toEqual(end);
    }
  }),
);

/** Visible records must have a visible parent, and the rows of a parent must be numbered from 1. */
function expectOrder({ sqlite }: DatabaseHandles) {
  const positions = sqlite
    .prepare(
      `select 'act' kind, json_group_array(position order by position) places from acts
        where state = 'active' group by novel_id
      union all select 'chapter', json_group_array(position order by position) from chapters
        where state = 'active' group by act_id
      union all select 'scene', json_group_array(position order by position) from scenes
        where state = 'active' group by chapter_id`,
    )
    .all() as { kind: string; places: string }[];
  for (const { kind, places } of positions) {
    // Places 1, 2, 4 are compared with 1, 2, 3 and fail as a gap; 1, 1, 2 fail as a duplicate.
    const counted = (JSON.parse(places) as number[]).map((_, index) => index + 1);
    expect(JSON.parse(places), `places of ${kind}s`).toEqual(counted);
  }
  // `and` binds tighter than `or`, so there are two rules. A scene that is not deleted is active
  // exactly when its chapter and act both are. A chapter that is neither deleted nor archived is
  // active exactly when its act is.
  const lost = sqlite.prepare(
    `select scenes.id, scenes.state, c.state, a.state from acts a join chapters c on act_id = a.id join scenes on chapter_id = c.id
    where scenes.state <> 'deleted' and (scenes.state = 'active') <> (c.state = 'active' and a.state = 'active')
      or c.state not in ('deleted', 'archived') and (c.state = 'active') <> (a.state = 'active')`,
  );
  expect(lost.raw().all(), 'out of reach').toEqual([]);
}

/** The scenes of the writer that are visible. New ones, which have longer ids, may be part of a reply that is undone. */
const visibleScenes = ({ sqlite }: DatabaseHandles) =>
  sqlite.prepare("select id from scenes where state = 'active' and length(id) < 6").pluck().all();

async function lookThrough({ story }: ReturnType<typeof openRandomDay>) {
  await story.mentions.rescanNovel('novel');
  await story.novelSearchIndex.rebuildAllDocuments();
  await story.entitySearchIndex.rebuildAllDocuments();
}

/** The mentions and the search index must match the texts. */
async function expectFound(day: ReturnType<typeof openRandomDay>, { sqlite }: DatabaseHandles) {
  // Matches without a scene count as active through `coalesce`, while those of hidden scenes are
  // ignored. The fixed order makes two readings comparable.
  const read = () => [
    sqlite
      .prepare(
        `select source_type, source_id, lore_entry_id, start_index from lore_matches
        left join scenes on scenes.id = scene_id where coalesce(state, 'active') = 'active' order by 1, 2, 3, 4`,
      )
      .raw()
      .all(),
    sqlite.prepare('select scene_id, scope, text from novel_search_documents order by 1, 2').raw().all(),
    sqlite.prepare('select document_key, text from entity_search_documents order by 1').raw().all(),
  ];
  // Mentions may still be updating after the last step, so reading earlier could miss some.
  await day.story.mentions.whenMentionsUpdated();
  const found = read();
  // The tables are emptied first, so that whatever is read next comes from the rebuild and not
  // from rows that were kept up step by step.
  sqlite.exec(
    'delete from lore_matches; delete from novel_search_documents; delete from entity_search_documents',
  );
  sqlite.exec('update lore_names set state = random()');
  await lookThrough(day);
  expect(found).toEqual(read());
}

test.each(seeds)('undoing any entries of the history keeps the novel of day %i consistent', (seed) =>
  tryDay(seed, async (day, handles) => {
    const start = readStoryRows(handles.sqlite);
    await lookThrough(day);
    await work(day, 25);
    for (let pick = 0; pick < 8; pick += 1) {
      const status = day.pick(['undo', 'undo', 'redo'] as const);
      const entries = day.story.undoHistory.list({ status, limit: 200 });
      if (entries.length) {
        // Moves are rare, but their undo leads to places that may be gone.
        const moves = entries.filter(({ actionType }) => actionType.endsWith('move'));
        // Each move is in the list four times. With ten entries of which one is a move, it has 4
        // of 13 places instead of 1 of 10.
        const { id, actionType, groupId } = day.pick([...entries, ...moves, ...moves, ...moves]);
        day.done.push(`[${status} ${actionType}]`);
        // Undoing or redoing an ungrouped entry must keep all these scenes visible, though others
        // may appear. Creating, deleting and changes of mode are exempt, since they may hide
        // scenes.
        const before = visibleScenes(handles);
        await day.story.undoHistory[status]({ id });
        if (!groupId && !/create$|delete$|Mode$/.test(actionType))
          expect(visibleScenes(handles), actionType).toEqual(expect.arrayContaining(before));
        expectOrder(handles);
      }
      await work(day, day.below(3));
    }
    await expectFound(day, handles);
    // Entries undone out of order stay undone, so taking back the remaining ones must still lead
    // to the very first rows.
    await undoAll(day);
    expect(readStoryRows(handles.sqlite), 'start').toEqual(start);
  }),
);
