/*
 * Checks the rules for chat windows through channel calls, with DetachedChats served on the router
 * of a running program and a fixed list of conversations to look up. The tests depend on their
 * order, because the windows stay open between them: the first leaves one for "plot", the second
 * turns one for "free" into one for "names", and the third merges and closes these until none is
 * left.
 */
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Bridge } from '#shared/channels/index';
import { DetachedChats, type ShownConversation, serveDetachedChats } from '../../src/main/app/detached-chats';
import { callMember, startProgram } from '../support/program';

let running: Awaited<ReturnType<typeof startProgram>>;

/**
 * The last chat has neither novel nor title, so its route is "/chat-window/free", without the part
 * for the novel.
 */
const conversations: ShownConversation[] = [
  { id: 'plot', novelId: 'a novel', title: 'The plot' },
  { id: 'names', novelId: 'a novel', title: 'Names' },
  { id: 'free', novelId: null, title: null },
];

beforeAll(async () => {
  running = await startProgram({ pageFolder: join(import.meta.dirname, '../support/plain-page') });
  const { router, windows } = running.program;
  serveDetachedChats(
    router,
    new DetachedChats(windows),
    (id) => conversations.find((conversation) => conversation.id === id) ?? null,
  );
});
afterAll(() => running.stop());

const ask = (member: string, conversationId?: string, branchId?: string) =>
  running.call(`chat.${member}`, { conversationId, branchId });
const detached = () => running.call('chat.listDetached');
const routes = () => running.program.desktop.windows.map(({ route }) => route);
/**
 * The address must end with the route, so a page whose address has gained a branchId is not found
 * by the route alone.
 */
const pageOf = async (route: string): Promise<Page> =>
  (await running.windows()).find((page) => page.url().endsWith(`#${route}`))!;

test('each chat has only one window, which reloads for another branch', async () => {
  // Both requests are made before either is answered. Both succeed, yet only one window may be
  // added.
  const opened = await Promise.all([ask('openDetached', 'plot'), ask('openDetached', 'plot')]);
  expect(opened).toEqual([{ success: true }, { success: true }]);
  expect(routes()).toEqual(['/', '/chat-window/a%20novel/plot']);
  const page = await pageOf('/chat-window/a%20novel/plot');
  await page.waitForFunction(() => document.title === 'Tamberlyn — The plot');

  await ask('openDetached', 'plot', 'b 2');
  expect(await detached()).toEqual({ data: ['plot'] });
  // The page found earlier gets the new address, so the window was reused.
  await page.waitForFunction(() => location.hash === '#/chat-window/a%20novel/plot?branchId=b%202');
  expect(await ask('openDetached', 'nobody')).toEqual({ success: false });
});

test('a chat window can show another chat, unless that has its own window', async () => {
  await ask('openDetached', 'free');
  const free = await pageOf('/chat-window/free');
  const rebind = (conversationId: string) => callMember(free, 'chat.rebindDetached', [{ conversationId }]);
  expect(await rebind('plot')).toEqual({ success: false });
  expect(await rebind('names')).toEqual({ success: true });
  expect(await detached()).toEqual({ data: ['plot', 'names'] });
  // No window shows "free" any more, and still this call fails, unlike those made from within the
  // chat window.
  expect(await ask('rebindDetached', 'free')).toEqual({ success: false });
});

test('a chat of a novel can be merged into the main window, which is asked again if it was not ready', async () => {
  expect(await ask('mergeToMain', 'free')).toEqual({ success: false });
  expect(await ask('mergeToMain', 'names')).toEqual({ success: true });
  // The page starts to listen only after the merge was requested, so the request has to be kept
  // for it until then.
  const merged = running.page.evaluate(
    () => new Promise((resolve) => (globalThis as unknown as Bridge).chat.onMergeRequest(resolve)),
  );
  expect(await merged).toEqual({ conversationId: 'names', novelId: 'a novel' });
  expect(await detached()).toEqual({ data: ['plot'] });

  expect(await ask('closeDetached', 'plot')).toEqual({ success: true });
  expect(await ask('closeDetached', 'plot')).toEqual({ success: false });
  expect(await detached()).toEqual({ data: [] });
});
