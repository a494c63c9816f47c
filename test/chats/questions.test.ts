/*
 * Checks that a writer loses no letters, focus, drafts or messages when the program answers late,
 * when another page opens or when a chat goes away. The tests share one program, one page and one
 * novel, and what one leaves behind is there for the next, which is why many end by emptying the
 * field, deleting entries or going back to the manuscript. Many start with beginChat, which gives
 * a chat of two messages to count from. Where timing matters, holdFirstAnswer is set up first, the
 * writer's steps follow while the page waits, and the released answer comes before the checks.
 */
import { expect, onTestFinished, test } from 'vitest';
import { chat } from '#shared/channels/chat';
import type { ChatConversation } from '#shared/records/chat';
import type { Prompt } from '#shared/records/prompts';
import { delayRequest } from '../support/delayed-requests';
import { inspectPage, untilCalm } from '../support/inspect-page';
import { deferred, eventually, holdsText } from '../support/waiting';
import {
  ANSWER,
  ask,
  beginChat,
  chats,
  click,
  clickTab,
  clickText,
  editedReply,
  holdFirstAnswer,
  models,
  openChat,
  openManuscript,
  page,
  program,
  startOnce,
  storedMessages,
  untilMessages,
  untilReplied,
} from './chat';

startOnce();

test.each(['aside', 'header'])(
  'a question can be typed right after the button in the %s has opened a new chat',
  async (place) => {
    await beginChat('Only the gulls.');
    // Differs from the reply in the former chat, so that finding it shows that the new question
    // was answered.
    models.setting.play = () => ({ text: 'The bell.' });
    if (place === 'header') await program.go('/novels/novel/chats');
    const answer = holdFirstAnswer(chat.createConversation.channel);
    await page.locator(`${place} [aria-label="Create new chat"]`).click();
    // Typed with the bare keyboard instead of `ask`, which would click the field and so hide a
    // missing focus. The page does not yet have the answer with the new chat at this moment.
    await page.keyboard.type('And then?');
    await page.keyboard.press('Enter');
    await answer();
    await untilMessages(2);
    await untilReplied();
    const chatText = await page.$$eval('article', (all) => all.map(({ textContent }) => textContent).join());
    expect(chatText).toContain('And then?');
    expect(chatText).toContain('The bell.');
  },
);

test('a question goes on in its field when that gets the name of the character', async () => {
  const create = async <Data>(member: string, input: object) =>
    ((await program.call(member, { novelId: 'novel', ...input })) as { data: Data }).data;
  const { id } = await create<{ id: string }>('loreEntries.create', { name: 'Aron', type: 'character' });
  const chatInput = { kind: 'character', characterLoreEntryId: id };
  // While this answer is held, the page can show the field of the chat but does not have the
  // character's name. The hold must exist before openChat makes the page ask for the conversation.
  const answer = holdFirstAnswer(chat.getConversation.channel);
  const { conversation } = await create<{ conversation: ChatConversation }>(
    'chat.createConversation',
    chatInput,
  );
  await openChat(conversation);
  await page.locator(`aside [data-chat="${conversation.id}"] [role=textbox]`).click();
  await page.keyboard.type('Who rang');
  await answer();
  // The label shows that the name has arrived. The field must still have its focus and its text
  // then: "Who rang" and " it?" make "Who rang it?".
  await page.waitForSelector('aside [role=textbox][aria-label*=Aron]');
  await page.keyboard.type(' it?');
  await holdsText(page, 'aside [role=textbox]', 'Who rang it?');
  // Otherwise the next chat would get the question.
  await page.locator('aside [role=textbox]').fill('');
  await program.call('chat.deleteConversation', { conversationId: conversation.id });
  await program.call('loreEntries.delete', id);
});

test('a question can be typed right after the choice of a character', async () => {
  const { data } = (await program.call('loreEntries.create', {
    novelId: 'novel',
    name: 'Ilse',
    type: 'character',
  })) as { data: { id: string } };
  await click('Chat with a character');
  await page.locator('[role=menuitem]::-p-text(Chat with a character)').click();
  await page.locator('[role=dialog] .MuiListItemButton-root::-p-text(Ilse)').click();
  await clickText('Create chat');
  // No wait comes before the typing, because the first letters are the ones at risk. The label is
  // awaited afterwards.
  await page.keyboard.type('Who rang it?');
  await page.waitForSelector('aside [role=textbox][aria-label*=Ilse]');
  await holdsText(page, 'aside [role=textbox]', 'Who rang it?');
  // Otherwise the next chat would get the question.
  await page.locator('aside [role=textbox]').fill('');
  // The dialog created this chat, so the test has no id for it. The list begins with the newest
  // chat, which is this one.
  await program.call('chat.deleteConversation', { conversationId: (await chats())[0]!.id });
  await program.call('loreEntries.delete', data.id);
});

test('a new chat that is created late does not take the letters that the writer types elsewhere', async () => {
  await program.go('/novels/novel/chats');
  const answer = holdFirstAnswer(chat.createConversation.channel);
  await page.locator('header [aria-label="Create new chat"]').click();
  // The writer leaves while the new chat is still unanswered. The next line makes sure that the
  // text has the focus before the answer is released.
  await click('Switch to Write mode');
  await page.waitForSelector('.scene-text .ProseMirror:focus');
  await answer();
  await page.waitForSelector('aside [role=textbox]');
  // The pause between the letters gives a late change of focus time to happen in the middle of the
  // word. Some letters would then be missing from the text.
  await page.keyboard.type('Fog.', { delay: 50 });
  await page.waitForSelector('.scene-text .ProseMirror:focus ::-p-text(Fog.)');
});

test('the way back to writing leads from the question of a chat to the text', async () => {
  await program.go('/novels/novel/storyboard');
  await page.locator('aside [role=textbox]').click();
  // The focus is in the question here, and nothing clicks into the text before the typing. The
  // button itself has to move the focus there.
  await page.locator('[aria-label="Switch to Write mode"]').click();
  await page.keyboard.type('Fog. ');
  await page.waitForSelector('.scene-text .ProseMirror ::-p-text(Fog.)');
});

test('what is pasted into a question from another program keeps its lines, quotation marks and last space', async () => {
  const correctPasted = (pastedText: boolean) =>
    program.call('novelPreferences.save', {
      novelId: 'novel',
      spellcheckSettings: { autocorrect: { quotes: { pastedText } } },
    });
  // With the correction of pasted quotation marks switched on, the straight marks around "bell"
  // must still survive. The setting is put back even when the test fails.
  await correctPasted(true);
  onTestFinished(() => void correctPasted(false));
  await beginChat('The bell.');
  await page.locator('aside [role=textbox]').click();
  // The first paste gives a line, an empty line and the start of a third. The second fills that
  // with "Who came?" and begins a fourth with "Who". The third adds " never " with both spaces, so
  // that typing "rang?" completes "Who never rang?".
  for (const copied of [
    { 'text/plain': 'A "bell".\r\n\r\n' },
    { 'text/html': 'Who came?<br>Who' },
    { 'text/html': '<span> never </span>' },
  ])
    await page.evaluate((texts) => {
      // The event carries its own data, so the clipboard of the computer is not touched. It holds
      // one format at a time, which makes the field cope with HTML that has no plain text beside
      // it.
      const clipboardData = new DataTransfer();
      for (const [type, text] of Object.entries(texts)) clipboardData.setData(type, text);
      const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(event);
    }, copied);
  await page.keyboard.type('rang?');
  const lines = await page.$$eval('aside [role=textbox] p', (all) => all.map((line) => line.textContent));
  expect(lines).toEqual(['A "bell".', '', 'Who came?', 'Who never rang?']);
  await page.keyboard.press('Enter');
  await untilMessages(4);
});

test('deleting an edited question with its reply brings back the question before the edit', async () => {
  await beginChat('The first answer.');
  // page.focus takes the first match, and the first article is the question.
  await page.focus('article');
  await click('Edit this message');
  await page.keyboard.type(' At night?');
  await clickText('Save + regenerate');
  await page.waitForSelector('article::-p-text(At night?)');
  await untilReplied();
  await page.focus('article');
  await click('Delete from here');
  await page.locator('[role=dialog] button::-p-text(Delete from here)').click();
  // The edited question and its reply are two articles as well. Without this wait, the count below
  // could be reached before the deletion shows.
  await page.waitForSelector('article::-p-text(At night?)', { hidden: true });
  await untilMessages(2);
  // storedMessages reads the active branch, so the program itself must have gone back to the first
  // question and not just the page.
  expect((await storedMessages()).map(({ content }) => content)).toEqual([
    'What was heard?',
    'The first answer.',
  ]);
});

test('a chat keeps going when its prompt becomes one for scenes, and asks for another when it is deleted', async () => {
  await beginChat('The bell.');
  const { data: prompt } = (await program.call('prompts.create', { name: 'Bells', type: 'chat' })) as {
    data: { id: string };
  };
  const { id: conversationId } = (await chats())[0]!;
  // Gives the chat a prompt of its own, whose name then appears on a button in the sidebar. That
  // button tells the test when the page has noticed each change of the prompt.
  await program.call('chat.updateConversation', { conversationId, data: { promptId: prompt.id } });
  const ownPrompt = 'aside button::-p-text(Bells)';
  await page.waitForSelector(ownPrompt);
  await program.call('prompts.update', prompt.id, { type: 'scene_summarization' });
  await page.waitForSelector(ownPrompt, { hidden: true });
  // The prompt no longer has the type of a chat prompt, yet this question must be answered: the
  // count goes from 2 to 4. The notice that a prompt is required is expected after the deletion.
  await ask('And then?');
  await untilMessages(4);
  await untilReplied();
  await program.call('prompts.delete', prompt.id);
  await page.waitForSelector('aside ::-p-text(Prompt required to continue this chat.)');
});

test('the focus stays on a new question when its stored message replaces it', async () => {
  await beginChat('The first answer.');
  // The message list waits for this promise until letGo is called. Meanwhile the page shows the
  // new messages without their stored versions, which keeps the temporary question in place long
  // enough to focus it.
  const [isReached, letGo] = deferred();
  delayRequest(program, chat.listMessages.channel, () => isReached);
  models.setting.play = () => ({ text: 'The second answer.' });
  await ask('And then?');
  await untilMessages(4);
  await ask('Who was it?');
  // Two rounds make four articles, so the third question is the fifth. Its id begins with "temp"
  // until the stored message takes over.
  const unread = 'article[data-chat-message-id^=temp]:nth-child(5)';
  await page.waitForSelector(unread);
  expect(await page.$eval('article:nth-child(4)', ({ textContent }) => textContent)).toContain(
    'The second answer.',
  );
  await page.focus(unread);
  letGo();
  await page.waitForSelector(unread, { hidden: true });
  // If the replacement dropped the focus, the active element would be outside the articles. The
  // text would then be undefined and the check would fail.
  const focusedText = await page.evaluate(() => document.activeElement?.closest('article')?.textContent);
  expect(focusedText).toContain('Who was it?');
});

test('a chat with a character has the name that the character has now', async () => {
  const { data: character } = (await program.call('loreEntries.create', {
    novelId: 'novel',
    name: 'Ann',
    type: 'character',
  })) as { data: { id: string } };
  const { data } = (await program.call('chat.createConversation', {
    novelId: 'novel',
    kind: 'character',
    characterLoreEntryId: character.id,
  })) as { data: { conversation: ChatConversation } };
  await openChat(data.conversation);
  await page.waitForSelector('aside [role=combobox]::-p-text(Chat with Ann)');
  // The name changes in the program and not through the page, so the open chat has to follow
  // without being opened again.
  await program.call('loreEntries.update', character.id, { name: 'Olena' });
  await page.waitForSelector('aside [role=combobox]::-p-text(Chat with Olena)');
  await program.call('chat.deleteConversation', { conversationId: data.conversation.id });
  await program.call('loreEntries.delete', character.id);
  // Leaves the link to the chat that has just been deleted.
  await openManuscript();
});

test('a chat with a character keeps its prompt when that gets another type', async () => {
  const call = async <Data>(member: string, ...args: unknown[]) =>
    ((await program.call(member, ...args)) as { data: Data }).data;
  const mara = await call<{ id: string }>('loreEntries.create', {
    novelId: 'novel',
    name: 'Mara',
    type: 'character',
  });
  const { conversation } = await call<{ conversation: ChatConversation }>('chat.createConversation', {
    novelId: 'novel',
    kind: 'character',
    characterLoreEntryId: mara.id,
  });
  const { id, name, type } = await call<Prompt>('prompts.getOne', conversation.promptId);
  // A second prompt of the original type gives the page something to switch to. The chat must
  // nevertheless keep the first one after its type has changed.
  const other = await call<Prompt>('prompts.create', { name: 'Another voice', type });
  // The chat got this prompt by itself when it was created, so other chats with characters may use
  // it too. Its type is therefore restored even when a check fails.
  onTestFinished(async () => {
    await call('prompts.update', id, { type });
    await call('prompts.delete', other.id);
    await call('loreEntries.delete', mara.id);
  });
  await call('prompts.update', id, { type: 'chat' });
  await openChat(conversation);
  await click('Chat settings');
  await page.waitForSelector(`[role=menu]::-p-text(${name})`);
  await page.keyboard.press('Escape');
  await openManuscript();
});

test('a new question can be typed right after a chat was deleted', async () => {
  await beginChat('The first answer.');
  await page.locator('aside [aria-label^="Delete chat"]').click();
  await page.locator('[role=dialog] button::-p-text(Delete chat)').click();
  await page.waitForSelector('aside [data-chat=new]');
  // Nothing clicks the field: the focus must have moved from the closed dialog into the new chat.
  // The count of 2 below belongs to that chat alone.
  await page.keyboard.type('Who rang it?');
  await page.keyboard.press('Enter');
  await page.waitForSelector('article::-p-text(Who rang it?)');
  await untilMessages(2);
});

// The keys decide what happens to the edit: Control+Shift+Enter saves it through updateMessage,
// and Control+Enter asks again through editMessage. The member's name selects the channel whose
// answer is held.
test.each([
  ['saved', 'updateMessage', ['Shift']],
  ['asked again', 'editMessage', []],
] as const)(
  'the next question can be typed right after an edited one is %s',
  async (_, member, modifiers) => {
    await beginChat('The first answer.');
    await page.focus('article');
    await click('Edit this message');
    await page.keyboard.type(' At night?');
    const answer = holdFirstAnswer(chat[member].channel);
    for (const key of ['Control', ...modifiers] as const) await page.keyboard.down(key);
    await page.keyboard.press('Enter');
    // The modifiers must be up before the typing, or the letters would act as shortcuts.
    for (const key of ['Control', ...modifiers] as const) await page.keyboard.up(key);
    await page.keyboard.type('Who rang it?');
    await answer();
    // The edited message has a textbox too, so the label picks out the field for the next
    // question. The text was typed while the change was unanswered and must outlast the answer.
    await holdsText(page, 'aside [role=textbox][aria-label="Ask about your story…"]', 'Who rang it?');
    await untilReplied();
    // Empties the field by keyboard, because the next test works with the same page and would find
    // the draft.
    await page.keyboard.down('Control');
    await page.keyboard.press('KeyA');
    await page.keyboard.up('Control');
    await page.keyboard.press('Backspace');
  },
);

test('an unsaved edit of a message survives a change of tabs, and Escape asks before it is discarded', async () => {
  await beginChat('The second answer.');
  await click('Edit this reply');
  await page.keyboard.type(' Or was it?');
  await holdsText(page, editedReply, 'The second answer. Or was it?');
  // Changing tabs takes the chat out of view. The draft has to come back with the added words
  // although it was not saved.
  await clickTab('Note Book');
  await clickTab('Chat');
  await holdsText(page, editedReply, 'The second answer. Or was it?');
  // Escape closes only the search at first.
  await click('Search chat');
  await page.waitForSelector('[role=search] input:focus');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=search]', { hidden: true });
  expect(await page.$('[role=dialog]')).toBeNull();
  // With the search closed, this Escape is for the edit. That "Keep editing" can be clicked shows
  // that the question about discarding has appeared.
  await page.keyboard.press('Escape');
  await clickText('Keep editing');
  await page.locator('aside [role=textbox]').click();
  await page.keyboard.down('Control');
  await page.keyboard.press('Enter');
  await page.keyboard.up('Control');
  await page.waitForFunction(() =>
    document.querySelector('[role=feed]')?.textContent?.includes('Or was it?'),
  );
  // Compares what is stored, since the feed could show the words while they are still a draft.
  expect((await storedMessages()).at(-1)!.content).toBe('The second answer. Or was it?');
});

test('a chat whose creation is answered late is not shown in another novel that was opened meanwhile', async () => {
  const { data: other } = (await program.call('novels.create', { title: 'Salt' })) as {
    data: { id: string };
  };
  // Gives the other novel a chat whose title can be recognised in the sidebar. Its presence before
  // and after the late answer is what the test compares.
  await program.call('chat.createConversation', { novelId: other.id, title: 'Of salt' });
  await click('Create new chat');
  await page.waitForSelector('article', { hidden: true });
  const release = holdFirstAnswer(chat.createConversation.channel);
  // In a new chat, sending the first question is what creates it, so the held answer belongs to
  // this step.
  await ask('Who was it?');
  await page.evaluate((id) => {
    location.hash = `#/novels/${id}/manuscript`;
  }, other.id);
  await page.waitForSelector('aside ::-p-text(Of salt)');
  // Resolves when the page has the answer and has drawn a frame. The check after it can therefore
  // look once, without waiting.
  await release();
  expect(await page.$('aside ::-p-text(Of salt)')).not.toBeNull();
  await openManuscript();
});

test('the next question can be typed during a reply, and keeps its text when another tab is opened in between', async () => {
  await beginChat('Nothing.');
  // The slow pace and an answer of a hundred repetitions keep the reply going while the writer
  // types and changes tabs. It ends by "Stop", not by itself.
  Object.assign(models.setting, { pace: 20, play: () => ({ text: ANSWER.repeat(100) }) });
  await ask('Who was it?');
  await page.waitForSelector('article [role=status]');
  await page.keyboard.type('And ');
  // Enter must not send during a reply. "And " stays in the field, and after the change of tabs
  // "when?" completes it without a click, so the focus has to return as well.
  await page.keyboard.press('Enter');
  await clickTab('Note Book');
  await clickTab('Chat');
  await page.keyboard.type('when?');
  await clickText('Stop');
  await untilReplied();
  await click('Send chat message');
  await page.waitForSelector('article::-p-text(And when?)');
  await clickText('Stop');
  await untilReplied();
});

test('deleting a question also removes the error message of its failed reply', async () => {
  await beginChat('Nothing.');
  models.setting.play = () => ({ refusal: { status: 500, message: 'Out of breath.' } });
  await ask('Who was it?');
  await page.waitForFunction(() => document.body.textContent.includes('The last reply failed'));
  // The third article is the failed question. The error message is not counted as one, which is
  // why its removal is checked separately below.
  await untilMessages(3);
  // The controls of a message are reached by pointing at it, as a writer would do.
  await page.locator('article:last-of-type').hover();
  await page.locator('article:last-of-type [aria-label="Delete from here"]').click();
  await page.locator('[role=dialog] button::-p-text(Delete from here)').click();
  await untilMessages(2);
  await page.waitForFunction(() => !document.body.textContent.includes('The last reply failed'));
});

test('the search of a chat finds a word across its formatting, and Escape removes all marks', async () => {
  await beginChat('The **light**house, and a light.');
  // Classes are left out, because they may differ between two drawings of the same content. The
  // text and the structure must match exactly.
  const drawn = () => page.$eval('[role=feed]', (feed) => feed.innerHTML.replace(/ class="[^"]*"/g, ''));
  const marks = () =>
    page.$$eval('mark', (all) =>
      all.map(({ textContent, dataset }) => `${textContent} ${dataset.chatSearchActive}`),
    );
  // The buttons are enabled, and so rendered differently, when the page has loaded the stored message.
  await page.waitForSelector('article:last-of-type [aria-label="Message info"]:enabled');
  const before = await drawn();
  await click('Search chat');
  await page.keyboard.type('lighthouse');
  // The bold "light" and the plain "house" are separate pieces of text, so one hit needs two
  // marks, both active. The single "light" at the end is not a hit for "lighthouse".
  await eventually(async () => expect(await marks()).toEqual(['light true', 'house true']));
  await page.keyboard.press('Escape');
  // Equal HTML also means that no leftover element still splits the words.
  await eventually(async () => expect(await drawn()).toBe(before));
});

test('questions that still wait for the model are stored when the page reloads, and can be sent again', async () => {
  await beginChat('Nothing.');
  // The first chat keeps the model busy with this long reply, so the questions in the next two
  // chats have to wait their turn.
  Object.assign(models.setting, { pace: 20, play: () => ({ text: ANSWER.repeat(100) }) });
  await ask('Tell me all.');
  await page.waitForFunction(() => document.querySelector('article [role=status]'));
  // Hides the imported helper of the same name within this test.
  const chats: { id: string; question: string }[] = [];
  for (const question of ['Who rang it?', 'And when?']) {
    await click('Create new chat');
    await page.waitForSelector('article', { hidden: true });
    await ask(question);
    await untilMessages(2);
    // A chat that is not stored yet has the id "new". Leaving it out makes sure that the id can be
    // used to open the chat after the reload.
    const id = await page.$eval(
      'aside [data-chat]:not([data-chat=new])',
      (chat) => chat.getAttribute('data-chat')!,
    );
    chats.push({ id, question });
  }
  await page.evaluate(() => {
    // The reloaded document has no such id, so the selector below cannot match the old page. The
    // timer lets evaluate return before the reload ends its context.
    document.body.id = 'former';
    setTimeout(() => location.reload());
  });
  await page.waitForSelector('body:not(#former) aside [role=tab]');
  await clickTab('Chat');
  Object.assign(models.setting, { pace: 0, play: () => ({ text: 'The ferryman, at night.' }) });
  for (const { id, question } of chats) {
    await openChat({ id });
    await page.waitForSelector(`aside article::-p-text(${question})`);
    // One article means that the question was stored without a reply. The retry must then add the
    // reply and not repeat the question, which gives 2.
    await untilMessages(1);
    await clickText('Retry');
    await page.waitForSelector('aside article::-p-text(The ferryman, at night.)');
    await untilReplied();
    await untilMessages(2);
  }
  await openManuscript();
});

test('deleting a chat drops its question that still waits for the model, without an error', async () => {
  await beginChat('Nothing.');
  Object.assign(models.setting, { pace: 20, play: () => ({ text: ANSWER.repeat(100) }) });
  await ask('Tell me all.');
  await page.waitForFunction(() => document.querySelector('article [role=status]'));
  // Read before the second chat exists, while the chat with the running reply is still the newest.
  const [answeredChat] = await chats();
  await click('Create new chat');
  await page.waitForSelector('article', { hidden: true });
  await ask('Who rang it?');
  await untilMessages(2);
  await page.locator('aside [aria-label^="Delete chat"]').click();
  await page.locator('[role=dialog] button::-p-text(Delete chat)').click();
  await page.waitForSelector('article', { hidden: true });
  // Applies to later questions. The long reply that is already running goes on until "Stop" is
  // clicked.
  Object.assign(models.setting, { pace: 0, play: () => ({ text: 'The ferryman.' }) });
  await openChat(answeredChat!);
  await clickText('Stop');
  await untilReplied();
  // The turn of the one that is gone would have come before this one's.
  await ask('And when?');
  await page.waitForSelector('article::-p-text(The ferryman.)');
  await untilReplied();
  // Looked for after a later question has been answered. By then, an attempt to answer the deleted
  // chat would have had time to show its error.
  expect(await page.$('[role=alert]::-p-text(not found)')).toBeNull();
  await openManuscript();
});

test('Enter confirms the text of an input method first, and then the name of a chat', async () => {
  await beginChat('Nothing.');
  await click('Rename chat');
  await page.waitForSelector('input[aria-label="Rename chat"]:focus');
  const browser = await page.createCDPSession();
  // Starts a composition through the browser's protocol, as plain key presses do not make one. The
  // first Enter falls into it and must not end the renaming; the second comes after the character
  // is inserted and confirms the name.
  await browser.send('Input.imeSetComposition', { text: 'he', selectionStart: 2, selectionEnd: 2 });
  await page.keyboard.press('Enter');
  await browser.send('Input.insertText', { text: '河' });
  await page.keyboard.press('Enter');
  await eventually(async () => expect((await chats())[0]!.title).toBe('河'));
});

test('Escape discards the text of an input method, and does not end the edit of a message', async () => {
  await beginChat('Nothing.');
  await click('Edit this reply');
  await page.waitForSelector(`${editedReply}:focus`);
  // The event merely claims to belong to a composition. If the field took it for an ordinary
  // Escape, the words typed next would not reach the edit.
  await page.$eval(editedReply, (field) =>
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', isComposing: true, bubbles: true })),
  );
  await page.keyboard.type(' At all.');
  await holdsText(page, editedReply, 'Nothing. At all.');
  // The edit would otherwise stay open, since an unsaved one outlives a change of view. The second
  // click answers the question that this one raises.
  await clickText('Cancel');
  await clickText('Discard changes');
});

test('a title that a chat gets while its field is open stays, unless the writer has typed another', async () => {
  await beginChat('Nothing.');
  const [{ id: conversationId }] = (await chats()) as [ChatConversation];
  await click('Rename chat');
  await page.waitForSelector('input[aria-label="Rename chat"]:focus');
  const data = { title: 'The bell at night' };
  // The field is open but untouched. Leaving it by the click below must not write the former title
  // over this one.
  await program.call('chat.updateConversation', { conversationId, data });
  await page.locator('aside [role=textbox]').click();
  await page.waitForSelector('aside [role=combobox]::-p-text(The bell at night)');
  expect((await chats())[0]!.title).toBe('The bell at night');
});

test('after a chat was renamed or deleted, the writer goes on in the manuscript', async () => {
  await openManuscript();
  await beginChat('Nothing.');
  const text = await page.waitForSelector('.scene-text .ProseMirror');
  await text!.click();
  await page.keyboard.press('End');
  // `end` is the way in which the writer leaves the field. The first call changes tabs, the second
  // presses Enter, and both must save the name and give the focus back to the text.
  const rename = async (title: string, end: () => Promise<void>) => {
    await click('Rename chat');
    await page.waitForSelector('input[aria-label="Rename chat"]:focus');
    await page.keyboard.type(title);
    await end();
  };
  await rename('Weir', () => clickTab('Note Book'));
  // No click comes before this or the later pieces. " She", " rows" and " home." form one sentence
  // in the manuscript if the focus returns to the same place each time.
  await page.keyboard.type(' She');
  await clickTab('Chat');
  await page.waitForSelector('aside [role=combobox]::-p-text(Weir)');
  await text!.click();
  await page.keyboard.press('End');
  await rename('River', () => page.keyboard.press('Enter'));
  await page.keyboard.type(' rows');
  await page.waitForSelector('aside [role=combobox]::-p-text(River)');
  await page.locator('aside [aria-label^="Delete chat"]').click();
  await page.locator('[role=dialog] button::-p-text(Delete chat)').click();
  await page.waitForSelector('aside [data-chat=new]');
  await page.keyboard.type(' home.');
  await page.waitForSelector('.scene-text ::-p-text(She rows home.)');
});

test('a question goes on after a click on the words of a reply, which can still be selected', async () => {
  await beginChat('Nothing.');
  await page.locator('aside [role=textbox]').click();
  await page.keyboard.type('And');
  const reply = page.locator('article [data-chat-message-content] ::-p-text(Nothing.)');
  await reply.click();
  await page.keyboard.type(' then?');
  await holdsText(page, 'aside [role=textbox]', 'And then?');
  // The offset puts the pointer on the first word. A double click selects that word without its
  // full stop, so the single click's return to the question must not prevent a selection.
  await reply.click({ count: 2, offset: { x: 10, y: 8 } });
  expect(await page.evaluate(() => `${getSelection()}`)).toBe('Nothing');
  await page.locator('aside [role=textbox]').fill('');
});

test('a double click copies a chat once', async () => {
  await beginChat('Nothing.');
  const before = (await chats()).length;
  // Both clicks come before the page can have shown the copy. The second must be ignored, which
  // the number of stored chats proves.
  await page.locator('aside [aria-label^="Clone chat"]').click({ count: 2 });
  await page.waitForSelector('aside [role=combobox]::-p-text((Copy))');
  expect(await chats()).toHaveLength(before + 1);
});

test('a copied chat is listed before the program has answered', async () => {
  await page.evaluate(() => {
    location.hash = '#/novels/novel/chats';
  });
  // Rows without a match add an empty array, which flatMap removes. The length is therefore the
  // number of copies in the list.
  const copies = () =>
    page.$$eval('#main-content li', (rows) =>
      rows.flatMap(({ textContent }) => textContent.match(/^Nights \(Copy\)/) ?? []),
    );
  const answerCopying = holdFirstAnswer(chat.cloneConversation.channel);
  await click('Clone chat Nights');
  // The page has no answer yet, so it must have added this row by itself. After the release, the
  // stored chats must hold exactly one copy too.
  await eventually(async () => expect(await copies()).toHaveLength(1));
  await answerCopying();
  await page.waitForSelector('article');
  expect((await chats()).filter(({ title }) => title === 'Nights (Copy)')).toHaveLength(1);
  await openManuscript();
});

test('a chat that was deleted from the list is not chosen when the writer opens the sidebar’s chats', async () => {
  // The order matters: Mist is created last and so is the first in the list. Once it is deleted,
  // Ebb is the one to be chosen.
  for (const title of ['Ebb', 'Mist'])
    await program.call('chat.createConversation', { novelId: 'novel', title });
  const chosen = (title: string) => page.waitForSelector(`aside [role=combobox]::-p-text(${title})`);
  await page.locator('aside [aria-label="Create new chat"]').wait();
  await openChat((await chats())[0]!);
  await chosen('Mist');
  // The sidebar shows another tab during the deletion, so it has to find out when it returns to
  // the chats that its former choice is gone.
  await clickTab('Lore Book');
  await page.locator('#main-content [aria-label="Delete chat Mist"]').click();
  await page.locator('[role=dialog] button::-p-text(Delete chat)').click();
  await page.waitForSelector('#main-content [aria-label="Delete chat Mist"]', { hidden: true });
  await clickTab('Chat');
  await chosen('Ebb');
  await openManuscript();
});

test('after a chat is deleted by keyboard, the next one in the list has the focus', async () => {
  // Fog is created last and stands above Tide, which makes Tide the next row after the deletion.
  for (const title of ['Tide', 'Fog'])
    await program.call('chat.createConversation', { novelId: 'novel', title });
  await program.go('/novels/novel/storyboard');
  await page.evaluate(async () => {
    location.hash = '#/novels/novel/manuscript';
    // The writer leaves the manuscript before it has appeared.
    await new Promise((left) => setTimeout(left));
    location.hash = '#/novels/novel/chats';
  });
  await page.locator('#main-content [aria-label="Delete chat Fog"]').wait();
  await page.focus('#main-content [aria-label="Delete chat Fog"]');
  await page.keyboard.press('Enter');
  // The dialog must take the focus first. From the button that has it, Tab leads to the one that
  // confirms.
  await page.waitForSelector('[role=dialog] button:focus');
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await page.waitForSelector('#main-content [aria-label="Delete chat Fog"]', { hidden: true });
  // Asked repeatedly, because the focus may move a moment after the row has gone. A focus that
  // fell back to the page would have no row around it.
  await eventually(async () =>
    expect(await page.evaluate(() => document.activeElement!.closest('li')?.textContent)).toMatch(/^Tide/),
  );
  await openManuscript();
});

test('keys work at once on the page to which the writer goes back before the field of a chat has appeared', async () => {
  // The two visits make the create page the previous entry of the history. The Note Book tab then
  // keeps the field of the chat away until the last moment.
  await program.go('/novels/create');
  await program.go('/novels/novel/manuscript/all');
  await clickTab('Note Book');
  await page.waitForSelector('.scene-text .ProseMirror');
  // In one step, so that the field cannot appear in between.
  await page.$eval('aside [role=tab][aria-label="Chat"]', (tab) => {
    (tab as HTMLElement).click();
    // Button 3 is the mouse's back button. A synthetic event does not navigate, so history.back()
    // does that part.
    window.dispatchEvent(new MouseEvent('mouseup', { button: 3 }));
    history.back();
  });
  await page.waitForSelector('input[name=title]');
  await page.focus('input[name=title]');
  // If the field of the chat still took the focus when it appeared late, some of these letters
  // would be missing from the title.
  await page.keyboard.type('Tide');
  await expect
    .poll(() => page.$eval('input[name=title]', (field) => (field as HTMLInputElement).value))
    .toBe('Tide');
  await openManuscript();
  // The tests that follow expect the sidebar to show the chat.
  await clickTab('Chat');
});

test('entries that are pinned in quick succession all stay pinned', async () => {
  for (const name of ['Mara', 'Old Tom', 'The Weir'])
    await program.call('loreEntries.create', { novelId: 'novel', name, type: 'other' });
  await beginChat('Nothing.');
  await click('Attach story context');
  const pins = '[role=dialog] [aria-label^="Pin "]';
  // Counts exactly three entries, so an entry that an earlier test left in the novel would make
  // this wait fail.
  await page.waitForFunction((all) => document.querySelectorAll(all).length === 3, {}, pins);
  // The clicks happen in one go, before an answer to the first can reach the page. A change based
  // on the list as it was before would drop the other pins.
  await page.$$eval(pins, (all) => {
    for (const pin of all as HTMLElement[]) pin.click();
  });
  await page.waitForFunction(
    () => document.querySelectorAll('[role=dialog] [aria-label^="Unpin "]').length === 3,
  );
  expect((await chats())[0]!.permanentAttachments).toHaveLength(3);
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });

  // The estimate below the field also counts the typed text now. The entries above must not move under the pointer.
  const topOfEntries = () => page.$eval('aside .MuiChip-root', (entry) => entry.getBoundingClientRect().top);
  const top = await topOfEntries();
  await page.locator('aside [role=textbox]').click();
  await page.keyboard.type('And');
  // Waits until the estimate has been drawn, since the entries could move just then.
  await page.waitForSelector('aside ::-p-text(message token)');
  expect(await topOfEntries()).toBe(top);

  // A click that unpins an entry leaves the focus in the field.
  await click('Unpin attachment Mara');
  await page.locator('aside .MuiChip-deleteIcon').click();
  await page.waitForSelector('aside .MuiChip-deleteIcon', { hidden: true });
  await page.keyboard.type(' then?');
  expect(await page.$eval('aside [role=textbox]', ({ textContent }) => textContent)).toBe('And then?');
});

test('a question that is sent right after attaching an entry in a new chat contains that entry', async () => {
  await program.call('loreEntries.create', { novelId: 'novel', name: 'Bell', description: 'Cast in 1702.' });
  await beginChat('Nothing.');
  await click('Create new chat');
  await page.waitForSelector('article', { hidden: true });
  // The chat stays unconfirmed while the entry is attached and the question is sent. Both have to
  // wait for it and then go out together.
  const answer = holdFirstAnswer(chat.createConversation.channel);
  await click('Attach story context');
  await page.locator('[role=dialog] ::-p-text(Bell)').click();
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  const questions: string[] = [];
  // Records what the model receives. The check on the first request shows that the entry's
  // description was sent, which its name in the sidebar would not prove.
  models.setting.play = ({ messages }) => {
    questions.push(messages.map(({ content }) => content).join());
    return { text: 'The keeper.' };
  };
  await ask('Who cast it?');
  await answer();
  await untilMessages(2);
  await untilReplied();
  expect(questions[0]).toContain('Cast in 1702.');
});

test('a double click creates only one chat', async () => {
  const goTo = (path: string) =>
    page.evaluate((hash) => {
      location.hash = hash;
    }, `#/novels/novel/${path}`);
  await goTo('chats');
  const before = (await chats()).length;
  await page.locator('header [aria-label="Create new chat"]').click({ count: 2 });
  // By the next frame the page has sent all of its requests.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(resolve)));
  await eventually(async () => expect((await chats()).length).toBeGreaterThan(before));
  const [newestChat, ...others] = await chats();
  // The rest being as long as the former list means that exactly one chat was added. The wait
  // above would also be satisfied by two.
  expect(others).toHaveLength(before);
  await program.call('chat.deleteConversation', { conversationId: newestChat!.id });
  await goTo('manuscript');
});

test('on a small screen at 150 %, the messages stay readable beside a long question', async () => {
  await beginChat(ANSWER);
  // A window of 1280 by 720 at 150 % leaves 1280 / 1.5 = 853 by 720 / 1.5 = 480 CSS pixels.
  await page.setViewport({ width: 853, height: 480 });
  // Later tests rely on the usual size and an empty field, so both are restored even when a check
  // fails.
  onTestFinished(async () => {
    await page.locator('aside [role=textbox]').fill('');
    await page.setViewport({ width: 1300, height: 800 });
  });
  await page.locator('aside [role=textbox]').fill('What was it?\n'.repeat(9));
  const room = () =>
    page.evaluate(() => ({
      messages: document.querySelector('[role=feed]')!.parentElement!.clientHeight,
      belowWindow:
        document.querySelector('[aria-label="Send chat message"]')!.getBoundingClientRect().bottom -
        innerHeight,
    }));
  await expect.poll(async () => (await room()).messages).toBeGreaterThan(60);
  // Negative means that the lower edge of the send button lies above the lower edge of the window.
  // The long question must not push it out of sight.
  expect((await room()).belowWindow).toBeLessThan(0);
});

test.each([
  ['light', 'en'],
  ['dark', 'en'],
  ['light', 'uk'],
])(
  'a chat has no illegible text, no unnamed control and none that only a mouse can reach (%s, %s)',
  async (theme, locale) => {
    await page.evaluate(
      (settings) => {
        // The page picks these settings up when it loads, hence the reload. They stay in the
        // storage, so a test added below would start with those of the last case.
        for (const [name, value] of Object.entries(settings))
          localStorage.setItem(`RaStore.${name}`, JSON.stringify(value));
        document.body.id = 'former';
        setTimeout(() => location.reload());
      },
      { theme, locale },
    );
    await page.waitForSelector('body:not(#former) aside [role=tab]');
    // Found by its id, because clickTab looks for the English label and one case runs in another
    // language.
    await page.locator('#sidebar-tab-2').click();
    await page.waitForSelector('article');
    // The inspection reads the page as it stands, so the page has to settle first. An empty list
    // means no findings.
    await untilCalm(page);
    expect(await inspectPage(page)).toEqual([]);
  },
);
