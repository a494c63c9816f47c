/*
 * Types, clicks and moves chats between the main window and windows of their own, and checks that
 * unsent questions, unsaved edits, names and running replies stay with their chat. One program and
 * one model server serve all tests, while each test gets a new novel with two chats and begins
 * with Plot open in the main window. Most helpers wait for the visible result before they return,
 * so a test can go on from there. The last test closes the main window and assigns its successor
 * to main, which the helpers and hooks read at the time of each call.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { chat } from '#shared/channels/chat';
import type { ChatConversation } from '#shared/records/chat';
import { Backdrop } from '../../src/host/backdrop';
import { delayAnswer } from '../support/delayed-requests';
import { startModels } from '../support/models';
import { callMember, startProgram } from '../support/program';
import { deferred, eventually, holdsText, patience } from '../support/waiting';

let models: Awaited<ReturnType<typeof startModels>>;
let program: Awaited<ReturnType<typeof startProgram>>;
/** The page of the main window. */
let main: Page;
/** The chats by title. Each test creates its own novel. */
let chats: Record<'Plot' | 'Names', { id: string; branchId: string }>;

beforeAll(async () => {
  models = await startModels();
  program = await startProgram({ scripted: false });
  main = program.page;
  await program.call('llmProviders.create', models.connection('ollama'));
});
afterAll(async () => {
  // Either variable is still unset if the setup failed before reaching it.
  await program?.stop();
  await models?.stop();
});

beforeEach(async () => {
  // This undoes the pace and the text that an earlier test may have set. The object is changed in
  // place because the model server is already running with it.
  Object.assign(models.setting, { pace: 0, play: () => ({ text: 'The ferryman did.' }) });
  const { data: novel } = (await program.call('novels.create', { title: 'The Weir' })) as {
    data: { id: string };
  };
  const begin = async (title: string) => {
    const { data } = (await program.call('chat.createConversation', { novelId: novel.id, title })) as {
      data: { conversation: ChatConversation; branch: { id: string } };
    };
    return { id: data.conversation.id, branchId: data.branch.id };
  };
  // Names is created first, which makes Plot the newer chat. Plot is the one that the Chat tab
  // then shows without being chosen.
  chats = { Names: await begin('Names'), Plot: await begin('Plot') };
  await open(`/novels/${novel.id}/manuscript`);
  await clickTab(main, 'Chat');
  await untilShown(main, 'Plot');
});
afterEach(async () => {
  // Both chats are closed whether or not they have a window, as a failed test can leave one open.
  for (const { id: conversationId } of Object.values(chats))
    await callMember(main, 'chat.closeDetached', [{ conversationId }]);
  await untilOneWindow();
  await open('/novels');
  // The storage is cleared only once the question field has left the page.
  await main.waitForSelector(field, { hidden: true });
  // Otherwise an unsent question would appear in the novel of the next test.
  await main.evaluate(() => localStorage.clear());
});

/**
 * Only the hash changes, so the page is not loaded anew and keeps its state in memory.
 */
const open = (path: string) =>
  main.evaluate((hash) => {
    location.hash = hash;
  }, path);

const clickTab = (page: Page, name: string) => page.locator(`aside [role=tab][aria-label="${name}"]`).click();
const click = (page: Page, label: string) => page.locator(`[aria-label="${label}"]`).click();
const field = '[role=textbox][aria-label="Ask about your story…"]';
/**
 * The click gives the field the focus. Tests that call keyboard.type without it check that the
 * focus is already in the right place.
 */
const type = async (page: Page, text: string) => {
  await page.locator(field).click();
  await page.keyboard.type(text);
};
/**
 * The main window shows the title in the chat list's box, a chat window in its heading; the
 * selector covers both. Part of a title is enough to match.
 */
const untilShown = (page: Page, title: string) =>
  page.waitForSelector(`aside [role=combobox]::-p-text(${title}), h1::-p-text(${title})`);
const holds = (page: Page, text: string) => holdsText(page, field, text);
/**
 * This returns without waiting for the chat to appear, which the test of letters typed at once
 * needs. Elsewhere choose is the one to use.
 */
const pickChat = async (page: Page, title: string) => {
  await page.locator('[role=combobox]').click();
  await page.locator(`[role=option]::-p-text(${title})`).click();
};
const choose = async (page: Page, title: string) => {
  await pickChat(page, title);
  await untilShown(page, title);
};
/** Moves the open chat to a window of its own. Returns the page of that window. */
const detach = async (title: string) => {
  await click(main, 'Open chat in separate window');
  return windowOf(title);
};
/**
 * A new window may not have its address or its field yet, so the whole search is repeated until it
 * succeeds. The chat's id in the address tells the windows apart.
 */
const windowOf = (title: string) =>
  eventually(async () => {
    const { id } = chats[title as keyof typeof chats];
    const page = (await program.windows()).find((candidate) => candidate.url().includes(id));
    expect(page).toBeDefined();
    page!.setDefaultTimeout(patience);
    await page!.waitForSelector(field);
    return page!;
  });
const untilOneWindow = () => eventually(async () => expect(program.program.desktop.windows).toHaveLength(1));
const merge = async (page: Page) => {
  await click(page, 'Merge chat back to the main window');
  await untilOneWindow();
};
const close = async (page: Page) => {
  // The window may vanish before its own call is answered, so a rejection is ignored. The wait
  // below is what decides whether it closed.
  await callMember(page, 'windowControls.close', []).catch(() => {});
  await untilOneWindow();
};

const editedReply = '[role=textbox][aria-label="Editing assistant reply"]';
/** Asks a question and edits the reply without saving it. */
const editReply = async () => {
  await type(main, 'Who rang it?');
  await main.keyboard.press('Enter');
  await main.waitForSelector('article::-p-text(The ferryman did.)');
  await click(main, 'Edit this reply');
  // The letters are typed without a click, so the editor must have taken the focus with the caret
  // at the end of the reply.
  await main.keyboard.type(' So');
  await holdsText(main, editedReply, 'The ferryman did. So');
};

test('a new window has the colour of the theme before its page has loaded', async () => {
  const color = await main.evaluate(() => getComputedStyle(document.body).backgroundColor);
  // The spy still runs the getter and records what it returns. It has to be in place before the
  // window opens, or the first document would be missed.
  const firstDocument = vi.spyOn(Backdrop.prototype, 'document', 'get');
  await detach('Plot');
  expect(firstDocument).toHaveReturnedWith(expect.stringContaining(color));
});

test.each([
  ['merged', merge],
  ['closed', close],
])('each chat keeps its own unsent question when its window is %s', async (_, endWindow) => {
  await type(main, 'Who rang');
  const window = await detach('Plot');
  await holds(window, 'Who rang');
  await untilShown(main, 'Names');
  await holds(main, '');
  await type(main, 'Is he called');
  // Nothing is clicked first: the focus has to be in the field, after "Who rang".
  await window.keyboard.type(' it?');
  // Leaving the tab and coming back must not lose the question either.
  await clickTab(main, 'Note Book');
  await clickTab(main, 'Chat');
  await holds(main, 'Is he called');

  await endWindow(window);
  // A merged chat is shown in the main window by itself, whereas a closed one has to be chosen.
  if (endWindow === close) await choose(main, 'Plot');
  await untilShown(main, 'Plot');
  await holds(main, 'Who rang it?');
  await choose(main, 'Names');
  await holds(main, 'Is he called');
});

test.each([
  ['merged', merge],
  ['closed', (window: Page) => window.close({ runBeforeUnload: true })],
])('a name that the writer is typing for a chat is stored when its window is %s', async (_, endWindow) => {
  const window = await detach('Plot');
  await click(window, 'Rename chat');
  // Letters typed before the input has the focus would not reach it. Enter is never pressed, so
  // the name is still being typed when the window ends.
  await window.waitForSelector('[aria-label="Rename chat"]:focus');
  await window.keyboard.type('The bell');
  await endWindow(window);
  await untilOneWindow();
  await choose(main, 'The bell');
});

test('the writer goes on with a question after merging the window in which they began it', async () => {
  const window = await detach('Plot');
  await type(window, 'Who rang');
  await merge(window);
  await main.keyboard.type(' it?');
  await holds(main, 'Who rang it?');
});

test('letters that still reach a merged window while it closes stand before those typed in the main window', async () => {
  const window = await detach('Plot');
  await type(window, 'Who');
  const { browser } = program.program.desktop.connection;
  // The original method is kept before the spy replaces it, or sendNow would call the spy again.
  const send = browser.send.bind(browser);
  const [isClosing, beginClosing] = deferred();
  const [isTyped, letGo] = deferred();
  // This holds back only the command that closes a window. The first promise tells the test that
  // closing has begun, and the second keeps the window alive until the letters are typed.
  const sending = vi.spyOn(browser, 'send').mockImplementation(async (command, ...rest) => {
    const sendNow = () => send(command, ...rest);
    if (command !== 'Target.closeTarget') return sendNow();
    beginClosing();
    isTyped.then(sendNow);
    // The browser answers before the window has closed.
    return { success: true };
  });
  await click(window, 'Merge chat back to the main window');
  await isClosing;
  // The main window is typed in first, on purpose. "Who", " it?" and " rang" must still become
  // "Who rang it?", so the order cannot come from the time of typing.
  await main.keyboard.type(' it?');
  await window.keyboard.type(' rang');
  letGo();
  await untilOneWindow();
  sending.mockRestore();
  await holds(main, 'Who rang it?');
});

test('a chat whose window was closed can be chosen again, even if an older list of windows arrives after that', async () => {
  const window = await detach('Plot');
  await untilShown(main, 'Names');
  const [isReached, letGo] = deferred();
  // The answer is held back until letGo is called. Reopening the Chat tab asks for the list while
  // Plot still has its window, so the late answer names a window that has closed by then.
  delayAnswer(program, chat.listDetached.channel, () => isReached);
  await clickTab(main, 'Note Book');
  await clickTab(main, 'Chat');
  await main.waitForSelector(field);
  await close(window);
  letGo();
  // The page receives answers in order, so it has the older list then.
  await program.call('chat.listDetached');
  await choose(main, 'Plot');
});

test('a long title is readable in a narrow chat window and in the list beside the sidebar', async () => {
  const title = 'Why nobody in the harbour slept in the night in which the ferry did not come';
  await callMember(main, 'chat.updateConversation', [{ conversationId: chats.Plot.id, data: { title } }]);
  await untilShown(main, 'Why nobody');
  const chatWindow = await detach('Plot');
  await chatWindow.setViewport({ width: 420, height: 650 });
  const edges = await chatWindow.evaluate(() => {
    const button = document.querySelector('header button')!.getBoundingClientRect();
    return { button: button.right, title: document.querySelector('h1')!.getBoundingClientRect().left };
  });
  // The title must begin to the right of the button, not beneath it.
  expect(edges.title).toBeGreaterThan(edges.button);

  await main.setViewport({ width: 1000, height: 650 });
  // The leading # is dropped and the end replaced: "#/novels/7/manuscript" becomes
  // "/novels/7/chats".
  await open((await main.evaluate(() => location.hash)).replace(/^#(.*)\/manuscript.*/, '$1/chats'));
  const row = await main.waitForSelector('#main-content li p::-p-text(Why nobody)');
  expect(await row!.evaluate(({ clientWidth }) => clientWidth)).toBeGreaterThan(200);
  // Null removes the fixed size, since the main window is shared with the tests that follow.
  await main.setViewport(null);
});

test('opening a chat window does not take over the question typed in a new chat', async () => {
  await click(main, 'Create new chat');
  await type(main, 'Who rang');
  // The chat is opened by a call instead of a click, so the main window stays on the new chat.
  await callMember(main, 'chat.openDetached', [{ conversationId: chats.Names.id }]);
  const window = await windowOf('Names');
  await type(window, 'Is he called');
  await holds(main, 'Who rang');
  await holds(window, 'Is he called');
});

test.each([
  ['a new chat', (window: Page) => click(window, 'Create new chat')],
  ['a chosen chat', (window: Page) => pickChat(window, 'Names')],
  ['a copied chat', (window: Page) => click(window, 'Clone chat Plot')],
])('letters typed at once for %s in a chat window are not lost', async (_, show) => {
  const window = await detach('Plot');
  await type(window, 'Is he');
  await show(window);
  // The letters follow at once, without a wait for the new chat, and must end up in its field. "Is
  // he" belongs to the chat that was left.
  await window.keyboard.type('Who rang');
  await holds(window, 'Who rang');
  // A click beside the question does not end it.
  await window.locator('[data-chat]').click();
  await window.keyboard.type(' it?');
  await holds(window, 'Who rang it?');
  await close(window);
});

test('the chat in a window does not move when its address is completed with the novel', async () => {
  const window = await detach('Plot');
  const top = await window.evaluate((conversationId) => {
    const topOfChat = () => document.querySelector('[data-chat]')!.getBoundingClientRect().top;
    return new Promise<{ before: number; after: number }>((resolve) => {
      const replaceState = history.replaceState.bind(history);
      // The address is completed through replaceState, so this wrapper can measure the chat just
      // before that and again after a short delay, when the page has had time to lay itself out.
      history.replaceState = (...entry) => {
        const before = topOfChat();
        replaceState(...entry);
        setTimeout(() => resolve({ before, after: topOfChat() }), 100);
      };
      // The address lacks the novel, which is what makes the page complete it. The wrapper must be
      // installed by then.
      location.hash = `#/chat-window/${conversationId}`;
    });
  }, chats.Plot.id);
  expect(top.after).toBe(top.before);
  await close(window);
});

test('an unsent question survives a reload', async () => {
  await choose(main, 'Names');
  await type(main, 'Is he called');
  await main.evaluate(() => {
    // The id marks the old document. The new body lacks it, so the selector below cannot match
    // before the reload.
    document.body.id = 'former';
    // The timeout lets evaluate return before the reload destroys the context in which it runs.
    setTimeout(() => location.reload());
  });
  await main.waitForSelector('body:not(#former) aside [role=tab]');
  await clickTab(main, 'Chat');
  await untilShown(main, 'Names');
  await holds(main, 'Is he called');
});

test('an unsaved edit of a message moves with its chat to another window', async () => {
  const isEdited = (page: Page, text: string) => holdsText(page, editedReply, text);
  await editReply();
  const window = await detach('Plot');
  await isEdited(window, 'The ferryman did. So');
  await window.locator(editedReply).click();
  // The click can put the caret anywhere in the text, so it is moved to the end of the line first.
  await window.keyboard.press('End');
  await window.keyboard.type(' he says.');
  await merge(window);
  await isEdited(main, 'The ferryman did. So he says.');
});

test('an unsent question stays in its chat when another chat with an unsaved edit is opened', async () => {
  await editReply();
  await click(main, 'Open chat in separate window');
  await untilShown(main, 'Names');
  await type(main, 'Is he called');
  await callMember(main, 'chat.closeDetached', [{ conversationId: chats.Plot.id }]);
  await untilOneWindow();
  await choose(main, 'Plot');
  // Plot comes back with its editor open. That must not cost Names its question, which is checked
  // once Plot has left again.
  await main.waitForSelector(editedReply);
  await click(main, 'Open chat in separate window');
  await untilShown(main, 'Names');
  await holds(main, 'Is he called');
});

test('a reply continues as long as any window shows its chat, and an interrupted one is marked', async () => {
  const answer = Array.from({ length: 400 }, (_, line) => `line ${line}`).join(', ');
  const slowly = { pace: 20, play: () => ({ text: answer }) };
  const text = (page: Page) => page.$eval('[role=feed]', ({ textContent }) => textContent ?? '');
  const ask = async (page: Page, question: string) => {
    // The slow pace is set for each question, because the test sets it to 0 in between to let a
    // reply finish.
    Object.assign(models.setting, slowly);
    await type(page, question);
    await page.keyboard.press('Enter');
    await page.waitForFunction(
      (questionText) => {
        const [last, reply] = [...document.querySelectorAll('article')].slice(-2);
        return last?.textContent.includes(questionText) && reply?.textContent.includes('line 1');
      },
      {},
      question,
    );
  };
  await ask(main, 'Who rang it?');
  const window = await detach('Plot');
  // The main window closes during the reply, and the chat window is the only one left to keep it
  // going.
  await close(main);
  models.setting.pace = 0;
  await eventually(async () => expect(await text(window)).toContain('line 399'));

  await click(window, 'Merge chat back to the main window');
  // With no main window open, merging brings up a new one. It is assigned to main because the
  // helpers and the cleanup after the test use that variable.
  main = await eventually(async () => {
    const page = (await program.windows()).find((candidate) => candidate.url().endsWith('/manuscript'));
    expect(page).toBeDefined();
    return page!;
  });
  await untilOneWindow();
  await untilShown(main, 'Plot');
  await eventually(async () => expect(await text(main)).toContain('line 399'));
  expect(await main.$('[role=alert]::-p-text(broke off)')).toBeNull();

  const other = await detach('Plot');
  await ask(other, 'And when?');
  // The main window has moved on to another chat, so closing this window leaves none that shows
  // Plot. The reply is cut short and has to be marked.
  await close(other);
  await choose(main, 'Plot');
  await main.waitForSelector('[role=alert]::-p-text(broke off)');
});
