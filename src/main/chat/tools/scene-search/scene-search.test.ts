/*
 * Tests the scene search on two levels. The first test calls the matching functions directly with
 * short strings. The others open the chat tools on a small novel, change its scenes, labels and
 * acts, and call the tools by name, so that input checks, defaults and grouping are covered too.
 */
import { expect, test } from 'vitest';
import { openChatTools } from '../../../../../test/support/chat-tools';
import { paragraph } from '../../../../../test/support/small-novel';
import { scenesLabelsTable } from '../../../storage/schema';
import { buildMatchExcerpt, findTextMatches } from './matches';

const indexes = (text: string, query: string, most = 5) =>
  findTextMatches(text, query, 20, most).map(({ matchIndex }) => matchIndex);

test('matches ignore case, do not overlap, and come with an excerpt', () => {
  expect(indexes('Anna met anna.', 'anna')).toEqual([0, 9]);
  expect(indexes('Anna met anna.', 'anna', 1)).toEqual([0]);
  expect(indexes('aaaa', 'aa')).toEqual([0, 2]);
  // A query of nothing but spaces finds nothing, although the text contains spaces.
  expect(indexes('Anna met anna.', '   ')).toEqual([]);
  // A straight apostrophe in the query also finds a typographic one in the text.
  expect(indexes('She didn’t.', "didn't")).toEqual([4]);

  const text = 'Long before the storm came down the river.';
  expect(buildMatchExcerpt(text, 16, 5, 20)).toBe('…efore the storm came down…');
  // The radius of 200 reaches past both ends, so the range is clamped to the whole text and no
  // ellipsis is added.
  expect(buildMatchExcerpt(text, 0, 4, 400)).toBe(text);
  expect(buildMatchExcerpt(`${'a'.repeat(9)}🌊🌊storm`, 13, 5, 20)).not.toMatch(/^…?[\uDC00-\uDFFF]/);
});

/**
 * Both blocks contain “storm”, but neither is part of the prose that the search reads. Scene b
 * consists of just these two, so it must not appear in any result.
 */
const section = { type: 'collapsible', attrs: { hideFromAi: true }, content: paragraph('a storm').content };
const beat = { type: 'beat', content: paragraph('a storm').content };

test('a phrase is found in prose and summaries, and grouped by chapter or act', async () => {
  const tools = openChatTools({ a: 'A storm, a STORM.', b: '' });
  tools.story.scenes.update('a', { summary: 'The storm.', subtitle: 'Arrival' });
  tools.story.scenes.update('b', { content: { type: 'doc', content: [beat, section] } });
  const act = tools.story.acts.create({ novelId: 'novel', title: 'Two' });
  const chapter = tools.story.chapters.create({ actId: act.id, title: 'Ash' });
  // This scene lies in a second act with a chapter of its own, which gives the grouping below
  // something to separate.
  const last = tools.story.scenes.create({ chapterId: chapter.id, content: paragraph('After the storm') });
  const search = async (tool: string, parameters = {}) =>
    (await tools.call(tool, { query: 'storm', ...parameters })).matches;
  // The id of the created scene is not known beforehand, so it is replaced by a readable name.
  const scopes = (found: { sceneId: string; scope: string }[]) =>
    found.map(({ sceneId, scope }) => `${sceneId === last.id ? 'last' : sceneId} ${scope}`);

  // Without a `scope` both parts are searched, and the manuscript of a scene comes before its
  // summary.
  const found = await search('search_scenes_by_phrase');
  expect(scopes(found)).toEqual(['a manuscript', 'a manuscript', 'a summary', 'last manuscript']);
  // “After the ” has ten characters, hence the index 10. The default excerpt size covers the whole
  // text.
  expect(found[3]).toEqual({
    scope: 'manuscript',
    sceneId: last.id,
    sceneTitle: 'Chapter 1: Ash - Scene 1',
    actId: act.id,
    actTitle: 'Two',
    actNumber: 2,
    chapterId: chapter.id,
    chapterTitle: 'Ash',
    chapterNumber: 1,
    sceneNumber: 1,
    matchIndex: 10,
    excerpt: 'After the storm',
  });
  expect(scopes(await search('search_scenes_by_phrase', { scope: 'summary' }))).toEqual(['a summary']);
  // The structure search reads the summary first. It uses up one of the two places, so only the
  // first of the two manuscript matches still fits.
  expect(scopes(await search('search_structure_by_phrase', { limit: 2 }))).toEqual([
    'a summary',
    'a manuscript',
  ]);
  // Scene a brings three matches to the first act, two from its prose and one from its summary.
  // The last scene brings one to the second.
  const groups = await search('search_structure_by_phrase', { level: 'act' });
  expect(groups).toMatchObject([
    { actNumber: 1, chapterId: null, matches: { length: 3 } },
    { actNumber: 2, chapterId: null, matches: { length: 1 } },
  ]);
  const chapters = await search('search_structure_by_phrase', { level: 'chapter' });
  expect(chapters).toMatchObject([{ chapterTitle: 'Water' }, { chapterTitle: 'Ash' }]);
});

test('scenes are found by label and by point-of-view character', async () => {
  const tools = openChatTools({ a: '', b: '', c: '' });
  // Two labels share one name. The first gets no scene, so its id is skipped here.
  const [, past, draft] = ['flashback', 'flashback', 'draft'].map(
    (label) => tools.story.labels.create({ label }).id,
  );
  // Scene c has the label only through a link in the state `deleted`, which must not count,
  // whether the search goes by name or by id.
  const links = [
    { sceneId: 'b', labelId: past! },
    { sceneId: 'b', labelId: draft! },
    { sceneId: 'c', labelId: past!, state: 'deleted' as const },
  ];
  tools.db.insert(scenesLabelsTable).values(links).run();
  const labelled = async (parameters: object) =>
    (await tools.call('search_scenes_by_label', parameters)).matches;
  // The result lists all labels of the scene, not just the one that was searched for.
  expect(await labelled({ labelName: 'flashback' })).toMatchObject([
    { sceneId: 'b', labels: ['flashback', 'draft'] },
  ]);
  expect(await labelled({ labelId: past })).toHaveLength(1);
  // Unlike phrases, label names are compared with their case.
  expect(await labelled({ labelName: 'Flashback' })).toEqual([]);
  await expect(labelled({})).rejects.toThrow('labelId or labelName is required');

  // Scene b gets no point of view and has to stay out of both results.
  tools.story.scenes.update('a', { pov: { type: 'first_person', characterId: 'ann' } });
  tools.story.scenes.update('c', { pov: { type: 'third_person', characterId: 'ann' } });
  const seenBy = async (parameters: object) =>
    (await tools.call('search_scenes_by_pov', { characterId: 'ann', ...parameters })).matches.map(
      ({ sceneId, povType }: Record<string, string>) => [sceneId, povType],
    );
  const both = [
    ['a', 'first_person'],
    ['c', 'third_person'],
  ];
  // An empty type acts like a missing one, so both scenes are found.
  expect(await seenBy({ povType: '' })).toEqual(both);
  expect(await seenBy({ povType: 'third_person' })).toEqual([both[1]]);
});
