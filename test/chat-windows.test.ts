/*
 * Drives the program through its own windows to see that drafts, half-made edits and running
 * replies stay with their chat as it moves between the main window and a separate one. One model
 * server serves the whole run, while each test starts a program with a novel and two chats and
 * finds the Chat tab of main showing Plot. detach gives the shown chat a window and answers its
 * page; merge and close give that window up and wait until a single window is left. What one
 * window writes reaches another with some delay, so the helpers wait for a state.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import type { ChatConversation } from '#shared/records/chat';
import { startModels } from './support/models';
import { callMember, startProgram } from './support/program';
import { eventually, holdsText, patience } from './support/waiting';

let models: Awaited<ReturnType<typeof startModels>>;
let running: Awaited<ReturnType<typeof startProgram>>;
/**
 * Set anew before each test, and once more within the last one, where the page it began with has
 * been closed.
 */
let main: Page;
/** Two chats of one novel, by their titles. */
let chats: Record<'Plot' | 'Names', { id: string; branchId: string }>;

beforeAll(async () => {
  models = await startModels();
});
afterAll(() => models.stop());

beforeEach(async () => {
  // The model server outlives the single test, so a pace or an answer set by one test has to be
  // put back before the next.
  Object.assign(models.setting, { pace: 0, play: () => ({ text: 'The ferryman did.' }) });
  running = await startProgram({ scripted: false });
  main = running.page;
  await running.call('llmProviders.create', models.connection('ollama'));
  const { data: novel } = (await running.call('novels.create', { title: 'The Weir' })) as {
    data: { id: string };
  };
  const begin = async (title: string) => {
    const { data } = (await running.call('chat.createConversation', { novelId: novel.id, title })) as {
      data: { conversation: ChatConversation; branch: { id: string } };
    };
    return { id: data.conversation.id, branchId: data.branch.id };
  };
  // The two calls run in the order in which they are written, so Plot is the newer chat; the wait
  // below counts on the page showing that one.
  chats = { Names: await begin('Names'), Plot: await begin('Plot') };
  await running.go(`/novels/${novel.id}/manuscript`);
  await pressTab(main, 'Chat');
  await shows(main, 'Plot');
});
afterEach(() => running.stop());

const pressTab = (page: Page, name: string) => page.locator(`aside [role=tab][aria-label="${name}"]`).click();
const press = (page: Page, label: string) => page.locator(`[aria-label="${label}"]`).click();
const field = '[role=textbox][aria-label="Ask about your story…"]';
/**
 * Adds to what the field holds and clears nothing: ' it?' after 'Who rang' gives 'Who rang it?'.
 */
const type = async (page: Page, text: string) => {
  await page.locator(field).click();
  await page.keyboard.type(text);
};
const shows = (page: Page, title: string) =>
  page.waitForSelector(`aside [role=combobox]::-p-text(${title}), h1::-p-text(${title})`);
const finds = (page: Page, text: string) => holdsText(page, field, text);
const choose = async (page: Page, title: string) => {
  await page.locator('[role=combobox]').click();
  await page.locator(`[role=option]::-p-text(${title})`).click();
  await shows(page, title);
};
/** Answers the page of the new window. */
const detach = async (title: string) => {
  // The button takes whichever chat main shows, so the title must be that chat's; it only serves
  // to find the window afterwards.
  await press(main, 'Open chat in separate window');
  return windowOf(title);
};
/**
 * Knows the window by the chat's id in its URL. While no such window is there the expectation
 * throws, and eventually tries again.
 */
const windowOf = (title: string) =>
  eventually(async () => {
    const { id } = chats[title as keyof typeof chats];
    const page = (await running.windows()).find((candidate) => candidate.url().includes(id));
    expect(page).toBeDefined();
    page!.setDefaultTimeout(patience);
    await page!.waitForSelector(field);
    return page!;
  });
const isAlone = () => eventually(async () => expect(running.program.desktop.windows).toHaveLength(1));
const merge = async (page: Page) => {
  await press(page, 'Merge chat back to the main window');
  await isAlone();
};
const close = async (page: Page) => {
  // The window may be gone before the call is answered, so a rejection is no failure here; the
  // count of windows decides.
  await callMember(page, 'windowControls.close', []).catch(() => {});
  await isAlone();
};
test.each([
  ['merged', merge],
  ['closed', close],
])('each chat keeps its own words when its window is %s', async (_, leave) => {
  await type(main, 'Who rang');
  const window = await detach('Plot');
  await finds(window, 'Who rang');
  await shows(main, 'Names');
  await finds(main, '');
  await type(main, 'Is he called');
  await type(window, ' it?');
  await pressTab(main, 'Note Book');
  await pressTab(main, 'Chat');
  await finds(main, 'Is he called');

  await leave(window);
  // Merging brings main back to Plot by itself, whereas after closing it has to be chosen by hand.
  if (leave === close) await choose(main, 'Plot');
  await shows(main, 'Plot');
  await finds(main, 'Who rang it?');
  await choose(main, 'Names');
  await finds(main, 'Is he called');
});

test('a window that opens takes no words from the chat that the writer is beginning', async () => {
  await press(main, 'Create new chat');
  await type(main, 'Who rang');
  // Opened by a call and not by the button, so that main stays at the chat that is being begun.
  await callMember(main, 'chat.openDetached', [{ conversationId: chats.Names.id }]);
  const window = await windowOf('Names');
  await type(window, 'Is he called');
  await finds(main, 'Who rang');
  await finds(window, 'Is he called');
});

test('an unsent question is there after the next start', async () => {
  await choose(main, 'Names');
  await type(main, 'Is he called');
  // The timer lets this call return before the page goes. The id marks the old body, so the
  // selector below cannot match until the new page is there.
  await main.evaluate(() => {
    document.body.id = 'former';
    setTimeout(() => location.reload());
  });
  await main.waitForSelector('body:not(#former) aside [role=tab]');
  await pressTab(main, 'Chat');
  await shows(main, 'Names');
  await finds(main, 'Is he called');
});

test('a message that is being changed goes with its chat from window to window', async () => {
  await type(main, 'Who rang it?');
  await main.keyboard.press('Enter');
  await main.waitForSelector('article::-p-text(The ferryman did.)');
  await press(main, 'Edit this reply');
  await main.keyboard.type(' So');
  const edited = '[role=textbox][aria-label="Editing assistant reply"]';
  const isEdited = (page: Page, text: string) => holdsText(page, edited, text);
  await isEdited(main, 'The ferryman did. So');
  const window = await detach('Plot');
  await isEdited(window, 'The ferryman did. So');
  await window.locator(edited).click();
  // The click may put the caret anywhere in the text, so End has to come before words that belong
  // after it.
  await window.keyboard.press('End');
  await window.keyboard.type(' he says.');
  await merge(window);
  await isEdited(main, 'The ferryman did. So he says.');
});

test('a question that waits does not go along to a chat where a message is being changed', async () => {
  await type(main, 'Who rang it?');
  await main.keyboard.press('Enter');
  await main.waitForSelector('article::-p-text(The ferryman did.)');
  await press(main, 'Edit this reply');
  await main.keyboard.type(' So');
  const edited = '[role=textbox][aria-label="Editing assistant reply"]';
  await holdsText(main, edited, 'The ferryman did. So');
  await press(main, 'Open chat in separate window');
  await shows(main, 'Names');
  await type(main, 'Is he called');
  // Ends the window by a call, so that main goes by choose from Names, with its waiting question,
  // to Plot, with its open edit. Giving Plot a window again brings Names back, and the question
  // must still be there.
  await callMember(main, 'chat.closeDetached', [{ conversationId: chats.Plot.id }]);
  await isAlone();
  await choose(main, 'Plot');
  await main.waitForSelector(edited);
  await press(main, 'Open chat in separate window');
  await shows(main, 'Names');
  await finds(main, 'Is he called');
});

test('a reply goes on while a window shows its chat, and says so when it breaks off', async () => {
  const answer = Array.from({ length: 400 }, (_, line) => `line ${line}`).join(', ');
  Object.assign(models.setting, { pace: 5, play: () => ({ text: answer }) });
  const text = (page: Page) => page.$eval('[role=feed]', ({ textContent }) => textContent ?? '');
  const ask = async (page: Page, question: string) => {
    await type(page, question);
    await page.keyboard.press('Enter');
    await page.waitForSelector('article::-p-text(line 1)');
  };
  await ask(main, 'Who rang it?');
  const window = await detach('Plot');
  // The window that asked is closed while the model still writes; the one left has to receive the
  // rest.
  await close(main);
  await eventually(async () => expect(await text(window)).toContain('line 399'));

  await press(window, 'Merge chat back to the main window');
  // The old page is closed, so main must point to the window that merging opens, known by the
  // manuscript path at the end of its URL.
  main = await eventually(async () => {
    const page = (await running.windows()).find((candidate) => candidate.url().endsWith('/manuscript'));
    expect(page).toBeDefined();
    return page!;
  });
  await isAlone();
  await shows(main, 'Plot');
  await eventually(async () => expect(await text(main)).toContain('line 399'));
  expect(await main.$('[role=alert]::-p-text(broke off)')).toBeNull();

  const other = await detach('Plot');
  await ask(other, 'And when?');
  // Now the closed window is the only one that shows the chat, so the reply breaks off, and the
  // chat has to say so when main opens it.
  await close(other);
  await choose(main, 'Plot');
  await main.waitForSelector('[role=alert]::-p-text(broke off)');
});
