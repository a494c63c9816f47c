/*
 * Acts on the page as a user would, with clicks and keys, and then compares what the page shows
 * with the records that `call` reads back. Most tests store the entries, notes or details they
 * need before `openNovel`, while the others create them through the page. Saving lags behind
 * typing, so stored values are mostly polled through `eventually` or `untilSaved` instead of being
 * read once. Where the order of events matters, an answer or request is held back until the test
 * lets it go. Lists are compared in full, so a test must start without entries, notes or details
 * left by an earlier one.
 */
import { readFile, rm } from 'node:fs/promises';
import { expect, onTestFinished, test } from 'vitest';
import { loreEntries, loreFields, notes } from '#shared/channels/lore';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { LoreEntry, LoreField } from '#shared/records/lore';
import type { Note } from '#shared/records/notes';
import { delayAnswer, delayRequest } from '../support/delayed-requests';
import { useUkrainian } from '../support/ukrainian';
import { deferred, eventually } from '../support/waiting';
import {
  call,
  choose,
  entries,
  field,
  fieldValue,
  focusedLabel,
  mentionsInText,
  novelId,
  openNovel,
  page,
  pressWithControl,
  program,
  sceneId,
  startOnce,
  untilSaved,
} from './novel';

startOnce();

test('typing in a new entry creates only one, whose names are then marked in the manuscript', async () => {
  await openNovel();
  await page.locator('[aria-label="Create new lore entry"]').click();
  await choose('Character');
  await page.waitForSelector(field('Lore entry name'));
  await eventually(async () => expect(await focusedLabel()).toBe('Lore entry name'));
  // The pause of 150 ms between keys spreads the name over more than a second, which leaves time
  // for a save in the middle of a word. A second creation caused by the later letters would fail
  // the length check at the end.
  await page.keyboard.type('Mar', { delay: 150 });
  await page.keyboard.type('a Quill', { delay: 150 });
  await page.keyboard.press('Home');
  await page.keyboard.type('Old ');
  // The list is empty until the first save, hence the `?.`: an undefined name just means waiting
  // on.
  await untilSaved(async () => (await entries())[0]?.name === 'Old Mara Quill');
  // No key moves the caret after the save, so these words land behind 'Old ' only if saving left
  // the caret where it was. A caret that jumped to the end would give 'Old Mara Quilland wise '.
  await page.keyboard.type('and wise ');
  await untilSaved(async () => (await entries())[0]?.name === 'Old and wise Mara Quill');
  expect(await focusedLabel()).toBe('Lore entry name');
  expect(await entries()).toHaveLength(1);

  await page.click(field('Aliases and nicknames'));
  await page.keyboard.type('Mara');
  await page.keyboard.press('Enter');
  // No Enter follows this second alias. It must count all the same, both as a mark in the
  // manuscript and in the value 'Mara, Old Tom'.
  await page.keyboard.type('Old Tom');
  await eventually(async () => expect(await mentionsInText()).toEqual(['Mara', 'Old Tom']));
  expect(await fieldValue('Aliases and nicknames')).toBe('Mara, Old Tom');
  await page.locator('[role=dialog] [role=tab]::-p-text(Mentions)').click();
  // The tab counts both marked mentions, 'Mara' and 'Old Tom'. The parentheses are escaped because
  // a bare one would end the argument of `::-p-text`.
  await page.locator('[role=dialog] [role=tab]::-p-text(Manuscript \\(2\\))').wait();
  await page.locator('[role=dialog] [role=link]').click();
  await page.waitForFunction((id) => location.hash.endsWith(`/manuscript/all/${id}`), {}, sceneId);
});

test('the name of a new entry has the focus again after its type was changed', async () => {
  await openNovel();
  await page.locator('[aria-label="Create new lore entry"]').click();
  await choose('Character');
  await page.locator('[aria-label="Change lore entry type, current type is Character"]').click();
  await choose('Location');
  // Nothing is clicked before typing, so the words reach the name only if closing the type menu
  // gave it the focus.
  await page.keyboard.type('The weir');
  await untilSaved(async () => (await entries())[0]?.name === 'The weir');
  expect((await entries())[0]!.type).toBe('location');
});

test('an entry that was created while the novel was closed is marked when it opens again', async () => {
  await openNovel();
  await page.waitForSelector('[aria-label="Create new lore entry"]');
  await program.go('/novels');
  // The entry must not be created before the scene has left the page, otherwise the novel that is
  // still open could pick it up and the reopening would prove nothing.
  await page.waitForSelector(`[data-scene-id="${sceneId}"]`, { hidden: true });
  await call('loreEntries.create', { novelId, type: 'character', name: 'Old Tom' });
  await openNovel();
  await page.waitForSelector(`[data-scene-id="${sceneId}"] .lore-match`);
  expect(await mentionsInText()).toEqual(['Old Tom']);
});

test('each undo reverts the typing between two pauses, in fields and in formatted texts', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  const stored = () => call<LoreEntry>('loreEntries.getOne', id);
  // Reads the stored description, while `text` below reads the editor on the page. Undo has to
  // change both.
  const described = async () => docToPlainText((await stored()).description);
  const text = () => page.$eval('[role=dialog] .ProseMirror', (editor) => editor.textContent);
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await eventually(async () => expect(await focusedLabel()).toBe('Lore entry name'));
  await page.keyboard.type(' Quill');
  // Waiting for the save is also the pause that ends an undo step. Without it ' Quill' and ' the
  // Elder' could merge into one step, and the first undo would go straight back to 'Mara'.
  await untilSaved(async () => (await stored()).name === 'Mara Quill');
  await page.keyboard.type(' the Elder');
  await untilSaved(async () => (await stored()).name === 'Mara Quill the Elder');
  await page.click('[role=dialog] .ProseMirror');
  await page.keyboard.type('She rows.');
  await untilSaved(async () => (await described()) === 'She rows.');
  await page.keyboard.type(' She sings.');
  await untilSaved(async () => (await described()) === 'She rows. She sings.');

  // Each pair is a key and the text expected after it. The space before 'She sings.' was typed
  // after the pause, so it belongs to the second step and the first undo leaves 'She rows.'
  // without a trailing space. The list ends on the empty text, which the stored description must
  // then reach too.
  const steps = [
    ['z', 'She rows.'],
    ['z', ''],
    ['y', 'She rows.'],
    ['y', 'She rows. She sings.'],
    ['z', 'She rows.'],
    ['z', ''],
  ] as const;
  for (const [key, expected] of steps) {
    await pressWithControl(key);
    await eventually(async () => expect(await text()).toBe(expected));
  }
  await untilSaved(async () => (await described()) === '');
  // Both steps of the description are undone by now, so the next two undos take back the name:
  // 'Mara Quill the Elder', 'Mara Quill', 'Mara'.
  await page.click(field('Lore entry name'));
  for (const expected of ['Mara Quill', 'Mara']) {
    await pressWithControl('z');
    await eventually(async () => expect(await fieldValue('Lore entry name')).toBe(expected));
  }
  for (const back of ['Mara Quill', 'Mara Quill the Elder']) {
    await pressWithControl('y');
    await eventually(async () => expect(await fieldValue('Lore entry name')).toBe(back));
  }
  expect(await entries()).toHaveLength(1);
});

// `tags` is what the entry starts with and `left` what it has after the act. The first undo
// removes just the text and shows `left`, the second reverts the act and shows `tags`. For adding
// that is ['rower', ''] and then [''], for removing [''] and then ['rower', ''].
test.each([
  { act: 'adding', tags: [], left: ['rower'] },
  { act: 'removing', tags: ['rower'], left: [] },
])('$act a tag and the text typed right after it are undone in their order', async ({ act, tags, left }) => {
  const { id } = await call<LoreEntry>('loreEntries.create', {
    novelId,
    name: 'Mara',
    type: 'character',
    tags,
  });
  // The matches come in document order, so the tags stand before the text of the description in
  // the result.
  const shown = () =>
    page.$$eval('[role=dialog] :is(.MuiChip-root, .ProseMirror)', (all) => all.map((one) => one.textContent));
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  if (act === 'adding') {
    await page.locator(field('Add new tag')).click();
    await page.keyboard.type('rower');
    await page.keyboard.press('Enter');
  }
  await page.locator('[role=dialog] .ProseMirror').click();
  // The description was clicked before the tag is removed, and no click follows. The sentence
  // therefore reaches the text only if deleting the chip leaves the focus there or gives it back.
  if (act === 'removing') await page.click('[role=dialog] .MuiChip-deleteIcon');
  // At 60 ms a key the 18 characters take about a second, yet they must form a single step: one
  // undo empties the whole text.
  await page.keyboard.type('She rows at night.', { delay: 60 });
  for (const expected of [
    [...left, ''],
    [...tags, ''],
  ]) {
    await pressWithControl('z');
    await eventually(async () => expect(await shown()).toEqual(expected));
  }
});

test('an undo right after removing a detail restores the words that were typed there just before', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  const { id: past } = await call<LoreField>('loreFields.create', { novelId, name: 'Past', type: 'line' });
  // A null value puts the detail on the entry without content, so that its field is there to be
  // clicked.
  await call('loreEntries.update', id, { changedFields: { [past]: null } });
  const details = async () =>
    (await call<LoreEntry>('loreEntries.getOne', id)).loreEntriesToLoreFields?.map(({ content }) => content);
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  // This text is an earlier step in another field. The single undo below must leave it alone,
  // which the last line checks.
  await page.keyboard.type('A doctor.');
  await page.locator(`#lore-detail-${past}`).click();
  await page.keyboard.type('She rowed');
  // The menu is opened without waiting for a save, so the removal can overtake the storing of 'She
  // rowed'. The undo must bring the detail back with these words and not with the empty content it
  // had before.
  await page.locator('[aria-label="Options for Past"]').click();
  await choose('Remove from Entry');
  await eventually(async () => expect(await details()).toEqual([]));
  await pressWithControl('z');
  await eventually(async () => expect(await details()).toEqual([{ textarea: { contents: 'She rowed' } }]));
  expect(await page.$eval('[role=dialog] .ProseMirror', (text) => text.textContent)).toBe('A doctor.');
});

test('letters typed right after a detail was removed do not bring it back', async () => {
  const { id: past } = await call<LoreField>('loreFields.create', { novelId, name: 'Past', type: 'line' });
  const fields = { [past]: { textarea: { contents: 'She rowed' } } };
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', fields });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator(`#lore-detail-${past}`).click();
  const [isTyped, letGo] = deferred();
  // The answer to the removal stays pending until `letGo` is called, so ' home' is certain to be
  // typed while the page still waits for it. The delay has to be in place before the removal is
  // chosen.
  delayAnswer(program, loreEntries.update.channel, () => isTyped);
  await page.locator('[aria-label="Options for Past"]').click();
  await choose('Remove from Entry');
  await page.keyboard.type(' home');
  letGo();
  // The entry is read just once below, so the page must first report that everything is saved. An
  // earlier read could miss a late save that stores the detail again.
  await page.waitForSelector('[data-saving-status=saved]');
  expect((await call<LoreEntry>('loreEntries.getOne', id)).loreEntriesToLoreFields).toEqual([]);
});

test.each(['notes', 'loreEntries'])(
  'the undo key and the buttons of the toolbar go through the same steps of a text in %s',
  async (records) => {
    const { id } = await call<{ id: string }>(`${records}.create`, { novelId, name: 'Boats' });
    await openNovel(records === 'notes' ? 'Note Book' : 'Lore Book');
    await page.locator(`[data-stop="${id}"]`).click();
    await page.locator('[role=dialog] .ProseMirror').click();
    // Typing follows without another click into the text, so pressing this button must not keep
    // the focus away from it.
    if (records !== 'notes') await page.locator('[role=dialog] [aria-pressed]').click();
    await page.keyboard.type('She rows. She sings.');
    // `click` and `press` return functions, so that the table below can list the actions without
    // running them. The loop runs each one when its turn comes.
    const click = (label: string) => () =>
      page.locator(`[role=dialog] [role=toolbar] [aria-label="${label}"]`).click();
    const press = (key: 'y' | 'z') => () => pressWithControl(key);
    // The sentences are typed without a pause, and still they are two steps. The border lies after
    // the space, so undoing the second sentence leaves 'She rows. ' with the space at its end.
    const [one, both] = ['She rows. ', 'She rows. She sings.'];
    // Keys and buttons alternate to show that they share one position in the history. After the
    // Undo button leaves `one`, the y key must redo to `both`; with separate histories it would
    // have nothing to redo.
    const steps = [
      [click('Undo'), one],
      [press('y'), both],
      [press('z'), one],
      [click('Redo'), both],
      [click('Undo'), one],
      [click('Undo'), ''],
      [press('y'), one],
      [press('y'), both],
    ] as const;
    for (const [step, expected] of steps) {
      await step();
      await eventually(async () =>
        expect(await page.$eval('[role=dialog] .ProseMirror', (text) => text.textContent)).toBe(expected),
      );
    }
  },
);

test.each(['Enter', 'Tab'] as const)('%s moves from the name of a note to its text', async (key) => {
  const { id } = await call<Note>('notes.create', { novelId, name: 'Ideas' });
  await openNovel('Note Book');
  await page.locator(`[data-stop="${id}"]`).click();
  await eventually(async () => expect(await focusedLabel()).toBe('Note name'));
  // Here the text is already rendered when the key is pressed. The next test covers a key that
  // comes earlier.
  await page.locator('[role=dialog] .ProseMirror').wait();
  await page.keyboard.press(key);
  await page.keyboard.type('Boats');
  expect(await page.$eval('[role=dialog] .ProseMirror', (text) => text.textContent)).toBe('Boats');
});

test('Enter and Tab work in the name of a new note or entry before the rest of its card is rendered', async () => {
  await openNovel('Note Book');
  await page.locator('[aria-label="Create new note"]').click();
  // There is deliberately no wait between the click, the name, the key and the text, so keys may
  // arrive before the card is complete. None may be lost or end up in the wrong field.
  await page.keyboard.type('Ideas');
  await page.keyboard.press('Enter');
  await page.keyboard.type('Boats.');
  await eventually(async () => {
    // Inside this callback `notes` is the list of stored records and hides the imported channels
    // of the same name. The same holds for the other polls of this kind.
    const notes = await call<Note[]>('notes.getList', { filter: { novelId } });
    const texts = notes.map(({ name, content }) => [name, docToPlainText(content as EditorDocument)]);
    expect(texts).toEqual([['Ideas', 'Boats.']]);
  });
  await page.locator('aside [role=tab][aria-label="Lore Book"]').click();
  await page.locator('[aria-label="Create new lore entry"]').click();
  await choose('Character');
  await page.keyboard.type('Mara');
  await page.keyboard.press('Tab');
  await page.keyboard.type('rower');
  // 'rower' is stored as a tag although no Enter followed it.
  await eventually(async () => expect(await entries()).toMatchObject([{ name: 'Mara', tags: ['rower'] }]));
});

test('the first letters for an entry that is created with its name are its description', async () => {
  await openNovel();
  await page.locator('[aria-label="Create new lore entry"]').click();
  await choose('Style Guide');
  // An entry of this type gets its name on creation, so the focus is expected in the description
  // and not in the name.
  await page.keyboard.type('Short sentences.');
  await eventually(async () => {
    const [entry] = await entries();
    expect(entry).toMatchObject({
      name: 'Style Guide',
      description: expect.stringContaining('Short sentences.'),
    });
  });
});

test('after the first text of a new entry, undo takes back the entry and not the words typed before it', async () => {
  await openNovel();
  const scene = `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;
  await page.click(scene);
  await page.keyboard.press('End');
  // These words are the step before the creation of the entry. One undo too many, or one that
  // skips the creation, would take them away.
  await page.keyboard.type(' Fog.');
  await page.locator('[aria-label="Create new lore entry"]').click();
  await choose('Character');
  await page.locator(field('Description')).click();
  await page.keyboard.type('Rows. Sings.');
  await untilSaved(async () => (await entries()).length === 1);
  // 'Rows. Sings.' is undone sentence by sentence. The first undo leaves the space after 'Rows.',
  // which is why the text is trimmed before it is compared.
  for (const left of ['Rows.', '']) {
    await pressWithControl('z');
    expect(await page.$eval(field('Description'), (text) => text.textContent.trim())).toBe(left);
  }
  // The description is empty again, so this third undo reaches the creation of the entry itself.
  await pressWithControl('z');
  // The history asks first, since the step deletes the entry.
  await (await page.waitForSelector('[role=menuitem]:focus'))!.press('Enter');
  await eventually(async () => expect(await entries()).toEqual([]));
  expect(await page.$eval(scene, (text) => text.textContent)).toContain('Fog.');
});

test('words typed after a click into a new note are not lost, also if its text is not rendered yet', async () => {
  await openNovel('Note Book');
  // Slowing the processor down fourfold widens the time in which the card shows the name but not
  // yet the text.
  await page.emulateCPUThrottling(4);
  // The page outlives this test, so the speed is reset through a hook that also runs when an
  // expectation fails.
  onTestFinished(() => page.emulateCPUThrottling(1));
  await page.locator('[aria-label="Create new note"]').click();
  await page.keyboard.type('Ideas');
  const name = (await (await page.$(field('Note name')))!.boundingBox())!;
  // The click goes to a point 100 pixels right of and 140 below the top left corner of the name. A
  // locator for the text would wait until it is rendered, and the early click would never happen.
  await page.mouse.click(name.x + 100, name.y + 140);
  await page.keyboard.type('Boats.');
  expect(await page.$eval('[role=dialog] .ProseMirror', (text) => text.textContent)).toBe('Boats.');
});

test('a name typed right after creating a note is not lost, and a double click creates only one note', async () => {
  await openNovel('Note Book');
  await page.locator('aside [aria-label="Create new note"]').click({ count: 2 });
  await page.keyboard.type('Ask for oars');
  await eventually(async () => {
    const notes = await call<Note[]>('notes.getList', { filter: { novelId } });
    expect(notes.map(({ name }) => name)).toEqual(['Ask for oars']);
  });
});

// The second value is the channel whose answer is held back. The first just completes the title,
// so the test ignores it.
test.each([
  ['before the note is stored', notes.create],
  ['before it is loaded', notes.getOne],
])('a new note keeps its typed name when an entry is opened %s', async (_, delayedRequest) => {
  await call('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  await openNovel('Note Book');
  const [entryIsOpen, letGo] = deferred();
  // The answer waits until the dialog of the entry is open. The typed name must then be stored
  // although the card of the note has already made way for another one.
  delayAnswer(program, delayedRequest.channel, () => entryIsOpen);
  await page.locator('aside [aria-label="Create new note"]').click();
  await page.keyboard.type('Ask for oars');
  await page.locator('aside [role=tab][aria-label="Lore Book"]').click();
  // The panel of the other tab may still be in the document, so a hidden one is excluded to avoid
  // clicking the note instead of the entry.
  await page.locator('aside [role=tabpanel]:not([hidden]) [data-stop]').click();
  await page.waitForSelector('[role=dialog][aria-label="Lore entry"]');
  letGo();
  await eventually(async () => {
    const notes = await call<Note[]>('notes.getList', { filter: { novelId } });
    expect(notes.map(({ name }) => name)).toEqual(['Ask for oars']);
  });
  // The late answer must not bring the note back in place of the entry that was opened meanwhile.
  expect(await page.$('[role=dialog][aria-label="Lore entry"]')).not.toBeNull();
});

test('letters typed for a new scene and two new notes reach the right one, even if the answers are late', async () => {
  await openNovel('Note Book');
  const later = () => new Promise((resolve) => setTimeout(resolve, 1500));
  // Every answer to a creation of a note comes 1.5 seconds late, while the loop below goes on
  // without waiting. Words for the second note can thus be typed before the first has its answer.
  delayAnswer(program, notes.create.channel, later);
  const typedByButton = [
    ['.add-buttons button ::-p-text(New Scene)', 'Low tide'],
    ['aside [aria-label="Create new note"]', 'Ask for oars'],
    ['aside [aria-label="Create new note"]', 'Mend the net'],
  ] as const;
  for (const [button, words] of typedByButton) {
    await page.locator(button).click();
    await page.keyboard.type(words);
  }
  await page.waitForSelector('.scene-text .ProseMirror ::-p-text(Low tide)');
  // The focus must still be in the note that was created last, so 'Mend the net' becomes 'Mend the
  // nets.' and the scene stays as it is.
  await page.keyboard.type('s.');
  await eventually(async () => {
    const notes = await call<Note[]>('notes.getList', { filter: { novelId } });
    // Sorting makes the comparison independent of the order in which the notes were stored.
    expect(notes.map(({ name }) => name).toSorted()).toEqual(['Ask for oars', 'Mend the nets.']);
  });
});

test('the entries of one type can be exported', async () => {
  await call('loreEntries.create', { novelId, name: 'Mara', type: 'character', notes: 'Rows.' });
  await call('loreEntries.create', { novelId, name: 'The weir', type: 'location' });
  await openNovel();
  await page.locator('[aria-label="Lore settings"]').click();
  await choose('Characters');
  const notice = await page.locator('::-p-text(Exported to)').waitHandle();
  // The notice ends with the path of the file, so everything up to 'Exported to ' is cut off.
  const path = await notice.evaluate((element) => element.textContent!.replace(/^.*Exported to /, ''));
  const text = await readFile(path, 'utf8');
  // The file is deleted before its text is compared, so that a failed comparison leaves nothing
  // behind.
  await rm(path);
  // Comparing the whole text also shows that the location 'The weir' was left out.
  expect(text).toBe('# The Weir - Characters\n\n## Characters\n\n### Mara\n\n#### Notes\n\nRows.\n');
});

test('a custom detail can be created, added to an entry and filled in by keyboard alone', async () => {
  const mara = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  const trade = await call<LoreField>('loreFields.create', { novelId, name: 'Trade', type: 'line' });
  await call('loreEntries.update', mara.id, {
    changedFields: { [trade.id]: { textarea: { contents: 'Rower' } } },
  });
  await openNovel();
  await page.waitForSelector(`[data-stop="${mara.id}"]`);
  await page.focus(`[data-stop="${mara.id}"]`);
  await page.keyboard.press('Enter');
  await eventually(async () => expect(await focusedLabel()).toBe('Lore entry name'));
  const addDetails = '[aria-label="Add custom details to this entry"]';
  await (await page.waitForSelector(addDetails))!.focus();
  await page.keyboard.press('Enter');
  await choose('Manage custom details');
  await page.focus('[aria-label="Create new custom detail"]');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=menu]');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await eventually(async () =>
    expect(await page.$eval('#lore-detail-name', (input) => input.matches(':focus'))).toBe(true),
  );
  // A single Backspace clears the default name only if all of it is selected when the field gets
  // the focus. Any rest would stand before 'Eyes' and `choose` would not find the detail.
  await page.keyboard.press('Backspace');
  await page.keyboard.type('Eyes');
  await page.keyboard.press('Escape');

  await page.focus(addDetails);
  await page.keyboard.press('Enter');
  await choose('Eyes');
  // The new detail has the focus.
  await page.keyboard.type('grey');
  // Turns each detail into one string of name and content, so that the list can be sorted and
  // compared regardless of its order. An entry without a list counts as one without details.
  const details = async () => {
    const { loreEntriesToLoreFields = [] } = await call<LoreEntry>('loreEntries.getOne', mara.id);
    return loreEntriesToLoreFields.map(
      ({ loreField, content }) => `${loreField.name}: ${JSON.stringify(content)}`,
    );
  };
  await eventually(async () =>
    expect((await details()).sort()).toEqual([
      'Eyes: {"textarea":{"contents":"grey"}}',
      'Trade: {"textarea":{"contents":"Rower"}}',
    ]),
  );
  await page.focus(field('Lore entry name'));
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // Closing the card gives the focus back to the element that opened it, so the keyboard can go on
  // from there.
  expect(await focusedLabel()).toBe('View details for Mara');
});

test('the settings of a detail, opened by keyboard, return the focus to its field, also after its type was changed', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  const trade = await call<LoreField>('loreFields.create', { novelId, name: 'Trade', type: 'line' });
  await call('loreEntries.update', id, {
    changedFields: { [trade.id]: { textarea: { contents: 'Rower' } } },
  });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  const openSettings = async () => {
    await (await page.waitForSelector('[aria-label="Options for Trade"]'))!.press('Enter');
    await choose('Edit Detail');
  };
  await openSettings();
  await page.locator('[role=dialog] button::-p-text(Dropdown)').click();
  // The new type replaces the text field by a combobox. The element that had the focus before is
  // gone, so the focus has to go to its successor when the settings close.
  await page.waitForSelector('[role=combobox][aria-label*="Trade"]');
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=combobox][aria-label*="Trade"]:focus');

  await openSettings();
  await page.locator('[aria-label="Custom detail options"]').click();
  await choose('Delete Detail');
  // The text 'Delete Detail' occurs twice: first on the menu item and then on this button, which
  // confirms the deletion.
  await page.locator('[role=dialog] button::-p-text(Delete Detail)').click();
  await page.waitForSelector('[aria-label="Options for Trade"]', { hidden: true });
  await page.keyboard.press('Escape');
  // With the detail deleted there is no field left to return to, so the focus goes to the button
  // that adds details.
  await page.waitForSelector('[name=add-details]:focus');
});

test('several references can be added to a detail, which keeps that to a deleted entry', async () => {
  // `Promise.all` keeps the order of the names, whichever request is answered first, so each
  // variable gets the right entry.
  const [mara, tom, ben, ida] = await Promise.all(
    ['Mara', 'Tom', 'Ben', 'Ida'].map((name) => call<LoreEntry>('loreEntries.create', { novelId, name })),
  );
  const { id: kin } = await call<LoreField>('loreFields.create', {
    novelId,
    name: 'Kin',
    type: 'lore_reference',
  });
  const changedFields = { [kin]: { reference: { entryIds: [ida!.id] } } };
  await call('loreEntries.update', mara!.id, { changedFields });
  // Ida is deleted after the detail refers to her. Her id must stay in the list when others are
  // added through the page.
  await call('loreEntries.delete', ida!.id);
  await openNovel();
  await page.locator(`[data-stop="${mara!.id}"]`).click();
  await page.locator(field('Kin')).click();
  for (const name of ['Tom', 'Ben']) {
    await page.keyboard.type(name, { delay: 60 });
    await page.keyboard.press('ArrowDown');
    await page.keyboard.press('Enter');
  }
  await eventually(async () => {
    const { loreEntriesToLoreFields } = await call<LoreEntry>('loreEntries.getOne', mara!.id);
    // New references are appended in the order they were chosen, behind the one to the deleted
    // entry.
    const entryIds = [ida!.id, tom!.id, ben!.id];
    expect(loreEntriesToLoreFields?.[0]?.content).toEqual({ reference: { entryIds } });
  });
});

test('a field for references without any entry to choose says so in Ukrainian', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  const kin = await call<LoreField>('loreFields.create', { novelId, name: 'Kin', type: 'lore_reference' });
  await call('loreEntries.update', id, { changedFields: { [kin.id]: { reference: { entryIds: [] } } } });
  await openNovel();
  await useUkrainian(page);
  await page.locator(`[data-stop="${id}"]`).click();
  // Mara is the only entry, and the field does not offer an entry to itself, so the list has
  // nothing to choose from.
  await page.locator(field('Kin')).click();
  await page.locator('::-p-text(Записів не знайдено)').wait();
  // These are the English default labels of the buttons in such a field. None may remain once the
  // language is Ukrainian.
  expect(await page.$$('[aria-label=Open], [aria-label=Close], [aria-label=Clear]')).toEqual([]);
});

test('a dropdown that was just added to an entry has the focus', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  await call('loreFields.create', { novelId, name: 'Guild', type: 'dropdown' });
  await openNovel();
  const [delayed, release] = deferred();
  // The request for the list of details is held back before the card opens, so that the menu can
  // be seen open while its items are still missing.
  delayRequest(program, loreFields.getList.channel, () => delayed);
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[aria-label="Add custom details to this entry"]').click();
  await page.waitForSelector('[aria-label="Add custom details to this entry"][aria-expanded=true]');
  // No items are shown before all are loaded, as later ones would move the others.
  expect(await page.$$('[role=menuitem]')).toEqual([]);
  release();
  await choose('Add all missing details');
  await page.waitForSelector('[role=combobox][aria-label*="Guild"]:focus');
  // Enter must open the list at once, which shows that the focus is on a working control.
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=listbox]');
});

test('typing replaces the default name of a new detail or option only the first time', async () => {
  await openNovel();
  await page.locator('[aria-label="Lore settings"]').click();
  await choose('Custom Details');
  await page.locator('[aria-label="Create new custom detail"]').click();
  await choose('Dropdown');
  await page.keyboard.type('Eye');
  await page.waitForSelector('#lore-detail-name:focus');
  await page.locator('[role=tab]::-p-text(Options)').click();
  await page.locator('button::-p-text(Add Option)').click();
  const option = '[aria-label^="Option name"]';
  await page.keyboard.type('gre');
  await page.waitForSelector(`${option}:focus`);
  // The click lands in the middle of the field, to the right of the short text, so the caret goes
  // to its end. The 's' must extend 'Eye' to 'Eyes'; if typing replaced the name again, just 's'
  // would remain. The option goes from 'gre' to 'grey' in the same way.
  await page.click('#lore-detail-name');
  await page.keyboard.type('s');
  await page.click(option);
  await page.keyboard.type('y');
  const stored = () => call<LoreField[]>('loreFields.getList', { filter: { novelId } });
  await eventually(async () =>
    expect(await stored()).toMatchObject([{ name: 'Eyes', selectOptions: [{ label: 'grey' }] }]),
  );
  await page.keyboard.press('Escape');
  await page.waitForSelector('#lore-settings-title', { hidden: true });
});

test('an entry that was stored with a default name takes the first one that is typed', async () => {
  await openNovel();
  await page.locator('[aria-label="Create new lore entry"]').click();
  await choose('Character');
  await eventually(async () => expect(await focusedLabel()).toBe('Lore entry name'));
  // The name is left without typing, so the alias is the first input and the entry has to be
  // stored under a default name.
  await (await page.waitForSelector(field('Aliases and nicknames')))!.focus();
  await page.keyboard.type('Old Tom');
  // Waits until the name field shows the default name, since typing earlier would not test its
  // replacement. The function runs in the page and cannot see variables of the test, so the
  // selector is passed as an argument.
  await page.waitForFunction(
    (name) => document.querySelector<HTMLInputElement>(name)?.value,
    {},
    field('Lore entry name'),
  );
  await page.click(field('Lore entry name'));
  // 'Tom' must replace the whole default name, as if it had never been given. An insertion would
  // leave parts of it around the typed letters.
  await page.keyboard.type('Tom');
  await eventually(async () =>
    expect(await entries()).toMatchObject([{ name: 'Tom', aliases: ['Old Tom'] }]),
  );
});
