/*
 * Drives the prompts screen of a running program through puppeteer and checks two sides: what the
 * page shows, and what the program has stored. One program and one page serve the whole run, while
 * a fresh prompt is created and opened before each test, so whatever a test leaves on the page or
 * in storage is still there for the next. Writers act through clicks and keys; changes "from
 * elsewhere" go straight to the program through its call method. Because the page saves some time
 * after an action, most checks poll the stored record instead of reading it once. Tests about
 * timing hold back chosen answers of the program to force a particular order of events.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { promptInputs, promptMessages, prompts } from '#shared/channels/prompts';
import type { Prompt } from '#shared/records/prompts';
import { delayAnswer } from './support/delayed-requests';
import { inspectPage, untilCalm } from './support/inspect-page';
import { startProgram } from './support/program';
import { useUkrainian } from './support/ukrainian';
import { eventually } from './support/waiting';

let program: Awaited<ReturnType<typeof startProgram>>;
let page: Page;
/**
 * Holds the record as the creation answered it and is not refreshed, so prompt.name stays the
 * original name after a test has renamed the prompt. The tests in which an old name returns
 * compare with it.
 */
let prompt: Prompt;

/**
 * Unwraps the data of an answer. Answer is only a cast, so a wrong type argument is not noticed at
 * run time.
 */
const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;
/**
 * Reads the record anew at each call, and yields null once the prompt has been deleted, whatever
 * the type says.
 */
const stored = () => call<Prompt>('prompts.getOne', prompt.id);
/**
 * The text may be just a part of the label. The locator waits until a matching element can be
 * clicked, so callers need no wait of their own after switching tabs.
 */
const click = (text: string) =>
  page.locator(`:is(button, [role=tab], [role=menuitem])::-p-text(${text})`).click();
/**
 * Repeats the read until the condition holds. Conditions use optional chaining where a list may be
 * absent or still too short; undefined then compares as false and the polling goes on.
 */
const savedAs = (isExpected: (stored: Prompt) => boolean) =>
  expect.poll(async () => isExpected(await stored())).toBe(true);

beforeAll(async () => {
  program = await startProgram({ scripted: false });
  page = program.page;
  await page.setViewport({ width: 1400, height: 900 });
  await page.waitForSelector('#main-content');
});
// If the start failed, program is still undefined here, and the optional call keeps a second error
// from covering the first.
afterAll(() => program?.stop());

/** Opens the prompt of this test like a link from another screen. */
async function open() {
  await page.evaluate((focusPromptId) => {
    // pushState fires no popstate event, so one is dispatched by hand with the same state for the
    // page to notice the change.
    history.pushState({ usr: { focusPromptId }, key: focusPromptId }, '', '#/prompts');
    dispatchEvent(new PopStateEvent('popstate', { state: history.state }));
  }, prompt.id);
  // The previous test may have left another prompt on the screen. Waiting for this name keeps the
  // following steps from acting on that one.
  await page.waitForSelector(`input[value="${prompt.name}"]`);
}

beforeEach(async ({ task }) => {
  // The number at the end of the task id makes the name unique: an id ending in "_7" gives "House
  // Voice 07". Without the padding, "House Voice 1" would also be found inside "House Voice 12",
  // since text selectors match parts.
  prompt = await call('prompts.create', {
    name: `House Voice ${task.id.split('_').at(-1)!.padStart(2, '0')}`,
    type: 'scene_beat_completion',
  });
  await open();
});

/**
 * Selects the whole content and inserts the text in one go, without a key press for each letter.
 * With an empty text the callers do not count on the selection being gone: one presses Backspace
 * afterwards, the other types over it.
 */
async function replaceText(field: string, text: string) {
  await page.focus(field);
  await page.keyboard.down('Control');
  await page.keyboard.press('a');
  await page.keyboard.up('Control');
  await page.keyboard.sendCharacter(text);
}

/**
 * Does not wait: it gives the editors present at this moment, in page order. Callers poll the
 * length before they rely on an index.
 */
const editors = () => page.$$('.cm-content');
/**
 * Reads what the page shows, not what is stored. The index travels as an argument because the
 * callback runs in the browser and cannot see variables of the test.
 */
const textOf = (index: number) => page.$$eval('.cm-content', (all, at) => all[at]!.textContent, index);

test('a template typed with suggestions is saved, and unknown names are marked', async () => {
  await click('Instructions');
  await click('Add Message');
  await expect.poll(async () => (await editors()).length).toBe(2);
  await (await editors())[1]!.focus();
  // A quick writer does not wait for the list.
  await page.keyboard.type('Before: {scene.prev', { delay: 60 });
  // Tab completes "scene.prev" to "scene.previous", and Enter below completes ".summ" to
  // ".summary".
  await page.keyboard.press('Tab');
  await page.keyboard.type('.summ', { delay: 60 });
  await page.keyboard.press('Enter');
  await page.keyboard.type('} {nobody} end');
  await page.waitForSelector('.cm-lintRange-error');
  await page.locator("::-p-text(Variable or function 'nobody' is not defined.)").wait();
  // The unknown name is saved as typed: the mark warns, but does not hold back the save.
  await savedAs(({ messages }) => messages?.[1]?.content === 'Before: {scene.previous.summary} {nobody} end');
});

test('a warning lists the context that a prompt does not mention', async () => {
  await click('Instructions');
  // Gives an empty list when there is no warning at all, which is what the last check expects.
  const lacking = () => page.$$eval('[role=alert] li', (all) => all.map((item) => item.textContent));
  await expect.poll(lacking).toEqual(['the beat: {message}', 'the story before this place: {textBefore}']);
  await click('Add Message');
  // Nothing focuses the editor here, so the text arrives only if adding a message moves the focus
  // into it.
  await page.keyboard.type('{textBefore}');
  await expect.poll(lacking).toEqual(['the beat: {message}']);
  await page.keyboard.type(' {message}');
  await expect.poll(lacking).toEqual([]);
});

test('a new input is suggested in messages, even if the writer has left it before it was stored', async () => {
  // Ties the answer of the creation to the first editor on the page. An editor appears only once
  // "Instructions" is open, so the writer has left the new input by then.
  delayAnswer(program, promptInputs.create.channel, () => page.waitForSelector('.cm-content'));
  await click('Inputs');
  await click('Add Input');
  await page.keyboard.type('Narrative Distance');
  await click('Instructions');
  await page.waitForSelector('.cm-content');
  await (await editors())[0]!.focus();
  await savedAs(({ inputs }) => inputs?.[0]?.name === 'Narrative Distance');
  await page.keyboard.type('{nar');
  // The page may learn the new name later than this test. Each letter requests new suggestions.
  await eventually(async () => {
    await page.keyboard.type('r');
    const offer = '.cm-tooltip-autocomplete ::-p-text(narrativeDistance)';
    // Each try turns "{nar" into "{narr". After a failure the letter is taken back, so the next
    // try does not type "{narrr", which would match nothing; the error is thrown again so that
    // eventually goes on trying.
    await page.waitForSelector(offer, { timeout: 500 }).catch(async (error) => {
      await page.keyboard.press('Backspace');
      throw error;
    });
  });
});

test('saves of other fields do not disturb typing, and changes from elsewhere are shown', async () => {
  await click('Instructions');
  const [system] = (await stored()).messages!;
  await replaceText('.cm-content', '');
  for (const word of 'One two three four five six seven eight nine ten'.split(' ')) {
    await page.keyboard.type(`${word} `);
    // One foreign save falls between every two words. If the page took the template over from such
    // an update, letters typed but not yet stored would be lost.
    await program.call('prompts.update', prompt.id, { description: word });
  }
  await savedAs(({ messages }) => messages?.[0]?.content.endsWith('nine ten ') === true);
  expect(await textOf(0)).toBe('One two three four five six seven eight nine ten ');

  await program.call('promptMessages.update', system!.id, { content: 'From elsewhere' });
  // Leaves the prompt and comes back before reading the text. It is not chosen from the list
  // again, so this counts on the page still having it selected.
  await click('Prompt Library');
  await click('My Prompts');
  await click('Instructions');
  await expect.poll(() => textOf(0)).toBe('From elsewhere');
});

test('the undo key takes back the words typed in a template, and no change from elsewhere', async () => {
  await click('Instructions');
  const [system] = (await stored()).messages!;
  await replaceText('.cm-content', 'One voice');
  await savedAs(({ messages }) => messages?.[0]?.content === 'One voice');
  await page.keyboard.type(' speaks');
  await savedAs(({ messages }) => messages?.[0]?.content === 'One voice speaks');
  await program.call('promptMessages.update', system!.id, { content: 'Only one voice speaks' });
  // The foreign text must have reached the editor before the undo key is pressed; otherwise the
  // undo would act on the older text.
  await expect.poll(() => textOf(0)).toBe('Only one voice speaks');
  // Undo removes " speaks" from "Only one voice speaks" and leaves "Only one voice". If the
  // foreign change were a step in the history, undo would bring back "One voice speaks" instead.
  await page.keyboard.down('Control');
  await page.keyboard.press('z');
  await page.keyboard.up('Control');
  await savedAs(({ messages }) => messages?.[0]?.content === 'Only one voice');
});

test('a change from elsewhere is shown even if the writer adds a message at the same time', async () => {
  await click('Instructions');
  const { router } = program.program;
  // Taken before the spy replaces the method, or the replacement would call itself without end.
  // Binding keeps the router as its receiver.
  const answer = router.handleRequest.bind(router);
  let reads = 0;
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (channel, ...rest) => {
    if (channel === prompts.getOne.channel) {
      // Counted before the wait, so a creation can see that a read has begun while that read is
      // still held back.
      reads += 1;
      // Holds a read of the prompt until a second editor is on the page, so it overlaps with the
      // message the writer is adding.
      await page.waitForFunction(() => document.querySelectorAll('.cm-content').length > 1);
    }
    const before = reads;
    const result = await answer(channel, ...rest);
    // The message is stored by now, but its answer waits until another read of the prompt has
    // started. The two results therefore reach the page closely interleaved.
    if (channel === promptMessages.create.channel) await expect.poll(() => reads).toBeGreaterThan(before);
    return result;
  });
  // Runs after a failure too. The program is shared, so a spy left behind would hold back answers
  // in later tests.
  onTestFinished(() => line.mockRestore());
  await program.call('promptMessages.create', {
    promptId: prompt.id,
    role: 'user',
    content: 'From elsewhere',
  });
  await click('Add Message');
  // Three editors: the message a new prompt starts with, the one from elsewhere and the writer's
  // own.
  await expect.poll(async () => (await editors()).length).toBe(3);
});

test('a new message is shown once, even if the page loads it before the answer arrives', async () => {
  const notice = '::-p-text(Message created.)';
  // An earlier test may have left the same notice on the screen, which would end the later wait
  // for it too soon.
  await page.waitForSelector(notice, { hidden: true });
  await click('Instructions');
  const { router } = program.program;
  const answer = router.handleRequest.bind(router);
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (channel, ...rest) => {
    const result = await answer(channel, ...rest);
    // Holds the answer until the page shows the new message from another source, so the answer
    // comes second and must not add it again.
    if (channel === promptMessages.create.channel)
      await page.waitForFunction(() => document.querySelectorAll('.cm-content').length > 1);
    return result;
  });
  onTestFinished(() => line.mockRestore());
  await click('Add Message');
  // The notice tells that the answer has been handled. Counting earlier could miss a duplicate
  // about to appear.
  await page.waitForSelector(notice);
  expect((await editors()).length).toBe(2);
});

test('messages can be reordered by keyboard', async () => {
  await program.call('promptMessages.create', { promptId: prompt.id, role: 'user', content: 'first' });
  await program.call('promptMessages.create', { promptId: prompt.id, role: 'user', content: 'second' });
  // Shows another prompt in between. The name of this one is on the screen already, so the wait in
  // open would otherwise end at once.
  await page.locator('li ::-p-text(Scene Summary)').click();
  await page.waitForSelector('input[value="Scene Summary"]');
  await open();
  await click('Instructions');
  await expect.poll(async () => (await editors()).length).toBe(3);
  // The first handle belongs to "first", not to the opening message. Space picks it up, the arrow
  // moves it down one place and Space drops it.
  await page.focus('.message-drag-handle');
  await page.keyboard.press('Space');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Space');
  await savedAs(({ messages }) => messages?.map(({ content }) => content).at(1) === 'second');
  expect([await textOf(1), await textOf(2)]).toEqual(['second', 'first']);
});

test('a writer whose message is dragged with the mouse goes on where they were in it', async () => {
  for (const content of ['first', 'second'])
    await program.call('promptMessages.create', { promptId: prompt.id, role: 'user', content });
  await page.locator('li ::-p-text(Scene Summary)').click();
  await page.waitForSelector('input[value="Scene Summary"]');
  await open();
  await click('Instructions');
  await expect.poll(async () => (await editors()).length).toBe(3);
  await (await editors())[2]!.click();
  // Puts the cursor behind "second", the place where typing must go on after the drag.
  await page.keyboard.press('End');
  const [upper, lower] = await page.$$('.message-drag-handle');
  await lower!.hover();
  await page.mouse.down();
  const { x, y } = (await upper!.boundingBox())!;
  // Moves in several steps so that the page receives mouse moves on the way, not a single jump.
  await page.mouse.move(x, y + 5, { steps: 8 });
  await page.mouse.up();
  // Typed without focusing again. A lost focus would drop the text, and a cursor set back to the
  // start would give " lightsecond".
  await page.keyboard.type(' light');
  await savedAs(({ messages }) => messages?.map(({ content }) => content).at(1) === 'second light');
});

test('after deleting a message or an input by keyboard, the focus moves to the neighbour', async () => {
  const { id: promptId } = prompt;
  for (const name of ['First', 'Second']) {
    await program.call('promptMessages.create', { promptId, role: 'user', content: name });
    await program.call('promptInputs.create', { promptId, type: 'checkbox', name });
  }
  await page.locator('li ::-p-text(Scene Summary)').click();
  await page.waitForSelector('input[value="Scene Summary"]');
  await open();

  await click('Instructions');
  await expect.poll(async () => (await editors()).length).toBe(3);
  const removal = await page.waitForSelector('[role=group] button::-p-text(Delete)');
  await removal!.focus();
  await page.keyboard.press('Enter');
  await savedAs(({ messages }) => messages?.length === 2);
  // Any focused element inside a message will do here; the check for inputs below names the exact
  // neighbour.
  await page.waitForSelector('[data-message] :focus');

  await click('Inputs');
  await page.waitForSelector('[aria-label="Input options: Second"]');
  const options = await page.waitForSelector('[aria-label="Input options: First"]');
  await options!.focus();
  await page.keyboard.press('Enter');
  // The menu must have taken the focus before the second Enter, or that key would go to the
  // options button again.
  await page.waitForSelector('[role=menuitem]:focus');
  await page.keyboard.press('Enter');
  await savedAs(({ inputs }) => inputs?.length === 1);
  await page.waitForSelector('[aria-label="Move input: Second"]:focus');
});

test('a double click on "Delete" deletes one message, not the next one too', async () => {
  for (const content of ['First', 'Second', 'Third'])
    await call('promptMessages.create', { promptId: prompt.id, role: 'user', content });
  await click('Instructions');
  // Waits until all the messages are shown, so that a neighbour can move under the pointer after
  // the first click.
  await page.locator('.cm-content::-p-text(Third)').wait();
  await page.locator('button::-p-text(Delete)').click({ count: 2, delay: 60 });
  await savedAs(({ messages }) => !messages!.some(({ content }) => content === 'First'));
  // A wrong second deletion could come late. That "Second" is still there proves something only
  // once the page has settled.
  await untilCalm(page);
  expect((await stored()).messages!.map(({ content }) => content)).toContain('Second');
});

test('a double click on "Clone model" makes one copy', async () => {
  const connection = await call<{ id: string }>('llmProviders.create', { providerKey: 'ollama' });
  await call('promptModels.create', { promptId: prompt.id, name: 'Fast', connectionId: connection.id });
  await click('Models');
  await page.locator('button[aria-label^="Clone"]').click({ count: 2, delay: 60 });
  await savedAs(({ models }) => models!.some(({ name }) => name === 'Fast Copy'));
  await untilCalm(page);
  // The original and one copy. Polling would not do, as a third model might arrive after the count
  // was right for a moment.
  expect((await stored()).models).toHaveLength(2);
});

test('a comma in a number of a model is its decimal point, or separates the thousands of a whole number', async () => {
  const connection = await call<{ id: string }>('llmProviders.create', { providerKey: 'ollama' });
  await call('promptModels.create', { promptId: prompt.id, name: 'Warm', connectionId: connection.id });
  await click('Models');
  // The fields move until the connection has answered, and a click could miss them.
  await untilCalm(page);
  await page.locator('label::-p-text(Temperature)').click();
  // The field is waited for until it is enabled, which the click on its label brings about.
  await page.locator('input[aria-label=Temperature]:enabled').click();
  await page.keyboard.type('0,7');
  await savedAs(({ models }) => models?.[0]?.settings.temperature?.value === 0.7);
  await page.locator('label::-p-text(Max Tokens)').click();
  await page.locator('input[aria-label="Max Tokens"]:enabled').click();
  await page.keyboard.type('4,000');
  // With the comma read as a decimal point, "4,000" would be stored as 4.
  await savedAs(({ models }) => models?.[0]?.settings.maxTokens?.value === 4000);
});

test('an empty name is refused with a message, and the old one is kept', async () => {
  const name = 'input[aria-label="Prompt name"]';
  await replaceText(name, '');
  await page.keyboard.press('Backspace');
  await page.locator('::-p-text(Save failed: Name is required)').wait();
  expect((await stored()).name).toBe(prompt.name);
  await page.focus(name);
  // Typed into the field without clearing it: the stored name is exactly "Evening Voice" only if
  // the field stayed empty after the refusal.
  await page.keyboard.type('Evening Voice');
  await savedAs(({ name }) => name === 'Evening Voice');
});

test.each([
  ['a prompt', '[aria-label="Prompt name"]', () => prompt.name],
  ['an input', '[id$="-name"]', () => 'Tone'],
])(
  'the old name of %s returns when its field is left empty, and the page can be left',
  async (_, field, nameOf) => {
    await call('promptInputs.create', { promptId: prompt.id, name: 'Tone', type: 'checkbox' });
    await click('Inputs');
    await page.locator('button[aria-expanded=false]::-p-text(Tone)').click();
    await page.locator(field).click();
    await page.keyboard.press('End');
    await page.keyboard.type(' half typed');
    // Searching the whole record as text serves both rows, whether the name belongs to the prompt
    // or to its input, as in "Tone half typed".
    await savedAs((stored) => JSON.stringify(stored).includes(`${nameOf()} half typed`));
    await page.locator(field).click({ count: 3 });
    await page.keyboard.press('Backspace');
    await page.locator('::-p-text(Name is required)').wait();
    await page.keyboard.press('Tab');
    // The name from before the editing returns: "Tone", not "Tone half typed", although the latter
    // was stored in between.
    await expect.poll(() => page.$eval(field, (input) => (input as HTMLInputElement).value)).toBe(nameOf());
    // A refused name must not keep the writer on this screen.
    await click('Novels');
    await page.waitForFunction(() => location.hash === '#/novels');
  },
);

test('the old name of a prompt returns when its field is left with only a space', async () => {
  const name = 'input[aria-label="Prompt name"]';
  await replaceText(name, ' ');
  // Unlike an empty name, a lone space is stored while the field has the focus. Seeing it stored
  // first makes the next check prove that the record, not just the field, gets its old name back.
  await savedAs((stored) => stored.name === ' ');
  await page.keyboard.press('Tab');
  await savedAs((stored) => stored.name === prompt.name);
});

test('a copy includes the last typed letters, and can be exported and imported as text', async () => {
  await replaceText(`input[value="${prompt.name}"]`, 'Night Voice');
  // Follows the typing without waiting for a save. A copy made from the older record would be
  // called "House Voice … (Copy)".
  await page.locator('button[aria-label="Prompt options"]').click();
  await click('Duplicate Prompt');
  await page.waitForSelector('input[value="Night Voice (Copy)"]');

  await page.locator('button[aria-label="Prompt options"]').click();
  await click('Export Prompt');
  await page.locator('[role=dialog] button::-p-text(Copy)').click();
  await page.locator('::-p-text(Prompt export copied)').wait();
  await page.locator('[role=dialog] button::-p-text(Close)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await click('New');
  await click('Import Prompt from Clipboard');
  await replaceText('[role=dialog] textarea', 'nonsense');
  await page.locator('[role=dialog] button::-p-text(Import)').click();
  await page.locator('[role=dialog] [role=alert]::-p-text(Unable to decode)').wait();
  // Replaces the nonsense with the export copied above, and the error must go away with it.
  await page.locator('[role=dialog] button::-p-text(Paste from clipboard)').click();
  await page.waitForSelector('[role=dialog] [role=alert]', { hidden: true });
  await page.locator('[role=dialog] button::-p-text(Import)').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  const copies = async () => {
    const all = await call<Prompt[]>('prompts.getList', { perPage: 500 });
    return all.filter(({ name }) => name === 'Night Voice (Copy)').length;
  };
  // One is the duplicate, the other the import, which keeps the exported name.
  await expect.poll(copies).toBe(2);
});

test('after a prompt was copied or opened in the library by keyboard, its entry in the list has the focus', async () => {
  await page.focus('[aria-label="Prompt options"]');
  await page.keyboard.press('Enter');
  await (await page.waitForSelector('[role=menuitem]::-p-text(Duplicate Prompt)'))!.press('Enter');
  // The parentheses of "(Copy)" are escaped because a bare one would end the text selector.
  await page.waitForSelector(`[data-stop][aria-current]:focus ::-p-text(${prompt.name} \\(Copy\\))`);

  const all = await call<Prompt[]>('prompts.getList', { perPage: 500 });
  // Takes whichever prompt links to the library, so at least one must exist; the prompt of this
  // test is not needed.
  const { id, libraryPromptId } = all.find((one) => one.libraryPromptId)!;
  await page.focus(`[data-stop="${id}"]`);
  await page.keyboard.press('Enter');
  await (await page.waitForSelector('button[aria-label="View in Prompt Library"]'))!.press('Enter');
  await page.waitForSelector(`[data-stop="${libraryPromptId}"]:focus`);
});

test('a copy that is ready late does not replace a prompt that was selected since', async () => {
  const other = await call<Prompt>('prompts.create', { name: `Beside ${prompt.name}`, type: 'chat' });
  const otherName = `input[value="${other.name}"]`;
  // Holds back the copy until the name of the other prompt is shown, so the selection comes first.
  delayAnswer(program, prompts.duplicate.channel, () => page.waitForSelector(otherName));
  await page.locator('button[aria-label="Prompt options"]').click();
  await click('Duplicate Prompt');
  await page.locator(`[data-stop="${other.id}"]`).click();
  // Shows that the copy did arrive. Without this wait the last check could pass before there was
  // anything to replace the selection.
  await page.locator('::-p-text(Prompt duplicated as)').wait();
  await untilCalm(page);
  expect(await page.$(otherName)).not.toBeNull();
});

test('after its deletion a prompt is no longer shown', async () => {
  await page.locator('button[aria-label="Prompt options"]').click();
  await click('Delete Prompt');
  await page.locator('[role=dialog] button::-p-text(Delete Prompt)').click();
  await page.locator('::-p-text(Select a prompt)').wait();
  expect(await stored()).toBeNull();
});

test('a library prompt is read-only and can be copied, and its copy links to it', async () => {
  await click('Prompt Library');
  await page.locator('li button ::-p-text(Rewrite: Tighten)').click();
  await click('Instructions');
  await page.waitForSelector('.cm-content[contenteditable=false]');
  await untilCalm(page);
  // The inspection reports findings as a list, and here it must be empty. It runs after the page
  // has settled.
  expect(await inspectPage(page)).toEqual([]);
  await click('Add to My Prompts');
  // The program has added this prompt by itself.
  await page.locator('::-p-text(is in My Prompts already)').wait();
  await page.locator('button[aria-label="View in Prompt Library"]').click();
  await page.locator('::-p-text(Requires)').wait();
});

test('a prompt can be edited in a chat window and in the main window at the same time', async () => {
  const [novel] = await call<{ id: string }[]>('novels.getList');
  const { conversation } = await call<{ conversation: { id: string } }>('chat.createConversation', {
    novelId: novel!.id,
  });
  await program.call('chat.openDetached', { conversationId: conversation.id });
  const chat = (await program.windows()).find((other) => other.url().includes(conversation.id))!;
  await chat.locator('button[aria-label^="Writing Companion"]').click();
  await chat.locator('[role=menuitem]::-p-text(Manage Prompts)').click();
  await chat.locator(`[role=dialog] li ::-p-text(${prompt.name})`).click();
  await chat.locator('[role=dialog] [role=tab]::-p-text(Instructions)').click();
  // The handle stays bound to this one element, so textThere follows changes only while the chat
  // window keeps the same editor.
  const editorInChat = await chat.waitForSelector('[role=dialog] .cm-content');
  const textThere = () => editorInChat!.evaluate((editor) => editor.textContent);

  await click('Instructions');
  await page.waitForSelector('.cm-content');
  await replaceText('.cm-content', 'One voice');
  await expect.poll(textThere).toBe('One voice');
  await editorInChat!.focus();
  // The cursor stands after the 9 characters of "One voice". If it stayed at offset 9 when "Only
  // one voice" arrives, typing would give "Only one  speaksvoice", so it must move along with the
  // text.
  await chat.keyboard.press('End');
  await program.call('promptMessages.update', (await stored()).messages![0]!.id, {
    content: 'Only one voice',
  });
  await expect.poll(textThere).toBe('Only one voice');
  await chat.keyboard.type(' speaks');
  await expect.poll(() => textOf(0)).toBe('Only one voice speaks');
  // Editing in the dialog must not lead the chat window away from its conversation.
  expect(chat.url()).toContain(conversation.id);

  await chat.keyboard.type(' here');
  // Closes the window right after the last letters, with no wait for a save, so they must not be
  // lost with it.
  await program.call('chat.closeDetached', { conversationId: conversation.id });
  await savedAs(({ messages }) => messages?.[0]?.content === 'Only one voice speaks here');
});

test('the copy of a model is named in the language of the page', async () => {
  const connection = await call<{ id: string }>('llmProviders.create', { providerKey: 'ollama' });
  await call('promptModels.create', { promptId: prompt.id, name: 'Чернетка', connectionId: connection.id });
  await useUkrainian(page);
  await open();
  await click('Моделі');
  await page.locator('button[aria-label="Дублювати модель"]').click();
  // The ending follows the page's language: in English the same action made "Fast Copy".
  await savedAs(({ models }) => models!.some(({ name }) => name === 'Чернетка (копія)'));
});
