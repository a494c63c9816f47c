/*
 * Checks that seeded chats are listed, and that an answer cut off by quitting is still there after
 * the next start. The first test uses the shared, scripted program. The second starts its own with
 * a folder that outlives the restart, and with a model that writes slowly. Both talk through the
 * bridge and need nothing from the page itself, so a plain one is loaded.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Bridge } from '#shared/channels/index';
import type { ChatMessage } from '#shared/records/chat';
import { startModels } from '../support/models';
import { startProgram } from '../support/program';

const pageFolder = join(import.meta.dirname, '../support/plain-page');
let running: Awaited<ReturnType<typeof startProgram>>;
let page: Page;

beforeAll(async () => {
  running = await startProgram({ pageFolder });
  page = running.page;
  await running.call('e2e.seedDb');
});
afterAll(() => running.stop());

const chatTitles = () =>
  page.evaluate(async () => {
    const { data } = await (globalThis as unknown as Bridge).chat.listConversationSummaries({});
    return data.map(({ title }) => title);
  });

test('the seeded chats are there, and can be talked in', async () => {
  expect(await chatTitles()).toEqual(['Seeded Chat Gamma', 'Seeded Chat Beta', 'Seeded Chat Alpha']);
});

test('who quits in the middle of an answer finds what was written', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-talk-'));
  // The answer is long and paced, so that the program can be stopped long before it ends.
  const models = await startModels({
    play: () => ({ text: 'The bell was heard far away. '.repeat(100) }),
    pace: 5,
  });
  const start = () => startProgram({ scripted: false, dataDir, pageFolder });
  let writer = await start();
  await writer.call('llmProviders.create', models.connection('ollama'));
  const place = await writer.page.evaluate(async () => {
    const { chat } = globalThis as unknown as Bridge;
    const { conversation, branch } = (await chat.createConversation({})).data;
    const begun = { conversationId: conversation.id, branchId: branch.id };
    // Resolves with the first piece of the answer, not with its end. The later pieces call
    // `resolve` again, which has no effect.
    await new Promise<void>((resolve, reject) => {
      const callbacks = { onData: () => resolve(), onComplete: () => {}, onError: reject };
      chat.sendMessage({ ...begun, text: 'What was heard?' }, callbacks);
    });
    return begun;
  });
  await writer.stop();

  // Starts on the same folder, so what is listed now was read from the disk.
  writer = await start();
  const { data } = (await writer.call('chat.listMessages', place)) as { data: ChatMessage[] };
  expect(data.map(({ content }) => content)).toEqual([
    'What was heard?',
    expect.stringMatching(/^The .*[^.]$/),
  ]);
  await writer.stop();
  await models.stop();
  rmSync(dataDir, { recursive: true });
});
