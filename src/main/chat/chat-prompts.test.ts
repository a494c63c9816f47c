/*
 * Checks which prompt a chat ends up with and how its messages are rendered, on a new database
 * with a small novel for each test. Prompts are put in with `store` or by seeding the prompt
 * library, then read through `ChatPrompts`. Where the standard prompt matters, the tests change or
 * delete the stored prompts to see which source is used.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { ChatConversation } from '#shared/records/chat';
import type { LlmMessage } from '#shared/records/generation';
import { createTestDatabase } from '../../../test/support/database';
import { insertSmallNovel } from '../../../test/support/small-novel';
import { findPromptLibrary, loadPromptLibraryFiles } from '../prompts/library/files';
import { seedPromptLibrary } from '../prompts/library/seed';
import { storePrompt } from '../prompts/stored-prompts';
import { ChatPrompts, insertContextPackBeforeLatestUser } from './chat-prompts';

let handles: ReturnType<typeof createTestDatabase>;
let prompts: ChatPrompts;

beforeEach(() => {
  handles = createTestDatabase();
  insertSmallNovel(handles.db, { first: 'It rained.' });
  prompts = new ChatPrompts(handles.db);
});
afterEach(() => handles.sqlite.close());

const question: LlmMessage = { role: 'user', content: 'Who did it?' };

function store(name: string, texts: string[], type: 'chat' | 'component' = 'chat') {
  const messages = texts.map((content, position) => ({ role: 'system', content, position }) as const);
  return storePrompt(handles.db, { name, type, messages }).id;
}

test('only a prompt that includes a component is rendered, and the component can read the novel', async () => {
  store('Tone', ['It is {novel.title}, in the {novel.tense}.{include("Tone of Tone")}'], 'component');
  // The first text has braces but no include, so it stays as written. The third is blank and must
  // leave no message.
  const promptId = store('Mine', ['Keep {novel.title} as it is.', 'Listen. {include("Tone")}', ' ']);
  const systemTexts = async (novelId: string | null) =>
    (await prompts.buildMessages(promptId, novelId, [question])).map(({ content }) => content);
  // Nothing appears in place of `Tone of Tone`, a component that this test does not store.
  expect(await systemTexts('novel')).toEqual([
    'Keep {novel.title} as it is.',
    'Listen. It is The Weir, in the past tense.',
    'Who did it?',
  ]);
  // Without a novel the same two prompt messages and the question remain; the missing title is no
  // error.
  expect(await systemTexts(null)).toHaveLength(3);
});

test('a component that includes itself is an error', async () => {
  store('Loop', ['{include("Loop")}'], 'component');
  const promptId = store('Mine', ['{include("Loop")}']);
  await expect(prompts.buildMessages(promptId, null, [question])).rejects.toThrow(/Loop/);
});

test('a chat without a prompt gets the standard one: the writer’s copy, or else the library’s', async () => {
  // The library is still empty here, so there is no system message to add.
  expect(await prompts.buildMessages(null, null, [question])).toEqual([question]);
  seedPromptLibrary(handles.db, loadPromptLibraryFiles(findPromptLibrary(['resources'])));
  const standard = await prompts.buildMessages(null, 'novel', [question]);
  expect(standard).toEqual([{ role: 'system', content: expect.stringContaining('The Weir') }, question]);
  expect(standard[0]!.content).not.toMatch(/[{}]/);

  // Changing the stored prompts but not the library shows which of the two was read.
  handles.sqlite.exec("update prompt_messages set content = 'Be brief.'");
  expect((await prompts.buildMessages(null, null, [question]))[0]!.content).toBe('Be brief.');
  // With the writer's prompts gone, the text has to come from the library tables, which this
  // leaves alone.
  handles.sqlite.exec('delete from prompts');
  expect((await prompts.buildMessages(null, 'novel', [question]))[0]!.content).toContain('The Weir');
});

test('a character chat whose prompt was deleted uses the standard one', () => {
  seedPromptLibrary(handles.db, loadPromptLibraryFiles(findPromptLibrary(['resources'])));
  // The cast is enough because only the kind and the prompt id of the conversation are read.
  const resolve = (kind: 'character' | 'standard', promptId: string | null) =>
    prompts.resolveConversationPromptId({ kind, promptId } as ChatConversation, undefined);
  const standard = resolve('character', null);
  const own = store('Mine', ['Whisper.']);
  expect(prompts.nameOf(standard!)).toMatch(/character/i);
  expect([own, 'removed'].map((id) => resolve('character', id))).toEqual([own, standard]);
  // A standard chat gets its id back without a check that the prompt still exists.
  expect(resolve('standard', 'removed')).toBe('removed');
});

test('the attachments come right before the latest question', () => {
  const answer: LlmMessage = { role: 'assistant', content: 'The cook.' };
  const pack = { role: 'user', content: '<context_pack>' };
  const place = (messages: LlmMessage[]) => insertContextPackBeforeLatestUser(messages, pack.content);
  expect(place([question, answer])).toEqual([pack, question, answer]);
  // With no question in the list there is nothing to stand before, so the attachments go to the
  // end.
  expect(place([answer])).toEqual([answer, pack]);
});
