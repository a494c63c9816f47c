/*
 * Checks what the reading tools show to a model, and how summaries are compared with prose. Small
 * novels serve for hidden content, order and counts, while a generated long novel serves for size
 * limits and for reading in several parts. The keyword and point of view functions are tested
 * directly, and then through the tool that gives each scene a status.
 */
import { expect, test } from 'vitest';
import { openChatTools } from '../../../../../test/support/chat-tools';
import { insertLongNovel, longNovel } from '../../../../../test/support/long-novel';
import { paragraph } from '../../../../../test/support/small-novel';
import { scenesToLoreEntries } from '../../../storage/schema';
import { detectPovStyleMismatch, extractTopKeywords, scoreKeywordAlignment } from './alignment';

/**
 * Two sections made this way differ only in the flag, so the flag alone must decide which of them
 * a model sees.
 */
const section = (hideFromAi: boolean, text: string) => ({
  type: 'collapsible',
  attrs: { hideFromAi },
  content: paragraph(text).content,
});
const beat = { type: 'beat', content: paragraph('She turns').content };

test('the structure leaves out hidden sections and lore entries', async () => {
  const tools = openChatTools({ a: 'Ann rows.' });
  // The hidden section stands between visible parts, so the test also shows that the parts after
  // it are kept.
  const content = [
    ...paragraph('Ann rows.').content!,
    beat,
    section(true, 'The killer'),
    section(false, 'Rain'),
  ];
  tools.story.scenes.update('a', { content: { type: 'doc', content } });
  const { id: secret } = tools.story.loreEntries.create({
    novelId: 'novel',
    name: 'X',
    aiVisibility: 'hidden',
  });
  // This entry is visible, but its notes are not for the model. The name has to appear in the
  // structure and the notes must not.
  const { id: ann } = tools.story.loreEntries.create({ novelId: 'novel', name: 'Ann', notes: 'Private' });
  tools.db
    .insert(scenesToLoreEntries)
    .values([secret, ann].map((loreEntryId) => ({ sceneId: 'a', loreEntryId })))
    .run();
  const { structureMode, ...structure } = await tools.call('get_story_structure');
  const [scene] = structure.acts[0].chapters[0].scenes;
  expect(structureMode).toBe('acts_chapters_scenes');
  // The structure keeps the beat as a node, while the manuscript of `get_scenes` further down
  // contains only the prose.
  expect(scene.content.content).toEqual([content[0], beat, content[3]]);
  expect(scene.scenesToLoreEntries).toMatchObject([{ loreEntry: { name: 'Ann' } }]);
  expect(JSON.stringify(structure)).not.toMatch(/killer|Private/);

  // The unknown id is left out without an error, and the repeated one is returned twice, which
  // makes two scenes.
  const { scenes } = await tools.call('get_scenes', { ids: ['a', 'gone', 'a'] });
  expect(scenes).toHaveLength(2);
  expect(scenes[0]).toMatchObject({
    actTitle: 'One',
    chapterTitle: 'Water',
    manuscript: 'Ann rows.\n\nRain',
  });
});

test('the structure of a long novel has no texts, and its statistics cover the whole novel', async () => {
  const tools = openChatTools();
  insertLongNovel(tools.db);
  const context = { novelId: longNovel.id };
  const { acts, note } = await tools.call('get_story_structure', {}, context);
  const { novel, scope, scenes } = await tools.call(
    'get_novel_outline_snapshot',
    { includeManuscriptPreview: true, chapterIds: ['chapter-1', 'chapter-2'], maxScenes: 7 },
    context,
  );

  expect(note).toContain('get_scenes');
  // Bounds the size of the answer. The note has to point to `get_scenes`, because that is how the
  // model gets the texts that are missing here.
  expect(JSON.stringify(acts).length).toBeLessThan(100_000);
  const sceneCount = longNovel.acts * longNovel.chaptersPerAct * longNovel.scenesPerChapter;
  expect(novel).toMatchObject({
    counts: { acts: 3, chapters: 30, scenes: sceneCount },
    words: { manuscript: sceneCount * longNovel.wordsPerScene },
  });
  // The two chapters have five scenes each, so ten match. The limit of seven returns all of the
  // first chapter and two scenes of the second.
  expect(scope).toMatchObject({ matchingSceneCount: 10, returnedSceneCount: 7, truncated: true });
  expect(scope.returnedStats.chapters).toMatchObject([{ sceneCount: 5 }, { sceneCount: 2 }]);
  // The preview is cut, and no white space may remain before the dots.
  expect(scenes[0].manuscriptPreview).toMatch(/\S\.\.\.$/);
});

test('many scenes are returned in several parts, each of which names the missing scenes', async () => {
  const tools = openChatTools();
  insertLongNovel(tools.db);
  const all = Array.from({ length: 60 }, (_, number) => `scene-${number + 1}`);
  const read: string[] = [];
  // Asks again for exactly the scenes that the note names, as a model would. The loop ends when an
  // answer names no more.
  for (let ids = all; ids.length; ) {
    const { note = '', scenes } = await tools.call('get_scenes', { ids }, { novelId: longNovel.id });
    expect(JSON.stringify(scenes).length).toBeLessThan(150_000);
    const withText = scenes.filter(({ manuscript }: { manuscript?: string }) => manuscript);
    read.push(...withText.map(({ id }: { id: string }) => id));
    ids = note.match(/scene-\d+/g) ?? [];
  }
  // Each text arrived once and in the requested order, with no scene skipped or repeated between
  // the parts.
  expect(read).toEqual(all);
  // The repeated id at the end must not take the text away from the first place where the scene is
  // listed.
  const repeated = await tools.call('get_scenes', { ids: [...all, 'scene-1'] }, { novelId: longNovel.id });
  expect(repeated.scenes[0].manuscript).toBeTruthy();
});

test('an outline counts acts, chapters and scenes, and returns scenes in the requested order', async () => {
  const tools = openChatTools({ a: 'one two\tthree', b: '' });
  // The empty chapter counts for the novel, which has two, but not in the statistics of the
  // matching scenes, which come from one chapter.
  tools.story.chapters.create({ actId: 'act', title: 'Empty' });
  const { novel, scope, scenes } = await tools.call('get_novel_outline_snapshot', {
    sceneIds: ['b', 'a', 'a'],
  });
  expect(novel.counts).toEqual({ acts: 1, chapters: 2, scenes: 2 });
  // The repeated scene is counted twice here, whereas the novel itself has two scenes.
  expect(scope.matchingStats.counts).toEqual({ acts: 1, chapters: 1, scenes: 3 });
  expect(scenes.map(({ id }: { id: string }) => id)).toEqual(['b', 'a', 'a']);
  expect(scenes[1].wordCounts).toEqual({ manuscript: 3, summary: 0 });
});

test('a summary is scored by the words that it shares with the prose', () => {
  const summary = extractTopKeywords('The king dies.', 10);
  const prose = extractTopKeywords('She walked the long road home. The road was long.', 10);
  expect(summary).toEqual(['dies', 'king', 'the']);
  // Words that occur twice come first, and words with equal counts are in alphabetical order.
  expect(prose).toEqual(['long', 'road', 'the', 'home', 'she', 'walked', 'was']);
  // The only shared word is "the", out of three in the summary and seven in the prose.
  expect(scoreKeywordAlignment(summary, prose)).toBe(0.276);
  expect(scoreKeywordAlignment([], prose)).toBe(0);
});

// Each row gives the point of view, the text and whether they clash. A first person text may
// mention others as long as it also says "I", and without a point of view nothing clashes.
test.each([
  ['first_person', 'She saw her brother. He left.', true],
  ['first_person', 'I saw that she left him and her.', false],
  ['third_person', 'I told me and mine.', true],
  ['third_person_limited', 'I told me and mine.', false],
  [undefined, 'I told me and mine.', false],
])('prose of %s: "%s"', (pov, text, isMismatch) => {
  expect(detectPovStyleMismatch(pov, text)).toBe(isMismatch);
});

test('each scene gets a status and a recommendation', async () => {
  // The four scenes cover each combination of prose and summary: both, prose only, summary only
  // and neither.
  const tools = openChatTools({
    aligned: 'The king dies.',
    prose: 'The road was long.',
    summary: '',
    empty: '',
  });
  const pov = { type: 'first_person' };
  tools.story.scenes.update('aligned', { summary: 'The king dies.', pov });
  tools.story.scenes.update('summary', { summary: 'The king dies.' });
  const { scenes, totals } = await tools.call('analyze_scene_summary_alignment');
  const results = scenes.map(({ status, signals, recommendation }: Record<string, unknown>) => [
    status,
    signals,
    recommendation,
  ]);
  // The empty scene has no signals, so it gets the same recommendation as the aligned one. Only
  // its status tells them apart.
  expect(results).toEqual([
    ['aligned', [], 'No major alignment issues detected.'],
    ['summary_missing', ['summary_missing'], 'Add or regenerate a summary from scene prose.'],
    ['manuscript_missing', ['manuscript_missing'], 'Generate manuscript prose from summary or scene beats.'],
    ['empty_scene', [], 'No major alignment issues detected.'],
  ]);
  // The empty scene also counts as needing attention, which makes three of the four.
  expect(totals).toMatchObject({ analyzedScenes: 4, aligned: 1, emptyScenes: 1, needsAttention: 3 });
});
