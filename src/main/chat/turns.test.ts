import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import { docToPlainText } from '#shared/documents/index';
import { startChatService } from '../../../test/support/chat-service';
import { insertSmallNovel } from '../../../test/support/small-novel';
import { eventually } from '../../../test/support/waiting';
import { scenesTable } from '../storage/schema';
import type { KnownTexts } from './tools/known-texts';

let talk: Awaited<ReturnType<typeof startChatService>>;
let place: { conversationId: string; branchId: string };

beforeEach(async () => {
  talk = await startChatService();
  insertSmallNovel(talk.db, { ebb: 'The water fell.' });
  place = await talk.begin({ novelId: 'novel' });
});
afterEach(() => talk.sqlite.close());

const kinds = (heard: [string, unknown][]) => heard.map(([kind]) => kind);

/** Sends a question and completes the model's answer. Returns the stored answer. */
async function exchange(text: string, answer: string, request: object = {}) {
  const { heard, sent } = talk.send({ ...place, text, ...request });
  await sent;
  const run = talk.runs.at(-1)!;
  run.onData({ text: answer });
  run.onComplete();
  await eventually(() => expect(kinds(heard)).toContain('complete'));
  return talk.stores.messagesModel.list().data.at(-1)!;
}

async function answerAnew(messageId: string) {
  const { branch, text, ...plan } = talk.chat.prepareAssistantRegeneration({ messageId });
  const { sourceAssistantMessageId, sourceUserMessageId } = plan;
  return { ...place, branchId: branch.id, text, sourceAssistantMessageId, sourceUserMessageId };
}

test('two questions in quick succession get one answer to both', async () => {
  const [first, second] = ['Who did it?', 'And why?'].map((text) => talk.send({ ...place, text }));
  await Promise.all([first!.sent, second!.sent]);
  expect(first!.heard).toEqual([['error', expect.objectContaining({ name: 'AbortError' })]]);
  expect(talk.runs).toHaveLength(1);
  expect(talk.runs[0]!.messages.map(({ content }) => content)).toEqual(['Who did it?', 'And why?']);
  await expect(talk.chat.cloneConversation(place)).rejects.toThrow('while it is generating');

  // A repeated question is not stored twice.
  await talk.send({ ...place, text: ' And why? ' }).sent;
  talk.runs[1]!.onData({ text: 'The cook.' });
  talk.runs[1]!.onComplete();
  await eventually(() =>
    expect(talk.shown(place)).toEqual(['user: Who did it?', 'user: And why?', 'assistant: The cook.']),
  );
});

test('a question that waited for a model is stored once and keeps its attachments', async () => {
  const attachments = [{ type: 'scene' as const, entityId: 'ebb' }];
  talk.chat.keepQuestion({ ...place, text: 'Who did it?', attachments });
  expect(talk.shown(place)).toEqual(['user: Who did it?']);
  await talk.send({ ...place, text: 'Who did it?' }).sent;
  expect(talk.shown(place)[0]).toBe('user: Who did it?');
  expect(talk.runs[0]!.messages.map(({ content }) => content)).toEqual([
    expect.stringContaining('The water fell.'),
    'Who did it?',
  ]);
});

test('a stopped answer keeps its text so far, and later text is ignored', async () => {
  const { heard, sent } = talk.send({ ...place, text: 'Who did it?' });
  await sent;
  const run = talk.runs[0]!;
  run.onData({ text: 'The co' });
  talk.chat.abort(place.conversationId);
  expect(run.abortSignal?.aborted).toBe(true);
  run.onData({ text: 'ok.' });
  run.onComplete();
  expect(kinds(heard)).toEqual(['data', 'error']);
  expect(talk.shown(place)).toEqual(['user: Who did it?', 'assistant: The co']);

  await talk.send({ ...place, text: 'Go on.' }).sent;
  talk.chat.abort(place.conversationId);
  expect(talk.shown(place)).toEqual(['user: Who did it?', 'assistant: The co', 'user: Go on.']);
});

/** Registers a tool. Returns the mock that runs when the model calls it. */
function offerTool(name: string) {
  const execute = vi.fn(async () => ({ note: 'n' }));
  const toolSchema = { type: 'function', function: { name, description: '', parameters: {} } } as const;
  talk.toolRegistry.register({ name, description: '', inputSchema: z.object({}), toolSchema, execute });
  return execute;
}

test('the tools know the text of the attached scenes as it was when the question was sent', async () => {
  const execute = offerTool('create_note');
  await talk.send({ ...place, text: 'Go on.', attachments: [{ type: 'scene', entityId: 'ebb' }] }).sent;
  talk.db.update(scenesTable).set({ content: null }).run();
  await talk.runs[0]!.plugins![0]!.execute({}, { tool: 'create_note', parameters: {} });
  const [, { knownTexts }] = execute.mock.calls[0] as unknown as [object, { knownTexts: KnownTexts }];
  expect(docToPlainText(knownTexts.behind('ebb', '', 'plainWords'))).toBe('The water fell.');
});

test('a long series of tool calls can be stopped at any point', async () => {
  const execute = offerTool('create_act');
  await talk.send({ ...place, text: 'Forty acts, please.' }).sent;
  const tools = talk.runs[0]!.plugins![0]!;
  setImmediate(() => talk.chat.abort(place.conversationId));
  const callAll = async () => {
    for (let call = 0; call < 40; call++) await tools.execute({}, { tool: 'create_act', parameters: {} });
  };
  await expect(callAll()).rejects.toThrow(/abort/i);
  expect(execute.mock.calls.length).toBeLessThan(3);
});

test('text before and after a tool call is two paragraphs', async () => {
  offerTool('create_note');
  const { sent, heard } = talk.send({ ...place, text: 'Note that.' });
  await sent;
  const run = talk.runs[0]!;
  run.onData({ text: 'Let me ' });
  run.onData({ text: 'look.' });
  run.onTool!({ type: 'tool', id: '1', name: 'create_note', state: 'running', done: false });
  run.onData({ text: 'There ' });
  run.onData({ text: 'it is.' });
  run.onComplete();
  await vi.waitFor(() => expect(kinds(heard).at(-1)).toBe('complete'));
  expect(talk.shown(place).at(-1)).toBe('assistant: Let me look.\n\nThere it is.');
  const told = heard.flatMap(([kind, event]) => (kind === 'data' ? [(event as { text: string }).text] : []));
  expect(told.join('')).toBe('Let me look.\n\nThere it is.');
});

test('a failed answer that ran a tool is kept and lists the tool calls', async () => {
  const execute = offerTool('create_note');
  const { sent, heard } = talk.send({ ...place, text: 'Note that.' });
  await sent;
  const run = talk.runs[0]!;
  const tools = run.plugins![0]!;
  const call = { type: 'tool', id: '1', name: 'create_note', done: false } as const;
  run.onTool!({ ...call, state: 'running', call: { params: {}, result: null } });
  const result = await tools.execute({}, { tool: 'create_note', parameters: {} });
  run.onTool!({ ...call, state: 'completed', call: { params: {}, result }, done: true });
  run.onTool!({ ...call, id: '2', state: 'running', call: { params: {}, result: null } });
  run.onError(new Error('The line is dead.'));

  expect(execute).toHaveBeenCalledWith({}, expect.objectContaining({ novelId: 'novel' }));
  expect(kinds(heard)).toEqual(['tool', 'tool', 'tool', 'error']);
  expect(talk.shown(place)).toEqual(['user: Note that.', 'assistant: ']);
  const { branch } = talk.chat.editMessage({ messageId: talk.stores.messagesModel.list().data[0]!.id });
  const fork = talk.chat.forkFromMessage(talk.stores.messagesModel.list().data[1]!.id);
  expect(talk.chat.listToolInvocations({ branchId: branch.id }).data).toEqual([]);
  expect(talk.chat.listToolInvocations({ branchId: fork.id }).data).toMatchObject([
    { toolName: 'create_note', status: 'completed', resultJson: { note: 'n' }, error: null },
    { toolName: 'create_note', status: 'canceled', error: 'Tool execution aborted.' },
  ]);

  await talk.send({ ...place, text: 'Go on.' }).sent;
  const next = talk.runs[1]!;
  // The answer without text is left out: services refuse empty messages.
  expect(next.messages.map(({ content }) => content)).toEqual(['Note that.', 'Go on.']);
  talk.chat.deleteConversation(place.conversationId);
  await expect(next.plugins![0]!.execute({}, { tool: 'create_note', parameters: {} })).rejects.toThrow(
    /abort/i,
  );
});

test('a retry answers the stored question', async () => {
  const request = { ...place, text: 'Who did it?' };
  await talk.send(request).sent;
  talk.runs[0]!.onError(new Error('No model there.'));
  expect(talk.shown(place)).toEqual(['user: Who did it?']);

  await talk.send(request).sent;
  talk.runs[1]!.onData({ text: 'The' });
  talk.runs[1]!.onError(new Error('The line is dead.'));
  expect(talk.shown(place)).toEqual(['user: Who did it?', 'assistant: The']);

  await exchange('Who did it?', 'Nobody.', { isRetry: true });
  expect(talk.runs[2]!.messages).toEqual([{ role: 'user', content: 'Who did it?' }]);
  expect(talk.shown(place)).toEqual(['user: Who did it?', 'assistant: The', 'assistant: Nobody.']);
});

test('a failed regeneration shows the previous answer again', async () => {
  const first = await exchange('Who did it?', 'The cook.');
  const second = await exchange('', 'The ferryman.', await answerAnew(first.id));
  expect(second.metadataJson?.regeneration?.sourceAssistantMessageId).toBe(first.id);
  const shown = () => talk.stores.conversationsModel.getOne(place.conversationId)!.activeBranchId;
  expect(shown()).toBe(second.branchId);

  const third = await answerAnew(second.id);
  expect(shown()).toBe(third.branchId);
  await talk.send(third).sent;
  expect(talk.runs.at(-1)!.messages).toEqual([{ role: 'user', content: 'Who did it?' }]);
  talk.runs.at(-1)!.onError(new Error('No model there.'));
  expect(shown()).toBe(second.branchId);
  expect(talk.stores.branchesModel.getOne(third.branchId)).toBeNull();
});

test('an answer stores its model and how full the context window is', async () => {
  const connection = await talk.llmProvidersModel.create({ providerKey: 'lmstudio', name: 'Home' });
  const chat = [{ id: 'm', name: 'Muse', maxContextLength: 9000, runtimeContextLength: 3000 }];
  const cache = JSON.stringify({ fetchedAt: '2026-01-01T00:00:00.000Z', chat });
  talk.sqlite.prepare('update llm_providers set models_cache = ?').run(cache);

  const modelConfig = { connectionId: connection.id, modelId: 'm' };
  const { heard, sent } = talk.send({ ...place, text: 'Who did it?', modelConfig });
  await sent;
  const run = talk.runs[0]!;
  run.onReasoning!({ text: 'Hm.' });
  run.onData({ text: 'The cook.' });
  run.onUsage!({ promptTokens: 1000 });
  run.onComplete();
  await eventually(() => expect(kinds(heard)).toContain('complete'));
  const { metadataJson } = talk.stores.messagesModel.list().data.at(-1)!;
  expect(metadataJson).toMatchObject({
    reasoningText: 'Hm.',
    tokenUsage: { promptTokens: 1000, contextLength: 3000 },
    generationInfo: {
      model: { connectionName: 'Home', providerName: 'LM Studio', modelLabel: 'Muse' },
      usage: { promptTokens: 1000, contextLength: 3000, percentUsed: 33.3 },
    },
  });
  const conversation = talk.stores.conversationsModel.getOne(place.conversationId);
  expect(conversation).toMatchObject({ providerConnectionId: connection.id, modelId: 'm' });
});

test('a new chat is named after its first answer, unless the writer names it meanwhile', async () => {
  const title = () => talk.stores.conversationsModel.getOne(place.conversationId)?.title;
  const nameIt = async (answer: string, isCutOff = false) => {
    await eventually(() => expect(talk.runs.at(-1)!.structuredOutput?.name).toBe('chat_title'));
    const { onData, onComplete, onError } = talk.runs.at(-1)!;
    onData({ text: answer });
    if (isCutOff) onError(new Error('The answer was cut off at the limit of the model.'));
    else onComplete();
  };
  await exchange('Who did it?', 'The cook.');
  await nameIt('{"title": "The Cook"}');
  await eventually(() => expect(title()).toBe('The Cook'));
  await exchange('Why?', 'For the ring.');
  expect(talk.runs).toHaveLength(3);

  place = await talk.begin();
  await exchange('Who did it?', 'The cook.');
  talk.chat.updateConversation(place.conversationId, { title: 'Mine', userRenamed: true });
  await nameIt('{"title": "The Cook"}');
  await eventually(() => expect(talk.titled).toHaveLength(2));
  expect(title()).toBe('Mine');

  place = await talk.begin();
  await exchange('Who did it?', 'The cook.');
  await nameIt('{"title": "The Cook", "why": "Because of', true);
  await eventually(() => expect(title()).toBe('The Cook'));
});

test('the token estimate measures the same messages that are sent', async () => {
  await exchange('Who did it?', 'The cook.');
  const attachments = [{ type: 'act', entityId: 'act' }] as const;
  talk.chat.updateConversation(place.conversationId, { permanentAttachments: [...attachments] });
  const request = {
    ...place,
    text: ' And why? ',
    attachments: [{ type: 'novel', entityId: 'novel' } as const],
  };
  await talk.chat.estimateTokens(request);
  await talk.send(request).sent;
  const [measured] = talk.measured;
  expect(measured!.messages).toEqual(talk.runs.at(-1)!.messages);
  const pack = expect.stringMatching(/^<context_pack>.*title="One".*title="The Weir"/s);
  expect(measured).toMatchObject({ messageText: 'And why?', attachmentText: pack });
  expect(measured!.messages.slice(-2)).toEqual([
    { role: 'user', content: pack },
    { role: 'user', content: 'And why?' },
  ]);
});

test('a growing answer is saved every few seconds', async () => {
  await talk.send({ ...place, text: 'Who did it?' }).sent;
  const run = talk.runs[0]!;
  run.onData({ text: 'The ' });
  expect(talk.shown(place)[1]).toBe('assistant: ');
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3000);
  run.onData({ text: 'cook' });
  now.mockRestore();
  run.onData({ text: '.' });
  expect(talk.shown(place)[1]).toBe('assistant: The cook');
});

test.each([
  ['while it is prepared', 0],
  ['while it is written', 3000],
])('an answer whose chat is deleted %s is aborted without a model error', async (_, later) => {
  const { heard, sent } = talk.send({ ...place, text: 'Who did it?' });
  if (later) await sent;
  talk.stores.conversationsModel.remove(place.conversationId);
  await sent;
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + later);
  talk.runs[0]?.onData({ text: 'The cook.' });
  now.mockRestore();
  expect(heard.at(-1)).toEqual(['error', expect.objectContaining({ name: 'AbortError' })]);
  expect(talk.runs.every(({ abortSignal }) => abortSignal?.aborted)).toBe(true);
  expect(talk.chat.isGenerating(place.conversationId)).toBe(false);
});
