/*
 * Plays random histories against WholeOutline, without a database. The outline with all that is
 * hidden and the one that is shown advance together: a new step changes both, and undoing or
 * redoing any earlier step rebuilds both from the noted changes. After each turn the shown scenes
 * are compared with a plain count of what the done steps have added and deleted. At the end
 * everything is undone, which must give the start again.
 */
import { expect, test } from 'vitest';
import type { StructureMode } from '#shared/records/novels';
import { createRandom } from '../../../../test/support/seeded-random';
import { type Outline, type OutlineChange, shownLevels, WholeOutline } from './outline';

/**
 * The added and deleted scenes come from comparing what was shown before and after, not from the
 * changes, so they can serve to check these.
 */
interface Step {
  changes: OutlineChange[];
  isUndone: boolean;
  added: string[];
  deleted: string[];
  changesMode: boolean;
}

const modes: StructureMode[] = ['acts_chapters_scenes', 'chapters_scenes', 'scenes_only'];
const start: Outline = {
  novelId: 'novel',
  mode: 'acts_chapters_scenes',
  contents: {
    novel: ['A', 'B'],
    A: ['one', 'two'],
    B: ['three', 'four'],
    one: ['a', 'b'],
    two: ['c', 'd'],
    three: ['e', 'f'],
    four: ['g'],
  },
  headings: {},
};
const within = ({ contents }: Outline, ids: string[]) => ids.flatMap((id) => contents[id] ?? []);
const chaptersOf = (outline: Outline) => within(outline, within(outline, ['novel']));
const scenesOf = (outline: Outline) => within(outline, chaptersOf(outline));
/** The outline as a text, with each act and chapter before what it contains. */
const write = (outline: Outline, id = 'novel'): string =>
  `${id}${outline.contents[id] ? `(${outline.contents[id].map((inner) => write(outline, inner)).join(' ')})` : ''}`;

/** The outline that the program makes of another one when the writer chooses a structure mode. */
function changeMode(whole: WholeOutline, present: Outline, mode: StructureMode, step: number): Outline {
  if (shownLevels[mode] > shownLevels[present.mode]) {
    const higher = new WholeOutline('novel', JSON.parse(JSON.stringify({ ...whole.toJSON(), mode })));
    return higher.show();
  }
  // The first act or chapter takes in all others. From the start, 'scenes_only' leaves A with
  // chapter one, which holds a to g; 'chapters_scenes' leaves A with one to four, and B keeps its
  // list but is no longer reached from the novel.
  const [act = `act${step}`] = present.contents.novel!;
  const chapters = chaptersOf(present);
  const [chapter = `chapter${step}`] = chapters;
  const contents =
    mode === 'scenes_only'
      ? { [act]: [chapter], [chapter]: scenesOf(present) }
      : { ...present.contents, [act]: chapters };
  return { ...present, mode, contents: { ...contents, novel: [act] } };
}

test.each(Array.from({ length: 300 }, (_, seed) => seed))(
  'any steps of history %i can be undone, and each scene that was not deleted is shown once',
  (seed) => {
    const { pick, below } = createRandom(seed);
    const steps: Step[] = [];
    const first = new WholeOutline('novel');
    // This also makes the changes in `first`, which shows the start from here on. They belong to
    // no step, so they are never undone.
    const base = first.changeInto(start);
    let whole = first;
    let present = start;

    const record = (to: Outline) => {
      const [before, after] = [scenesOf(present), scenesOf(to)];
      steps.push({
        changes: whole.changeInto(to, present),
        isUndone: false,
        added: after.filter((id) => !before.includes(id)),
        deleted: before.filter((id) => !after.includes(id)),
        changesMode: to.mode !== present.mode,
      });
      expect(write(whole.show())).toBe(write(to));
      present = to;
    };
    const repeat = () => {
      whole = new WholeOutline('novel');
      for (const change of base) whole.repeat(change);
      for (const { changes, isUndone } of steps) {
        for (const change of changes) whole.repeat(change, isUndone);
        // An outline may be stored after any step, so each one has to survive being written as
        // JSON and read again.
        whole = new WholeOutline('novel', JSON.parse(JSON.stringify(whole)));
      }
      present = whole.show();
    };
    /** Puts something new or old into one of these, or removes it if there are none. */
    const move = (id: string, parents: string[], isLast = false) => {
      const contents = Object.fromEntries(
        Object.entries(present.contents).map(([parent, ids]) => [parent, ids.filter((one) => one !== id)]),
      );
      const siblings = parents.length ? contents[pick(parents)]! : [];
      siblings.splice(isLast ? siblings.length : below(siblings.length + 1), 0, id);
      // A removed chapter must lose its list too. Otherwise changeInto would still find its scenes
      // there and not hide them.
      if (!parents.length) delete contents[id];
      record({ ...present, contents });
    };

    for (let count = 0; count < 20; count += 1) {
      const [acts, chapters, scenes] = [present.contents.novel!, chaptersOf(present), scenesOf(present)];
      const hasChapters = present.mode !== 'scenes_only' && chapters.length > 0;
      const mode = pick(modes);
      const ways = [
        () => chapters.length && move(`new${count}`, chapters, true),
        () => scenes.length && move(pick(scenes), chapters),
        () => scenes.length && move(pick(scenes), []),
        () => hasChapters && move(pick(chapters), acts),
        () => hasChapters && move(pick(chapters), []),
        () => mode !== present.mode && record(changeMode(whole, present, mode, count)),
        () => {
          if (!steps.length) return;
          const step = pick(steps);
          step.isUndone = !step.isUndone;
          repeat();
          // Here even the order must stay, because a change of mode moves no scene.
          if (step.changesMode) expect(scenesOf(present)).toEqual(scenes);
        },
      ];
      // The last two ways, changing the mode and undoing or redoing, are in the list twice, so
      // each has 2 of 9 entries. Their position in `ways` matters for this.
      pick([...ways, ways.at(-2)!, ways.at(-1)!])();
      const done = steps.filter(({ isUndone }) => !isUndone);
      const deleted = done.flatMap((step) => step.deleted);
      const added = [...scenesOf(start), ...done.flatMap((step) => step.added)];
      // If one step adds a scene and a later one deletes it, it is expected only while the first
      // is done and the second undone. Sorting ignores places, but a scene shown twice would still
      // fail.
      expect(scenesOf(present).toSorted()).toEqual(added.filter((id) => !deleted.includes(id)).toSorted());
    }
    for (const step of steps) step.isUndone = true;
    repeat();
    expect(write(present)).toBe(write(start));
  },
);
