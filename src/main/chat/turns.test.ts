/*
 * Drives chat turns through a whole chat service while each test plays the part of the model. A
 * test sends a question, awaits `sent`, then feeds text, reasoning, tool calls, completion or
 * failure into the latest entry of `service.runs`. The effects are read back from the events of
 * that send, from the stored messages and from the messages that the next run receives. `service`
 * and `ids` are shared by the tests and their helpers and are replaced before each test, so an
 * entry of `runs` belongs to the current service.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import { docToPlainText } from '#shared/documents/index';
import { startChatService } from '../../../test/support/chat-service';
import { openChatTools } from '../../../test/support/chat-tools';
import { insertSmallNovel, paragraph } from '../../../test/support/small-novel';
import { eventually } from '../../../test/support/waiting';
import { entitySearchDocumentsTable, scenesTable } from '../storage/schema';
import type { KnownTexts } from './tools/known-texts';

/**
 * The helpers read this variable when they are called, so a test may start another service in the
 * middle. It must then begin another chat too, because `ids` would still point into the old one.
 */
let service: Awaited<ReturnType<typeof startChatService>>;
/**
 * Spread into requests and into lookups by conversation or branch. It keeps naming the first
 * branch after a regeneration has switched the chat to another one.
 */
let ids: { conversationId: string; branchId: string };

beforeEach(async () => {
  // The order matters: the novel goes into the database of this service, and the chat is begun for
  // that novel.
  service = await startChatService();
  insertSmallNovel(service.db, { ebb: 'The water fell.' });
  ids = await service.begin({ novelId: 'novel' });
});
afterEach(() => service.sqlite.close());

/**
 * Drops the payloads, so that a test can compare the order and number of events alone.
 */
const kinds = (events: [string, unknown][]) => events.map(([kind]) => kind);

/** Sends a question and completes the model's answer. Returns the stored answer. */
async function exchange(text: string, answer: string, request: object = {}) {
  // `request` is spread last and therefore wins over `ids` and `text`. A regeneration passed here
  // brings its own branch and question, which is why a caller can leave `text` empty.
  const { events, sent } = service.send({ ...ids, text, ...request });
  // The run exists once the model has been asked. Before that, `runs.at(-1)` would be missing or
  // belong to an earlier question.
  await sent;
  const run = service.runs.at(-1)!;
  run.onData({ text: answer });
  run.onComplete();
  // Completion is reported some time after `onComplete` returns. Reading the stored answer without
  // this wait could catch it unfinished.
  await eventually(() => expect(kinds(events)).toContain('complete'));
  return service.stores.messagesModel.list().data.at(-1)!;
}

/**
 * Prepares a regeneration and turns its plan into a request for `service.send`. Preparing already
 * has effects: where another branch is made for the new answer, the chat shows it before anything
 * is sent. A reply that is continued stays in its branch, so the branch id is taken from the plan
 * and not from `ids`.
 */
async function answerAnew(messageId: string) {
  const { branch, text, ...plan } = service.chat.prepareAssistantRegeneration({ messageId });
  const { sourceAssistantMessageId, sourceUserMessageId } = plan;
  return { ...ids, branchId: branch.id, text, sourceAssistantMessageId, sourceUserMessageId };
}

/** Begins a chat in which the model has the real tools. */
async function beginWithTools() {
  // The chat service gets the same handles as the tools, so notes and scenes made by a tool call
  // can be read, changed and undone through the returned object.
  const tools = openChatTools();
  service = await startChatService({ handles: tools });
  for (const tool of tools.registry.list()) service.toolRegistry.register(tool);
  ids = await service.begin({ novelId: 'novel' });
  return tools;
}

test('two questions in quick succession get one answer to both', async () => {
  // Both sends start before either is awaited. Storing a question and registering its turn happen
  // without a pause, so the second send finds the first turn running and stops it while it is
  // still being prepared.
  const [first, second] = ['Who did it?', 'And why?'].map((text) => service.send({ ...ids, text }));
  await Promise.all([first!.sent, second!.sent]);
  // The stopped send still resolves. The writer's page learns of the stop through this one event.
  expect(first!.events).toEqual([['error', expect.objectContaining({ name: 'AbortError' })]]);
  expect(service.runs).toHaveLength(1);
  // The history is read from the branch, where both questions are stored by now, so the one run
  // that remains answers both.
  expect(service.runs[0]!.messages.map(({ content }) => content)).toEqual(['Who did it?', 'And why?']);
  await expect(service.chat.cloneConversation(ids)).rejects.toThrow('while it is generating');

  // A repeated question is not stored twice.
  await service.send({ ...ids, text: ' And why? ' }).sent;
  // Sending the question again has ended run 0, which was still open, and started run 1. The
  // spaces around the repeated text do not make it a different question.
  service.runs[1]!.onData({ text: 'The cook.' });
  service.runs[1]!.onComplete();
  await eventually(() =>
    expect(service.shown(ids)).toEqual(['user: Who did it?', 'user: And why?', 'assistant: The cook.']),
  );
});

test('a question that waited for a model is stored once and keeps its attachments', async () => {
  const attachments = [{ type: 'scene' as const, entityId: 'ebb' }];
  // Stores the question together with its attachments, without starting a turn or asking a model.
  service.chat.turns.storeWaitingQuestion({ ...ids, text: 'Who did it?', attachments });
  expect(service.shown(ids)).toEqual(['user: Who did it?']);
  // This request names no attachments. The scene text expected below can therefore come only from
  // those stored with the waiting question.
  await service.send({ ...ids, text: 'Who did it?' }).sent;
  expect(service.shown(ids)[0]).toBe('user: Who did it?');
  // Attached text travels as a message of its own ahead of the question.
  expect(service.runs[0]!.messages.map(({ content }) => content)).toEqual([
    expect.stringContaining('The water fell.'),
    'Who did it?',
  ]);
});

test('a question whose answer is stopped before the model is asked can be found', async () => {
  const { sent } = service.send({ ...ids, text: 'Who did it?' });
  // Stops the turn before `sent` has settled. That works because the turn is registered as soon as
  // the question has been stored.
  service.chat.turns.abort(ids.conversationId);
  await sent;
  expect(service.runs).toEqual([]);
  // A question is indexed when it is received and not when its answer ends, so search finds it
  // although no run was made.
  const found = service.db.select().from(entitySearchDocumentsTable).all();
  expect(found.map(({ text }) => text)).toContain('Who did it?');
});

test('a stopped answer keeps its text so far, and later text is ignored', async () => {
  const { events, sent } = service.send({ ...ids, text: 'Who did it?' });
  await sent;
  const run = service.runs[0]!;
  run.onData({ text: 'The co' });
  service.chat.turns.abort(ids.conversationId);
  // The stop reaches the model request through its signal. The callbacks can still fire after
  // that, as the next two calls do, and the turn has to ignore them.
  expect(run.abortSignal?.aborted).toBe(true);
  run.onData({ text: 'ok.' });
  run.onComplete();
  // Neither a second `data` nor a `complete` follows the stop, so the page shows the same "The co"
  // that is stored.
  expect(kinds(events)).toEqual(['data', 'error']);
  expect(service.shown(ids)).toEqual(['user: Who did it?', 'assistant: The co']);

  await service.send({ ...ids, text: 'Go on.' }).sent;
  // This reply is stopped before it has any text or tool call, so it leaves no empty message
  // behind.
  service.chat.turns.abort(ids.conversationId);
  expect(service.shown(ids)).toEqual(['user: Who did it?', 'assistant: The co', 'user: Go on.']);
});

/** Registers a tool. Returns the mock that runs when the model calls it. */
function offerTool(name: string) {
  // Returns a fixed result, so a test can recognize it later in the stored calls and in what the
  // next run is told.
  const execute = vi.fn(async () => ({ scene: { id: 'ebb', content: 'Ann rows.' } }));
  const toolSchema = { type: 'function', function: { name, description: '', parameters: {} } } as const;
  service.toolRegistry.register({ name, description: '', inputSchema: z.object({}), toolSchema, execute });
  return execute;
}

test('the tools know the text of the attached scenes as it was when the question was sent', async () => {
  const execute = offerTool('create_note');
  await service.send({ ...ids, text: 'Go on.', attachments: [{ type: 'scene', entityId: 'ebb' }] }).sent;
  // Clears the text of every scene after the question was sent. A tool that looked the scene up
  // now would find nothing.
  service.db.update(scenesTable).set({ content: null }).run();
  // Calls the tool by hand through the plugin of the run, in place of the model.
  await service.runs[0]!.plugins![0]!.execute({}, { tool: 'create_note', parameters: {} });
  // The turn passes its context as the second argument. The mock is declared without parameters,
  // hence the cast.
  const [, { knownTexts }] = execute.mock.calls[0] as unknown as [object, { knownTexts: KnownTexts }];
  expect(docToPlainText(knownTexts.findBase('ebb', '', 'plainWords'))).toBe('The water fell.');
});

test('a long series of tool calls can be stopped at any point', async () => {
  const execute = offerTool('create_act');
  await service.send({ ...ids, text: 'Forty acts, please.' }).sent;
  const tools = service.runs[0]!.plugins![0]!;
  // `setImmediate` fires in a later phase of the event loop. If the tool calls followed one
  // another through resolved promises alone, all forty would run before the stop got its turn, so
  // the plugin has to yield between them.
  setImmediate(() => service.chat.turns.abort(ids.conversationId));
  const callAll = async () => {
    for (let call = 0; call < 40; call++) await tools.execute({}, { tool: 'create_act', parameters: {} });
  };
  await expect(callAll()).rejects.toThrow(/abort/i);
  // Allows for calls that were made before the stop came through, at most two of the forty.
  expect(execute.mock.calls.length).toBeLessThan(3);
});

test('text before and after a tool call is two paragraphs', async () => {
  offerTool('create_note');
  const { sent, events } = service.send({ ...ids, text: 'Note that.' });
  await sent;
  const run = service.runs[0]!;
  run.onData({ text: 'Let me ' });
  run.onData({ text: 'look.' });
  // The tool event falls between two pieces of text and marks where the paragraph has to break.
  // Pieces on the same side of it are joined without a break: "Let me " and "look." become "Let me
  // look."
  run.onTool!({ type: 'tool', id: '1', name: 'create_note', state: 'running', done: false });
  run.onData({ text: 'There ' });
  run.onData({ text: 'it is.' });
  run.onComplete();
  await vi.waitFor(() => expect(kinds(events).at(-1)).toBe('complete'));
  expect(service.shown(ids).at(-1)).toBe('assistant: Let me look.\n\nThere it is.');
  // The break must be part of the streamed text too. Otherwise the page would show one paragraph
  // until it loaded the stored answer.
  const texts = events.flatMap(([kind, event]) =>
    kind === 'data' ? [(event as { text: string }).text] : [],
  );
  expect(texts.join('')).toBe('Let me look.\n\nThere it is.');
});

test('an answer is stored without the text that turned out to be reasoning', async () => {
  await service.send({ ...ids, text: 'Who did it?' }).sent;
  const run = service.runs[0]!;
  run.onData({ text: 'Hm.' });
  // `wasAnswer` says that this text has already arrived as answer text. It is taken out of the
  // answer again, so "Hm." followed by "The cook." is stored as "The cook."
  run.onReasoning!({ text: 'Hm.', wasAnswer: true });
  run.onData({ text: 'The cook.' });
  run.onComplete();
  await eventually(() => expect(service.shown(ids)[1]).toBe('assistant: The cook.'));
});

test('a failed answer that ran a tool is kept and lists the tool calls', async () => {
  const execute = offerTool('create_note');
  const { sent, events } = service.send({ ...ids, text: 'Note that.' });
  await sent;
  const run = service.runs[0]!;
  const tools = run.plugins![0]!;
  const call = { type: 'tool', id: '1', name: 'create_note', done: false } as const;
  run.onTool!({ ...call, state: 'running', call: { params: {}, result: null } });
  const result = await tools.execute({}, { tool: 'create_note', parameters: {} });
  run.onTool!({ ...call, state: 'completed', call: { params: {}, result }, done: true });
  // A second call starts and gets no result before the failure. It is stored as canceled, while
  // the finished one keeps its result.
  run.onTool!({ ...call, id: '2', state: 'running', call: { params: {}, result: null } });
  run.onError(new Error('The line is dead.'));

  expect(execute).toHaveBeenCalledWith({}, expect.objectContaining({ novelId: 'novel' }));
  expect(kinds(events)).toEqual(['tool', 'tool', 'tool', 'error']);
  // The answer has no words but stays because a tool ran. Without text or tool calls, a failure
  // removes the reply and leaves the question alone.
  expect(service.shown(ids)).toEqual(['user: Note that.', 'assistant: ']);
  // The edited question starts a branch that does not contain the answer, so no calls are listed
  // there. The fork is made from the answer itself and carries both of its calls along.
  const { branch } = service.chat.editMessage({ messageId: service.stores.messagesModel.list().data[0]!.id });
  const fork = service.chat.forks.forkFromMessage(service.stores.messagesModel.list().data[1]!.id);
  expect(service.chat.listToolInvocations({ branchId: branch.id }).data).toEqual([]);
  expect(service.chat.listToolInvocations({ branchId: fork.id }).data).toMatchObject([
    { toolName: 'create_note', status: 'completed', resultJson: { scene: { id: 'ebb' } }, error: null },
    { toolName: 'create_note', status: 'canceled', error: 'Tool execution aborted.' },
  ]);

  await service.send({ ...ids, text: 'Go on.' }).sent;
  const next = service.runs[1]!;
  // The answer without text is left out: services refuse empty messages.
  expect(next.messages.map(({ content }) => content)).toEqual([
    'Note that.',
    expect.stringContaining('create_note {} → {"scene":{"id":"ebb"}}'),
    'Go on.',
  ]);
  // The second run is still open here. Deleting its chat must end it, so that a late tool call
  // cannot change the story for a chat that is gone.
  service.chat.deleteConversation(ids.conversationId);
  await expect(next.plugins![0]!.execute({}, { tool: 'create_note', parameters: {} })).rejects.toThrow(
    /abort/i,
  );
});

test('a continued reply is told what was changed for its question and not undone since', async () => {
  const tools = await beginWithTools();
  const noteAndFail = async (name: string) => {
    const run = service.runs.at(-1)!;
    // The long text shows that the arguments are shortened when they are told to the next run,
    // while the name stays readable.
    const parameters = { name, contentText: 'x'.repeat(200) };
    const result = await run.plugins![0]!.execute({}, { tool: 'create_note', parameters });
    const call = { params: parameters, result };
    run.onTool!({ type: 'tool', id: name, name: 'create_note', state: 'completed', call, done: true });
    run.onError(new Error('The line is dead.'));
  };
  /** Continues the last reply. Returns the names of the notes that it knows of. */
  const retry = async () => {
    const last = service.chat.listMessages(ids).data.at(-1)!;
    // Reads the last reply of the branch anew at each retry, since every continuation adds a reply
    // of its own.
    await service.send(await answerAnew(last.id)).sent;
    const { role, content } = service.runs.at(-1)!.messages.at(-1)!;
    expect(role).toBe('user');
    expect(content).not.toContain('x'.repeat(200));
    // `match` returns null and not an empty array when no note is named, which is what the retry
    // after the undo expects.
    return content.match(/(?<=create_note \{"name":")\w+/g);
  };
  await service.send({ ...ids, text: 'Note all three.' }).sent;
  await noteAndFail('One');
  expect(await retry()).toEqual(['One']);
  await noteAndFail('Two');
  // A single undo leaves no notes at all: One and Two were made for the same question and are
  // taken back together.
  await tools.undo();
  expect(tools.story.notes.list().data).toEqual([]);
  expect(await retry()).toBeNull();
  await noteAndFail('Three');
  // Undone and redone, Three counts as a change that stands. One and Two stay undone and are not
  // told again.
  await tools.undo();
  await tools.redo();
  expect(tools.story.notes.list().data.map(({ name }) => name)).toEqual(['Three']);
  expect(await retry()).toEqual(['Three']);
  // Four empty replies stand in the same branch: the first one and its three continuations, the
  // last of which is still running.
  expect(service.shown(ids)).toEqual(['user: Note all three.', ...Array(4).fill('assistant: ')]);
  // The last reply has no words yet. If it is stopped now, the next one still continues the others.
  service.chat.turns.abort(ids.conversationId);
  // The stopped continuation had neither words nor calls and is gone, so the last reply is again
  // the one that made Three.
  expect(await retry()).toEqual(['Three']);
});

test('another answer is told what the former ones have changed, unless that was undone', async () => {
  const tools = await beginWithTools();
  await service.send({ ...ids, text: 'Note it.' }).sent;
  /** Lets the model make a note, and asks for another answer. Returns the notes of which that one is told. */
  const noteAndAskAnew = async (name: string) => {
    const run = service.runs.at(-1)!;
    const result = await run.plugins![0]!.execute({}, { tool: 'create_note', parameters: { name } });
    const call = { params: { name }, result };
    run.onTool!({ type: 'tool', id: name, name: 'create_note', state: 'completed', call, done: true });
    run.onData({ text: 'Done.' });
    run.onComplete();
    // A turn leaves the running ones only after its answer is finished. The last message is then
    // the answer to be replaced.
    await eventually(() => expect(service.chat.turns.isGenerating(ids.conversationId)).toBe(false));
    const request = await answerAnew(service.stores.messagesModel.list().data.at(-1)!.id);
    await service.send(request).sent;
    // Searches all messages of the run, because the changes need not be told in the last one.
    const sent = service.runs
      .at(-1)!
      .messages.map(({ content }) => content)
      .join('\n');
    return sent.match(/(?<=create_note \{"name":")\w+/g);
  };
  expect(await noteAndAskAnew('One')).toEqual(['One']);
  expect(await noteAndAskAnew('Two')).toEqual(['One', 'Two']);
  // Takes back Two alone. Each of these answers has an undo step of its own, unlike the continued
  // replies of the test before.
  await tools.undo();
  expect(await noteAndAskAnew('Three')).toEqual(['One', 'Three']);
});

test('what the writer hides after a reply is not sent with its calls', async () => {
  const { story } = await beginWithTools();
  await service.send({ ...ids, text: 'Who is the heir?' }).sent;
  const run = service.runs[0]!;
  // The same secret stands in a scene and in a lore entry, in several fields, so that each of them
  // has to be covered.
  const calls = {
    create_scene: { subtitle: 'Low tide', contentText: 'Tom is the heir.' },
    create_lore_entry: { name: 'Tom Vale', description: 'The heir.', aliases: ['Tom'] },
  };
  for (const [name, params] of Object.entries(calls)) {
    const result = await run.plugins![0]!.execute({}, { tool: name, parameters: params });
    const call = { params, result };
    run.onTool!({ type: 'tool', id: name, name, state: 'completed', call, done: true });
  }
  // The failed reply is kept because its tools ran, and its calls would be told to the next run in
  // full if nothing were hidden.
  run.onError(new Error('The line is dead.'));
  // Hides a passage inside the scene, while the scene as a whole remains visible to the model.
  const content = [
    { type: 'collapsible', attrs: { hideFromAi: true }, content: paragraph('Tom is the heir.').content },
  ];
  story.scenes.update(story.scenes.list().data[0]!.id, { content: { type: 'doc', content } });
  story.loreEntries.update(story.loreEntries.list().data[0]!.id, { aiVisibility: 'hidden' });

  await service.send({ ...ids, text: 'Go on.' }).sent;
  const sent = service.runs[1]!.messages.map((message) => message.content).join('\n');
  // Only the hidden passage is replaced here and the subtitle stays. The entry below is hidden as
  // a whole, so its name, description and aliases all go.
  expect(sent).toContain('create_scene {"subtitle":"Low tide","contentText":"…"} →');
  expect(sent).toContain('create_lore_entry {"name":"…","description":"…","aliases":["…"]} →');
  // Looks through everything that was sent, so the results of the calls must not give the hidden
  // text away either.
  expect(sent).not.toMatch(/Tom|The heir/);
});

test('an attached entry that the writer hides while the reply runs is not read by its tools', async () => {
  const { story } = await beginWithTools();
  const { id } = story.loreEntries.create({ novelId: 'novel', name: 'Tom Vale' });
  await service.send({ ...ids, text: 'Who is he?', attachments: [{ type: 'loreEntry', entityId: id }] }).sent;
  const read = () =>
    service.runs[0]!.plugins![0]!.execute({}, { tool: 'get_lore_entry', parameters: { id } });
  expect(await read()).toMatchObject({ loreEntry: { name: 'Tom Vale' } });
  // The entry was visible when it was attached. The tool has to check visibility at each call,
  // since being attached does not keep an entry readable.
  story.loreEntries.update(id, { aiVisibility: 'hidden' });
  await expect(read()).rejects.toThrow('Lore entry is hidden');
});

test('a stopped reply that has only read the story is replaced by another answer, which may read it again', async () => {
  await beginWithTools();
  await service.send({ ...ids, text: 'Who is Ann?' }).sent;
  // This call reads and changes nothing, so there is no work to continue and no change to tell.
  const call = { params: {}, result: { notes: [] } };
  service.runs[0]!.onTool!({
    type: 'tool',
    id: '1',
    name: 'get_notes',
    state: 'completed',
    call,
    done: true,
  });
  service.runs[0]!.onData({ text: 'Ann is' });
  service.chat.turns.abort(ids.conversationId);
  const request = await answerAnew(service.chat.listMessages(ids).data.at(-1)!.id);
  // The stopped reply stays in its own branch, and the new answer gets another one.
  expect(request.branchId).not.toBe(ids.branchId);
  await service.send(request).sent;
  // Neither the half answer nor the earlier call is mentioned, so nothing tells the model that the
  // notes have been read before.
  expect(service.runs[1]!.messages).toEqual([{ role: 'user', content: 'Who is Ann?' }]);
});

test('a question that older versions have stored again after each empty answer is sent once', async () => {
  const { messagesModel } = service.stores;
  // Leaves question, empty answer and the same question in the branch, three messages in all.
  for (const role of ['user', 'assistant', 'user'] as const)
    messagesModel.create({ ...ids, role, content: role === 'user' ? 'Who did it?' : '' });
  await exchange('Who did it?', 'Nobody.');
  expect(service.runs[0]!.messages).toEqual([{ role: 'user', content: 'Who did it?' }]);
  // The three messages from before plus the answer. The last stored question was reused, so asking
  // it again added none.
  expect(messagesModel.list().data).toHaveLength(4);
});

test('a retry answers the stored question', async () => {
  const request = { ...ids, text: 'Who did it?' };
  await service.send(request).sent;
  // Fails before any text or tool call, so the reply is dropped. The question is then the last
  // message, and the same text finds it again.
  service.runs[0]!.onError(new Error('No model there.'));
  expect(service.shown(ids)).toEqual(['user: Who did it?']);

  await exchange('Who did it?', 'Nobody.');
  expect(service.runs[1]!.messages).toEqual([{ role: 'user', content: 'Who did it?' }]);
  expect(service.shown(ids)).toEqual(['user: Who did it?', 'assistant: Nobody.']);
});

test('a first question to a connection that was removed is kept, and the reason is told', async () => {
  service = await startChatService({ isConnected: true });
  ids = await service.begin();
  // Another connection exists and is enabled. The request must still fail and not go quietly to a
  // different model than the one chosen.
  await service.llmProvidersModel.create({ providerKey: 'ollama', enabled: true });
  const modelConfig = { connectionId: 'removed', modelId: 'm' };
  const { events, sent } = service.send({ ...ids, text: 'Who did it?', modelConfig });
  await sent;
  await eventually(() => expect(kinds(events)).toEqual(['error']));
  // The reason arrives as an event and `sent` does not reject, because the question was received
  // and only its answer failed.
  expect(events[0]![1]).toMatchObject({ message: expect.stringMatching(/is no longer available\. Choose/) });
  expect(service.shown(ids)).toEqual(['user: Who did it?']);
});

test('a regeneration that cannot be prepared shows the previous answer again in all windows', async () => {
  const first = await exchange('Who did it?', 'The cook.');
  const request = await answerAnew(first.id);
  // Makes one read of the attachments fail while the new answer is being prepared, after the chat
  // has already been switched to its branch.
  vi.spyOn(service.stores.attachmentsModel, 'list').mockImplementationOnce(() => {
    throw new Error('The disk is full.');
  });
  await expect(service.send(request).sent).rejects.toThrow('The disk is full.');
  // The last update sent out must name the former branch. Without it, windows would go on showing
  // the empty one.
  expect(service.updates.at(-1)!.activeBranchId).toBe(ids.branchId);
});

test('a failed regeneration shows the previous answer again', async () => {
  const first = await exchange('Who did it?', 'The cook.');
  // The empty text is replaced by the one in the prepared request, which repeats the stored
  // question.
  const second = await exchange('', 'The ferryman.', await answerAnew(first.id));
  expect(second.metadataJson?.regeneration?.sourceAssistantMessageId).toBe(first.id);
  const activeBranchId = () => service.stores.conversationsModel.getOne(ids.conversationId)!.activeBranchId;
  expect(activeBranchId()).toBe(second.branchId);

  const third = await answerAnew(second.id);
  expect(activeBranchId()).toBe(third.branchId);
  await service.send(third).sent;
  expect(service.runs.at(-1)!.messages).toEqual([{ role: 'user', content: 'Who did it?' }]);
  // Reasoning alone does not make an answer worth keeping, so the failure below still removes the
  // reply and its branch.
  service.runs.at(-1)!.onReasoning!({ text: 'Hm.' });
  service.runs.at(-1)!.onError(new Error('The runner has terminated: aborted (core dumped)'));
  expect(activeBranchId()).toBe(second.branchId);
  expect(service.stores.branchesModel.getOne(third.branchId)).toBeNull();

  // The writer reads the first answer while the model is asked.
  await service.send(await answerAnew(second.id)).sent;
  // The failure may switch back to the previous answer only while its own branch is shown. Here
  // the writer has moved on, so the chat stays at the first answer and does not jump to the
  // second.
  service.chat.setActiveBranch(ids.conversationId, ids.branchId);
  service.runs.at(-1)!.onError(new Error('No model there.'));
  expect(activeBranchId()).toBe(ids.branchId);
});

test('an answer stores its model and how full the context window is', async () => {
  const connection = await service.llmProvidersModel.create({ providerKey: 'lmstudio', name: 'Home' });
  // The two lengths differ on purpose. The one in use at run time counts: 1000 of 3000 tokens
  // gives 33.3 percent, where 9000 would give 11.1.
  const chat = [{ id: 'm', name: 'Muse', maxContextLength: 9000, runtimeContextLength: 3000 }];
  const cache = JSON.stringify({ fetchedAt: '2026-01-01T00:00:00.000Z', chat });
  service.sqlite.prepare('update llm_providers set models_cache = ?').run(cache);

  const modelConfig = { connectionId: connection.id, modelId: 'm' };
  const { events, sent } = service.send({ ...ids, text: 'Who did it?', modelConfig });
  await sent;
  const run = service.runs[0]!;
  run.onReasoning!({ text: 'Hm.' });
  run.onData({ text: 'The cook.' });
  run.onUsage!({ promptTokens: 1000 });
  run.onComplete();
  await eventually(() => expect(kinds(events)).toContain('complete'));
  const { metadataJson } = service.stores.messagesModel.list().data.at(-1)!;
  expect(metadataJson).toMatchObject({
    reasoningText: 'Hm.',
    tokenUsage: { promptTokens: 1000, contextLength: 3000 },
    generationInfo: {
      model: { connectionName: 'Home', providerName: 'LM Studio', modelLabel: 'Muse' },
      usage: { promptTokens: 1000, contextLength: 3000, percentUsed: 33.3 },
    },
  });
  // The model of the first question becomes that of the chat, because its branch had no messages
  // before.
  const conversation = service.stores.conversationsModel.getOne(ids.conversationId);
  expect(conversation).toMatchObject({ providerConnectionId: connection.id, modelId: 'm' });
});

test('a new chat is named after its first answer, unless the writer names it meanwhile', async () => {
  const title = () => service.stores.conversationsModel.getOne(ids.conversationId)?.title;
  const nameIt = async (answer: string, isCutOff = false) => {
    // The title is asked for in a run of its own after the answer has ended, so the helper waits
    // until the latest run is that one.
    await eventually(() => expect(service.runs.at(-1)!.structuredOutput?.name).toBe('chat_title'));
    const { onData, onReasoning, onComplete, onError } = service.runs.at(-1)!;
    // Reasoning that looks just like a title. It is withdrawn as answer text and must not end up
    // as the name of the chat.
    const thoughts = { text: 'Title: The Ferryman\n' };
    onData(thoughts);
    onReasoning!({ ...thoughts, wasAnswer: true });
    onData({ text: answer });
    if (isCutOff) onError(new Error('The answer was cut off at the limit of the model.'));
    else onComplete();
  };
  await exchange('Who did it?', 'The cook.');
  await nameIt('Title: The Cook');
  await eventually(() => expect(title()).toBe('The Cook'));
  await exchange('Why?', 'For the ring.');
  // Two answers and one title. The second question is not the first of the chat, so it starts no
  // run for a title.
  expect(service.runs).toHaveLength(3);

  ids = await service.begin();
  await exchange('Who did it?', 'The cook.');
  service.chat.updateConversation(ids.conversationId, { title: 'Mine', userRenamed: true });
  await nameIt('{"title": "The Cook"}');
  // The title stays the same in this case, so there is no change to wait for. Waiting for the
  // second naming to finish keeps the next check from passing too early.
  await eventually(() => expect(service.titled).toHaveLength(2));
  expect(title()).toBe('Mine');

  ids = await service.begin();
  await exchange('Who did it?', 'The cook.');
  // The JSON breaks off inside its second field and the run ends in an error, but the title before
  // that point is complete and is used.
  await nameIt('{"title": "The Cook", "why": "Because of', true);
  await eventually(() => expect(title()).toBe('The Cook'));
});

test('the token estimate measures the same messages that are sent', async () => {
  // Gives the chat a history, so that the comparison covers earlier messages as well as the new
  // question.
  await exchange('Who did it?', 'The cook.');
  const attachments = [{ type: 'act', entityId: 'act' }] as const;
  service.chat.updateConversation(ids.conversationId, { permanentAttachments: [...attachments] });
  const request = {
    ...ids,
    text: ' And why? ',
    attachments: [{ type: 'novel', entityId: 'novel' } as const],
  };
  // The estimate comes first, while the question is not yet stored. It must trim the text and add
  // the attachments just as the send does afterwards.
  await service.chat.estimates.estimateTokens(request);
  await service.send(request).sent;
  const [measured] = service.measured;
  expect(measured!.messages).toEqual(service.runs.at(-1)!.messages);
  // The permanent attachment of the chat and the one of this question share a single pack. The `s`
  // flag lets the dots run across its lines.
  const pack = expect.stringMatching(/^<context_pack>.*title="One".*title="The Weir"/s);
  expect(measured).toMatchObject({ messageText: 'And why?', attachmentText: pack });
  expect(measured!.messages.slice(-2)).toEqual([
    { role: 'user', content: pack },
    { role: 'user', content: 'And why?' },
  ]);
});

test('a growing answer is saved every few seconds', async () => {
  await service.send({ ...ids, text: 'Who did it?' }).sent;
  const run = service.runs[0]!;
  run.onData({ text: 'The ' });
  // The first piece creates the message, but its text is not saved yet.
  expect(service.shown(ids)[1]).toBe('assistant: ');
  // Moves the clock three seconds ahead for one piece of text, which is then saved with all that
  // came before it.
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 3000);
  run.onData({ text: 'cook' });
  now.mockRestore();
  run.onData({ text: '.' });
  // The last piece came with the clock set back, within the interval, so the full stop is still
  // missing from the stored text.
  expect(service.shown(ids)[1]).toBe('assistant: The cook');
});

// With 0 the chat goes while `sent` is pending. With 3000 the model has been asked, and the clock
// is moved ahead so that the next piece of text triggers a save that finds no chat.
test.each([
  ['while it is prepared', 0],
  ['while it is written', 3000],
])('an answer whose chat is deleted %s is aborted without a model error', async (_, later) => {
  const { events, sent } = service.send({ ...ids, text: 'Who did it?' });
  if (later) await sent;
  // Removes the record directly and not through the chat service, so nothing stops the turn from
  // outside. It has to notice by itself.
  service.stores.conversationsModel.remove(ids.conversationId);
  await sent;
  const now = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + later);
  service.runs[0]?.onData({ text: 'The cook.' });
  now.mockRestore();
  expect(events.at(-1)).toEqual(['error', expect.objectContaining({ name: 'AbortError' })]);
  // Also holds when no run was made, since `every` is true for an empty list.
  expect(service.runs.every(({ abortSignal }) => abortSignal?.aborted)).toBe(true);
  expect(service.chat.turns.isGenerating(ids.conversationId)).toBe(false);
});

test('a damaged chat or message hides only itself', async () => {
  await exchange('Who did it?', 'The cook.');
  await service.begin({ novelId: 'novel' });
  const { conversationsModel } = service.stores;
  // Writes values past the models that they would not accept, as a damaged database might hold
  // them.
  service.sqlite.exec("UPDATE chat_messages SET role = 'cook' WHERE role = 'user'");
  expect(service.shown(ids)).toEqual(['assistant: The cook.']);
  service.sqlite.prepare("UPDATE chat_conversations SET kind = 'old' WHERE id <> ?").run(ids.conversationId);
  // Both ways of listing must skip the damaged chat and still return the other one, not fail as a
  // whole.
  for (const { data } of [conversationsModel.list(), conversationsModel.listSummaries()])
    expect(data.map(({ id }) => id)).toEqual([ids.conversationId]);
});
