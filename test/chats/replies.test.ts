/*
 * These tests drive a chat in a browser page of a running program, while `models.setting` decides
 * what the model answers and how fast. A typical test begins a chat, asks or regenerates, waits
 * for the page to catch up and then compares it with the messages the program has stored. Page,
 * program and model settings are shared, and the first three tests use a long chat that is already
 * there, so their order matters. Races are provoked on purpose: requests or answers on one channel
 * are held back while the writer goes on clicking or typing. Checks that something does not happen
 * come after a wait, as they would otherwise pass too early.
 */
import { expect, test, vi } from 'vitest';
import { chat } from '#shared/channels/chat';
import type { ChatConversation } from '#shared/records/chat';
import type { Note } from '#shared/records/notes';
import { delayAnswer, delayRequest } from '../support/delayed-requests';
import type { Play } from '../support/models';
import { deferred, eventually, holdsText, patience } from '../support/waiting';
import {
  ANSWER,
  ask,
  beginChat,
  chats,
  click,
  clickTab,
  clickText,
  distanceToEnd,
  editedReply,
  holdFirstAnswer,
  lastMessageText,
  models,
  page,
  program,
  regenerate,
  shortDelay,
  startOnce,
  storedMessages,
  topOf,
  untilMessages,
  untilReplied,
} from './chat';

startOnce();

test('a growing reply does not render the other messages of a long chat again', async () => {
  // The long chat must be complete before the observer starts, because a row that arrives later
  // would be missing from `before` and its changes would not count.
  await untilMessages(80);
  await page.evaluate(() => {
    // The last row is left out, so it may change when the new question takes its place as the end
    // of the chat.
    const before = new Set([...document.querySelectorAll('article')].slice(0, -1));
    const touched = new Set<Element>();
    // The set goes onto `window` because the check at the end of the test is a separate call into
    // the page and can reach it only through a global. The observer keeps adding to the same set
    // until then.
    Object.assign(window, { touched });
    new MutationObserver((changes) => {
      for (const { target } of changes) {
        // With `characterData` the target is a text node, which has no `closest`, so the search
        // for the row starts at its parent. Rows added after the start, such as the growing reply,
        // are not in `before` and are ignored.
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
  await ask('What was heard?');
  await page.waitForFunction(() => document.body.textContent.includes('heard 40 times'));
  // This looks at the scroll position once the fortieth count is shown, so the view has to follow
  // the text as it grows and not just jump down when the reply ends.
  await eventually(async () => expect(await distanceToEnd()).toBeLessThan(24));
  await untilReplied();
  await eventually(async () => expect((await storedMessages()).at(-1)!.content).toBe(ANSWER));
  expect(await lastMessageText()).toContain('heard 59 times.');
  expect(await page.evaluate(() => (window as unknown as { touched: Set<Element> }).touched.size)).toBe(0);
});

test('a growing reply does not scroll the chat while the writer reads further up, and a stopped one keeps its text', async () => {
  // Counting from 0 to 899 makes progress readable from the text. ` 200 ` with both its spaces is
  // complete after 694 of the 3489 characters, so the reply has grown a lot but is far from its
  // end.
  const answer = Array.from({ length: 900 }, (_, number) => `${number}`).join(' ');
  Object.assign(models.setting, { pace: 20, play: () => ({ text: answer }) });
  await ask('And then?');
  await page.waitForSelector('article [role=status]');
  await page.$$eval('article', (all) => all.at(-6)!.scrollIntoView({ block: 'center' }));
  // The position is taken after the scroll up and while the reply is still short, so that the
  // growth up to 200 lies between this measurement and the next.
  const top = await topOf('What about night 77?');
  await page.waitForFunction(() =>
    document.querySelector('article:last-child')!.textContent.includes(' 200 '),
  );
  // With a precision of 0, `toBeCloseTo` accepts a difference of less than 0.5, which allows for
  // rounding but not for a scroll by a line.
  expect(await topOf('What about night 77?')).toBeCloseTo(top!, 0);

  await clickText('Stop');
  await untilReplied();
  const kept = (await storedMessages()).at(-1)!.content;
  // The whole answer would also pass `startsWith`, so the length has to show that the stop really
  // cut it short.
  expect(answer.startsWith(kept) && kept.length < answer.length).toBe(true);
  // A stop can fall right after a space, which the stored text keeps, hence the `trim` before the
  // comparison with the page.
  await eventually(async () => expect(await lastMessageText()).toBe(kept.trim()));
  expect(await topOf('What about night 77?')).toBeCloseTo(top!, 0);
});

test('sending a question scrolls to the end of the chat, which then follows the reply', async () => {
  Object.assign(models.setting, { pace: 2, play: () => ({ text: ANSWER }) });
  await page.$$eval('article', (all) => all.at(-6)!.scrollIntoView({ block: 'center' }));
  // Unless the view is really away from the end first, the last check would pass even if sending a
  // question scrolled nothing.
  await eventually(async () => expect(await distanceToEnd()).toBeGreaterThan(200));
  await ask('Who was the keeper?');
  await untilReplied();
  await eventually(async () => expect(await distanceToEnd()).toBeLessThan(24));
});

test('a reply continues while another tab is open', async () => {
  Object.assign(models.setting, { pace: 2, play: () => ({ text: ANSWER }) });
  await click('Create new chat');
  await ask('Once more, please.');
  await page.waitForFunction(() => document.querySelector('article [role=status]'));
  await clickTab('Note Book');
  // Waiting until no message is left in the page proves that the chat view is gone while the reply
  // runs. The end of the text must then turn up after the return.
  await page.waitForSelector('article', { hidden: true });
  await clickTab('Chat');
  await page.waitForFunction(() => document.body.textContent.includes('heard 59 times'));
  await untilReplied();
  // One question and one reply make two messages, so coming back to the tab must not have added
  // another.
  await untilMessages(2);
});

test('the hover text of the AI status tells that a reply has ended', async () => {
  Object.assign(models.setting, { pace: 20, play: () => ({ text: ANSWER }) });
  // No chat is begun here, so the question goes to the chat that is open at this point.
  await ask('How often?');
  await page.hover('[data-testid=app-state-indicator]');
  await page.waitForSelector('[role=tooltip] ::-p-text(1 running)');
  // The pointer does not move again, so the tooltip that is already open has to change its own
  // text from running to idle.
  models.setting.pace = 0;
  await page.waitForSelector('[role=tooltip] ::-p-text(AI idle)');
});

test('switching between three answers by keyboard keeps the focus and the scroll position', async () => {
  await beginChat('The first answer.');
  await regenerate('The second answer.');
  await regenerate('The third answer.');
  await page.waitForFunction(() => document.body.textContent.includes('Branch 3 of 3'));
  // The answer to the first step is held back until both steps are made. Released late, it must
  // not bring the second answer back over the first one.
  const answerFirstStep = holdFirstAnswer(chat.setActiveBranch.channel);
  await page.focus('[data-step="-1"]');
  const place = () => page.$eval('[data-testid=chat-branch-nav]', (nav) => nav.getBoundingClientRect().top);
  // The steps lead from the third answer to the second and then to the first. Waiting for each
  // text makes sure that the second Enter is a step from the second answer.
  for (const shown of ['The second answer.', 'The first answer.']) {
    await page.keyboard.press('Enter');
    await page.waitForFunction((text) => document.body.textContent.includes(text), {}, shown);
  }
  await answerFirstStep();
  // At the first answer there is no further step back, and a button that gets disabled can lose
  // the focus. The Tab below depends on it too: it has to go from this button to the one that
  // leads forward.
  expect(await page.evaluate(() => document.activeElement?.getAttribute('aria-label'))).toBe(
    'Previous branch',
  );
  const low = await place();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.body.textContent.includes('The second answer.'));
  expect(await place()).toBeLessThanOrEqual(low);
  expect((await storedMessages()).at(-1)!.content).toBe('The second answer.');
});

test('the button for the previous answer keeps the focus even if the list of answers loads late', async () => {
  await beginChat('The first answer.');
  await regenerate('The second answer.');
  await page.focus('[data-step="-1"]');
  // The delay is set up after both answers exist, so it affects the step itself and not the
  // preparation.
  delayRequest(program, chat.listBranchSlots.channel, shortDelay);
  await page.keyboard.press('Enter');
  await page.waitForFunction(() => document.body.textContent.includes('The first answer.'));
  expect(await page.evaluate(() => document.activeElement?.getAttribute('data-step'))).toBe('-1');
});

test('two quick steps lead from the third answer to the first, even if the second one loads late', async () => {
  await beginChat('The first answer.');
  await regenerate('The second answer.');
  await regenerate('The third answer.');
  await page.waitForFunction(() => document.body.textContent.includes('Branch 3 of 3'));
  // A promise that is released by hand keeps the messages from loading until both presses are
  // done, whatever the speed of the machine. If the second step were counted from the third
  // answer, which is still loaded, it would end at the second instead of the first.
  const [isReached, letGo] = deferred();
  delayRequest(program, chat.listMessages.channel, () => isReached);
  await page.focus('[data-step="-1"]');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Enter');
  letGo();
  await page.waitForSelector('article::-p-text(The first answer.)');
});

test('an edit that begins right after a step to another answer is for that one, even if it loads late', async () => {
  await beginChat('The first answer.');
  await regenerate('The second answer.');
  delayRequest(program, chat.listMessages.channel, shortDelay);
  await click('Previous branch');
  // The editor is opened while the messages of the first answer are still on their way. Had it
  // taken the text shown before, the field would hold "The second answer. Or was it?".
  await click('Edit this reply');
  await page.keyboard.type(' Or was it?');
  await holdsText(page, editedReply, 'The first answer. Or was it?');
  await clickText('Save');
  await eventually(async () =>
    expect((await storedMessages()).at(-1)!.content).toBe('The first answer. Or was it?'),
  );
});

test('a new reply stays in the chat until the branch that the writer has chosen meanwhile is loaded', async () => {
  await beginChat('The first answer.');
  delayAnswer(program, chat.listMessages.channel, shortDelay);
  await regenerate('The second answer.');
  const shown = await page.evaluate(async () => {
    const lastText = () => [...document.querySelectorAll('[data-chat-message-content]')].at(-1)!.textContent;
    // A set keeps its entries in the order in which they came and drops repeats, so it records the
    // sequence of different last messages. Any text shown in between, such as the question alone,
    // would be a third entry and fail the comparison.
    const texts = new Set([lastText()]);
    // Clicking inside the page lets the sampling begin with the very next frame, where a separate
    // click from the test could miss a short flicker.
    document.querySelector<HTMLElement>('[data-step="-1"]')!.click();
    while (!texts.has('The first answer.')) {
      await new Promise(requestAnimationFrame);
      texts.add(lastText());
    }
    return [...texts];
  });
  expect(shown).toEqual(['The second answer.', 'The first answer.']);
});

test('a new answer is shown even if the page is still reading the chat for the branch chosen before', async () => {
  await beginChat('The first answer.');
  await regenerate('The second answer.');
  // The reading of the chat that belongs to the step back is held until the third answer exists.
  // Its outdated result then arrives last and must not replace the new answer.
  const answerReading = holdFirstAnswer(chat.getConversation.channel);
  await click('Previous branch');
  await page.waitForSelector('article::-p-text(The first answer.)');
  await regenerate('The third answer.');
  await answerReading();
  expect(await lastMessageText()).toBe('The third answer.');
});

test('a finished reply is announced to screen readers, and the next question can be typed at once', async () => {
  models.setting.pace = 20;
  await beginChat('The bell rang over the water. '.repeat(5));
  await page.waitForSelector('[role=status]::-p-text(Assistant has replied.)');
  models.setting.pace = 0;
  // Nothing clicks on the field first, so the text arrives there only if the focus is in it
  // already. The Enter then makes four messages out of two.
  await page.keyboard.type('And who rang it?');
  await page.keyboard.press('Enter');
  await untilMessages(4);
});

test('the editor of a new reply contains its whole text even if the stored messages load late', async () => {
  const line = delayRequest(program, chat.listMessages.channel, shortDelay);
  await beginChat('The first answer.');
  await click('Edit this reply');
  await page.keyboard.type(' Or was it?');
  await holdsText(page, editedReply, 'The first answer. Or was it?');
  // The delay has to cover the opening of the editor and the typing. It ends here, before saving.
  line.mockRestore();
  await clickText('Save');
  await page.waitForSelector('article::-p-text(Or was it?)');
});

test('a failed reply shows an error in the chat, and Retry repeats the question', async () => {
  await beginChat('Nothing.');
  models.setting.play = () => ({ refusal: { status: 500, message: 'Out of breath.' } });
  await ask('Who was it?');
  await page.waitForFunction(() => document.body.textContent.includes('The last reply failed'));
  await untilReplied();
  expect(await page.$('.MuiSnackbar-root')).toBeNull();
  models.setting.play = () => ({ text: 'The keeper.' });
  await clickText('Retry');
  // Typing starts right after the click on Retry, so the focus has to move to the field by itself,
  // and the draft must survive the arrival of the reply.
  await page.keyboard.type('And why?');
  await page.waitForFunction(() =>
    document.querySelector('[role=feed]')?.textContent?.includes('The keeper.'),
  );
  await holdsText(page, 'aside [role=textbox]', 'And why?');
  await page.waitForFunction(() => !document.body.textContent.includes('The last reply failed'));
  // The question appears just before its answer, which shows that Retry put no second copy of it
  // between them.
  expect((await storedMessages()).map(({ content }) => content).slice(-2)).toEqual([
    'Who was it?',
    'The keeper.',
  ]);
  await page.keyboard.press('Enter');
  await untilMessages(6);
});

test('a reply is announced even if its new chat loads late, but not a new answer that fails', async () => {
  const delay = delayRequest(program, chat.listMessages.channel, shortDelay);
  await beginChat('Nothing.');
  const announced = () =>
    page.$$eval('aside [role=status]', (all) => all.map(({ textContent }) => textContent));
  await eventually(async () => expect(await announced()).toContain('Assistant has replied.'));
  delay.mockRestore();
  models.setting.play = () => ({ refusal: { status: 500, message: 'Out of breath.' } });
  await click('Regenerate response');
  await page.waitForSelector('aside [role=alert]::-p-text(The last reply failed)');
  await untilReplied();
  // The absence of the announcement means something only once the failure is over. The count stays
  // at two, as the failed new answer belongs to the same question.
  await untilMessages(2);
  expect(await announced()).not.toContain('Assistant has replied.');
});

test('the error of a failed new answer is shown once: below its question if that is the last one, otherwise in a notice', async () => {
  await beginChat('Nothing.');
  await ask('Who was it?');
  await untilMessages(4);
  await untilReplied();
  models.setting.play = () => ({ refusal: { status: 500, message: 'Out of breath.' } });
  await click('Regenerate response');
  await page.waitForSelector('aside [role=alert]::-p-text(The last reply failed)');
  // A notice might come a little after the error in the chat, so it gets some time before the test
  // states that there is none.
  await shortDelay();
  expect(await page.$('.MuiSnackbar-root')).toBeNull();
  // The rows alternate between question and answer, so the second one is the first answer. Its
  // question is not the last, which is why the error now belongs in a notice and the earlier one
  // below the chat has to go.
  const [, firstAnswer] = await page.$$('article');
  await firstAnswer!.hover();
  await click('Regenerate response');
  await page.waitForSelector('.MuiSnackbar-root ::-p-text(Out of breath.)');
  expect(await page.$('aside [role=alert]')).toBeNull();
  await untilMessages(4);
});

test('Retry asks the model that was chosen after the failure', async () => {
  await beginChat('Nothing.');
  // Only `model-b` answers, so the text can appear only if Retry uses the current model of the
  // chat and not the one that failed.
  models.setting.play = ({ model }) =>
    model === 'model-b' ? { text: 'The keeper.' } : { refusal: { status: 404, message: 'No such model.' } };
  await ask('Who was it?');
  await page.waitForSelector('aside [role=alert]::-p-text(The last reply failed)');
  const [{ id: conversationId, providerConnectionId }] = (await chats()) as [ChatConversation];
  const choice = { providerId: providerConnectionId, modelId: 'model-b', enabled: true };
  await program.call('llmProviderModelAvailability.upsert', choice);
  const data = { providerConnectionId, modelId: 'model-b' };
  await program.call('chat.updateConversation', { conversationId, data });
  // The model was changed through the program and not in the page, so the test waits until the
  // page shows it before it clicks Retry.
  await page.waitForSelector('aside ::-p-text(model-b)');
  await clickText('Retry');
  await page.waitForSelector('aside article::-p-text(The keeper.)');
});

test('a failed reply that is retried twice from the list of jobs is answered once', async () => {
  await beginChat('Nothing.');
  models.setting.play = () => ({ refusal: { status: 500, message: 'Out of breath.' } });
  await ask('Who was it?');
  await page.waitForSelector('aside [role=alert]::-p-text(The last reply failed)');
  // The slow pace keeps the first retry running while the second is pressed.
  Object.assign(models.setting, { pace: 100, play: () => ({ text: 'The keeper did it.' }) });
  await page.locator('[data-testid=app-state-indicator]').click();
  const retry = () => page.locator('[data-ai-job-status=failed] button::-p-text(Retry)').click();
  await retry();
  await page.waitForSelector('[data-ai-job-status=running]');
  // The failed job still offers its Retry button although its repetition is running, and pressing
  // it again must not lead to a second answer. Two answers in a row would show up as the last two
  // messages.
  await retry();
  await page.waitForSelector('[data-ai-job-status=running]', { hidden: true });
  await page.keyboard.press('Escape');
  await untilReplied();
  expect((await storedMessages()).map(({ content }) => content).slice(-2)).toEqual([
    'Who was it?',
    'The keeper did it.',
  ]);
});

test('an answer that failed halfway is replaced by that of Retry, and can still be read', async () => {
  await beginChat('Nothing.');
  Object.assign(models.setting, { fault: 'cut', play: () => ({ text: 'Once upon a time.' }) });
  await ask('Tell me.');
  await page.waitForSelector('aside [role=alert]::-p-text(The last reply failed)');
  // The part that arrived before the cut counts as a message, so there are four. There are still
  // four after Retry, because the new answer takes its place as another branch and is not added
  // below.
  await untilMessages(4);
  models.setting.fault = null;
  await clickText('Retry');
  await page.waitForSelector('aside article::-p-text(Once upon a time.)');
  await untilReplied();
  await untilMessages(4);
  await click('Previous branch');
  // The earlier branch holds just the beginning, so the full sentence has to disappear while the
  // text still starts with "Once".
  await page.waitForFunction(() => !document.body.textContent.includes('Once upon a time.'));
  expect(await lastMessageText()).toMatch(/^Once/);
});

test('a reply that holds only reasoning has failed, and the view follows that of Retry', async () => {
  await beginChat('Nothing.');
  models.setting.play = () => ({ reasoning: 'Who was it? '.repeat(9) });
  await ask('Who was it?');
  await page.waitForSelector('aside [role=alert]::-p-text(The model has written nothing)');
  models.setting.play = () => ({ text: 'The keeper.' });
  await clickText('Retry');
  await page.waitForSelector('aside article::-p-text(The keeper.)');
  await untilReplied();
  // The position is measured after a pause, so that a late change of the layout that moves the
  // view away from the end would be noticed.
  await shortDelay();
  expect(await distanceToEnd()).toBeLessThan(24);
});

test('the chat warns that a service has cut the prompt', async () => {
  await beginChat('Nothing.');
  const [{ id: conversationId, activeBranchId: branchId }] = (await chats()) as [ChatConversation];
  const text = 'The bell rang over the water. '.repeat(900);
  // The text has 27,000 characters (30 times 900) and is sent through the program, which spares
  // the test from typing it key by key.
  await program.call('chat.sendMessage', { conversationId, branchId, text }, {});
  await page.waitForSelector('aside ::-p-text(The model could not read everything.)');
});

test('Retry continues a failed reply that has changed the story, and one undo takes all of its changes back', async () => {
  await beginChat('Nothing.');
  const calls = (name: string) => ({ calls: [{ name: 'create_note', arguments: { name } }] });
  const fail = { refusal: { status: 429, message: 'Too fast.' } };
  /** Makes the two notes that it was asked for, one after the other, as far as it does not know of them. */
  const play =
    (isWorking: boolean): Play =>
    ({ messages }) => {
      // The quotation marks and the capital letter matter: the question itself speaks of the bell
      // and the rope, and it must not pass for a note that was already made.
      const made = (name: string) => messages.some(({ content }) => content.includes(`"${name}"`));
      if (!made('Bell')) return calls('Bell');
      // The failure comes after the check for the first note, so the reply has already changed the
      // story when it fails. A working model that sees this note goes straight on to the second.
      if (!isWorking) return fail;
      return made('Rope') ? { text: 'Both are noted.' } : calls('Rope');
    };
  models.setting.play = play(false);
  await ask('Note the bell and the rope.');
  await page.waitForSelector('aside [role=alert]::-p-text(The last reply failed)');
  const notes = async () => {
    const { data } = (await program.call('notes.getList', { filter: { novelId: 'novel' } })) as {
      data: Note[];
    };
    return data.map(({ name }) => name).filter((name) => name === 'Bell' || name === 'Rope');
  };
  await clickText('Retry');
  // The error of the first attempt may still be visible right after the click. Without the pause,
  // the next wait could be met by that old alert.
  await shortDelay();
  await page.waitForSelector('aside [role=alert]::-p-text(The last reply failed)');
  // After two failed attempts there is still one note, so Retry continued from the first change
  // and did not repeat it.
  expect(await notes()).toEqual(['Bell']);
  models.setting.play = play(true);
  await page.locator('[data-testid=app-state-indicator]').click();
  const retryInList = () => page.locator('[data-ai-job-status=failed] button::-p-text(Retry)').click();
  await retryInList();
  await page.waitForSelector('aside article::-p-text(Both are noted.)');
  await untilReplied();
  // Another answer to the same question knows of the notes too.
  await retryInList();
  await page.waitForSelector('aside ::-p-text(Branch 2 of 2)');
  await untilReplied();
  await page.keyboard.press('Escape');
  // Sorting makes the comparison independent of the order of the list. One note of each name also
  // shows that the second answer created no copies.
  expect((await notes()).sort()).toEqual(['Bell', 'Rope']);
  // The two notes come from different attempts, the first before the failure and the second after
  // a retry, yet a single undo has to remove both.
  await program.call('undoHistory.undo', { novelId: 'novel' });
  expect(await notes()).toEqual([]);
});

test('without a connection the chat explains the problem and links to the providers', async () => {
  await beginChat('Nothing.');
  const { data: connections } = (await program.call('llmProviders.list')) as { data: { id: string }[] };
  const switchAll = (enabled: boolean) =>
    Promise.all(connections.map(({ id }) => program.call('llmProviders.update', id, { enabled })));
  await switchAll(false);
  await ask('Who was it?');
  await page.waitForFunction(() =>
    document.body.textContent.includes('Switch one on under “Manage providers”'),
  );
  // The message must not be squeezed by the buttons beside it.
  const roomForReason = await page.$eval(
    'aside [role=alert]',
    (alert) => alert.querySelector('.MuiAlert-message')!.clientWidth / alert.clientWidth,
  );
  expect(roomForReason).toBeGreaterThan(0.6);
  await page.locator('aside [role=alert] button::-p-text(Manage providers)').click();
  await page.waitForSelector('[role=dialog] ::-p-text(Your connections)');
  await page.keyboard.press('Escape');
  // An open dialog would lie over the chat, so it has to be gone before the click on Retry.
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await switchAll(true);
  await clickText('Retry');
  await untilMessages(4);
});

test('a chat can move to its own window during a reply, and back', async () => {
  await beginChat('Nothing.');
  Object.assign(models.setting, { pace: 20, play: () => ({ text: ANSWER }) });
  await ask('Tell me all.');
  await page.waitForFunction(() => document.querySelector('article [role=status]'));
  await click('Open chat in separate window');
  await eventually(async () => expect(await program.windows()).toHaveLength(2));
  const window = (await program.windows())[1]!;
  // The default timeout belongs to a single page, so the new window needs its own.
  window.setDefaultTimeout(patience);
  await window.waitForFunction(() => document.body.textContent.includes('heard 59 times'));
  expect(await page.$eval('aside', ({ textContent }) => textContent?.includes('Tell me all.'))).toBe(false);
  await untilReplied(window);
  await window.setViewport({ width: 420, height: 500 });
  // A document wider than the window of 420 would have to be scrolled sideways, so its width must
  // not exceed that.
  await eventually(async () =>
    expect(await window.evaluate(() => document.documentElement.scrollWidth)).toBeLessThanOrEqual(420),
  );

  await click('Merge chat back to the main window', window);
  await eventually(async () => expect(await program.windows()).toHaveLength(1));
  await page.waitForFunction(() =>
    document.querySelector('[role=feed]')?.textContent?.includes('heard 59 times'),
  );
});

test('a reply can be stopped in the chat’s own window, and a link to the chat brings that window to the front', async () => {
  await beginChat('Nothing.');
  // The reply must still be running when the window has opened, even on a busy machine.
  const endless = ANSWER.repeat(100);
  Object.assign(models.setting, { pace: 20, play: () => ({ text: endless }) });
  await ask('Tell me less.');
  await page.waitForFunction(() => document.querySelector('article [role=status]'));
  await click('Open chat in separate window');
  await eventually(async () => expect(await program.windows()).toHaveLength(2));
  const window = (await program.windows())[1]!;
  await window.locator('button::-p-text(Stop)').click();
  await untilReplied(window);
  // A reply shorter than the full text shows that the stop from the other window took effect.
  expect((await storedMessages()).at(-1)!.content.length).toBeLessThan(endless.length);
  expect(await page.$('[role=alert]::-p-text(aborted)')).toBeNull();

  // The spy has to be in place before the link is followed. It still calls the real `focus`.
  const focus = vi.spyOn(program.program.desktop.windows[1]!, 'focus');
  const conversationId = window.url().split('/').at(-1);
  await page.evaluate((link) => {
    // Setting the hash navigates within the loaded page, as a link would, and does not reload it.
    location.hash = link;
  }, `#/novels/novel/chats?conversationId=${conversationId}`);
  await eventually(() => expect(focus).toHaveBeenCalled());
  await click('Merge chat back to the main window', window);
  await eventually(async () => expect(await program.windows()).toHaveLength(1));
});

test('a double click on Send does not stop the reply', async () => {
  await beginChat('Nothing.');
  const answer = 'Then the bell was heard. '.repeat(10).trim();
  Object.assign(models.setting, { pace: 30, play: () => ({ text: answer }) });
  await page.locator('aside [role=textbox]').click();
  await page.keyboard.type('And then?');
  // The second click lands where Send was, and that place may hold Stop by then. The full answer
  // at the end shows that it stopped nothing.
  await page.locator('aside [aria-label="Send chat message"]').click({ count: 2, delay: 100 });
  await untilMessages(4);
  await untilReplied();
  expect(await lastMessageText()).toBe(answer);
});

test('after a click on Send or Stop the writer types the next question, which sends nothing by itself', async () => {
  await beginChat('Nothing.');
  Object.assign(models.setting, { pace: 30, play: () => ({ text: 'Then the bell was heard. '.repeat(20) }) });
  await page.locator('aside [role=textbox]').click();
  await page.keyboard.type('And then?');
  await click('Send chat message');
  await page.keyboard.type('Who rang');
  await page.waitForSelector('article:last-child ::-p-text(Then the bell)');
  await clickText('Stop');
  // The draft is typed in two parts with no click on the field, one after Send and one after Stop.
  // They join into one sentence only if the focus returns to the field both times.
  await page.keyboard.type(' it, and why?');
  await untilReplied();
  await holdsText(page, 'aside [role=textbox]', 'Who rang it, and why?');
  expect((await storedMessages()).map(({ role }) => role)).toEqual([
    'user',
    'assistant',
    'user',
    'assistant',
  ]);
  await page.keyboard.press('Enter');
  await untilMessages(6);
  // The long reply would otherwise still be running when the test ends.
  await clickText('Stop');
});

test('a stopped question does not return to the field when the next one is sent at once', async () => {
  await beginChat('Nothing.');
  Object.assign(models.setting, { pace: 30, play: () => ({ text: 'Then the bell was heard. '.repeat(20) }) });
  await ask('And then?');
  await page.keyboard.type('Who rang it?');
  await page.waitForSelector('article:last-child ::-p-text(Then the bell)');
  // The reading of the chat that follows the stop is held until the next question is sent. When it
  // arrives at last, it describes an older state and must not put text back into the emptied
  // field.
  const answer = holdFirstAnswer(chat.getConversation.channel);
  await clickText('Stop');
  await untilReplied();
  await page.keyboard.press('Enter');
  await untilMessages(6);
  await answer();
  await shortDelay();
  await holdsText(page, 'aside [role=textbox]', '');
  await clickText('Stop');
});

test('a waiting question that was answered in another window meanwhile is not asked again', async () => {
  await beginChat('Nothing.');
  const endless = ANSWER.repeat(100);
  Object.assign(models.setting, { pace: 20, play: () => ({ text: endless }) });
  await ask('Tell me all.');
  await page.waitForFunction(() => document.querySelector('article [role=status]'));
  await click('Create new chat');
  await page.waitForSelector('article', { hidden: true });
  // The endless reply of the first chat is still running, so this question has to wait for its
  // turn. That leaves time to have it answered in the other window.
  await ask('Who rang it?');
  await untilMessages(2);
  await click('Open chat in separate window');
  await eventually(async () => expect(await program.windows()).toHaveLength(2));
  const window = (await program.windows())[1]!;
  models.setting.play = () => ({ text: 'The ferryman.' });
  await window.locator('button::-p-text(Retry)').click();
  await window.waitForSelector('article::-p-text(The ferryman.)');
  await untilReplied(window);

  // A different text makes a second answer recognisable. Stopping the endless reply frees the way
  // for the waiting question, which must notice that it has been answered.
  models.setting.play = () => ({ text: 'The ferryman again.' });
  await page.locator('aside button::-p-text(Stop)').click();
  await untilReplied();
  await shortDelay();
  expect(await window.$$eval('article', ({ length }) => length)).toBe(2);
  expect(await lastMessageText(window)).toBe('The ferryman.');
  await click('Merge chat back to the main window', window);
  await eventually(async () => expect(await program.windows()).toHaveLength(1));
});

test('a second press of Space on Send, Stop or Retry belongs to the next question', async () => {
  await beginChat('Nothing.');
  Object.assign(models.setting, { pace: 30, play: () => ({ text: 'Then the bell was heard. '.repeat(20) }) });
  await page.locator('aside [role=textbox]').click();
  await page.keyboard.type('And then?');
  // The first Space presses the button, and the second must already go to the text field, where it
  // leaves a space as a trace.
  const pressTwice = async (button: string) => {
    await page.waitForSelector(button);
    await page.focus(button);
    await page.keyboard.press('Space');
    await page.keyboard.press('Space');
  };
  await pressTwice('[aria-label="Send chat message"]');
  await page.keyboard.type('Who');
  await page.waitForSelector('article:last-child ::-p-text(Then the bell)');
  await pressTwice('aside button::-p-text(Stop)');
  await page.keyboard.type('rang?');
  await untilReplied();
  // The leading space comes from the second press on Send and the one before "rang?" from the
  // second press on Stop, so " " + "Who" + " " + "rang?" proves that both reached the field.
  await holdsText(page, 'aside [role=textbox]', ' Who rang?');
  await untilMessages(4);
  models.setting.play = () => ({ refusal: { status: 500, message: 'Out of breath.' } });
  await page.keyboard.press('Enter');
  await pressTwice('aside [role=alert] button::-p-text(Retry)');
  await page.keyboard.type('Why?');
  await holdsText(page, 'aside [role=textbox]', ' Why?');
  await untilReplied();
});

test('a reply of thousands of paragraphs is drawn bit by bit, and each new one leaves the layout of the others alone', async () => {
  const lines = Array.from({ length: 3000 }, (_, index) => `Rain ${index}.`);
  await beginChat('One.');
  // The promise is not awaited yet, because the observer has to be watching before the question is
  // sent.
  const drawn = page.evaluate(
    (last) =>
      new Promise<number>((resolve) => {
        let [count, most] = [0, 0];
        const blocks = document.querySelector('[role=feed]')!.getElementsByTagName('p');
        new MutationObserver(() => {
          // This keeps the largest number of paragraphs added between two calls of the observer.
          // Growth from 0 to 400 and then to 900 gives 500. As `blocks` is a live collection, its
          // length is always current.
          most = Math.max(most, blocks.length - count);
          count = blocks.length;
          if (blocks[count - 1]?.textContent === last) resolve(most);
        }).observe(document.querySelector('[role=feed]')!, { childList: true, subtree: true });
      }),
    lines.at(-1)!,
  );
  models.setting.play = () => ({ text: lines.join('\n\n') });
  const [connection] = ((await program.call('llmProviders.list')) as { data: { id: string }[] }).data;
  // Without streaming the text arrives in one piece, so drawing it in steps is the work of the
  // page and not a result of slow arrival.
  await program.call('llmProviders.update', connection!.id, { enableStreaming: false });
  await ask('What was heard?');
  // With fewer than 500 new paragraphs at a time, reaching 3000 takes at least seven steps.
  expect(await drawn).toBeLessThan(500);
  await program.call('llmProviders.update', connection!.id, { enableStreaming: true });

  const browser = await page.createCDPSession();
  // The time on a processor, which a busy machine hardly changes.
  await browser.send('Performance.enable', { timeDomain: 'threadTicks' });
  const timeOfLayouts = async () => {
    const { metrics } = await browser.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'LayoutDuration')!.value;
  };
  const shortestLayout = async (change: (text: Element) => void) => {
    const times: number[] = [];
    while (times.length < 6) {
      const before = await timeOfLayouts();
      await page.$eval('article:last-child [data-chat-message-content] > *', change);
      // `LayoutDuration` is a running total, so the cost of one change is the difference between
      // two readings. The smallest of six is the one least disturbed by other work.
      times.push((await timeOfLayouts()) - before);
    }
    return Math.min(...times);
  };
  const all = await shortestLayout((text) => {
    const { style } = text as HTMLElement;
    // The width switches between 200 pixels and its normal value, so each of the six rounds really
    // changes the layout of all paragraphs. Reading the rectangle afterwards forces the layout to
    // happen at once, between the two readings.
    style.width = style.width ? '' : '200px';
    text.getBoundingClientRect();
  });
  const one = await shortestLayout((text) => {
    text.append(document.createElement('p'));
    text.getBoundingClientRect();
  });
  // Adding one paragraph must cost less than half of a complete layout, for example 10 ms against
  // 40 ms, a ratio of 0.25. If it made the browser lay out the others again, the ratio would come
  // close to 1.
  expect(one / all).toBeLessThan(0.5);
});
