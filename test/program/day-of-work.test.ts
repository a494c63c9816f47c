/*
 * Makes a long row of changes to a story, then checks that the undo history survives restarts in
 * both directions. Three programs run one after another on the same data folder: the first makes
 * the changes, the second undoes them all, the third redoes them all. Snapshots of the story from
 * before and after the changes serve as the expected states, so each program has to stop before
 * the next one starts.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { Bridge } from '#shared/channels/index';
import { startForTest } from '../support/program';

const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-day-'));
const pageFolder = join(import.meta.dirname, '../support/plain-page');
const start = () => startForTest({ scripted: false, dataDir, pageFolder });
type Running = Awaited<ReturnType<typeof start>>;
afterAll(() => rmSync(dataDir, { recursive: true }));

/** Reads the whole story without timestamps. */
const readStory = ({ page }: Running) =>
  page.evaluate(async () => {
    const bridge = globalThis as unknown as Bridge;
    const areas = ['novels', 'acts', 'labels', 'loreEntries', 'loreFields', 'notes', 'prompts'] as const;
    const lists = await Promise.all(areas.map((area) => bridge[area].getList({ perPage: 500 })));
    const times = ['createdAt', 'updatedAt'];
    // A reviver that returns undefined removes the key, so both time fields vanish at any depth.
    // Undo and redo may touch them without making two stories differ.
    return JSON.parse(JSON.stringify(lists), (key, value) => (times.includes(key) ? undefined : value));
  });

/** Runs in the page. */
async function workForADay() {
  const bridge = globalThis as unknown as Bridge;
  const { novels, acts, chapters, scenes, sceneRevisions, labels, scenesToLabels } = bridge;
  const { loreEntries, loreFields, loreFieldSelectOptions, notes, prompts } = bridge;
  const { data: all } = await acts.getList({ sort: { field: 'position', order: 'ASC' } });
  // The steps below need an act with a second chapter to delete and a first chapter with a second
  // scene to move.
  const act = all.find(({ chapters = [] }) => chapters.length > 1 && chapters[0]!.scenes!.length > 1)!;
  const { novelId } = act;
  const [first, second] = act.chapters!;
  const [opening, next] = first!.scenes!;

  for (const text of ['It rained.', 'It rained. Nobody came.']) {
    const content = { type: 'doc', content: [{ type: 'paragraph', content: [{ type: 'text', text }] }] };
    await scenes.update(opening!.id, { content });
    await sceneRevisions.create({ sceneId: opening!.id, content });
  }
  await scenes.update(opening!.id, { subtitle: 'Rain', summary: 'Rain, and nobody.' });
  const { data: ending } = await chapters.create({ actId: act.id, title: 'An end' });
  // A move names the resulting order of both chapters: the old one without the scene, the new one
  // with it alone.
  await scenes.move({
    sceneId: next!.id,
    fromChapterId: first!.id,
    toChapterId: ending.id,
    fromOrder: first!.scenes!.map(({ id }) => id).filter((id) => id !== next!.id),
    toOrder: [next!.id],
  });
  // The second chapter is still part of this order and is deleted just after, so undo has to
  // restore it to its place.
  await chapters.reorder({ actId: act.id, chapterOrder: [second!.id, ending.id, first!.id] });
  await chapters.delete(second!.id);

  const { data: ann } = await loreEntries.create({ novelId, name: 'Ann', type: 'character' });
  const { data: side } = await loreFields.create({ novelId, name: 'Side', type: 'dropdown' });
  const { data: north } = await loreFieldSelectOptions.create({ loreFieldId: side.id, label: 'North' });
  await loreEntries.update(ann.id, {
    name: 'Anna',
    fields: { [side.id]: { select: { values: [north.id] } } },
  });
  const { data: draft } = await labels.create({ label: 'Rough', color: 'blue' });
  await scenesToLabels.create({ sceneId: opening!.id, labelId: draft.id });
  // The label is deleted while a scene still carries it, so undo has to bring back the link as
  // well as the label.
  await labels.delete(draft.id);
  await loreEntries.delete(ann.id);
  const { data: note } = await notes.create({ novelId, name: 'Ask Anna' });
  await notes.update(note.id, { name: 'Ask nobody' });
  const { data: prompt } = await prompts.create({ name: 'Rain' });
  await prompts.update(prompt.id, { name: 'More rain' });
  await novels.update(novelId, { structureMode: 'scenes_only' });
}

const goThrough = ({ page }: Running, direction: 'undo' | 'redo') =>
  page.evaluate(async (member) => {
    const { undoHistory } = globalThis as unknown as Bridge;
    let steps = 0;
    // An answer without data means that nothing is left to undo or redo. It ends the loop and is
    // not counted.
    while ((await undoHistory[member]()).data) steps += 1;
    return steps;
  }, direction);

test('all changes can be undone after a restart, and redone after another one', async () => {
  const first = await start();
  const morning = await readStory(first);
  await first.page.evaluate(workForADay);
  const evening = await readStory(first);
  await first.stop();
  // Without a difference between the two snapshots, the comparisons after undo and redo would
  // prove nothing.
  expect(evening).not.toEqual(morning);

  const second = await start();
  expect(await readStory(second)).toEqual(evening);
  const steps = await goThrough(second, 'undo');
  // A lower bound shows that the history was really walked through, without fixing how changes are
  // grouped into steps.
  expect(steps).toBeGreaterThan(15);
  expect(await readStory(second)).toEqual(morning);
  await second.stop();

  const third = await start();
  // Redo has to take exactly as many steps as undo did, though the program was restarted in
  // between.
  expect(await goThrough(third, 'redo')).toBe(steps);
  expect(await readStory(third)).toEqual(evening);
});
