/*
 * Runs the chat tools that edit acts, chapters, scenes, notes and lore entries against a small
 * novel, and checks what ends up stored. Most tests call a tool by name and then read the result
 * through the story, as an outline or as plain text. Direct writes through the story stand for
 * edits of the writer, so the tests can mix them with those of a model. The main rules are that
 * one undo reverts a whole answer, that edits of the writer survive a model's rewrite, and that a
 * refused call leaves the stored data as it was.
 */
import { beforeEach, expect, test } from 'vitest';
import { openChatTools } from '../../../../../test/support/chat-tools';
import { type Outline, readOutline } from '../../../../../test/support/outline';
import { paragraph } from '../../../../../test/support/small-novel';
import { docToPlainText } from '../../../../shared/documents/index';
import { novelsTable } from '../../../storage/schema';

/**
 * Opened again before each test, so no test sees the edits, undo steps or known texts of another.
 */
let tools: ReturnType<typeof openChatTools>;
beforeEach(() => {
  tools = openChatTools({ a: 'Ann rows.', b: 'Bea waits.' });
});

/**
 * Builds one document with a paragraph per text. The helper `paragraph` returns a whole document,
 * so its first node is taken out of each.
 */
const written = (...texts: string[]) => ({
  type: 'doc' as const,
  content: texts.map((text) => paragraph(text).content![0]!),
});
const outline = () => readOutline(tools.story.acts);
const textOf = (id: string) => docToPlainText(tools.story.scenes.getOne(id)?.content);

/**
 * The outline before any edit: one act, one chapter and the scenes `a` and `b`. A scene appears as
 * its text, with the subtitle in front if it has one.
 */
const initial: Outline = [['One', [['Water', ['Ann rows.', 'Bea waits.']]]]];

// Calls without an `undoGroupId` of their own count as one answer here, so a single undo has to
// take back creations, moves, edits and deletions together.
test('one undo reverts all changes of an answer', async () => {
  const { act } = await tools.call('create_act', { title: 'Two' });
  const { chapter } = await tools.call('create_chapter', { actId: act.id, title: null });
  // A single line break inside a paragraph becomes a space, and a blank line starts a new
  // paragraph. The scene therefore reads "Cid sinks." and "Slowly." below.
  const contentText = 'Cid\nsinks.\n\nSlowly.';
  const { scene } = await tools.call('create_scene', {
    chapterId: chapter.id,
    subtitle: 'Deep',
    contentText,
  });
  await tools.call('update_chapter', { id: chapter.id, title: 'Stone' });
  await tools.call('move_scene', { sceneId: 'a', toChapterId: chapter.id, toIndex: 0 });
  // The index lies far past the end of the chapter, which holds two scenes at this point, and the
  // call still has to succeed. The reordering in the next step decides the final place.
  await tools.call('move_scene', { sceneId: 'b', toChapterId: chapter.id, toIndex: 99 });
  await tools.call('reorder_scenes', { chapterId: chapter.id, sceneOrder: ['b', scene.id, 'a'] });
  await tools.call('update_scene', { id: 'b', contentText: 'Bea leaves.', summary: 'She goes.' });
  const deep = 'Deep: Cid sinks.\n\nSlowly.';
  // The old chapter stays in its act with no scenes, since moving the last scene out of a chapter
  // does not remove it.
  expect(outline()).toEqual([
    ['One', [['Water', []]]],
    ['Two', [['Stone', ['Bea leaves.', deep, 'Ann rows.']]]],
  ]);

  // The old chapter leaves its act before that act is deleted. It goes in front of the new chapter
  // first and behind it afterwards, so both ways of placing it are used.
  await tools.call('move_chapter', { chapterId: 'chapter', toActId: act.id, toIndex: 0 });
  await tools.call('reorder_chapters', { actId: act.id, chapterOrder: [chapter.id, 'chapter'] });
  await tools.call('update_act', { id: 'act', title: 'Nothing' });
  await tools.call('reorder_acts', { actOrder: [act.id, 'act'] });
  await tools.call('delete_act', { id: 'act', confirm: true });
  await tools.call('delete_chapter', { id: 'chapter', confirm: true });
  await tools.call('delete_scene', { id: 'a', confirm: true });
  const changed: Outline = [['Two', [['Stone', ['Bea leaves.', deep]]]]];
  expect(outline()).toEqual(changed);

  await tools.undo();
  expect(outline()).toEqual(initial);
  // The outline does not show summaries, so the one that the answer added to `b` is checked
  // separately.
  expect(tools.story.scenes.getOne('b')?.summary).toBeNull();
  await tools.redo();
  expect(outline()).toEqual(changed);
});

// A model sends plain text, which cannot express a beat or a hidden section. Both have to survive
// the rewrite in their places, and the undo has to bring back exactly the document that the writer
// had.
test('undo restores the text of the writer, which keeps its own undo step', async () => {
  const beat = { type: 'beat', attrs: { id: 'beat' }, content: paragraph('She turns').content };
  const hidden = {
    type: 'collapsible',
    attrs: { hideFromAi: true },
    content: paragraph('The killer').content,
  };
  const [first, last] = [paragraph('First.').content![0]!, paragraph('Last.').content![0]!];
  tools.story.sceneRevisions.create({ sceneId: 'a', content: paragraph('Older') });
  // This write comes from the writer and gets an undo step of its own, which must still be there
  // after the model's step is undone.
  tools.story.scenes.update('a', { content: { type: 'doc', content: [first, hidden, beat, last] } });

  const { scene } = await tools.call('update_scene', { id: 'a', contentText: 'First.\n\nOther.' });
  // The result of an update goes back to the model, so it must not reveal the hidden section that
  // was kept.
  expect(JSON.stringify(scene)).not.toContain('killer');
  const other = paragraph('Other.').content![0];
  const content = () => tools.story.scenes.getOne('a')?.content;
  // "First." is unchanged and "Other." takes the place of "Last.", while the two nodes between
  // them stay where they were.
  expect(content()).toMatchObject({ type: 'doc', content: [first, hidden, beat, other] });

  await tools.undo();
  expect(content()).toEqual({ type: 'doc', content: [first, hidden, beat, last] });
  // Only the writer's step is left in the log. It has no group, because groups tie together the
  // calls of one answer.
  expect(tools.story.undoLog.list({ novelId: 'novel' })).toMatchObject([{ source: 'ui', groupId: null }]);

  // A null text as the only change is a clear request to empty the scene, so it is carried out.
  await tools.call('update_scene', { id: 'b', contentText: null }, { undoGroupId: 'chat_message:2' });
  expect(tools.story.scenes.getOne('b')?.content).toBeNull();
});

// An update that sets one field and would also empty another that holds words is refused, and the
// error names the fields that would be lost. Emptying is allowed if the field is already empty or
// if the call does nothing else.
test('empty texts for parameters that a model does not use remove no words', async () => {
  tools.story.scenes.update('a', { summary: 'Ann is alone.' });
  const note = tools.story.notes.create({ novelId: 'novel', name: 'Plan', content: written('Ask Ann.') });
  const before = tools.stored();
  // Each row gives the tool, its parameters and the fields named in the error. A null document and
  // a summary of one space count as empty too, and a call that would empty two fields names both.
  const careless: [string, object, string][] = [
    ['update_scene', { id: 'a', subtitle: 'Deep', contentText: '' }, 'content'],
    ['update_scene', { id: 'a', subtitle: 'Deep', summary: '', contentJson: null }, 'summary, content'],
    ['update_scene', { id: 'a', contentText: 'Ann sinks.', summary: ' ' }, 'summary'],
    ['update_note', { id: note.id, favourite: true, contentText: '' }, 'content'],
  ];
  for (const [tool, parameters, lost] of careless)
    await expect(tools.call(tool, parameters)).rejects.toThrow(`would also empty: ${lost}.`);
  expect(tools.stored()).toEqual(before);

  // Scene `b` has no summary yet, so the empty values take nothing away. The null `contentJson`
  // does not override the text that is given beside it.
  await tools.call('update_scene', {
    id: 'b',
    subtitle: '',
    summary: '',
    contentText: 'Bea reads.',
    contentJson: null,
  });
  expect(textOf('b')).toBe('Bea reads.');
  // Both values are empty and nothing else is set, so emptying is the purpose of the call. The
  // empty summary is stored as null.
  await tools.call('update_scene', { id: 'a', summary: '', contentText: '' });
  expect(tools.story.scenes.getOne('a')?.summary).toBeNull();
  expect(textOf('a')).toBe('');
});

// Each update is merged from three texts: the one the model last knew, the one it sends and the
// one now stored. Only what differs between the first two is applied to the third.
test('text that the writer adds while a model is thinking stays', async () => {
  tools.story.scenes.update('a', { content: written('Ann rows.', 'It rains.') });
  const note = tools.story.notes.create({ novelId: 'novel', content: written('Ask Ann.') });
  const entry = tools.story.loreEntries.create({ novelId: 'novel', name: 'Ann', description: 'Ann rows.' });
  // All calls go through one reply, so the texts that the reading tools return are known when the
  // updates arrive.
  const reply = tools.begin();
  const call = (tool: string, parameters: object) => reply.execute({}, { tool, parameters });
  await call('get_scenes', { ids: ['a'] });
  await call('get_notes', { ids: [note.id] });
  await call('get_lore_entry', { id: entry.id });

  // The writer edits all three texts after the model has read them, so the updates below are based
  // on outdated text.
  tools.story.scenes.update('a', { content: written('Ann rows.', 'It rains, and hails.', 'Then not.') });
  tools.story.notes.update(note.id, { content: written('Ask Ann. Soon.') });
  tools.story.loreEntries.update(entry.id, { description: 'Ann rows. She sings.' });
  await call('update_scene', { id: 'a', contentText: 'Bea rows.\n\nIt rains.' });
  await call('update_note', { id: note.id, contentText: 'Ask Bea.' });
  await call('update_lore_entry', { id: entry.id, patch: { description: 'Bea rows.' } });
  // The model changed only "Ann" to "Bea". Its "It rains." equals what it had read, so it does not
  // count as a change and the writer's longer sentence stays, as does the added paragraph.
  expect(textOf('a')).toBe('Bea rows.\n\nIt rains, and hails.\n\nThen not.');
  // The merge also works inside a paragraph: the name changes and the writer's "Soon." behind it
  // remains.
  expect(docToPlainText(tools.story.notes.getOne(note.id)?.content)).toBe('Ask Bea. Soon.');
  expect(docToPlainText(tools.story.loreEntries.getOne(entry.id)?.description)).toBe('Bea rows. She sings.');

  // Later changes are compared with the model's own last text, or with the text that it was given.
  await call('update_scene', { id: 'a', contentText: 'Cyd rows.\n\nIt rains.' });
  expect(textOf('a')).toBe('Cyd rows.\n\nIt rains, and hails.\n\nThen not.');
  // This time the model repeats the writer's additions and changes the last paragraph itself, so
  // the stored text becomes exactly what it sent.
  const corrected = 'Cyd rows.\n\nIt rains, and hails.\n\nThen it stops.';
  await call('update_scene', { id: 'a', contentText: corrected });
  expect(textOf('a')).toBe(corrected);
});

// Quotes that differ only in their style must not count as changes. Otherwise each call would
// replace the writer's typographic quotes or fail to match the text around them.
test('a model that writes plain quotes can continue a text with typographic ones', async () => {
  tools.story.scenes.update('a', { content: written('“I go,” said Ann. “Now.”') });
  const reply = tools.begin();
  const write = (contentText: string) =>
    reply.execute({}, { tool: 'update_scene', parameters: { id: 'a', contentText } });
  await write('"I leave," said Ann. "Now."');
  await write('"I leave," said Ann. "Now." She left.');
  expect(textOf('a')).toBe('“I leave,” said Ann. “Now.” She left.');

  // The writer turns "Now." into "Now!" and adds a paragraph, neither of which the model has seen.
  tools.story.scenes.update('a', { content: written('“I leave,” said Ann. “Now!” She left.', '“Oh.”') });
  // The model repeats its own last text, which amounts to no change, so both edits of the writer
  // stay.
  await write('"I leave," said Ann. "Now." She left.');
  expect(textOf('a')).toBe('“I leave,” said Ann. “Now!” She left.\n\n“Oh.”');
  // Only the name differs from the model's last text, so only the name changes in the stored one.
  await write('"I leave," said Bea. "Now." She left.');
  expect(textOf('a')).toBe('“I leave,” said Bea. “Now!” She left.\n\n“Oh.”');
});

test('a new paragraph of the writer stays when the model adds a similar one', async () => {
  const reply = tools.begin();
  const write = (contentText: string) =>
    reply.execute({}, { tool: 'update_scene', parameters: { id: 'a', contentText } });
  // The text equals the stored one. The call matters because it makes this the text that later
  // calls are compared with.
  await write('Ann rows.');
  tools.story.scenes.update('a', { content: written('Ann rows.', 'New moon here.') });
  await write('Bea rows.');
  // "New sun here." shares two of its three words with the writer's "New moon here.", yet it is an
  // addition and must not replace that paragraph.
  await write('Bea rows.\n\nNew sun here.');
  expect(textOf('a')).toBe('Bea rows.\n\nNew moon here.\n\nNew sun here.');
});

// The edits alternate between writer and model across two scenes. The model's two calls form one
// undo step although an edit of the writer lies between them.
test('changes that the writer makes during an answer are undone separately', async () => {
  tools.story.scenes.update('a', { summary: 'Before' });
  await tools.call('update_scene', { id: 'a', summary: 'By the model', subtitle: 'New' });
  tools.story.scenes.update('b', { content: paragraph('Bea writes.') });
  await tools.call('update_scene', { id: 'b', contentText: 'Bea reads.' });
  tools.story.scenes.update('a', { summary: 'After' });
  const summary = () => tools.story.scenes.getOne('a')!.summary;

  await tools.undo();
  expect([summary(), textOf('b')]).toEqual(['By the model', 'Bea reads.']);
  // The second undo takes back both calls of the model. Scene `b` returns to the writer's "Bea
  // writes." and not to its text from before that.
  await tools.undo();
  expect([summary(), textOf('b')]).toEqual(['Before', 'Bea writes.']);
  const remaining = tools.story.undoLog.list({ novelId: 'novel' });
  expect(new Set(remaining.map(({ source }) => source))).toEqual(new Set(['ui']));
});

// Each round makes the same change under a new group and undoes it. The repeated change needs an
// undo step of its own every time, even though an identical one was undone just before.
test('an answer that repeats an undone change can be undone too', async () => {
  const text = () => docToPlainText(tools.story.scenes.getOne('a')!.content);
  const before = text();
  for (const undoGroupId of ['chat_message:1', 'chat_message:2', 'chat_message:3']) {
    await tools.call('update_scene', { id: 'a', contentText: 'Ann sinks.' }, { undoGroupId });
    expect(text()).toBe('Ann sinks.');
    await tools.undo();
    expect(text()).toBe(before);
  }
});

test('the first scene of an empty novel creates its act and chapter', async () => {
  // Deleting the only act leaves the novel without any visible act or chapter, so `create_scene`
  // has to make both.
  await tools.call('delete_act', { id: 'act', confirm: true });
  await tools.call('create_scene', { subtitle: 'Alone' });
  expect(outline()).toEqual([['Untitled Act', [['Untitled Chapter', ['Alone']]]]]);
});

test('each structure mode refuses the tools that it does not support', async () => {
  const { chapter } = await tools.call('create_chapter');
  const { act } = await tools.call('create_act');
  // Writes the mode straight to the table, for every novel in it. The cast only satisfies the
  // column type, since the helper takes any string.
  const modes = (structureMode: string) =>
    tools.db
      .update(novelsTable)
      .set({ structureMode: structureMode as 'scenes_only' })
      .run();

  modes('chapters_scenes');
  await expect(tools.call('create_act')).rejects.toThrow(
    /^Act operations require acts \+ chapters \+ scenes mode\.$/,
  );
  // Deleting an act is not refused because of the mode: the error is about the missing
  // confirmation.
  await expect(tools.call('delete_act', { id: 'act' })).rejects.toThrow(
    /^Confirmation required: delete act$/,
  );
  await expect(tools.call('move_chapter', { chapterId: chapter.id, toActId: act.id })).rejects.toThrow(
    /^Moving chapters between acts requires acts \+ chapters \+ scenes mode\.$/,
  );
  // Unlike `move_chapter`, `update_chapter` accepts another act in this mode, and the chapter then
  // appears under it.
  await tools.call('update_chapter', { id: chapter.id, actId: act.id });
  expect(outline()[1]).toEqual(['Untitled Act', [['Untitled Chapter', []]]]);

  modes('scenes_only');
  await expect(tools.call('create_chapter')).rejects.toThrow(/not available in scenes-only mode/);
  // Creating chapters is refused in this mode, but deleting an existing one still works.
  await tools.call('delete_chapter', { id: chapter.id, confirm: true });
});

test('an invalid call returns the reason and changes nothing', async () => {
  const at = '2026-01-01T00:00:00.000Z';
  // A second novel with its own act, chapter, scene and lore entry. Their ids exist in the
  // database, but calls for the first novel must treat them as missing.
  const novel = { id: 'other', title: 'B', tense: 'past', language: 'en', createdAt: at, updatedAt: at };
  tools.db.insert(novelsTable).values(novel).run();
  const foreign = tools.story.acts.create({ novelId: 'other', title: 'Foreign' }).id;
  const foreignChapter = tools.story.chapters.create({ actId: foreign }).id;
  const foreignScene = tools.story.scenes.create({ chapterId: foreignChapter }).id;
  const lore = tools.story.loreEntries.create({ novelId: 'other', name: 'Stranger' }).id;
  const stored = tools.stored();
  const unknown = (kind: string, id: string) =>
    new RegExp(`^${kind} "${id}" not found in the active novel\\.$`);
  const table = { type: 'doc', content: [{ type: 'table' }] };
  // Each row gives the tool, its parameters and the expected reason. An unknown field such as
  // `name` does not count as an update, and 'a,b' is one unknown id and not two scenes. A valid
  // summary beside an invalid document must not be saved either.
  const refusals: [string, object, RegExp][] = [
    ['update_act', { id: foreign, title: 'Mine' }, unknown('Act', foreign)],
    ['update_act', { id: 'act', title: null }, /at title/],
    ['update_act', { id: 'act', name: 'New' }, /At least one update field is required/],
    ['update_chapter', { id: 'chapter', name: 'New' }, /At least one update field is required/],
    ['reorder_acts', { actOrder: ['act', 'act'] }, /must include all active acts exactly once/],
    ['create_chapter', { actId: foreign }, unknown('Act', foreign)],
    ['update_chapter', { id: 'chapter', actId: foreign }, unknown('Act', foreign)],
    ['move_chapter', { chapterId: foreignChapter, toActId: 'act' }, unknown('Chapter', foreignChapter)],
    ['reorder_chapters', { actId: 'act', chapterOrder: ['gone'] }, /all active chapters exactly once/],
    ['delete_chapter', { id: 'chapter' }, /^Confirmation required: delete chapter$/],
    ['create_scene', { chapterId: foreignChapter }, unknown('Chapter', foreignChapter)],
    ['create_scene', { contentJson: table }, /Unknown node type: table/],
    ['create_scene', { pov: { type: 'nobody' } }, /first_person.*\n.*at pov.type/],
    ['create_scene', { pov: { type: 'first_person', characterId: lore } }, /does not belong to the active/],
    ['update_scene', { id: 'a' }, /At least one update field is required/],
    ['update_scene', { id: 'a', summary: 'New', contentJson: 'Words' }, /not a document/],
    ['update_scene', { id: foreignScene, summary: 'Mine' }, unknown('Scene', foreignScene)],
    ['delete_scene', { id: 'a', confirm: 'yes' }, /expected boolean/],
    ['move_scene', { sceneId: 'a', toChapterId: foreignChapter }, unknown('Chapter', foreignChapter)],
    ['move_scene', { sceneId: 'a', toChapterId: 'chapter', toIndex: -1 }, /at toIndex/],
    ['reorder_scenes', { chapterId: 'chapter', sceneOrder: ['b', 'a,b'] }, /all active scenes exactly once/],
  ];
  // The tool name is passed as the message, so a failure shows which tool accepted its call.
  for (const [tool, parameters, reason] of refusals)
    await expect(tools.call(tool, parameters), tool).rejects.toThrow(reason);
  expect(tools.stored()).toEqual(stored);
});
