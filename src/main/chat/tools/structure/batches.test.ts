/*
 * Tests the structure tools that write several records in one call: scene beats, outline
 * blueprints and chapter splits. Each test starts from a small novel with the scenes a and b,
 * calls a tool by its name, and compares the stored story with what is expected. Undo and redo run
 * after the calls, to check that one call is one step however many records it touched. The last
 * test checks that refused calls leave the store unchanged.
 */
import { beforeEach, expect, test } from 'vitest';
import { openChatTools } from '../../../../../test/support/chat-tools';
import { type Outline, readOutline } from '../../../../../test/support/outline';
import { paragraph } from '../../../../../test/support/small-novel';
import type { StructureMode } from '../../../../shared/records/novels';

let tools: ReturnType<typeof openChatTools>;
// Every test gets its own tools and story, so neither the records nor the undo steps of one test
// reach the next.
beforeEach(() => {
  tools = openChatTools({ a: 'Ann rows.', b: 'Bea waits.' });
});

/**
 * Reads the story again on each call, so it can be compared before and after a change.
 */
const outline = () => readOutline(tools.story.acts);
/**
 * Nested as acts, chapters and scenes: act One holds chapter Water, which holds the two scenes.
 */
const initial: Outline = [['One', [['Water', ['Ann rows.', 'Bea waits.']]]]];
const mode = () => tools.story.novels.getOne('novel')?.structureMode;

test('beats are added before or after the prose, and can be undone', async () => {
  const beat = (text: string) => ({ type: 'beat', content: paragraph(text).content });
  const words = paragraph('Ann rows.').content![0];
  // A beat inside another block. Clearing removes only beats at the top level of the document, so
  // this one has to survive.
  const section = { type: 'collapsible', content: [beat('Inner')] };
  const before = { type: 'doc', content: [words, beat('Old'), section] };
  tools.story.scenes.update('a', { content: before });
  const content = () => (tools.story.scenes.getOne('a')!.content as typeof before).content;

  // Covers several input rules at once. The spaces around the scene id are trimmed, a single line
  // break becomes a space, and a blank line starts a new paragraph. An instruction of one space
  // passes the minimum length and gives one empty paragraph.
  const { beatIds } = await tools.call('create_scene_beats', {
    sceneId: ' a ',
    beats: [{ instruction: 'She\nturns.\n\nShe sees him.' }, { instruction: ' ', reasoningEffort: 'low' }],
    insert: 'prepend',
    clearExistingBeats: true,
  });
  const attrs = { collapsed: false, prompt: null, model: null, reasoningEffort: 'medium', inputs: {} };
  // The new beats stand first in the order given, Old is gone, and the words and the section keep
  // their order.
  expect(content()).toEqual([
    {
      type: 'beat',
      attrs: { id: beatIds[0], ...attrs },
      content: [...paragraph('She turns.').content!, ...paragraph('She sees him.').content!],
    },
    {
      type: 'beat',
      attrs: { id: beatIds[1], ...attrs, reasoningEffort: 'low' },
      content: [{ type: 'paragraph' }],
    },
    words,
    section,
  ]);
  // One undo takes back both the added beats and the cleared one.
  await tools.undo();
  expect(content()).toEqual(before.content);

  const newest = tools.story.scenes.create({ chapterId: 'chapter' }).id;
  // Puts the newest scene first in the chapter. A tool that took the last scene by position would
  // pick b, so the check below shows that the creation time decides.
  tools.story.scenes.reorder('chapter', [newest, 'a', 'b']);
  const { resolvedSceneId } = await tools.call('create_scene_beats', { beats: [{ instruction: 'Go' }] });
  expect(resolvedSceneId).toBe(newest);
});

/**
 * The first scene has only a title, which becomes its subtitle. The second has both, and its
 * subtitle Dusk wins over the title Lost.
 */
const scenes = [
  { title: 'Dawn', contentText: 'Cid sinks.' },
  { title: 'Lost', subtitle: 'Dusk', summary: 'He is found.' },
];

// Each row holds the wanted mode, the blueprint and the outline it should give. The rows cover
// blueprints that start above or below the top level of the mode: missing levels are filled with
// Act 1 or Chapter 1, and surplus levels are flattened. The last two rows hold empty lists beside
// filled ones, which must not hide the filled ones.
test.each<[StructureMode, object, Outline]>([
  [
    'acts_chapters_scenes',
    { acts: [{ title: 'Two', chapters: [{ scenes }] }, {}] },
    [
      ['Two', [['Untitled Chapter', ['Dawn: Cid sinks.', 'Dusk']]]],
      ['Untitled Act', []],
    ],
  ],
  ['acts_chapters_scenes', { chapters: [{ title: 'Fire' }] }, [['Act 1', [['Fire', []]]]]],
  ['acts_chapters_scenes', { chapters: [] }, [['Act 1', [['Chapter 1', []]]]]],
  ['chapters_scenes', { scenes }, [['', [['Chapter 1', ['Dawn: Cid sinks.', 'Dusk']]]]]],
  [
    'chapters_scenes',
    { acts: [{ chapters: [{ title: 'Fire' }] }, { chapters: [{}] }] },
    [
      [
        '',
        [
          ['Fire', []],
          ['Untitled Chapter', []],
        ],
      ],
    ],
  ],
  ['scenes_only', { acts: [{ chapters: [{ scenes }] }] }, [['', [['', ['Dawn: Cid sinks.', 'Dusk']]]]]],
  [
    'chapters_scenes',
    { acts: [], chapters: [], scenes },
    [['', [['Chapter 1', ['Dawn: Cid sinks.', 'Dusk']]]]],
  ],
  ['scenes_only', { chapters: [{ scenes }], scenes: [] }, [['', [['', ['Dawn: Cid sinks.', 'Dusk']]]]]],
])(
  'an outline for %s replaces the structure of the novel: %j',
  async (structureMode, blueprint, expected) => {
    const request = { mode: 'replace_existing', structureMode, ...blueprint };
    // The pattern is anchored at both ends. It shows that the question about replacing comes
    // first, also in the rows that switch the mode as well.
    await expect(tools.call('apply_outline_blueprint', request)).rejects.toThrow(
      /^Confirmation required: replace existing novel structure$/,
    );
    await tools.call('apply_outline_blueprint', { ...request, confirm: true });
    expect([mode(), outline()]).toEqual([structureMode, expected]);

    // A single undo must restore the mode and the whole outline together. The undo after the redo
    // checks that a redone call can be taken back again.
    await tools.undo();
    expect([mode(), outline()]).toEqual(['acts_chapters_scenes', initial]);
    await tools.redo();
    expect([mode(), outline()]).toEqual([structureMode, expected]);
    await tools.undo();
    expect([mode(), outline()]).toEqual(['acts_chapters_scenes', initial]);
  },
);

// The counts cover only what the call created. A new scene gets a new act and chapter in the full
// mode, a new chapter in the existing act without act level, and joins the existing chapter in
// scenes-only mode.
test.each<[StructureMode, Outline, object]>([
  [
    'acts_chapters_scenes',
    [...initial, ['Act 1', [['Chapter 1', ['New']]]]],
    { acts: 1, chapters: 1, scenes: 1 },
  ],
  [
    'chapters_scenes',
    [['One', [...initial[0]![1], ['Chapter 1', ['New']]]]],
    { acts: 0, chapters: 1, scenes: 1 },
  ],
  ['scenes_only', [['', [['', ['Ann rows.', 'Bea waits.', 'New']]]]], { acts: 0, chapters: 0, scenes: 1 }],
])('an outline is added to a novel with %s', async (structureMode, expected, counts) => {
  // The mode is set before the call, so the request does not switch it and needs no confirmation.
  // `before` is read after this, so that it shows the novel in the new mode.
  tools.story.novels.update('novel', { structureMode });
  const before = outline();
  const request = { scenes: [{ subtitle: 'New' }], structureMode };
  expect(await tools.call('apply_outline_blueprint', request)).toEqual({
    applied: true,
    mode: structureMode,
    counts,
  });
  expect(outline()).toEqual(expected);
  await tools.undo();
  expect(outline()).toEqual(before);
});

// Takes scenes from two acts. Water is removed because it ends up empty in the act that gets the
// new chapters. Far ends up empty too but stays, since only that one act is tidied.
test('scenes move to new chapters, and undo moves them back', async () => {
  const act = tools.story.acts.create({ novelId: 'novel', title: 'Two' });
  const far = tools.story.chapters.create({ actId: act.id, title: 'Far' });
  const c = tools.story.scenes.create({ chapterId: far.id, subtitle: 'Cid' }).id;
  const before = outline();
  // The order of the ids differs from the old order of the scenes, and the first new chapter mixes
  // scenes from two old ones.
  const chapters = [{ title: 'Odd', sceneIds: ['b', c] }, { sceneIds: ['a'] }];
  const { createdChapterIds } = await tools.call('split_scenes_into_chapters', {
    chapters,
    removeEmptyChapters: true,
    confirm: true,
  });
  expect(createdChapterIds).toHaveLength(2);
  expect(outline()).toEqual([
    [
      'One',
      [
        ['Odd', ['Bea waits.', 'Cid']],
        ['Untitled Chapter', ['Ann rows.']],
      ],
    ],
    ['Two', [['Far', []]]],
  ]);
  await tools.undo();
  expect(outline()).toEqual(before);
  await tools.redo();
  expect(outline()[0]).toEqual([
    'One',
    [
      ['Odd', ['Bea waits.', 'Cid']],
      ['Untitled Chapter', ['Ann rows.']],
    ],
  ]);
});

test('an invalid call returns the reason and changes nothing', async () => {
  // Taken before the first call and compared once after all of them, so a write by any refused
  // call would show.
  const stored = tools.stored();
  const broken = { contentJson: { type: 'doc', content: [{ type: 'table' }] } };
  // The first chapter always takes scene a, so passing a again makes a duplicate across two
  // chapters.
  const split = (...sceneIds: string[]) => ({ chapters: [{ sceneIds: ['a'] }, { sceneIds }] });
  // Each entry holds a tool, its parameters and a pattern for the error. The broken scene stands
  // behind a valid act and a valid scene, so writing those before failing would be noticed. An
  // empty list of scenes counts as provided, so that call gets as far as the question about the
  // mode.
  const refusals: [string, object, RegExp][] = [
    ['create_scene_beats', { beats: [] }, /at beats/],
    ['create_scene_beats', { beats: [{ instruction: 'Go' }], sceneId: 'gone' }, /^Scene "gone" not found/],
    ['apply_outline_blueprint', {}, /Provide acts, chapters, or scenes blueprint/],
    [
      'apply_outline_blueprint',
      { acts: [{ chapters: 'two' }] },
      /expected array.*\n.*at acts\[0\]\.chapters/,
    ],
    [
      'apply_outline_blueprint',
      { acts: [{}, { chapters: [{ scenes: [{}, broken] }] }] },
      /Unknown node type/,
    ],
    [
      'apply_outline_blueprint',
      { scenes: [], structureMode: 'scenes_only' },
      /switch novel structure mode to sce/,
    ],
    ['split_scenes_into_chapters', split('b', 'gone'), /^Scene "gone" not found in the active novel\.$/],
    ['split_scenes_into_chapters', split('b', 'a'), /^Each scene id can appear only once/],
    [
      'split_scenes_into_chapters',
      { ...split('b'), removeEmptyChapters: true },
      /remove empty chapters after/,
    ],
  ];
  // The tool name is passed to `expect` as its message, which shows the entry that failed.
  for (const [tool, parameters, reason] of refusals)
    await expect(tools.call(tool, parameters), tool).rejects.toThrow(reason);
  expect(tools.stored()).toEqual(stored);
});
