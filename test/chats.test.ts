/*
 * Tests the chat of the sidebar, its separate window and its stored messages with one program and
 * one page that all the tests share. The tests run in order on the novel whose id is 'novel': the
 * first ones use a stored talk of 80 messages, and many later ones begin a chat of their own with
 * beginWith. A test sets models.setting to choose what the model answers and how fast, acts by
 * keyboard and buttons, and compares the page with what the program has stored. Little is put back
 * between tests, so a test that leaves the manuscript, switches connections or starts an endless
 * reply has to clear up after itself.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { chat } from '#shared/channels/chat';
import type { ChatConversation, ChatMessage } from '#shared/records/chat';
import { delayRequest } from './support/delayed-requests';
import { inspectPage, untilCalm } from './support/inspect-page';
import { storeLongChat } from './support/long-chat';
import { startModels } from './support/models';
import { startProgram } from './support/program';
import { eventually, holdsText, patience } from './support/waiting';

/**
 * Made here and not by the program, because the long talk is written into the same directory from
 * outside.
 */
const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-chats-'));
let models: Awaited<ReturnType<typeof startModels>>;
let running: Awaited<ReturnType<typeof startProgram>>;
let page: Page;

/**
 * Sixty paragraphs, numbered 0 to 59, so 'heard 40 times' tells that a reply is under way and
 * 'heard 59 times' that it is complete. The asterisks part the words in the source, so these
 * phrases match the drawn text and not the raw one.
 */
const ANSWER = Array.from({ length: 60 }, (_, line) => `The bell was **heard** ${line} times.`).join('\n\n');

beforeAll(async () => {
  models = await startModels({ play: () => ({ text: ANSWER }) });
  running = await startProgram({ scripted: false, dataDir });
  page = running.page;
  page.setDefaultTimeout(patience);
  await page.setViewport({ width: 1300, height: 800 });
  // The talk has to be in the store before the page goes to the novel below, so that it is there
  // when the page first reads the chats.
  storeLongChat(dataDir, { title: 'Nights', length: 80 });
  await running.call('llmProviders.create', models.connection('ollama'));
  await page.waitForSelector('#main-content h1');
  await page.evaluate(() => {
    location.hash = '#/novels/novel/manuscript';
  });
  await pressTab('Chat');
});
// The setup may have failed halfway, hence the question marks. The program stops before its
// directory is removed.
afterAll(async () => {
  await running?.stop();
  await models?.stop();
  rmSync(dataDir, { recursive: true, force: true });
});
// The answer itself is not put back: play stays as the last test left it, so a test that cares for
// the answer sets its own.
beforeEach(() => Object.assign(models.setting, { pace: 0, fault: null }));

const pressTab = (name: string) => page.locator(`aside [role=tab][aria-label="${name}"]`).click();
const press = (label: string, where = page) => where.locator(`[aria-label="${label}"]`).click();
const pressText = (text: string) => page.locator(`button::-p-text(${text})`).click();
/**
 * Counts questions and replies alike, so one exchange makes two rows, and a reply that has begun
 * counts already.
 */
const rows = (count: number, where = page) =>
  where.waitForFunction((wanted) => document.querySelectorAll('article').length === wanted, {}, count);
const lastText = (where = page) =>
  where.$$eval(
    'article',
    (all) => all.at(-1)?.querySelector('[data-chat-message-content]')?.textContent ?? '',
  );
/**
 * The send button is missing while a reply comes. If it is there already this returns at once, so
 * a caller must first see that its reply has begun.
 */
const isOver = (where = page) => where.waitForSelector('[aria-label="Send chat message"]');
/** A chat of its own for a test, with one exchange in it. */
const beginWith = async (answer: string) => {
  // The answer stays set after this, and later questions of the same test get it too unless the
  // test changes it.
  models.setting.play = () => ({ text: answer });
  await isOver();
  await press('Create new chat');
  // The rows of the former chat must be gone first, or its own two could pass for the new
  // exchange.
  await page.waitForSelector('article', { hidden: true });
  await say('What was heard?');
  await rows(2);
  await isOver();
};
const answerAnew = async (answer: string) => {
  models.setting.play = () => ({ text: answer });
  await press('Regenerate response');
  // Waits for the words before it asks whether the reply is over, since the send button may still
  // stand there from before. The answer must therefore differ from all text already on the page.
  await page.waitForFunction((text) => document.body.textContent.includes(text), {}, answer);
  await isOver();
};
const editedReply = '[role=textbox][aria-label="Editing assistant reply"]';
/**
 * Long enough for the page to go on without the answer that is held back.
 */
const later = () => new Promise((resolve) => setTimeout(resolve, 700));
/** The first answer on this channel waits until it is called for, which ends when the page has it. */
const holdFirstAnswer = (held: string) => {
  const { router } = running.program;
  const answer = router.handleRequest.bind(router);
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (channel, ...rest) => {
    const given = await answer(channel, ...rest);
    if (channel !== held) return given;
    // The program has done its work by now and just the answer is late. The spy goes before the
    // wait, so that the next request on this channel is answered without delay.
    line.mockRestore();
    await released;
    return given;
  });
  return async () => {
    release();
    // It is answered later, and the page takes what it hears in order.
    await running.call('chat.listDetached');
    // One more frame gives the page time to draw what the late answer has changed.
    await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(resolve)));
  };
};
/**
 * Returns as soon as the key is pressed; the caller waits for the rows or the words that follow.
 * Enter sends nothing while a reply comes, hence the wait at the start.
 */
const say = async (text: string) => {
  await isOver();
  await page.locator('aside [role=textbox]').click();
  await page.keyboard.type(text);
  await page.keyboard.press('Enter');
};
/** The distance of a message from the top of the window. */
const topOf = (text: string) =>
  page.$$eval(
    'article',
    (all, sought) => all.find((row) => row.textContent?.includes(sought))?.getBoundingClientRect().top,
    text,
  );
/**
 * The element around the feed is the one that scrolls. Zero means that the end is in view; the
 * rounding is for fractions in scrollTop.
 */
const distanceToEnd = () =>
  page.$eval('[role=feed]', ({ parentElement: list }) =>
    Math.round(list!.scrollHeight - list!.scrollTop - list!.clientHeight),
  );
/** The novel's chats, the newest first. */
const chats = async () =>
  ((await running.call('chat.listConversations', { novelId: 'novel' })) as { data: ChatConversation[] }).data;
const backToText = () =>
  page.evaluate(() => {
    location.hash = '#/novels/novel/manuscript';
  });
/**
 * Changes the hash and returns before the chat is shown, so callers have to wait for its text or
 * its buttons.
 */
const openChat = ({ id }: { id: string }) =>
  page.evaluate((link) => {
    location.hash = link;
  }, `#/novels/novel/chats?conversationId=${id}`);
/** The messages of the newest chat, as the program has stored them. */
const stored = async () => {
  // This is the newest chat and not necessarily the one on the page. Its active branch decides
  // which of several answers is among the messages.
  const { id: conversationId, activeBranchId: branchId } = (await chats())[0]!;
  const held = (await running.call('chat.listMessages', { conversationId, branchId })) as {
    data: ChatMessage[];
  };
  return held.data;
};

test('a reply grows at the end of a long talk, in which nothing else is drawn anew', async () => {
  await rows(80);
  await page.evaluate(() => {
    // The last row is left out, as it may rightly change when something follows it; the other 79
    // must stay the same elements, untouched.
    const before = new Set([...document.querySelectorAll('article')].slice(0, -1));
    const touched = new Set<Element>();
    Object.assign(window, { touched });
    new MutationObserver((changes) => {
      for (const { target } of changes) {
        // A change of characters has a text node as its target, which knows no closest, so the
        // search starts from its parent. A row added to the feed has the feed as its target, lies
        // in no article and does not count.
        const row = (target instanceof Element ? target : target.parentElement)?.closest('article');
        if (row && before.has(row)) touched.add(row);
      }
    }).observe(document.querySelector('[role=feed]')!, {
      childList: true,
      subtree: true,
      characterData: true,
      attributes: true,
    });
  });
  models.setting.pace = 2;
  await say('What was heard?');
  // Measures while the reply is still growing, to see that the list follows it and does not merely
  // jump to the end afterwards.
  await page.waitForFunction(() => document.body.textContent.includes('heard 40 times'));
  await eventually(async () => expect(await distanceToEnd()).toBeLessThan(24));
  await isOver();
  await eventually(async () => expect((await stored()).at(-1)!.content).toBe(ANSWER));
  expect(await lastText()).toContain('heard 59 times.');
  expect(await page.evaluate(() => (window as unknown as { touched: Set<Element> }).touched.size)).toBe(0);
});

test('a reader further up in a talk stays there, and a stopped reply keeps its words', async () => {
  const counted = Array.from({ length: 900 }, (_, number) => `${number}`).join(' ');
  // At this pace the 900 numbers take long enough for the test to scroll, measure and stop before
  // the last has come.
  Object.assign(models.setting, { pace: 20, play: () => ({ text: counted }) });
  await say('And then?');
  await page.waitForSelector('article [role=status]');
  await page.$$eval('article', (all) => all.at(-6)!.scrollIntoView({ block: 'center' }));
  const top = await topOf('What about night 77?');
  await page.waitForFunction(() =>
    document.querySelector('article:last-child')!.textContent.includes(' 200 '),
  );
  // With no decimals asked for, the two positions may differ by less than half a pixel.
  expect(await topOf('What about night 77?')).toBeCloseTo(top!, 0);

  await pressText('Stop');
  await isOver();
  // What is stored has to be a true beginning of the answer, and shorter than it, or the stop came
  // to nothing.
  const kept = (await stored()).at(-1)!.content;
  expect(counted.startsWith(kept) && kept.length < counted.length).toBe(true);
  // The reply may break off right after a space, which is stored but not drawn, so the stored text
  // is trimmed before they are compared.
  await eventually(async () => expect(await lastText()).toBe(kept.trim()));
  expect(await topOf('What about night 77?')).toBeCloseTo(top!, 0);
});

test('a question that is asked from further up in the talk is shown, and its answer', async () => {
  Object.assign(models.setting, { pace: 2, play: () => ({ text: ANSWER }) });
  await page.$$eval('article', (all) => all.at(-6)!.scrollIntoView({ block: 'center' }));
  // Without this wait the list might still be at its end, and the last expectation would prove
  // nothing about scrolling there.
  await eventually(async () => expect(await distanceToEnd()).toBeGreaterThan(200));
  await say('Who was the keeper?');
  await isOver();
  await eventually(async () => expect(await distanceToEnd()).toBeLessThan(24));
});

test('the field of a new chat takes the question at once', async () => {
  await beginWith('Only the gulls.');
  models.setting.play = () => ({ text: 'The bell.' });
  await press('Create new chat');
  // There is no click before the typing: the keys arrive if the new chat has put the focus into
  // its field.
  await page.keyboard.type('And then?');
  await page.keyboard.press('Enter');
  await rows(2);
  await isOver();
  const said = await page.$$eval('article', (all) => all.map(({ textContent }) => textContent).join());
  expect(said).toContain('And then?');
  expect(said).toContain('The bell.');
});

test('a reply goes on while the writer looks at the notes, and is there afterwards', async () => {
  Object.assign(models.setting, { pace: 2, play: () => ({ text: ANSWER }) });
  await press('Create new chat');
  await say('Once more, please.');
  await page.waitForFunction(() => document.querySelector('article [role=status]'));
  await pressTab('Note Book');
  // Once the rows are gone the talk is no longer drawn, so the reply has to go on without it.
  await page.waitForSelector('article', { hidden: true });
  await pressTab('Chat');
  await page.waitForFunction(() => document.body.textContent.includes('heard 59 times'));
  await isOver();
  await rows(2);
});

test('by the keyboard alone the writer goes through three answers, and keeps place and focus', async () => {
  await beginWith('The first answer.');
  await answerAnew('The second answer.');
  await answerAnew('The third answer.');
  // Each answer made anew is a branch beside the others, and the newest is shown, so the way back
  // leads from 3 over 2 to 1.
  await page.waitForFunction(() => document.body.textContent.includes('Branch 3 of 3'));
  // Holds back the answer to the first step, so that the second is taken before the page knows
  // that the first has succeeded.
  const answerFirstStep = holdFirstAnswer(chat.setActiveBranch.channel);
  await page.focus('[data-step="-1"]');
  const place = () => page.$eval('[data-testid=chat-branch-nav]', (nav) => nav.getBoundingClientRect().top);
  for (const shown of ['The second answer.', 'The first answer.']) {
    await page.keyboard.press('Enter');
    await page.waitForFunction((text) => document.body.textContent.includes(text), {}, shown);
  }
  // The answer to the step from 3 to 2 comes when the page already shows 1. It must neither lead
  // back to the second answer nor take the focus from the button.
  await answerFirstStep();
  expect(await page.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toBe(
    'Previous branch',
  );
  const low = await place();
  // Tab goes on from the previous button to the next one, and Enter then leads from the first
  // answer to the second.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.body.textContent.includes('The second answer.'));
  // The buttons may move up with the change of answer, but not further down from where the writer
  // pressed them.
  expect(await place()).toBeLessThanOrEqual(low);
  expect((await stored()).at(-1)!.content).toBe('The second answer.');
});

test('the focus stays on the button that leads from answer to answer, also when the page reads them late', async () => {
  await beginWith('The first answer.');
  await answerAnew('The second answer.');
  await page.focus('[data-step="-1"]');
  // Set after both answers are made, so that the delay meets the step back and not the
  // preparation.
  delayRequest(running, chat.listBranchSlots.channel, later);
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.body.textContent.includes('The first answer.'));
  // No earlier answer is left at this point, and still the button has to keep the focus.
  expect(await page.evaluate(() => document.activeElement?.getAttribute('data-step'))).toBe('-1');
});

test('a screen reader hears that a reply has come, and the next question needs no mouse', async () => {
  models.setting.pace = 20;
  await beginWith('The bell rang over the water. '.repeat(5));
  await page.waitForSelector('[role=status]::-p-text(Assistant has replied.)');
  models.setting.pace = 0;
  // Typed without a click: the focus must have stayed in the field since the question before,
  // through the whole reply.
  await page.keyboard.type('And who rang it?');
  await page.keyboard.press('Enter');
  await rows(4);
});

test('a question that is taken back with all that followed makes room for the one before it', async () => {
  await beginWith('The first answer.');
  // The first article is the question, and the first button with this label belongs to it.
  await page.focus('article');
  await press('Edit this message');
  await page.keyboard.type(' At night?');
  // The changed question starts a branch of its own beside the first one and gets its own reply.
  await pressText('Save + regenerate');
  await page.waitForSelector('article::-p-text(At night?)');
  await isOver();
  await page.focus('article');
  await press('Delete from here');
  // The dialog repeats the words of the button that opened it, so the search is limited to the
  // dialog.
  await page.locator('[role=dialog] button::-p-text(Delete from here)').click();
  await page.waitForSelector('article::-p-text(At night?)', { hidden: true });
  await rows(2);
  // With the changed question and its reply deleted, the branch of the first wording is active
  // again, with the answer it had.
  expect((await stored()).map(({ content }) => content)).toEqual(['What was heard?', 'The first answer.']);
});

test('the focus stays on a question that the writer has gone to, also when the page reads the talk late', async () => {
  await beginWith('The first answer.');
  let letGo = () => {};
  const isReached = new Promise<void>((resolve) => {
    letGo = resolve;
  });
  // From here on the page gets no stored messages until letGo is called, so it has to show the
  // talk from what it knows itself.
  delayRequest(running, chat.listMessages.channel, () => isReached);
  models.setting.play = () => ({ text: 'The second answer.' });
  await say('And then?');
  await rows(4);
  await say('Who was it?');
  // Two rows come from beginWith and two from 'And then?', so the fifth is the last question. It
  // bears a temporary id until the page has read the stored message.
  const unread = 'article[data-chat-message-id^=temp]:nth-child(5)';
  await page.waitForSelector(unread);
  expect(await page.$eval('article:nth-child(4)', ({ textContent }) => textContent)).toContain(
    'The second answer.',
  );
  await page.focus(unread);
  letGo();
  // Reading the talk replaces the row that has the focus by one with the stored id, and the focus
  // has to pass over to it.
  await page.waitForSelector(unread, { hidden: true });
  const reached = await page.evaluate(() => document.activeElement?.closest('article')?.textContent);
  expect(reached).toContain('Who was it?');
});

test('a reply that has just come is changed as a whole, however late the page reads it', async () => {
  // Delays the reading from the start, so that the editing begins while the page knows the reply
  // only as it came in.
  const line = delayRequest(running, chat.listMessages.channel, later);
  await beginWith('The first answer.');
  await press('Edit this reply');
  await page.keyboard.type(' Or was it?');
  await holdsText(page, editedReply, 'The first answer. Or was it?');
  // The delay has served its purpose, and saving should not have to wait for it as well.
  line.mockRestore();
  await pressText('Save');
  await page.waitForSelector('article::-p-text(Or was it?)');
});

test('a message that is being changed waits for the writer, who is asked before it is lost', async () => {
  await beginWith('The second answer.');
  await press('Edit this reply');
  await page.keyboard.type(' Or was it?');
  await holdsText(page, editedReply, 'The second answer. Or was it?');
  await pressTab('Note Book');
  await pressTab('Chat');
  await holdsText(page, editedReply, 'The second answer. Or was it?');
  // The key closes one thing at a time.
  await press('Search chat');
  await page.waitForSelector('[role=search] input:focus');
  // Search is open above the unfinished edit. The first Escape may close the search alone, so no
  // dialog must appear yet.
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=search]', { hidden: true });
  expect(await page.$('[role=dialog]')).toBeNull();
  // With the search gone, this Escape is meant for the edit, and the writer is asked before the
  // words are dropped.
  await page.keyboard.press('Escape');
  await pressText('Keep editing');
  await page.locator('aside [role=textbox]').click();
  // Control with Enter saves the edit from the keyboard.
  await page.keyboard.down('Control');
  await page.keyboard.press('Enter');
  await page.keyboard.up('Control');
  await page.waitForFunction(() =>
    document.querySelector('[role=feed]')?.textContent?.includes('Or was it?'),
  );
  expect((await stored()).at(-1)!.content).toBe('The second answer. Or was it?');
});

test('a chat that is made late is not shown in the novel that the writer has opened meanwhile', async () => {
  const { data: other } = (await running.call('novels.create', { title: 'Salt' })) as {
    data: { id: string };
  };
  await running.call('chat.createConversation', { novelId: other.id, title: 'Of salt' });
  await press('Create new chat');
  await page.waitForSelector('article', { hidden: true });
  // The button alone stores no chat; the first question does. The hold is therefore set before it
  // is asked.
  const release = holdFirstAnswer(chat.createConversation.channel);
  await say('Who was it?');
  await page.evaluate((id) => {
    location.hash = `#/novels/${id}/manuscript`;
  }, other.id);
  await page.waitForSelector('aside ::-p-text(Of salt)');
  // The chat made for the first novel becomes known to the page now, when the other novel is open.
  // The release returns after a frame, so a wrong change would be visible below.
  await release();
  expect(await page.$('aside ::-p-text(Of salt)')).not.toBeNull();
  await backToText();
});

test('a question that is written while a reply comes, with a look at the notes in between, is asked whole', async () => {
  await beginWith('Nothing.');
  Object.assign(models.setting, { pace: 20, play: () => ({ text: ANSWER.repeat(100) }) });
  await say('Who was it?');
  await page.waitForSelector('article [role=status]');
  await page.keyboard.type('And ');
  // Enter sends nothing while the reply comes and leaves 'And ' in the field. With 'when?' typed
  // after the look at the notes, the question is 'And when?'.
  await page.keyboard.press('Enter');
  await pressTab('Note Book');
  await pressTab('Chat');
  await page.keyboard.type('when?');
  await pressText('Stop');
  await isOver();
  await press('Send chat message');
  await page.waitForSelector('article::-p-text(And when?)');
  // The new question gets the same endless answer, which would otherwise run on into the next
  // test.
  await pressText('Stop');
  await isOver();
});

test('a reply that fails says why, and comes when it is asked for again', async () => {
  await beginWith('Nothing.');
  models.setting.play = () => ({ refusal: { status: 500, message: 'Out of breath.' } });
  await say('Who was it?');
  await page.waitForFunction(() => document.body.textContent.includes('The last reply failed'));
  await isOver();
  // The failure is told in the chat itself, and must not be announced a second time in a passing
  // notice.
  expect(await page.$('.MuiSnackbar-root')).toBeNull();
  models.setting.play = () => ({ text: 'The keeper.' });
  await pressText('Retry');
  await page.waitForFunction(() =>
    document.querySelector('[role=feed]')?.textContent?.includes('The keeper.'),
  );
  await page.waitForFunction(() => !document.body.textContent.includes('The last reply failed'));
  // Retry answers the question that is there: it is stored once, and the failed attempt has left
  // no message between it and the reply.
  expect((await stored()).map(({ content }) => content).slice(-2)).toEqual(['Who was it?', 'The keeper.']);
});

test('without a connection the chat leads to where one is made', async () => {
  await beginWith('Nothing.');
  const { data: connections } = (await running.call('llmProviders.list')) as { data: { id: string }[] };
  // Switches all of them, since one connection left on could still answer.
  const switchAll = (enabled: boolean) =>
    Promise.all(connections.map(({ id }) => running.call('llmProviders.update', id, { enabled })));
  await switchAll(false);
  await say('Who was it?');
  await page.waitForFunction(() =>
    document.body.textContent.includes('Switch one on under “Manage providers”'),
  );
  // Beside two buttons the reason would be a column of single words.
  const roomForReason = await page.$eval(
    'aside [role=alert]',
    (alert) => alert.querySelector('.MuiAlert-message')!.clientWidth / alert.clientWidth,
  );
  expect(roomForReason).toBeGreaterThan(0.6);
  await page.locator('aside [role=alert] button::-p-text(Manage providers)').click();
  await page.waitForSelector('[role=dialog] ::-p-text(Your connections)');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // Needed for the retry and for the tests that follow, which use the same connection.
  await switchAll(true);
  await pressText('Retry');
  await rows(4);
});

test('a question that is deleted takes the failure of its reply along', async () => {
  await beginWith('Nothing.');
  models.setting.play = () => ({ refusal: { status: 500, message: 'Out of breath.' } });
  await say('Who was it?');
  await page.waitForFunction(() => document.body.textContent.includes('The last reply failed'));
  // The first exchange and the failed question make three; the failure itself is no row.
  await rows(3);
  await page.locator('article:last-of-type').hover();
  await page.locator('article:last-of-type [aria-label="Delete from here"]').click();
  await page.locator('[role=dialog] button::-p-text(Delete from here)').click();
  await rows(2);
  await page.waitForFunction(() => !document.body.textContent.includes('The last reply failed'));
});

test('a word is found across its formatting, and Escape leaves the talk as it was', async () => {
  await beginWith('The **light**house, and a light.');
  // Classes are left out of the comparison, so that it is about the elements, their text and their
  // other attributes.
  const drawn = () => page.$eval('[role=feed]', (feed) => feed.innerHTML.replace(/ class="[^"]*"/g, ''));
  const marks = () =>
    page.$$eval('mark', (all) =>
      all.map(({ textContent, dataset }) => `${textContent} ${dataset.chatSearchActive}`),
    );
  // Until then its buttons wait for the page to read it.
  await page.waitForSelector('article:last-of-type [aria-label="Message info"]:enabled');
  // Taken once the buttons are enabled, since that alone would change the markup and spoil the
  // comparison at the end.
  const before = await drawn();
  await press('Search chat');
  await page.keyboard.type('lighthouse');
  // The bold part ends in the middle of the word, so one find needs two marks, and both are
  // active. The later 'light' is no find.
  await eventually(async () => expect(await marks()).toEqual(['light true', 'house true']));
  await page.keyboard.press('Escape');
  await eventually(async () => expect(await drawn()).toBe(before));
});

test('a chat moves to a window of its own in the middle of a reply, and back', async () => {
  await beginWith('Nothing.');
  Object.assign(models.setting, { pace: 20, play: () => ({ text: ANSWER }) });
  await say('Tell me all.');
  await page.waitForFunction(() => document.querySelector('article [role=status]'));
  await press('Open chat in separate window');
  await eventually(async () => expect(await running.windows()).toHaveLength(2));
  // The main window is the first in the list and the one just opened the second.
  const window = (await running.windows())[1]!;
  window.setDefaultTimeout(patience);
  await window.waitForFunction(() => document.body.textContent.includes('heard 59 times'));
  // The main window has to let go of the chat while the other shows it, or it would stand in both.
  expect(await page.$eval('aside', ({ textContent }) => textContent?.includes('Tell me all.'))).toBe(false);
  await isOver(window);
  await window.setViewport({ width: 420, height: 500 });
  // The page may be no wider than the narrow window, so nothing has to be scrolled sideways.
  await eventually(async () =>
    expect(await window.evaluate(() => document.documentElement.scrollWidth)).toBeLessThanOrEqual(420),
  );

  await press('Merge chat back to the main window', window);
  await eventually(async () => expect(await running.windows()).toHaveLength(1));
  await page.waitForFunction(() =>
    document.querySelector('[role=feed]')?.textContent?.includes('heard 59 times'),
  );
});

test('a reply is stopped in the window to which its chat has moved, and a link leads there', async () => {
  await beginWith('Nothing.');
  // The model still answers when the window has come, however busy the machine is.
  const endless = ANSWER.repeat(100);
  Object.assign(models.setting, { pace: 20, play: () => ({ text: endless }) });
  await say('Tell me less.');
  await page.waitForFunction(() => document.querySelector('article [role=status]'));
  await press('Open chat in separate window');
  await eventually(async () => expect(await running.windows()).toHaveLength(2));
  const window = (await running.windows())[1]!;
  // The reply was asked for in the main window, so the stop has to reach it from another one.
  await window.locator('button::-p-text(Stop)').click();
  await isOver(window);
  expect((await stored()).at(-1)!.content.length).toBeLessThan(endless.length);
  // A reply that the writer has stopped is no failure, and the window that asked must not report
  // one.
  expect(await page.$('[role=alert]::-p-text(aborted)')).toBeNull();

  const focus = vi.spyOn(running.program.desktop.windows[1]!, 'focus');
  // The last part of the window's path is the id of its chat.
  const conversationId = window.url().split('/').at(-1);
  await page.evaluate((link) => {
    location.hash = link;
  }, `#/novels/novel/chats?conversationId=${conversationId}`);
  // The link is opened in the main window, but the chat has its own, so that window is brought
  // forward.
  await eventually(() => expect(focus).toHaveBeenCalled());
  await press('Merge chat back to the main window', window);
  await eventually(async () => expect(await running.windows()).toHaveLength(1));
});

test('questions that wait for their model when the page goes away stand in their chats, and can be asked again', async () => {
  await beginWith('Nothing.');
  Object.assign(models.setting, { pace: 20, play: () => ({ text: ANSWER.repeat(100) }) });
  await say('Tell me all.');
  await page.waitForFunction(() => document.querySelector('article [role=status]'));
  // Within this test the name hides the helper that lists the novel's chats.
  const chats: { id: string; question: string }[] = [];
  for (const question of ['Who rang it?', 'And when?']) {
    await press('Create new chat');
    await page.waitForSelector('article', { hidden: true });
    await say(question);
    // The question and the place for its reply make two rows, although the model is still busy
    // with the first chat.
    await rows(2);
    const id = await page.$eval(
      'aside [data-chat]:not([data-chat=new])',
      (chat) => chat.getAttribute('data-chat')!,
    );
    chats.push({ id, question });
  }
  await page.evaluate(() => {
    document.body.id = 'former';
    // The running reply and the waiting questions end with the page. The timer lets the call
    // return first, and the id on the body tells the old page from the new.
    setTimeout(() => location.reload());
  });
  await page.waitForSelector('body:not(#former) aside [role=tab]');
  await pressTab('Chat');
  Object.assign(models.setting, { pace: 0, play: () => ({ text: 'The ferryman, at night.' }) });
  for (const { id, question } of chats) {
    await openChat({ id });
    await page.waitForSelector(`aside article::-p-text(${question})`);
    // Just the question is stored, without an empty reply beside it; the retry then brings the
    // second row.
    await rows(1);
    await pressText('Retry');
    await page.waitForSelector('aside article::-p-text(The ferryman, at night.)');
    await isOver();
    await rows(2);
  }
  await backToText();
});

test('a question that waits goes with its chat, and nobody hears of it again', async () => {
  await beginWith('Nothing.');
  Object.assign(models.setting, { pace: 20, play: () => ({ text: ANSWER.repeat(100) }) });
  await say('Tell me all.');
  await page.waitForFunction(() => document.querySelector('article [role=status]'));
  // Taken before the next chat is made, while the one with the running reply is still the newest.
  const [talking] = await chats();
  await press('Create new chat');
  await page.waitForSelector('article', { hidden: true });
  await say('Who rang it?');
  await rows(2);
  await page.locator('aside [aria-label^="Delete chat"]').click();
  await page.locator('[role=dialog] button::-p-text(Delete chat)').click();
  await page.waitForSelector('article', { hidden: true });
  Object.assign(models.setting, { pace: 0, play: () => ({ text: 'The ferryman.' }) });
  await openChat(talking!);
  // Frees the model, so that whatever still waits for it would have its turn now.
  await pressText('Stop');
  await isOver();
  // The turn of the one that is gone would have come before this one's.
  await say('And when?');
  await page.waitForSelector('article::-p-text(The ferryman.)');
  await isOver();
  expect(await page.$('[role=alert]::-p-text(not found)')).toBeNull();
  await backToText();
});

test('a double click copies a chat once', async () => {
  await beginWith('Nothing.');
  const before = (await chats()).length;
  await page.locator('aside [aria-label^="Clone chat"]').click({ count: 2 });
  // The copy is known by its title, which is shown once the page has changed over to it.
  await page.waitForSelector('aside [role=combobox]::-p-text((Copy))');
  expect(await chats()).toHaveLength(before + 1);
});

test('a question that is sent with a double click is answered, not stopped', async () => {
  await beginWith('Nothing.');
  // Trimmed because the drawn text has no space at its end, and the two are compared exactly.
  const answer = 'Then the bell was heard. '.repeat(10).trim();
  Object.assign(models.setting, { pace: 30, play: () => ({ text: answer }) });
  await page.locator('aside [role=textbox]').click();
  await page.keyboard.type('And then?');
  // The first click sends, and Stop then takes the place of the button. The delay holds the mouse
  // down for a moment, which gives the page time for that change, so the rest of the double click
  // could hit Stop.
  await page.locator('aside [aria-label="Send chat message"]').click({ count: 2, delay: 100 });
  await rows(4);
  await isOver();
  // The whole answer must be there; a stopped reply would be shorter.
  expect(await lastText()).toBe(answer);
});

test('entries that are pinned one right after the other all stay pinned', async () => {
  for (const name of ['Mara', 'Old Tom', 'The Weir'])
    await running.call('loreEntries.create', { novelId: 'novel', name, type: 'other' });
  await beginWith('Nothing.');
  await press('Attach story context');
  const pins = '[role=dialog] [aria-label^="Pin "]';
  await page.waitForFunction((all) => document.querySelectorAll(all).length === 3, {}, pins);
  // The three clicks come in one go, with no wait for an answer between them. Were each pin added
  // to the list as it was before the first, just one would be left at the end.
  await page.$$eval(pins, (all) => {
    for (const pin of all as HTMLElement[]) pin.click();
  });
  await page.waitForFunction(
    () => document.querySelectorAll('[role=dialog] [aria-label^="Unpin "]').length === 3,
  );
  expect((await chats())[0]!.permanentAttachments).toHaveLength(3);
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });

  // A click that unpins an entry leaves the focus in the field.
  await page.locator('aside [role=textbox]').click();
  await page.keyboard.type('And');
  await press('Unpin attachment Mara');
  // Once it is unpinned, the entry can be taken off altogether. The pinned ones have no such icon,
  // so none is left afterwards.
  await page.locator('aside .MuiChip-deleteIcon').click();
  await page.waitForSelector('aside .MuiChip-deleteIcon', { hidden: true });
  // Again without a click, so 'And' becomes 'And then?' if the focus has stayed in the field
  // through both clicks.
  await page.keyboard.type(' then?');
  expect(await page.$eval('aside [role=textbox]', ({ textContent }) => textContent)).toBe('And then?');
});

test('a double click begins one chat', async () => {
  const goTo = (path: string) =>
    page.evaluate((hash) => {
      location.hash = hash;
    }, `#/novels/novel/${path}`);
  await goTo('chats');
  const before = (await chats()).length;
  // On this page the button stores a chat at once, with no question asked, so a second click could
  // make another.
  await page.locator('header [aria-label="Create new chat"]').click({ count: 2 });
  // The page has asked for all that it wants.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(resolve)));
  await eventually(async () => expect((await chats()).length).toBeGreaterThan(before));
  const [begun, ...others] = await chats();
  // The newest is the one just begun; if the rest are as many as before, there was one and no
  // more.
  expect(others).toHaveLength(before);
  // Removes the empty chat, so that the test after this one opens a talk with messages in it.
  await running.call('chat.deleteConversation', { conversationId: begun!.id });
  await goTo('manuscript');
});

test.each([
  ['light', 'en'],
  ['dark', 'en'],
  ['light', 'uk'],
])('a talk can be read and reached (%s, %s)', async (theme, locale) => {
  await page.evaluate(
    (settings) => {
      // The settings are written as JSON under the names by which the page reads them when it
      // starts, so they take effect with the reload.
      for (const [name, value] of Object.entries(settings))
        localStorage.setItem(`RaStore.${name}`, JSON.stringify(value));
      document.body.id = 'former';
      setTimeout(() => location.reload());
    },
    { theme, locale },
  );
  await page.waitForSelector('body:not(#former) aside [role=tab]');
  // Found by its id, because the labels that the other tests go by change with the language.
  await page.locator('#sidebar-tab-2').click();
  await page.waitForSelector('article');
  // The inspection has to see the page at rest, not in the middle of drawing or moving.
  await untilCalm(page);
  expect(await inspectPage(page)).toEqual([]);
});
