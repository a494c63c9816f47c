/*
 * Drives the running program through its page and checks that a chat reply which changes the
 * outline shows up at once and can be undone in one step. The program, its page and one novel are
 * set up before the test and shared through variables of the module. The test opens the storyboard
 * before it asks, so the change has to reach a window that already shows the old outline.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Bridge } from '#shared/channels/index';
import { startProgram } from '../support/program';

let running: Awaited<ReturnType<typeof startProgram>>;
let page: Page;
let novelId: string;

beforeAll(async () => {
  running = await startProgram();
  page = running.page;
  await running.call('e2e.seedDb');
  novelId = await page.evaluate(async () => {
    const { novels } = globalThis as unknown as Bridge;
    return (await novels.create({ title: 'The Weir' })).data.id;
  });
});
afterAll(() => running.stop());

/** Sends a message in a new chat about the novel, and waits until it is answered. */
const ask = (text: string) =>
  page.evaluate(
    async (novelId, text) => {
      const { chat } = globalThis as unknown as Bridge;
      const { conversation, branch } = (await chat.createConversation({ novelId })).data;
      const request = { conversationId: conversation.id, branchId: branch.id, text };
      // Progress comes through callbacks, so a promise stands for the end of the reply. The tool
      // calls are listed only after it settles.
      await new Promise<void>((onComplete, onError) => {
        chat.sendMessage(request, { onData: () => {}, onComplete: () => onComplete(), onError });
      });
      return (await chat.listToolInvocations({ branchId: branch.id })).data;
    },
    novelId,
    text,
  );

const go = (address: string) =>
  page.evaluate((hash) => {
    location.hash = hash;
  }, address);
const see = (text: string) => page.locator(`::-p-text(${text})`).wait();

test('the changes of a reply to the novel show in the open window, and one undo takes them back', async () => {
  await go(`#/novels/${novelId}/storyboard`);
  await see('Untitled Act');
  const calls = await ask('[e2e-tool:create-outline] [e2e-chat:chunk-delay=0] Go');
  expect(calls).toMatchObject([{ toolName: 'apply_outline_blueprint', status: 'completed' }]);
  await see('E2E Act I');

  await page.locator('[aria-label="Undo"]:not([disabled])').click();
  await page.locator('[role="menuitem"]::-p-text(Created act "E2E Act I")').click();
  // Waits for the name to disappear from the whole page, the menu included.
  await page.waitForFunction(() => !document.body.textContent.includes('E2E Act I'));
});
