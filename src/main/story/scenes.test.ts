/*
 * Checks how scenes are ordered, merged, recorded for undo and saved, through the models that
 * `buildStory` connects to a test database. Each test builds its own story, so no rows or undo
 * steps pass from one to another. Four tests start from the two acts of `createStory`, whose setup
 * stays out of the undo history, so that they can compare the whole list of steps. The last
 * inserts a small novel instead and makes a service fail during a save.
 */
import { expect, it, vi } from 'vitest';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel, paragraph } from '../../../test/support/small-novel';
import { buildStory } from '../app/story';
import { scenesTable } from '../storage/schema';

/** Two acts with one chapter each. The first contains the scenes `a` and `b`, the second `c` and `d`. */
function createStory() {
  const { scenes, chapters, acts, novels, undoLog: undo } = buildStory(createTestDatabase());
  const novel = novels.create({ title: 'Novel' });
  // A new novel already has an act with a chapter and a scene, which becomes `a`.
  const [first] = acts.list().data;
  const second = acts.create({ novelId: novel.id }, { skipUndo: true });
  const chapterIds = [first!.chapters![0]!.id, chapters.create({ actId: second.id }, { skipUndo: true }).id];
  const a = first!.chapters![0]!.scenes![0]!.id;
  scenes.update(a, { subtitle: 'a' }, { skipUndo: true });
  const add = (chapter: number, subtitle: string, pov?: { type: string }) =>
    scenes.create({ chapterId: chapterIds[chapter]!, subtitle, pov }, { skipUndo: true }).id;
  const b = add(0, 'b', { type: 'first_person' });
  const c = add(1, 'c');
  const d = add(1, 'd', { type: 'third_person_limited' });
  return { scenes, chapters, undo, novels, novel, chapterIds, ids: { a, b, c, d } };
}

it('finds the scenes around a scene across chapters and acts', () => {
  const { scenes, chapters, chapterIds, novel, ids } = createStory();
  const { a, b, c, d } = ids;
  const around = (id: string) => [scenes.getPreviousScene(id)?.subtitle, scenes.getNextScene(id)?.subtitle];
  expect([a, b, c, d].map(around)).toEqual([
    [undefined, 'b'],
    ['a', 'c'],
    ['b', 'd'],
    ['c', undefined],
  ]);
  // Scenes without a point of view use that of the novel.
  expect(scenes.getPreviousSceneWithSamePov(c)?.subtitle).toBe('a');
  // `c` has no point of view and matches `d`, so the novel's own must be `third_person_limited`.
  // The search backwards from `c` passes over `b`, which is in the first person.
  expect(scenes.getNextSceneWithSamePov(c)?.subtitle).toBe('d');
  expect(scenes.getNextSceneWithSamePov(b)).toBeNull();

  chapters.remove(chapterIds[0]!);
  // The scenes of a removed chapter are no longer neighbours: `c` loses `b`, and `b` itself has
  // none.
  expect(around(c)).toEqual([undefined, 'd']);
  expect(around(b)).toEqual([undefined, undefined]);
  expect(scenes.getAllWithDetailsForNovel(novel.id).map((scene) => scene.subtitle)).toEqual(['c', 'd']);
});

it('merges a typed summary with a model’s change, which is undone alone', () => {
  const { scenes, undo, ids } = createStory();
  const type = (summary: string, known: string | null) =>
    scenes.update(ids.a, { summary, __undoGroupId: 'typed', edit: { known } }).summary;
  type('It rains.', null);
  scenes.update(ids.a, { summary: 'It snows.' }, { source: 'chat_tool', undoGroupId: 'reply' });
  expect(type('It rains.\n\nAnn ', 'It rains.')).toBe('It snows.\n\nAnn ');
  // `known` is what the page last sent, not the merged result, so it still says "It rains." The
  // stored "It snows." survives because the page changed only the words after it.
  expect(type('It rains.\n\nAnn waits.', 'It rains.\n\nAnn ')).toBe('It snows.\n\nAnn waits.');
  // Four updates leave three entries, newest first. Both typings after the reply share one without
  // a group, so undoing the reply's group leaves them alone.
  expect(undo.list().map(({ groupId }) => groupId)).toEqual([null, 'reply', 'typed']);
});

it('records changes from a page for undo, except those of the text', () => {
  const { scenes, undo, ids, novel } = createStory();
  const steps = () => undo.list().map(({ actionType, before, after }) => [actionType, before, after]);
  const content = { type: 'doc', content: [{ type: 'paragraph' }] };
  expect(scenes.update(ids.b, { content, pov: { type: 'first_person', characterId: null } })).toMatchObject({
    subtitle: 'b',
    content,
  });
  expect(steps()).toEqual([]);
  scenes.update(ids.b, { summary: 'S', subtitle: 'B' });
  scenes.update(ids.b, { summary: 'Sum', pov: null });
  // "S" and "Sum" became one step that leads from null to "Sum".
  expect(steps()).toEqual([
    ['scene.pov', { pov: { type: 'first_person', characterId: null } }, { pov: null }],
    ['scene.summary', { summary: null }, { summary: 'Sum' }],
    ['scene.subtitle', { subtitle: 'b' }, { subtitle: 'B' }],
  ]);
  expect(undo.list()[0]).toMatchObject({ entityId: ids.b, novelId: novel.id, source: 'ui' });
});

it('lists the novel first after one of its scenes was changed', () => {
  const { scenes, novels, novel, ids } = createStory();
  // Only `Date` is faked. The extra second makes the second novel clearly newer than the first.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 1000 });
  const newer = novels.create({ title: 'Newer' });
  expect(novels.list().data.map(({ id }) => id)).toEqual([newer.id, novel.id]);
  vi.advanceTimersByTime(1000);
  scenes.update(ids.c, { content: { type: 'doc', content: [{ type: 'paragraph' }] } });
  expect(novels.list().data.map(({ id }) => id)).toEqual([novel.id, newer.id]);
  vi.useRealTimers();
});

it('saves a text even if the search for mentions fails', () => {
  const handles = createTestDatabase();
  insertSmallNovel(handles.db, { weir: 'Low tide.' });
  const { scenes, mentions } = buildStory(handles);
  vi.spyOn(mentions, 'syncForScene').mockImplementation(() => {
    // Without a condition this changes `weir` too, so the null subtitle below proves that the
    // failed work was rolled back while the text stayed.
    handles.db.update(scenesTable).set({ subtitle: 'half done' }).run();
    throw new Error('A name is no pattern');
  });
  scenes.update('weir', { content: paragraph('High tide.') });
  expect(scenes.getOne('weir')).toMatchObject({ content: paragraph('High tide.'), subtitle: null });
});
