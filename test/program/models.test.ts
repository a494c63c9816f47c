import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Bridge } from '#shared/channels/index';
import type { ProviderConnection } from '#shared/records/models';
import { startModels } from '../support/models';
import { startForTest } from '../support/program';

const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-models-'));
let models: Awaited<ReturnType<typeof startModels>>;
beforeAll(async () => {
  models = await startModels();
});
afterAll(async () => {
  await models.stop();
  rmSync(dataDir, { recursive: true });
});

const KEY = 'key-of-openai';
const start = (level: string) => startForTest({ scripted: false, dataDir, env: { LOG_LEVEL: level } });

/** The content of all files in the data folder. */
function everythingStored(): string {
  const files = readdirSync(dataDir, { recursive: true, encoding: 'utf8' }).map((name) =>
    join(dataDir, name),
  );
  return files
    .filter((file) => statSync(file).isFile())
    .map((file) => readFileSync(file, 'latin1'))
    .join('\n');
}

test('an API key is not readable in any file, log, error or answer to a page', async () => {
  const running = await start('trace');
  const connection = models.connection('openai');
  models.setting.play = ({ messages }) =>
    messages.at(-1)?.content.includes('Who')
      ? { text: 'Only the ferryman.' }
      : { refusal: { status: 401, message: `No such key: ${KEY}` } };
  const answers = await running.page.evaluate(async (input) => {
    const { llmProviders, chat } = globalThis as unknown as Bridge;
    const { data: created } = await llmProviders.create(input);
    const { data: tested } = await llmProviders.test(created.id);
    const modelConfig = { connectionId: created.id, modelId: 'model-a' };
    const { data } = await chat.createConversation({});
    const place = { conversationId: data.conversation.id, branchId: data.branch.id, modelConfig };
    const ask = (text: string) =>
      new Promise<string>((resolve) => {
        let answer = '';
        const onData = (piece: { text: string }) => {
          answer += piece.text;
        };
        chat.sendMessage(
          { ...place, text },
          { onData, onComplete: () => resolve(answer), onError: ({ message }) => resolve(message) },
        );
      });
    const said = [await ask('Who goes there?'), await ask('Go on.')];
    return { created, tested, said, listed: (await llmProviders.list()).data };
  }, connection);
  await running.stop();

  expect(answers.tested).toMatchObject({
    lastStatus: 'connected',
    hasApiKey: true,
    modelsCache: { chat: [{}, {}, {}] },
  });
  expect(answers.said).toEqual([
    'Only the ferryman.',
    'AI generation failed on OpenAI. Check the provider and try again. No such key: •••',
  ]);
  expect(JSON.stringify(answers)).not.toContain(KEY);
  expect(everythingStored()).not.toContain(KEY);
});

test('a key that cannot be decrypted does not prevent the start, and its connection is still listed', async () => {
  writeFileSync(join(dataDir, 'key'), Buffer.alloc(32).toString('base64'));
  const running = await start('info');
  const { data } = (await running.call('llmProviders.list')) as { data: ProviderConnection[] };
  await running.stop();
  expect(data.find(({ providerKey }) => providerKey === 'openai')).toMatchObject({ hasApiKey: false });
});
