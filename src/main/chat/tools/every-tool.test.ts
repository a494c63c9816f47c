/*
 * Runs each chat tool with example parameters against a small novel and checks the promises that
 * all of them share. Reading tools must leave the stored data untouched, while editing tools must
 * change the story, send events and be undoable. The last test interleaves a model's reading, an
 * edit by the writer and the model's rewriting, for each kind of text and each way of reading it.
 * Reading cases share one novel; cases that write build their own.
 */
import { expect, test } from 'vitest';
import {
  docToPlainText,
  type EditorDocument,
  richTextToMarkdown,
  toEditorDocument,
} from '#shared/documents/index';
import type { ChatAttachmentRef } from '#shared/records/chat';
import type { openChatTools } from '../../../../test/support/chat-tools';
import { paragraph } from '../../../../test/support/small-novel';
import { prepareToolCalls } from '../../../../test/support/tool-calls';
import { ChatAttachmentRenderer } from '../attachment-renderer';

const { tools, reading, editing } = prepareToolCalls();
await tools.story.mentions.rescanNovel('novel');

// A tool that is registered without example parameters fails here, so it cannot slip past the
// tests below, which run over the same two lists.
test('these tests cover all tools', () => {
  const named = tools.registry.list().map(({ name }) => name);
  expect([...Object.keys(reading), ...Object.keys(editing)].sort()).toEqual(named.sort());
});

test.each(Object.keys(reading))('%s reads and leaves everything as it is', async (tool) => {
  const stored = tools.stored();
  // The answer must be an object with at least one key: "{}", an array or a bare text does not
  // match.
  expect(JSON.stringify(await tools.call(tool, reading[tool]))).toMatch(/^\{"/);
  expect(tools.stored()).toEqual(stored);
  expect(tools.news).toEqual([]);
  expect(tools.registry.get(tool)!.isReading).toBe(true);
});

/** The rows that the writer can see, without their dates. */
function visibleStory({ stored }: ReturnType<typeof openChatTools>) {
  // Rows in a state other than active are left out, so something that was moved out of sight
  // counts as gone. Tables without a state column count as active throughout.
  const all = stored() as Record<string, Record<string, unknown>[]>;
  const tables = ['novels', 'acts', 'chapters', 'scenes', 'notes', 'lore_entries', 'lore_fields'];
  const tableRows = [...tables, 'lore_field_select_options', 'lore_entries_to_lore_fields'].map((table) =>
    all[table]!.filter(({ state = 'active' }) => state === 'active').map((row) => {
      // Links between entries and fields are compared without their ids, so a link that undo
      // brings back under another id still counts as the same.
      const { created_at: _, updated_at: __, id, ...columns } = row;
      return table === 'lore_entries_to_lore_fields' ? columns : { id, ...columns };
    }),
  );
  // Sorted as text, because the order in which the tables return their rows does not matter here.
  return tableRows.map((rows) => rows.map((row) => JSON.stringify(row)).sort());
}

test.each(Object.keys(editing))('%s changes the story, sends events, and can be undone', async (tool) => {
  // Shadows the shared novel with a fresh one, so that no case sees the edits of another.
  const { tools, editing } = prepareToolCalls();
  const before = visibleStory(tools);
  await tools.call(tool, editing[tool]);
  const after = visibleStory(tools);
  expect(after).not.toEqual(before);
  expect(tools.news).not.toEqual([]);
  expect(tools.registry.get(tool)!.isReading).toBe(false);

  await tools.undo();
  expect(visibleStory(tools)).toEqual(before);
  await tools.redo();
  expect(visibleStory(tools)).toEqual(after);
  await tools.undo();
  expect(visibleStory(tools)).toEqual(before);

  // Another answer may make the same call again.
  await tools.call(tool, editing[tool], { undoGroupId: 'chat_message:2' });
  await tools.undo();
  expect(visibleStory(tools)).toEqual(before);
});

/**
 * The loop in the last test takes these apart by position, so their order matters.
 */
type Text = [
  read: () => unknown,
  type: (text: EditorDocument) => unknown,
  tool: string,
  write: (text: string) => object,
];

/** The texts that a model can rewrite: how to read each one, how the writer edits it, and which call rewrites it. */
function textsOf({
  tools,
  ids: { note, ann, past },
}: ReturnType<typeof prepareToolCalls>): Record<string, Text> {
  const { scenes, notes, loreEntries } = tools.story;
  const rowsOf = (id: string) => loreEntries.getOne(id)?.loreEntriesToLoreFields ?? [];
  const detailOf = (content: EditorDocument) => ({ textarea: { contents: JSON.stringify(content) } });
  // The stored forms differ: scenes and notes take documents, a summary plain text, a description
  // a document as JSON, and a detail such JSON inside a `textarea` object. The test can treat them
  // alike because it passes what it reads through richTextToMarkdown and toEditorDocument.
  return {
    scene: [
      () => scenes.getOne('a')?.content,
      (content) => scenes.update('a', { content }),
      'update_scene',
      (contentText) => ({ id: 'a', contentText }),
    ],
    summary: [
      () => scenes.getOne('a')?.summary,
      (text) => scenes.update('a', { summary: docToPlainText(text) }),
      'update_scene',
      (summary) => ({ id: 'a', summary }),
    ],
    note: [
      () => notes.getOne(note)?.content,
      (content) => notes.update(note, { content }),
      'update_note',
      (contentText) => ({ id: note, contentText }),
    ],
    description: [
      () => loreEntries.getOne(ann)?.description,
      (text) => loreEntries.update(ann, { description: JSON.stringify(text) }),
      'update_lore_entry',
      (description) => ({ id: ann, patch: { description } }),
    ],
    detail: [
      () =>
        (rowsOf(ann).find(({ loreFieldId }) => loreFieldId === past)?.content as Detail)?.textarea.contents,
      (text) => loreEntries.update(ann, { changedFields: { [past]: detailOf(text) } }),
      'set_lore_entry_details',
      (value) => ({ entryId: ann, details: [{ fieldId: past, value }] }),
    ],
  };
}
type Detail = { textarea: { contents: string } } | undefined;

// For each tool, a new novel is read within one reply. Then, for each text that the answer
// contains, the writer appends a paragraph and the same reply rewrites the text as it first read
// it. The model's words do not include the new paragraph, so it survives only if the rewriting is
// merged with what was stored in between.
test('text that the writer adds between a model’s reading and rewriting stays, whichever tool the model read it with', async () => {
  const readBy: Record<string, string[]> = { scene: [], summary: [], note: [], description: [], detail: [] };
  for (const tool of ['an attachment', ...Object.keys({ ...reading, ...editing })]) {
    const novel = prepareToolCalls();
    const { note, ann } = novel.ids;
    const attachments = { scene: 'a', note, loreEntry: ann };
    const { contextPack, knownTexts } = new ChatAttachmentRenderer(novel.tools.db).renderAttachments({
      novelId: 'novel',
      attachments: Object.entries(attachments).map(
        ([type, entityId]) => ({ type, entityId }) as ChatAttachmentRef,
      ),
    });
    const isAttached = tool === 'an attachment';
    // An attachment reaches the model without a tool call, so the reply is told at its start which
    // texts are already known.
    const reply = novel.tools.begin(isAttached ? { knownTexts } : {});
    const parameters = { ...novel.reading, ...novel.editing }[tool];
    const answer = isAttached ? contextPack : JSON.stringify(await reply.execute({}, { tool, parameters }));
    for (const [name, [read, type, writing, write]] of Object.entries(textsOf(novel))) {
      const words = richTextToMarkdown(read());
      // Skips texts that this tool did not show, and tools that delete. Tool answers are searched
      // as JSON, where quotes and line breaks are escaped, so a text containing them would not be
      // found.
      if (!words || !answer.includes(words) || tool.startsWith('delete_')) continue;
      readBy[name]!.push(tool);
      const { content } = toEditorDocument(read());
      type({ type: 'doc', content: [...content!, ...paragraph('She hums.').content!] });
      // Only the first full stop is replaced: "He waits." becomes "He waits, now.", and the stored
      // text must then read "He waits, now.", a blank line and "She hums."
      await reply.execute({}, { tool: writing, parameters: write(words.replace('.', ', now.')) });
      expect(richTextToMarkdown(read()), tool).toBe(`${words.replace('.', ', now.')}\n\nShe hums.`);
    }
  }
  const scenes = ['get_story_structure', 'get_scenes', 'get_novel_outline_snapshot'];
  scenes.push('analyze_scene_summary_alignment', 'update_scene');
  const lore = ['search_lore_entries', 'get_lore_entry', 'update_lore_entry'];
  lore.push('set_lore_entry_details', 'batch_update_lore_entries');
  // Guards against skipping too much above: a tool that stops showing a text would otherwise go
  // untested unnoticed. The names must stand in the order in which the loop visits the tools.
  expect(readBy).toEqual({
    scene: ['an attachment', 'search_scenes_by_phrase', 'search_structure_by_phrase', ...scenes],
    summary: ['an attachment', ...scenes],
    note: ['an attachment', 'get_notes', 'update_note'],
    description: ['an attachment', ...lore.toSpliced(1, 0, 'list_lore_entries')],
    detail: ['an attachment', ...lore],
  });
});
