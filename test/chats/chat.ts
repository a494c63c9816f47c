/*
 * Runs one program and one model service for the tests of a file and gives those tests the steps
 * of a writer in the chat. The hooks that startOnce registers fill `models`, `program` and `page`;
 * the other helpers read these when they are called, so they work in tests but not while the file
 * is being loaded. A test sets `models.setting.play` to choose the reply, asks through the page,
 * and then waits for the number of articles and for the send button. What is stored is read
 * separately, through program.call.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import type { ChatConversation, ChatMessage } from '#shared/records/chat';
import { storeLongChat } from '../support/long-chat';
import { startModels } from '../support/models';
import { startProgram } from '../support/program';
import { deferred, patience } from '../support/waiting';

export let models: Awaited<ReturnType<typeof startModels>>;
export let program: Awaited<ReturnType<typeof startProgram>>;
export let page: Page;

export const ANSWER = Array.from({ length: 60 }, (_, line) => `The bell was **heard** ${line} times.`).join(
  '\n\n',
);

/** Starts the program for all tests of a file, with a long chat and a service that answers. */
export function startOnce() {
  const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-chats-'));
  beforeAll(async () => {
    models = await startModels({ play: () => ({ text: ANSWER }) });
    program = await startProgram({ scripted: false, dataDir });
    page = program.page;
    page.setDefaultTimeout(patience);
    await page.setViewport({ width: 1300, height: 800 });
    storeLongChat(dataDir, { title: 'Nights', length: 80 });
    await program.call('llmProviders.create', models.connection('ollama'));
    await page.waitForSelector('#main-content h1');
    await page.evaluate(() => {
      location.hash = '#/novels/novel/manuscript';
    });
    await clickTab('Chat');
  });
  afterAll(async () => {
    // After a failed start these can still be undefined. The directory is removed last, when the
    // program that uses it has stopped.
    await program?.stop();
    await models?.stop();
    rmSync(dataDir, { recursive: true, force: true });
  });
  // `play` is not reset, so a test that does not set it gets the answer of the test before.
  beforeEach(() => Object.assign(models.setting, { pace: 0, fault: null }));
}

export const clickTab = (name: string) => page.locator(`aside [role=tab][aria-label="${name}"]`).click();
export const click = (label: string, where = page) => where.locator(`[aria-label="${label}"]`).click();
export const clickText = (text: string) => page.locator(`button::-p-text(${text})`).click();
/**
 * The count is exact and covers the whole document. A question and its reply are two articles, so
 * a second round ends at 4.
 */
export const untilMessages = (count: number, where = page) =>
  where.waitForFunction((wanted) => document.querySelectorAll('article').length === wanted, {}, count);
export const lastMessageText = (where = page) =>
  where.$$eval(
    'article',
    (all) => all.at(-1)?.querySelector('[data-chat-message-content]')?.textContent ?? '',
  );
/**
 * Resolves at once when the button is already there. To wait for a reply, first make sure that it
 * has begun, for example with untilMessages.
 */
export const untilReplied = (where = page) => where.waitForSelector('[aria-label="Send chat message"]');

/** Opens a new chat with one question and this answer. */
export const beginChat = async (answer: string) => {
  models.setting.play = () => ({ text: answer });
  await untilReplied();
  await click('Create new chat');
  // The former chat may also have two messages. Without this wait, untilMessages(2) could be
  // satisfied by them.
  await page.waitForSelector('article', { hidden: true });
  await ask('What was heard?');
  await untilMessages(2);
  await untilReplied();
};

export const regenerate = async (answer: string) => {
  models.setting.play = () => ({ text: answer });
  await click('Regenerate response');
  // The answer must differ from what the page already shows, or this wait ends before the new
  // reply arrives.
  await page.waitForFunction((text) => document.body.textContent.includes(text), {}, answer);
  await untilReplied();
};

export const editedReply = '[role=textbox][aria-label="Editing assistant reply"]';

export const shortDelay = () => new Promise((resolve) => setTimeout(resolve, 700));

/** Holds back the next answer on a channel. The returned function sends it, and resolves when the page has it. */
export const holdFirstAnswer = (heldChannel: string) => {
  const { router } = program.program;
  // Taken before the spy replaces the method; otherwise the mock would call itself.
  const answer = router.handleRequest.bind(router);
  const [released, release] = deferred();
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (channel, ...rest) => {
    // The program carries out the request at once, and just its result is held back. Call this
    // helper before the step that sends the request.
    const result = await answer(channel, ...rest);
    if (channel !== heldChannel) return result;
    // Requests that arrive from here on bypass the mock, also those on the same channel.
    line.mockRestore();
    await released;
    return result;
  });
  return async () => {
    release();
    // The page receives answers in order. So it has the released one when this later request is answered.
    await program.call('chat.listDetached');
    await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(resolve)));
  };
};

export const ask = async (text: string) => {
  await untilReplied();
  await page.locator('aside [role=textbox]').click();
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
};

/** The distance from a message to the top of the window. */
export const topOf = (text: string) =>
  page.$$eval(
    'article',
    (all, searched) => all.find((row) => row.textContent?.includes(searched))?.getBoundingClientRect().top,
    text,
  );

/**
 * Zero means scrolled to the end: a height of 2000, scrolled by 1400 in a box of 600, leaves 0.
 * The box that scrolls is the parent of the feed.
 */
export const distanceToEnd = () =>
  page.$eval('[role=feed]', ({ parentElement: list }) =>
    Math.round(list!.scrollHeight - list!.scrollTop - list!.clientHeight),
  );

/** The novel's chats, the newest first. */
export const chats = async () =>
  ((await program.call('chat.listConversations', { novelId: 'novel' })) as { data: ChatConversation[] }).data;

export const openManuscript = () =>
  page.evaluate(() => {
    location.hash = '#/novels/novel/manuscript';
  });

export const openChat = ({ id }: { id: string }) =>
  page.evaluate((link) => {
    location.hash = link;
  }, `#/novels/novel/chats?conversationId=${id}`);

/** The messages of the newest chat, as they are stored. */
export const storedMessages = async () => {
  // Reads the active branch, so messages of another branch are not in the result.
  const { id: conversationId, activeBranchId: branchId } = (await chats())[0]!;
  const answer = (await program.call('chat.listMessages', { conversationId, branchId })) as {
    data: ChatMessage[];
  };
  return answer.data;
};
