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
  usual = { ...models.setting };
  folder = mkdtempSync(join(tmpdir(), 'tamberlyn-talk-'));
});
beforeEach(() => void Object.assign(models.setting, usual));
afterAll(async () => {
  await models.stop();
  rmSync(folder, { recursive: true });
});

function openTalk(name: string) {
  const handles = openDatabase(join(folder, `${name}.db`));
  applyMigrations(handles.sqlite, resolve(import.meta.dirname, '../../../resources/migrations'));
  return startChatService({ handles, isConnected: true });
}
type Talk = Awaited<ReturnType<typeof openTalk>>;

async function ask(talk: Talk, request: Parameters<Talk['send']>[0]) {
  const { heard, sent } = talk.send(request);
  await sent;
  await eventually(() => expect(heard.map(([kind]) => kind).join()).toMatch(/complete|error/));
  return heard;
}

test.each(services)(
  'with %s: three answers to one question can all be continued, even after a restart',
  async (service) => {
    let talk = await openTalk(service);
    await talk.llmProvidersModel.create(models.connection(service));
    const place = await talk.begin();
    const { conversationId } = place;
    const branches = [place.branchId];
    let count = 0;
    models.setting.play = ({ messages }) => ({ text: `${++count}: ${messages.at(-1)!.content}` });

    await ask(talk, { ...place, text: 'Who?' });
    for (const _ of ['second', 'third']) {
      const answer = talk.chat.listMessages({ conversationId, branchId: branches.at(-1) }).data[1]!;
      const { branch, text, ...plan } = talk.chat.prepareAssistantRegeneration({ messageId: answer.id });
      const { sourceAssistantMessageId, sourceUserMessageId } = plan;
      const source = { sourceAssistantMessageId, sourceUserMessageId, persistSelection: false };
      await ask(talk, { conversationId, branchId: branch.id, text, ...source });
      branches.push(branch.id);
    }
    talk.sqlite.close();

    talk = await openTalk(service);
    const answers = [];
    for (const branchId of branches) {
      await ask(talk, { conversationId, branchId, text: 'Why?' });
      answers.push(talk.shown({ conversationId, branchId })[1]);
      expect(talk.shown({ conversationId, branchId })).toHaveLength(4);
      const [slot] = talk.chat.listBranchSlots({ conversationId, branchId }).data;
      expect(slot).toMatchObject({ variantBranchIds: branches, selectedVariantBranchId: branchId });
    }
    expect(new Set(answers).size).toBe(3);
    talk.sqlite.close();
  },
);

test.each(services)(
  'with %s: a stopped answer keeps the text that arrived, and no further tool runs',
  async (service) => {
    const talk = await openTalk(`${service}-stopped`);
    insertSmallNovel(talk.db);
    await talk.llmProvidersModel.create(models.connection(service));
    const place = await talk.begin({ novelId: 'novel' });
    const execute = vi.fn(async () => ({ success: true }));
    talk.toolRegistry.register({
      name: 'ring_bell',
      description: '',
      inputSchema: z.object({}),
      toolSchema: {
        type: 'function',
        function: { name: 'ring_bell', description: '', parameters: { type: 'object', properties: {} } },
      },
      execute,
    });
    const ring = { name: 'ring_bell', arguments: {} };
    const rung = ({ messages }: Asked) => messages.filter(({ role }) => role === 'tool').length;
    models.setting.play = (asked): Answer =>
      rung(asked) === 0
        ? { calls: [ring] }
        : { text: 'The bell was heard far away. '.repeat(40), calls: [ring] };
    models.setting.pace = 5;

    const { heard, sent } = talk.send({ ...place, text: 'Ring!' });
    await sent;
    const heardText = () =>
      heard.flatMap(([kind, event]) => (kind === 'data' ? [(event as { text: string }).text] : [])).join('');
    await eventually(() => expect(heardText().length).toBeGreaterThan(20));
    talk.chat.abort(place.conversationId);
    expect(talk.shown(place)).toEqual(['user: Ring!', `assistant: ${heardText()}`]);
    expect(heard.at(-1)).toEqual(['error', expect.objectContaining({ name: 'AbortError' })]);
    await eventually(() => expect(models.answering.size).toBe(0));
    expect(execute).toHaveBeenCalledTimes(1);
    expect(talk.chat.listToolInvocations(place).data).toMatchObject([{ status: 'completed' }]);
    talk.sqlite.close();
  },
);

test.each(services)('with %s: an answer keeps its text when the connection is lost', async (service) => {
  const talk = await openTalk(`${service}-broken`);
  await talk.llmProvidersModel.create(models.connection(service));
  const place = await talk.begin();
  models.setting.play = () => ({ text: 'Once upon a time.' });
  models.setting.fault = 'cut';
  const heard = await ask(talk, { ...place, text: 'Tell me.' });
  expect(heard.at(-1)).toEqual(['error', expect.objectContaining({ name: 'LlmUserFacingError' })]);
  expect(talk.shown(place)[1]).toMatch(/^assistant: Once/);

  models.setting.fault = null;
  await ask(talk, { ...place, text: 'Tell me.', isRetry: true });
  expect(talk.shown(place).at(-1)).toBe('assistant: Once upon a time.');
  expect(talk.shown(place).filter((said) => said.startsWith('user'))).toHaveLength(1);
  talk.sqlite.close();
});

test('a model that keeps calling tools is stopped, and the error says that its changes can be undone', async () => {
  const talk = await openTalk('rounds');
  insertSmallNovel(talk.db);
  await talk.llmProvidersModel.create(models.connection('ollama'));
  const place = await talk.begin({ novelId: 'novel' });
  const toolSchema = {
    type: 'function' as const,
    function: { name: 'ring_bell', description: '', parameters: { type: 'object', properties: {} } },
  };
  const execute = vi.fn(async () => ({ success: true }));
  talk.toolRegistry.register({
    name: 'ring_bell',
    description: '',
    inputSchema: z.object({}),
    toolSchema,
    execute,
  });
  models.setting.play = () => ({ calls: [{ name: 'ring_bell', arguments: {} }] });
  const heard = await ask(talk, { ...place, text: 'Ring!' });
  expect(execute).toHaveBeenCalledTimes(8);
  const message = expect.stringMatching(
    /^Ollama exceeded .* 8 rounds\..* stands, and one undo takes it back\.$/,
  );
  expect(heard.at(-1)).toEqual(['error', expect.objectContaining({ message })]);
  talk.sqlite.close();
});
