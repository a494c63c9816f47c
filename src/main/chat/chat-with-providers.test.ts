/*
 * Runs whole chat turns against the models that startModels provides and checks which events come
 * out and which messages and tool invocations are stored. Most tests run once for each provider
 * key, and they cover regenerated, stopped, late and broken answers as well as endless tool calls.
 * Each test opens its own database in one shared folder, stores a provider connection, begins a
 * chat and sends a question. The models are shared too: a test scripts their replies by assigning
 * to models.setting, which is why the settings are put back before the next test.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { z } from 'zod';
import { PROVIDER_KEYS } from '#shared/records/models';
import { startChatService } from '../../../test/support/chat-service';
import { type Answer, type Asked, startModels } from '../../../test/support/models';
import { insertSmallNovel } from '../../../test/support/small-novel';
import { eventually } from '../../../test/support/waiting';
import { openDatabase } from '../storage/database';
import { applyMigrations } from '../storage/migrations';

const services = PROVIDER_KEYS;

let models: Awaited<ReturnType<typeof startModels>>;
let folder: string;
let usual: object;
beforeAll(async () => {
  models = await startModels();
  // A shallow copy, taken before a test can change anything. Putting it back restores the keys it
  // holds, so a setting has to exist at this point to be reset between tests.
  usual = { ...models.setting };
  folder = mkdtempSync(join(tmpdir(), 'tamberlyn-chat-'));
});
beforeEach(() => void Object.assign(models.setting, usual));
afterAll(async () => {
  await models.stop();
  rmSync(folder, { recursive: true });
});

/**
 * The name decides the file: the same name opens the same data again, which is how the first test
 * plays a restart. Tests that must not see each other's chats therefore need different names,
 * hence suffixes such as "-stopped".
 */
function openChats(name: string) {
  const handles = openDatabase(join(folder, `${name}.db`));
  applyMigrations(handles.sqlite, resolve(import.meta.dirname, '../../../resources/migrations'));
  return startChatService({ handles, isConnected: true });
}
type Chats = Awaited<ReturnType<typeof openChats>>;

/**
 * Waiting for `sent` is not enough, since it can resolve while the answer is still arriving. The
 * events array keeps filling meanwhile, so this polls it until a kind such as "complete" or
 * "error" shows that the turn has ended.
 */
async function ask(chats: Chats, request: Parameters<Chats['send']>[0]) {
  const { events, sent } = chats.send(request);
  await sent;
  await eventually(() => expect(events.map(([kind]) => kind).join()).toMatch(/complete|error/));
  return events;
}

test.each(services)(
  'with %s: three answers to one question can all be continued, even after a restart',
  async (service) => {
    let chats = await openChats(service);
    await chats.llmProvidersModel.create(models.connection(service));
    const ids = await chats.begin();
    const { conversationId } = ids;
    const branches = [ids.branchId];
    let count = 0;
    // The counter makes answers to the same question differ, for example "1: Who?" and "2: Who?".
    // Without it the check for three distinct answers at the end could not tell the branches
    // apart.
    models.setting.play = ({ messages }) => ({ text: `${++count}: ${messages.at(-1)!.content}` });

    await ask(chats, { ...ids, text: 'Who?' });
    for (const _ of ['second', 'third']) {
      // Index 1 is the answer, after the question at index 0. It is taken from the newest branch,
      // so the third answer regenerates the second one, not the first.
      const answer = chats.chat.listMessages({ conversationId, branchId: branches.at(-1) }).data[1]!;
      const { branch, text, ...plan } = chats.chat.prepareAssistantRegeneration({ messageId: answer.id });
      const { sourceAssistantMessageId, sourceUserMessageId } = plan;
      const source = { sourceAssistantMessageId, sourceUserMessageId, persistSelection: false };
      await ask(chats, { conversationId, branchId: branch.id, text, ...source });
      branches.push(branch.id);
    }
    chats.sqlite.close();

    // The provider connection is not created again: it has to come from the database file, like
    // the three branches.
    chats = await openChats(service);
    const answers = [];
    for (const branchId of branches) {
      await ask(chats, { conversationId, branchId, text: 'Why?' });
      answers.push(chats.shown({ conversationId, branchId })[1]);
      // Four messages are "Who?" with its answer and "Why?" with its answer. More would mean that
      // messages of a sibling branch leak into this one.
      expect(chats.shown({ conversationId, branchId })).toHaveLength(4);
      // The first slot must offer all three branches in the order they were made, whichever of
      // them is being viewed.
      const [slot] = chats.chat.listBranchSlots({ conversationId, branchId }).data;
      expect(slot).toMatchObject({ variantBranchIds: branches, selectedVariantBranchId: branchId });
    }
    expect(new Set(answers).size).toBe(3);
    chats.sqlite.close();
  },
);

/**
 * Has no `execute`: each test spreads this object and adds its own mock, so that calls are counted
 * per test.
 */
const bell = {
  name: 'ring_bell',
  description: '',
  inputSchema: z.object({}),
  toolSchema: {
    type: 'function' as const,
    function: { name: 'ring_bell', description: '', parameters: { type: 'object', properties: {} } },
  },
};

test.each(services)(
  'with %s: a stopped answer keeps the text that arrived, and no further tool runs',
  async (service) => {
    const chats = await openChats(`${service}-stopped`);
    insertSmallNovel(chats.db);
    await chats.llmProvidersModel.create(models.connection(service));
    const ids = await chats.begin({ novelId: 'novel' });
    const execute = vi.fn(async () => ({ success: true }));
    chats.toolRegistry.register({ ...bell, execute });
    const ring = { name: 'ring_bell', arguments: {} };
    // Counts the tool results in the request, which tells the rounds apart. With 0 the model only
    // calls the bell; with 1 it streams 29 × 40 = 1160 characters and asks for the bell again.
    const rung = ({ messages }: Asked) => messages.filter(({ role }) => role === 'tool').length;
    models.setting.play = (question): Answer =>
      rung(question) === 0
        ? { calls: [ring] }
        : { text: 'The bell was heard far away. '.repeat(40), calls: [ring] };
    models.setting.pace = 5;

    const { events, sent } = chats.send({ ...ids, text: 'Ring!' });
    await sent;
    const heardText = () =>
      events.flatMap(([kind, event]) => (kind === 'data' ? [(event as { text: string }).text] : [])).join('');
    // The stop has to fall in the middle of the text: more than 20 of the 1160 characters have
    // arrived, and the second tool call must not have run yet.
    await eventually(() => expect(heardText().length).toBeGreaterThan(20));
    chats.chat.turns.abort(ids.conversationId);
    // Nothing is awaited after the abort, so the partial text must be stored, and the error event
    // sent, before abort returns.
    expect(chats.shown(ids)).toEqual(['user: Ring!', `assistant: ${heardText()}`]);
    expect(events.at(-1)).toEqual(['error', expect.objectContaining({ name: 'AbortError' })]);
    // Once no model is answering any more, no further call can come from this answer. Only then
    // does a count of 1 prove that the second one was dropped.
    await eventually(() => expect(models.answering.size).toBe(0));
    expect(execute).toHaveBeenCalledTimes(1);
    expect(chats.chat.listToolInvocations(ids).data).toMatchObject([{ status: 'completed' }]);
    chats.sqlite.close();
  },
);

test.each(services)(
  'with %s: a tool that ends after the answer was stopped counts as done',
  async (service) => {
    const chats = await openChats(`${service}-late`);
    insertSmallNovel(chats.db);
    await chats.llmProvidersModel.create(models.connection(service));
    const ids = await chats.begin({ novelId: 'novel' });
    // Does nothing until the tool runs. The promise then puts its own resolve function here, so
    // the test decides when the tool ends.
    let ring = (_result: object) => {};
    const execute = vi.fn(() => new Promise<object>((resolve) => (ring = resolve)));
    chats.toolRegistry.register({ ...bell, execute });
    models.setting.play = () => ({ calls: [{ name: 'ring_bell', arguments: {} }] });

    // Only `sent` is awaited, because the turn cannot finish while the tool is pending.
    await chats.send({ ...ids, text: 'Ring!' }).sent;
    await eventually(() => expect(execute).toHaveBeenCalled());
    chats.chat.turns.abort(ids.conversationId);
    const statuses = () => chats.chat.listToolInvocations(ids).data.map(({ status }) => status);
    // The status is "canceled" as soon as abort returns; the result that arrives later must still
    // replace it with "completed".
    expect(statuses()).toEqual(['canceled']);
    ring({ success: true });
    await eventually(() => expect(statuses()).toEqual(['completed']));
    chats.sqlite.close();
  },
);

test.each(services)('with %s: an answer keeps its text when the connection is lost', async (service) => {
  const chats = await openChats(`${service}-broken`);
  await chats.llmProvidersModel.create(models.connection(service));
  const ids = await chats.begin();
  models.setting.play = () => ({ text: 'Once upon a time.' });
  models.setting.fault = 'cut';
  const events = await ask(chats, { ...ids, text: 'Tell me.' });
  expect(events.at(-1)).toEqual(['error', expect.objectContaining({ name: 'LlmUserFacingError' })]);
  // Only the first word is required, so the test holds however much of the sentence came through
  // before the cut.
  expect(chats.shown(ids)[1]).toMatch(/^assistant: Once/);
  chats.sqlite.close();
});

test('a model that keeps calling tools is stopped, and the error says that its changes can be undone', async () => {
  const chats = await openChats('rounds');
  insertSmallNovel(chats.db);
  await chats.llmProvidersModel.create(models.connection('ollama'));
  const ids = await chats.begin({ novelId: 'novel' });
  const execute = vi.fn(async () => ({ success: true }));
  chats.toolRegistry.register({ ...bell, execute });
  // Every round gets the same call with the same arguments, so the model never finishes by itself.
  // The turn has to end it, after six runs of the tool.
  models.setting.play = () => ({ calls: [{ name: 'ring_bell', arguments: {} }] });
  const events = await ask(chats, { ...ids, text: 'Ring!' });
  expect(execute).toHaveBeenCalledTimes(6);
  const message = expect.stringMatching(
    /^The model made the same calls .* stands, and one undo takes it back\.$/,
  );
  expect(events.at(-1)).toEqual(['error', expect.objectContaining({ message })]);
  chats.sqlite.close();
});
