/*
 * Checks that what a writer types into notes, lore entries and their details is stored whole, even
 * if answers come late, saves fail, the page reloads or another author changes the same record. A
 * test usually creates its records with `call`, opens them on the page, types with key events and
 * then polls the store, because the page saves by itself some time after the keys. Other authors
 * are played by `call` too. `delayRequest`, or a spy on the router, places such a change, a pause
 * or an error exactly at one kind of request. The program is shared by the tests, but the novel is
 * new in each.
 */
import type { KeyInput } from 'puppeteer-core';
import { expect, test, vi } from 'vitest';
import { loreEntries, notes } from '#shared/channels/lore';
import { undoHistory } from '#shared/channels/undo';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { LoreEntry, LoreField } from '#shared/records/lore';
import type { Note } from '#shared/records/notes';
import { delayRequest } from '../support/delayed-requests';
import { paragraph } from '../support/small-novel';
import { deferred, eventually } from '../support/waiting';
import {
  call,
  choose,
  entries,
  field,
  fieldValue,
  focusedLabel,
  novelId,
  openNovel,
  page,
  pressWithControl,
  program,
  reload,
  startOnce,
} from './novel';

startOnce();

test('a late answer to an earlier save does not reset the field in use', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  const stored = () => call<LoreEntry>('loreEntries.getOne', id);
  const { router } = program.program;
  // Taken before the spy replaces the method, so that the spy can still reach the real one.
  const ask = router.handleRequest.bind(router);
  const [isLetGo, letGo] = deferred();
  const answered: string[] = [];
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (channel, payload, asking) => {
    // The request is carried out before its answer is held back. So 'Mara Quill' is already in the
    // store while the page still waits to hear of it.
    const answer = await ask(channel, payload, asking);
    // Reads are noted with the description they returned, so that the test can wait for the one
    // that brought 'She rows'.
    if (channel === loreEntries.getOne.channel) {
      const { data: entry } = answer as { data: LoreEntry };
      answered.push(`read: ${docToPlainText(entry.description)}`);
    }
    if (channel !== loreEntries.update.channel) return answer;
    // The first key stands for the whole update, which fits as long as the page sends one changed
    // field at a time.
    const field = Object.keys((payload as { data: object }).data)[0]!;
    // Answers about the name wait for `letGo`, while those about the description pass. This turns
    // their order round: the earlier save is answered last.
    if (field === 'name') await isLetGo;
    answered.push(field);
    return answer;
  });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await eventually(async () => expect(await focusedLabel()).toBe('Lore entry name'));
  await page.keyboard.type(' Quill');
  await eventually(async () => expect((await stored()).name).toBe('Mara Quill'));
  await page.click('[role=dialog] .ProseMirror');
  await page.keyboard.type('She rows');
  // The page has already loaded the new description. No later load could hide the fault.
  await eventually(() => expect(answered).toEqual(expect.arrayContaining(['description', 'read: She rows'])));
  await call('appInfo.getInfo');
  // Now the answer to the name's save arrives, after that of the description and while the caret
  // is in the description.
  letGo();
  await page.waitForSelector('[data-saving-status=saved]');
  // There is no new click before these words. If the late answer had reset the editor, the caret
  // or 'She rows' would be gone, and the store would not come to hold 'She rows home.'.
  await page.keyboard.type(' home.');
  await eventually(async () => expect(docToPlainText((await stored()).description)).toBe('She rows home.'));
  // The later tests use the same router, so it gets its own method back.
  line.mockRestore();
});

test('Enter confirms the text of an input method first, and then the tag', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator(field('Add new tag')).click();
  // Puppeteer's keyboard has no call for an unfinished composition, so the test speaks to the
  // browser's protocol itself.
  const browser = await page.createCDPSession();
  // Both selection values are 5, the length of 'chuan', which puts the caret behind the text that
  // is still being composed.
  await browser.send('Input.imeSetComposition', { text: 'chuan', selectionStart: 5, selectionEnd: 5 });
  // This Enter belongs to the input method. If the field took it as its own, 'chuan' would become
  // a tag and the exact comparison below would fail.
  await page.keyboard.press('Enter');
  // The final text replaces the composition. The Enter after it is an ordinary one and makes the
  // tag.
  await browser.send('Input.insertText', { text: '船' });
  await page.keyboard.press('Enter');
  await eventually(async () =>
    expect((await call<LoreEntry>('loreEntries.getOne', id)).tags).toEqual(['船']),
  );
});

test('after a tag was deleted by keyboard, the next letters begin a new one', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', tags: ['rower'] });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  const tag = await page.waitForSelector('[role=dialog] .MuiChip-deletable');
  await tag!.focus();
  await page.keyboard.press('Delete');
  // Once the chip is gone, the test types without a click. The letters arrive in the tag field
  // only if the focus moved there when the focused chip vanished.
  await page.waitForSelector('[role=dialog] .MuiChip-deletable', { hidden: true });
  // No Enter or comma follows, so a tag that is still being typed has to be stored as well.
  await page.keyboard.type('family');
  await eventually(async () =>
    expect((await call<LoreEntry>('loreEntries.getOne', id)).tags).toEqual(['family']),
  );
});

test('a reload right after the last key loses no text', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  const note = await call<Note>('notes.create', { novelId, name: 'Ideas' });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  await page.keyboard.type('She rows');
  await page.locator(field('Add new tag')).click();
  // The comma ends the first tag, while 'boats' is still unfinished when the page goes away. Both
  // are expected in the store, without the space.
  await page.keyboard.type('family, boats');
  await reload();
  // The store is read once and not polled: the last changes must have arrived by the time the
  // navigation is over.
  const { description, tags } = await call<LoreEntry>('loreEntries.getOne', id);
  expect([docToPlainText(description), ...tags]).toEqual(['She rows', 'family', 'boats']);

  await openNovel('Note Book');
  await page.locator(`[data-stop="${note.id}"]`).click();
  // An opened note puts the focus on its name by itself. Keys that are sent earlier would go
  // elsewhere.
  await eventually(async () => expect(await focusedLabel()).toBe('Note name'));
  await page.keyboard.type(' for the flood');
  // Enter leads from the name into the text, which is why the next words are expected in `content`
  // and not in the name.
  await page.keyboard.press('Enter');
  await page.keyboard.type('The boats are gone');
  await reload();
  const { name, content } = await call<Note>('notes.getOne', note.id);
  expect([name, docToPlainText(content as EditorDocument)]).toEqual([
    'Ideas for the flood',
    'The boats are gone',
  ]);
});

test('a reload right after the last key loses no text even if the first save fails', async () => {
  const description = JSON.stringify(paragraph('A ferry.'));
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', description });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  // The first call rejects. Later ones return undefined, which lets the save go on.
  const save = vi.fn().mockRejectedValueOnce(new Error('The file is locked'));
  // Set up before the first key, so that the error meets the first save of the typed words.
  delayRequest(program, loreEntries.update.channel, save);
  await page.keyboard.press('End');
  await page.keyboard.type(' She rows.');
  await reload();
  // Here the store is polled, because the words need a further attempt after the refused one, and
  // that may end later than the navigation.
  await eventually(async () =>
    expect(docToPlainText((await call<LoreEntry>('loreEntries.getOne', id)).description)).toBe(
      'A ferry. She rows.',
    ),
  );
});

test('a cleared name is stored as it was before, also while the field still has the focus', async () => {
  const { id } = await call<LoreField>('loreFields.create', { novelId, name: 'Eyes', type: 'text' });
  await openNovel();
  await page.locator('[aria-label="Lore settings"]').click();
  await choose('Custom Details');
  await page.locator('#lore-detail-name').click();
  await page.keyboard.press('End');
  // One Backspace for each of the four letters of 'Eyes' leaves the field empty.
  for (const _ of 'Eyes') await page.keyboard.press('Backspace');
  await page.waitForSelector('[data-saving-status=saved]');
  // Read before Escape closes the dialog, so it cannot be the leaving of the field that brought
  // the old name back.
  expect((await call<LoreField>('loreFields.getOne', id)).name).toBe('Eyes');
  await page.keyboard.press('Escape');
  await page.waitForSelector('#lore-settings-title', { hidden: true });
});

// The outer array holds the cases and the next one the arguments of a case. The innermost is the
// single argument `modifiers`.
test.each<KeyInput[][]>([[['Control']], [['Control', 'Shift']]])(
  'a field in a dialog keeps the focus when F is pressed with %s, which opens a search elsewhere',
  async (modifiers) => {
    await call<LoreField>('loreFields.create', { novelId, name: 'Eyes', type: 'text' });
    await openNovel();
    await page.locator('[aria-label="Lore settings"]').click();
    await choose('Custom Details');
    await page.locator('#lore-detail-name').click();
    await page.keyboard.press('End');
    // The modifiers stay down while F is pressed and are released before the typing, which would
    // otherwise consist of shortcuts.
    for (const key of modifiers) await page.keyboard.down(key);
    await page.keyboard.press('f');
    for (const key of modifiers) await page.keyboard.up(key);
    // Typed without another click: if a search had taken the focus, these letters would go there
    // and the name would still be 'Eyes'.
    await page.keyboard.type(' and hair');
    const name = await page.$eval('#lore-detail-name', (input) => (input as HTMLInputElement).value);
    expect(name).toBe('Eyes and hair');
    await page.keyboard.press('Escape');
    await page.waitForSelector('#lore-settings-title', { hidden: true });
  },
);

test('the page is saved again after the novel of a refused new note was deleted', async () => {
  await openNovel('Note Book');
  // While this is true, creating a note is refused. Afterwards the callback returns false and the
  // request goes through.
  let isFull = true;
  delayRequest(program, notes.create.channel, () => isFull && Promise.reject(new Error('disk full')));
  await page.locator('[aria-label="Create new note"]').click();
  await page.waitForSelector('[data-saving-status=error]');
  // Deleted behind the page's back, while the page still holds a note that it could not create in
  // this novel.
  await call('novels.delete', novelId);
  isFull = false;
  // Nothing on the page is touched any more, so it has to get out of the error state by itself.
  // The longer limit leaves time for a further attempt.
  await page.waitForSelector('[data-saving-status=saved]', { timeout: 8000 });
});

/** Changes the note as another author just before the next save of the page. */
function changeBeforeSave(id: string, words: string) {
  // The flag is lowered before the inner update is sent. An update that comes in meanwhile, even
  // that one, then returns at once instead of starting the change again.
  let isFirst = true;
  delayRequest(program, notes.update.channel, async () => {
    if (!isFirst) return;
    isFirst = false;
    await call('notes.update', id, { content: paragraph(words) });
  });
}

test('text that another author adds to a note during a save is kept', async () => {
  const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas', content: paragraph('Boats.') });
  await openNovel('Note Book');
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  changeBeforeSave(id, 'Boats. A flood.');
  const stored = async () => docToPlainText((await call<Note>('notes.getOne', id)).content as EditorDocument);
  await page.keyboard.press('Home');
  // The page turns 'Boats.' into 'Many Boats.' while the store already has 'Boats. A flood.'. The
  // two changes touch different places, so both are expected in the result.
  await page.keyboard.type('Many ');
  await eventually(async () => expect(await stored()).toBe('Many Boats. A flood.'));
  // The caret was not moved, so it must still stand behind 'Many ' after the other author's words
  // were merged in. The second save must also start from the merged text, or ' A flood.' would be
  // lost or doubled.
  await page.keyboard.type('old ');
  await eventually(async () => expect(await stored()).toBe('Many old Boats. A flood.'));
});

test('text of another author is kept when the page reloads with unsaved changes', async () => {
  const content = paragraph('Boats.');
  // The same text in two forms: an entry takes its description as a JSON string, a note its
  // content as a document.
  const description = JSON.stringify(content);
  const entry = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', description });
  const note = await call<Note>('notes.create', { novelId, name: 'Ideas', content });
  const type = async (tab: 'Lore Book' | 'Note Book', id: string) => {
    await openNovel(tab);
    await page.locator(`[data-stop="${id}"]`).click();
    await page.locator('[role=dialog] .ProseMirror').click();
    await page.keyboard.press('Home');
    await page.keyboard.type('Many ');
    // The next words are typed after the first save.
    await page.waitForSelector('[data-saving-status=saved]');
    // These letters are still unsaved when `type` returns, and the reload has to bring them to the
    // store.
    await page.keyboard.type('old ');
  };
  // One round for the note and one for the entry, with the channel that reads the record.
  for (const channel of [notes.getOne.channel, loreEntries.getOne.channel]) {
    const isNote = channel === notes.getOne.channel;
    const { id } = isNote ? note : entry;
    await type(isNote ? 'Note Book' : 'Lore Book', id);
    const stored = async () =>
      docToPlainText(
        isNote
          ? ((await call<Note>('notes.getOne', id)).content as EditorDocument)
          : (await call<LoreEntry>('loreEntries.getOne', id)).description,
      );
    // Reads of the record wait until the page navigates. So the page cannot load the change that
    // follows and leaves with its older idea of what is stored.
    const line = delayRequest(program, channel, () => page.waitForNavigation());
    // Builds on the text of the first save. From 'Many Boats.' the writer has gone on to 'Many old
    // Boats.' and the other author to this one, so the merge has to yield 'Many old Boats. A
    // flood.'.
    const changed = paragraph('Many Boats. A flood.');
    if (isNote) await call('notes.update', id, { content: changed });
    else await call('loreEntries.update', id, { description: JSON.stringify(changed) });
    await reload();
    // Lifted before `stored` reads the same kind of record, as no further navigation will come to
    // end the wait.
    line.mockRestore();
    expect(await stored()).toBe('Many old Boats. A flood.');
  }
});

test('a reload right after naming a new entry does not create it twice', async () => {
  await openNovel();
  await page.locator('[aria-label="Create new lore entry"]').click();
  await choose('Character');
  await eventually(async () => expect(await focusedLabel()).toBe('Lore entry name'));
  await page.keyboard.type('Old Tom');
  await reload();
  // Comparing the whole list covers both dangers: a lost entry would give an empty list, and one
  // created again after the reload would give 'Old Tom' twice.
  expect((await entries()).map(({ name }) => name)).toEqual(['Old Tom']);
});

test('a name, an alias and a text that are pasted into a new entry at once are saved in this order', async () => {
  await openNovel();
  await page.locator('[aria-label="Create new lore entry"]').click();
  await choose('Character');
  const text = '[role=dialog] .ProseMirror';
  await page.waitForSelector(text);
  // The pairs are in the order in which the changes should be saved. The undo steps at the end
  // rely on it.
  for (const [place, words] of [
    [field('Lore entry name'), 'Old Tom'],
    [field('Aliases and nicknames'), 'Tommy'],
    [text, 'He rows.'],
  ] as const) {
    await page.click(place);
    // `insertText` puts the words into the focused field in one go, as a paste does. The three
    // changes thus follow each other closely, with no wait for the new entry to be saved in
    // between.
    await page.evaluate((pasted) => document.execCommand('insertText', false, pasted), words);
  }
  const stored = async () =>
    (await entries()).map(({ name, aliases, description }) => [name, aliases, docToPlainText(description)]);
  await eventually(async () => expect(await stored()).toEqual([['Old Tom', ['Tommy'], 'He rows.']]));
  await page.waitForSelector('[data-saving-status=saved]');
  // The order must be right at the first attempt. A save that failed and was then repeated could
  // lead to the same stored entry.
  expect(await page.$('::-p-text(Save failed)')).toBeNull();
  // Undo takes the changes back from the last to the first, and so reveals their order: first the
  // text goes and the alias stays, then the alias goes and the name stays.
  await pressWithControl('z');
  await eventually(async () => expect(await stored()).toEqual([['Old Tom', ['Tommy'], '']]));
  await pressWithControl('z');
  await eventually(async () => expect(await stored()).toEqual([['Old Tom', [], '']]));
});

test('text that another author adds to an open note is shown and kept', async () => {
  const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas', content: paragraph('Boats.') });
  const shown = () => page.$eval('[role=dialog] .ProseMirror', (editor) => editor.textContent);
  await openNovel('Note Book');
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  // The writer has the caret in the text but has typed nothing, so there is no unsaved change when
  // the other text comes in.
  await page.keyboard.press('End');
  await call('notes.update', id, { content: paragraph('Boats. A flood.') });
  await eventually(async () => expect(await shown()).toBe('Boats. A flood.'));
  // The caret stood behind 'Boats.' before the text grew, so it is sent to the new end first.
  await page.keyboard.press('End');
  await page.keyboard.type(' A bridge.');
  await eventually(async () => {
    const { content } = await call<Note>('notes.getOne', id);
    expect(docToPlainText(content as EditorDocument)).toBe('Boats. A flood. A bridge.');
  });
});

test('an undo in an open note removes the text of another author, and the next save does not restore it', async () => {
  const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas', content: paragraph('Boats.') });
  const text = '[role=dialog] .ProseMirror';
  const shows = (words: string) =>
    eventually(async () => expect(await page.$eval(text, (editor) => editor.textContent)).toBe(words));
  await openNovel('Note Book');
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator(text).click();
  await call('notes.update', id, { content: paragraph('Boats. A flood.') });
  await shows('Boats. A flood.');
  // The writer has typed nothing yet, so the step that is taken back is the other author's.
  await pressWithControl('z');
  await shows('Boats.');
  await page.keyboard.press('End');
  // This save goes out while the page has dropped words that the store may still have. If they
  // counted as new words of the other author, they would be merged in again as 'Boats. A flood. A
  // bridge.'.
  await page.keyboard.type(' A bridge.');
  await eventually(async () => {
    const { content } = await call<Note>('notes.getOne', id);
    expect(docToPlainText(content as EditorDocument)).toBe('Boats. A bridge.');
  });
  // The page is checked after the save too, since its answer could bring the removed words back
  // into the editor.
  await shows('Boats. A bridge.');
});

test('if another author has replaced the same words, those of the writer are kept with a notice, and undo restores the others', async () => {
  const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas', content: paragraph('Boats.') });
  const stored = async () => docToPlainText((await call<Note>('notes.getOne', id)).content as EditorDocument);
  await openNovel('Note Book');
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  // Both sides replace the same word: the store changes from 'Boats.' to 'Ships.' just before the
  // page saves its own replacement.
  changeBeforeSave(id, 'Ships.');
  await page.keyboard.press('End');
  // Shift with Home selects from the end back to the start of the line, so that the typed word
  // replaces 'Boats.' as a whole.
  await page.keyboard.down('Shift');
  await page.keyboard.press('Home');
  await page.keyboard.up('Shift');
  await page.keyboard.type('Rafts.');
  await page.waitForSelector('::-p-text(This text was changed elsewhere while you wrote.)');
  // The two replacements cannot stand side by side, so the writer's word goes into the store and
  // the notice tells of the other one.
  await eventually(async () => expect(await stored()).toBe('Rafts.'));
  await page.locator('[aria-label="Open undo history"]').click();
  await page.locator('[role=menuitem]').click();
  // The version that lost is not gone: the chosen step of the undo history puts 'Ships.' back into
  // the store.
  await eventually(async () => expect(await stored()).toBe('Ships.'));
  // The undo ends when the page shows the text. Until then, keys of the next test would be delayed.
  await page.locator('[role=dialog] .ProseMirror').click();
  await page.keyboard.press('End');
  await page.keyboard.type(' Boats.');
  await eventually(async () => expect(await stored()).toBe('Ships. Boats.'));
});

test.each([
  ['alias', 'aliases', 'Aliases and nicknames'],
  ['tag', 'tags', 'Add new tag'],
] as const)('the %s that a model adds is kept while the writer types another one', async (_, list, label) => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', [list]: ['Rower'] });
  const stored = async () => (await call<LoreEntry>('loreEntries.getOne', id))[list].toSorted();
  // An update replaces the whole list, so the model reads the current one first and sends it back
  // with one name more.
  const add = async (name: string) =>
    call('loreEntries.update', id, {
      [list]: [...(await call<LoreEntry>('loreEntries.getOne', id))[list], name],
    });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator(field(label)).click();
  await page.keyboard.press('End');
  // The alias field shows its aliases as one text, in which a comma has to separate the new one
  // from 'Rower'. The tag field holds just the new tag.
  await page.keyboard.type(list === 'aliases' ? ', Fer' : 'Fer');
  // The model's change falls into the middle of a word. 'Fer' and 'ry' must still join to 'Ferry',
  // with 'Widow' beside it.
  await add('Widow');
  await page.keyboard.type('ry');
  await eventually(async () => expect(await stored()).toEqual(['Ferry', 'Rower', 'Widow']));
  await page.waitForSelector('[data-saving-status=saved]');
  await add('Aunt');
  // Tags appear as text on the card, whereas aliases are the value of an input, which
  // `textContent` does not contain.
  const shown = () =>
    list === 'tags'
      ? page.$eval('[role=dialog]', (card) => card.textContent)
      : fieldValue('Aliases and nicknames');
  await eventually(async () => expect(await shown()).toContain('Aunt'));
  // 'Ferry' is already stored, yet the writer goes on with the same word. The save must replace it
  // by 'Ferryman' and not keep both, although 'Aunt' has come in meanwhile.
  await page.keyboard.type('man');
  await eventually(async () => expect(await stored()).toEqual(['Aunt', 'Ferryman', 'Rower', 'Widow']));
});

test('the line that the writer is typing wins over that of a model, whose other changes stay', async () => {
  const line = (contents: string) => ({ textarea: { contents } });
  const create = (name: string) => call<LoreField>('loreFields.create', { novelId, name, type: 'line' });
  const [eyes, hair] = [await create('Eyes'), await create('Hair')];
  const fields = { [eyes.id]: line('Green'), [hair.id]: line('Red') };
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', fields });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator(field('Eyes line input')).click();
  await page.keyboard.press('End');
  // A model's tool writes all details at once, here just before the save of the first words.
  const changed = { [eyes.id]: line('Blue'), [hair.id]: line('Black') };
  const change = () => call('loreEntries.update', id, { name: 'Nora', fields: changed });
  // The change is made once, before the first save. The mock then returns undefined, so later
  // saves find no new change before them.
  delayRequest(program, loreEntries.update.channel, vi.fn().mockImplementationOnce(change));
  // Now 'Green' has become 'Green and' on the page and 'Blue' in the store. The writer's line
  // wins, while the model's 'Black' and 'Nora' are to stay.
  await page.keyboard.type(' and');
  // Waiting for 'Black' makes sure that the page has taken in the model's change before the writer
  // types on in the other line.
  await eventually(async () => expect(await fieldValue('Hair line input')).toBe('Black'));
  await page.keyboard.type(' grey');
  await eventually(async () => {
    const { name, loreEntriesToLoreFields: details } = await call<LoreEntry>('loreEntries.getOne', id);
    // Turned from a list into an object by field id, so that the order of the details does not
    // matter.
    const stored = Object.fromEntries(details!.map(({ loreFieldId, content }) => [loreFieldId, content]));
    expect([name, stored]).toEqual(['Nora', { ...changed, [eyes.id]: line('Green and grey') }]);
  });
});

// In the first case 'Old ' makes 'Old Rower', and 'grey ' at the same caret makes 'Old grey
// Rower'. In the second the caret stays behind 'Rower' and does not jump behind 'Widow', which
// gives 'Rowergrey'. In the empty field 'grey' becomes an alias of its own. It comes last there
// because sorting puts capitals before small letters.
test.each<[place: string, aliases: string[], key: KeyInput, typed: string, after: string[]]>([
  ['at the beginning of an alias', ['Rower'], 'Home', 'Old ', ['Old grey Rower', 'Widow']],
  ['at the end of an alias', ['Ferrywoman', 'Rower'], 'End', '', ['Ferrywoman', 'Rowergrey', 'Widow']],
  ['in an empty field', [], 'End', '', ['Widow', 'grey']],
])('the caret for aliases stays %s when a model adds one', async (_, aliases, key, typed, after) => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', aliases });
  const stored = async () => (await call<LoreEntry>('loreEntries.getOne', id)).aliases;
  const label = 'Aliases and nicknames';
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator(field(label)).click();
  await page.keyboard.press(key);
  await page.keyboard.type(typed);
  // The writer's part is stored before the model adds to it, so this test is about the caret and
  // not about merging unsaved letters.
  await page.waitForSelector('[data-saving-status=saved]');
  await call('loreEntries.update', id, { aliases: [...(await stored()), 'Widow'] });
  await eventually(async () => expect(await fieldValue(label)).toContain('Widow'));
  // Typed without a click or an arrow key, so the letters show where the caret was left when the
  // field's value was replaced.
  await page.keyboard.type('grey ');
  await eventually(async () => expect((await stored()).toSorted()).toEqual(after));
});

test('text of another author is kept when the card is closed right after the last key', async () => {
  const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas', content: paragraph('Boats.') });
  const text = '[role=dialog] .ProseMirror';
  await openNovel('Note Book');
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator(text).click();
  // The other author's words arrive just before the save, so the page has to merge them although
  // the card is being closed.
  changeBeforeSave(id, 'Boats. A flood.');
  await page.keyboard.press('Home');
  await page.keyboard.type('Many ');
  await page.keyboard.press('Escape');
  // The editor is gone before the store is checked, so the merge cannot depend on an open card.
  await page.waitForSelector(text, { hidden: true });
  await eventually(async () => {
    const { content } = await call<Note>('notes.getOne', id);
    expect(docToPlainText(content as EditorDocument)).toBe('Many Boats. A flood.');
  });
});

// The ways to leave are functions because `page` has no value yet when this table is built. They
// run in the middle of the test.
test.each([
  ['clicks outside', () => page.mouse.click(1390, 890)],
  ['opens another note', () => page.locator('aside [data-stop]:not([aria-current])').click()],
  ['reloads the page', () => reload()],
] as const)(
  'letters typed in a note during a slow redo are saved even if the writer %s',
  async (name, leave) => {
    // A second note is needed for the case in which the writer opens another one. Its name also
    // shows whether letters ended up in the wrong note.
    const { id: otherId } = await call<Note>('notes.create', { novelId, name: 'Fish' });
    const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas', content: paragraph('Boats.') });
    await openNovel('Note Book');
    await page.locator(`[data-stop="${id}"]`).click();
    await page.locator('[role=dialog] .ProseMirror').click();
    const [isOver, letGo] = deferred();
    // The list of undo steps is held back until `letGo`, which keeps the redo unfinished while the
    // writer types and leaves.
    delayRequest(program, undoHistory.list.channel, () => isOver);
    await pressWithControl('y');
    await page.keyboard.press('Home');
    await page.keyboard.type('Many ');
    await leave();
    const isInOther = name === 'opens another note';
    // The other note has the focus on its name, so these letters belong there. They are typed
    // while the redo still waits and must not be mixed with 'Many '.
    if (isInOther) await page.keyboard.type(' soup');
    // Released only after the writer has left, so the held letters must find their way into a note
    // that may no longer be open.
    letGo();
    await eventually(async () => {
      const [note, other] = [await call<Note>('notes.getOne', id), await call<Note>('notes.getOne', otherId)];
      expect([docToPlainText(note.content as EditorDocument), other.name]).toEqual([
        'Many Boats.',
        isInOther ? 'Fish soup' : 'Fish',
      ]);
    });
  },
);

test.each(['text', 'line'])(
  'a writer who types in a custom detail of type %s goes on there while another author removes it',
  async (type) => {
    const { id: past } = await call<LoreField>('loreFields.create', { novelId, name: 'Past', type });
    // With null the entry has the detail, but without content, so the card offers an empty field
    // to type in.
    const { id } = await call<LoreEntry>('loreEntries.create', { novelId, fields: { [past]: null } });
    await openNovel();
    await page.locator(`[data-stop="${id}"]`).click();
    await page.locator(`[data-lore-detail] :is(.ProseMirror, input)`).click();
    await page.keyboard.type('She rows');
    // Not awaited, so that the removal happens while the next keys are sent. With 20 ms for each
    // of the 46 characters, the typing takes about a second.
    const removal = call('loreEntries.update', id, { fields: {} });
    await page.keyboard.type(' over the weir every day and sings to the fish', { delay: 20 });
    // From here on the detail is certainly removed in the store, and the last words are typed
    // after that.
    await removal;
    await page.keyboard.type(' while it rains.', { delay: 20 });
    await eventually(async () => {
      const { loreEntriesToLoreFields: details } = await call<LoreEntry>('loreEntries.getOne', id);
      // The searched words span both stretches of typing, so a loss of focus between them would
      // show. Looking into the JSON lets one check serve both types of detail.
      expect(JSON.stringify(details)).toContain('to the fish while it rains.');
    });
  },
);
