/*
 * Opens, leaves, deletes and restores lore entries and notes in the running program, and checks
 * where the focus and the next letters go. Most tests create their records through `call`, open a
 * page, act by mouse or keyboard and then type without clicking again, so that the place of the
 * typed words shows the place of the focus. Where loading matters, a request is held back by a
 * promise from `deferred` until the test releases it. Results are read from the page or from the
 * stored records, with `eventually` where saving takes time.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { loreEntries, notes } from '#shared/channels/lore';
import type { LoreEntry, LoreField } from '#shared/records/lore';
import { enterTextAfter } from '../support/controls';
import { delayAnswer, delayRequest } from '../support/delayed-requests';
import { paragraph } from '../support/small-novel';
import { deferred, eventually, holdsText } from '../support/waiting';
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
  sceneId,
  startOnce,
} from './novel';

startOnce();

test('the toolbar shared by the texts of an entry can be used by keyboard alone', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', type: 'character' });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  await page.keyboard.type('Her youth');
  // Alt and F10 together lead from the text to the shared toolbar, where Undo is the first button.
  await page.keyboard.down('Alt');
  await page.keyboard.press('F10');
  await page.keyboard.up('Alt');
  await eventually(async () => expect(await focusedLabel()).toBe('Undo'));
  await page.keyboard.press('Tab');
  expect(await focusedLabel()).toBe('Block style');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=menuitem]:focus');
  // One step down from the first item chooses the heading, as the `h1` in the text shows
  // afterwards.
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=dialog] .ProseMirror:focus h1');
  await page.focus(field('Hide formatting'));
  await page.keyboard.press('Enter');
  await page.waitForSelector(field('Hide formatting'), { hidden: true });
  // The words follow "Her youth" only if hiding the toolbar has brought back both the focus and
  // the old place in the text.
  await page.keyboard.type(' by the weir');
  expect(await page.$eval('[role=dialog] h1', (heading) => heading.textContent)).toBe(
    'Her youth by the weir',
  );
});

test('clearing the format of plain words is no undo step', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', description: 'Rows.' });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  const text = '[role=dialog] .ProseMirror';
  await page.locator(text).click();
  await page.keyboard.press('End');
  await page.keyboard.type(' Sings.');
  await page.locator(field('Open formatting for Description')).click();
  // Neither this nor the choice of "Paragraph" changes plain words in a paragraph. If one of them
  // counted as a step, the single undo would take that back and leave "Rows. Sings.".
  await page.locator(field('Clear formatting')).click();
  await page.locator(field('Block style')).click();
  await choose('Paragraph');
  await pressWithControl('z');
  await eventually(async () =>
    expect(await page.$eval(text, ({ textContent }) => textContent)).toBe('Rows.'),
  );
});

test('hiding the shared toolbar does not scroll the text', async () => {
  const description = Array.from({ length: 60 }, (_, line) => `Line ${line}`).join('\n\n');
  const { id } = await call<LoreEntry>('loreEntries.create', {
    ...{ novelId, name: 'Mara', type: 'character' },
    description,
  });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror p').click();
  await page.keyboard.down('Alt');
  await page.keyboard.press('F10');
  await page.keyboard.up('Alt');
  const last = (await page.waitForSelector('[role=dialog] .ProseMirror p:last-of-type'))!;
  // Scrolls by script, which leaves the caret in the paragraph that was clicked. A focus that
  // scrolled to the caret would move the text away from the last line.
  await last.evaluate((line) => line.scrollIntoView({ block: 'center' }));
  await page.locator(field('Hide formatting')).click();
  await page.waitForSelector('[role=dialog] .ProseMirror:focus');
  // A scroll that follows the focus may come with the next frame, so two frames pass before the
  // position is checked.
  await page.evaluate(
    () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))),
  );
  expect(await last.isIntersectingViewport()).toBe(true);
});

test('after a deletion by keyboard the focus moves to the neighbour', async () => {
  const [birthField, homeField] = await Promise.all(
    ['Born', 'Home'].map((name) => call<LoreField>('loreFields.create', { name, type: 'line', novelId })),
  );
  const says = (contents: string) => ({ textarea: { contents } });
  for (const name of ['Mara', 'Tom']) {
    // The second content is the word "true" as text. It has to appear in the line as these four
    // letters and not be taken for a yes or no.
    const fields = { [birthField!.id]: says('1912'), [homeField!.id]: says('true') };
    await call('loreEntries.create', { novelId, name, color: 'blue', fields });
  }
  await program.go(`/novels/${novelId}/lore`);
  await page.locator('#main-content [aria-label="View details for Mara"]').click();
  const lineOf = (name: string) =>
    page.$eval(`#main-content [aria-label="${name} line input"]`, (line) => (line as HTMLInputElement).value);
  // Uses the focus and Enter instead of a click, because the place of the focus after a removal
  // depends on how the menu was used.
  const openMenu = async (label: string) => {
    await page.waitForSelector(`#main-content [aria-label="${label}"]`);
    await page.focus(`#main-content [aria-label="${label}"]`);
    await page.keyboard.press('Enter');
    await page.waitForSelector('[role=menu]');
  };
  await openMenu('Options for Born');
  expect([await lineOf('Born'), await lineOf('Home')]).toEqual(['1912', 'true']);
  // The last item takes Born off the entry, and the button that opened the menu goes with it. The
  // focus therefore moves on to the line of Home.
  await page.keyboard.press('End');
  await page.keyboard.press('Enter');
  await eventually(async () => expect(await focusedLabel()).toBe('Home line input'));

  await openMenu('Lore entry options');
  await choose('Clear color');
  // The strict null also fails if Mara is not found, since the result would then be undefined.
  await eventually(async () =>
    expect((await entries()).find(({ name }) => name === 'Mara')?.color).toBeNull(),
  );
  await openMenu('Lore entry options');
  await choose('Archive Entry');
  // The archived entry leaves the list, so its neighbour Tom takes the focus.
  await eventually(async () => expect(await focusedLabel()).toBe('View details for Tom'));
});

test('a card that loads late gets the letters typed for it, but not the focus from a field in use, and a click outside closes it', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  await openNovel();
  const [delayed, release] = deferred();
  // Holds back the record of the entry. The card opens at once, but has no name field yet to
  // receive the letters.
  delayRequest(program, loreEntries.getOne.channel, () => delayed);
  await page.locator(`[data-stop="${id}"]`).click();
  await page.waitForSelector('[role=dialog]');
  await page.keyboard.type(' of the weir');
  // Panels of other tabs stay in the page but are hidden, so the search field is looked for in the
  // visible one.
  const search = (await page.$('aside [role=tabpanel]:not([hidden]) input[type=search]'))!;
  await search.click();
  await page.keyboard.type('Ma');
  // Released between "Ma" and "ra". If the loaded card took the focus, the last two letters would
  // land in its name.
  release();
  await page.waitForSelector(field('Lore entry name'));
  await page.keyboard.type('ra');
  expect(await search.evaluate((input) => (input as HTMLInputElement).value)).toBe('Mara');
  // The letters typed during loading were kept and put behind the stored name: "Mara" and " of the
  // weir".
  await eventually(async () => expect(await fieldValue('Lore entry name')).toBe('Mara of the weir'));

  // A click on the outline, which lies outside the card, has to close it.
  await page.locator('.outline-panel .outline-title').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
});

test.each([
  ['an entry', 'Lore Book', loreEntries, 'Lore entry name'],
  ['a note', 'Note Book', notes, 'Note name'],
] as const)('%s gets the letters that are typed while its card loads', async (_, tab, { getOne }, name) => {
  const members = { 'Lore Book': 'loreEntries.create', 'Note Book': 'notes.create' };
  const { id } = await call<{ id: string }>(members[tab], { novelId, name: 'Mara' });
  await openNovel(tab);
  const [delayed, release] = deferred();
  delayRequest(program, getOne.channel, () => delayed);
  await page.locator(`[data-stop="${id}"]`).click();
  // Typed right after the click, with no wait for the dialog, so the letters have to be caught
  // from the moment of opening.
  await page.keyboard.type(' of the weir');
  release();
  await page.waitForSelector(field(name));
  await eventually(async () => expect(await fieldValue(name)).toBe('Mara of the weir'));
});

test('letters typed into a reopened entry follow the name that a chat has given it since', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  await openNovel();
  const row = `[data-stop="${id}"]`;
  // The first visit shows the entry under its old name, so that the program could still remember
  // "Mara" when it is opened again.
  await page.locator(row).click();
  await page.waitForSelector(`${field('Lore entry name')}:focus`);
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await call('loreEntries.update', id, { name: 'Olena' });
  // The row shows that the page has learned of the new name before the card is opened again.
  await page.waitForSelector(`${row}::-p-text(Olena)`);
  const [delayed, release] = deferred();
  delayRequest(program, loreEntries.getOne.channel, () => delayed);
  await page.locator(row).click();
  await page.keyboard.type(' Reed');
  release();
  // Letters added to the remembered name would give "Mara Reed" and undo the renaming.
  await eventually(async () => expect((await entries()).map(({ name }) => name)).toEqual(['Olena Reed']));
});

test('a card that is left before it has loaded still gets the letters typed for it, and closes then', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  await openNovel();
  const [delayed, release] = deferred();
  delayRequest(program, loreEntries.getOne.channel, () => delayed);
  await page.locator(`[data-stop="${id}"]`).click();
  await page.keyboard.type(' Reed');
  const text = (await (await page.$('.scene-text .ProseMirror p'))!.boundingBox())!;
  // Clicks just inside the right edge of the paragraph, which puts the caret behind its last word.
  // A box that starts at 400 and is 600 wide is clicked at 995.
  await page.mouse.click(text.x + text.width - 5, text.y + 5);
  await page.keyboard.type(' Fo');
  // The card loads in the middle of the word "Fog.". Both halves must reach the scene, while the
  // earlier " Reed" still goes to the entry.
  release();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await page.keyboard.type('g.');
  await page.waitForSelector('.scene-text ::-p-text(Old Tom rows. Fog.)');
  await eventually(async () => expect((await entries()).map(({ name }) => name)).toEqual(['Mara Reed']));
});

test('Escape closes a card even from its text, and an open menu closes with its page', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  await page.keyboard.type('She rows.');
  // The first Tab stays in the text, where it can indent lists. The second one leaves it.
  await page.keyboard.press('Tab');
  await page.waitForSelector('[role=dialog] .ProseMirror:focus');
  await page.keyboard.press('Tab');
  await page.waitForSelector('[role=dialog] button:focus');
  await page.locator('[role=dialog] .ProseMirror').click();
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });

  await page.locator('[aria-label="Lore settings"]').click();
  await page.waitForSelector('[role=menu]');
  // Changes the page without a click, since a click outside the menu would close it in any case.
  await program.go(`/novels/${novelId}/storyboard`);
  await page.waitForSelector('[role=menu]', { hidden: true });
});

test('Escape returns the focus from a card to the manuscript, or to the list if the card was opened there by keyboard', async () => {
  // A second row in the list, so that the focus cannot be on Mara merely because there is no other
  // choice.
  await call<LoreEntry>('loreEntries.create', { novelId, name: 'Ann' });
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  await openNovel();
  const text = `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;
  await page.locator(text).click();
  await page.keyboard.press('End');
  // Goes into the text of the card and leaves it by Escape. It types nothing itself; the words
  // typed afterwards show where the focus has gone.
  const writeInCard = async () => {
    await page.locator(`[data-stop="${id}"]`).click();
    await page.locator('[role=dialog] .ProseMirror').click();
    await page.keyboard.press('Escape');
  };
  await writeInCard();
  await page.keyboard.type(' She rows.');
  expect(await page.$eval(text, ({ textContent }) => textContent)).toMatch(/Old Tom rows\. She rows\.$/);
  // Selected words are no longer selected then, but the writer goes on behind them.
  await page.keyboard.press('Home');
  await page.keyboard.down('Shift');
  await page.keyboard.press('End');
  await page.keyboard.up('Shift');
  await writeInCard();
  await page.keyboard.type(' Alone.');
  // If the line were still selected, " Alone." would replace it, and "She rows." would be missing
  // before it.
  expect(await page.$eval(text, ({ textContent }) => textContent)).toMatch(/She rows\. Alone\.$/);

  // Opened by Enter on the row and not by a click, so Escape has to return to this row although a
  // caret was left in the manuscript.
  await page.focus(`[data-stop="${id}"]`);
  await page.keyboard.press('Enter');
  await page.waitForSelector(field('Lore entry name'));
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });
  expect(await focusedLabel()).toBe('View details for Mara');
});

test('after clicks have closed a card or a menu, the next letters go on in the manuscript', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Ann' });
  const { id: noteId } = await call<{ id: string }>('notes.create', { novelId, name: 'Oars' });
  await openNovel();
  const text = `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;
  await page.locator(text).click();
  await page.keyboard.press('End');
  const click = (selector: string) => page.locator(selector).click();
  const openEntry = async () => {
    await click(`[data-stop="${id}"]`);
    await page.waitForSelector(`${field('Lore entry name')}:focus`);
  };
  // Each member closes the open entry in its own way, and its name is the word typed afterwards.
  // "Note" has to come last, because it leaves the Note Book in front, where the row of the entry
  // cannot be clicked.
  const closings: Record<string, () => Promise<unknown>> = {
    // A second click on the row of an open entry closes it.
    Row: () => click(`[data-stop="${id}"]`),
    // The same click, but with the caret in the text of the card and not in its name.
    async Written() {
      await click('[role=dialog] .ProseMirror');
      await click(`[data-stop="${id}"]`);
    },
    async Menu() {
      await click('.outline-column button[aria-label$="Actions"]');
      await choose('Copy Text');
    },
    // The note takes the place of the entry, and a second click on its own row then closes it.
    async Note() {
      await click('[role=tab][aria-label="Note Book"]');
      await click(`[data-stop="${noteId}"]`);
      await page.waitForSelector(`${field('Note name')}:focus`);
      await click(`[data-stop="${noteId}"]`);
    },
  };
  for (const [word, close] of Object.entries(closings)) {
    await openEntry();
    await close();
    // Waits for the card to be gone, since letters typed earlier could still reach it.
    await page.waitForSelector('#root [role=dialog]', { hidden: true });
    await page.keyboard.type(` ${word}.`);
  }
  // The Note Book is still in front after the last closing, so its order can be changed here.
  // Choosing from a list must also lead back to the text.
  await click('[role=combobox][aria-label="Sort notes"]');
  await click('[role=option]::-p-text(Name)');
  await page.keyboard.type(' Order.');
  await click('[role=tab][aria-label="Lore Book"]');
  await click('[aria-label="Create new lore entry"]');
  await page.waitForSelector('[role=menuitem]:focus');
  await page.keyboard.press('Escape');
  await page.keyboard.type(' New.');
  await click('[aria-label="Create new lore entry"]');
  await page.waitForSelector('[role=menuitem]:focus');
  // A click on an empty place closes the menu without a choice.
  await page.mouse.click(1200, 850);
  await page.keyboard.type(' Beside.');
  await click('aside [role=tab][aria-label="Search"]');
  await click('aside button[value=chats]');
  await click('[role=tab][aria-label="Lore Book"]');
  await page.keyboard.type(' Sought.');
  await click('[aria-label="Create new lore entry"]');
  await page.waitForSelector('[role=menuitem]:focus');
  // Creates an entry, whose name field takes the focus. Escape leaves it, and the last word goes
  // to the manuscript again.
  await page.click('[role=menuitem]');
  await page.waitForSelector(`${field('Lore entry name')}:focus`);
  await page.keyboard.press('Escape');
  await page.keyboard.type(' None.');
  // The pattern is bound to the end of the text and lists the words in the order of typing, so a
  // word that is lost, misplaced or typed over fails it.
  expect(await page.$eval(text, ({ textContent }) => textContent)).toMatch(
    /Row\. Written\. Menu\. Note\. Order\. New\. Beside\. Sought\. None\.$/,
  );
});

test('a click on the empty sidebar leaves the focus in a card, and one beside the text only closes it', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  // Two paragraphs, so that the old place of the caret behind "Fog" differs from the end of the
  // text.
  const content = { type: 'doc', content: ['Fog', 'Rain'].flatMap((text) => paragraph(text).content!) };
  await call('scenes.update', sceneId, { content });
  await openNovel();
  await page.locator('.scene-text ::-p-text(Fog)').click();
  await page.keyboard.press('End');
  await page.locator(`[data-stop="${id}"]`).click();
  await page.waitForSelector(`${field('Lore entry name')}:focus`);
  const { x, width } = (await (await page.$('aside'))!.boundingBox())!;
  // Hits the middle of the sidebar near the bottom of the window, below its rows. The card must
  // keep the focus, as " Reed" in the name shows.
  await page.mouse.click(x + width / 2, 850);
  await page.keyboard.type(' Reed');
  expect(await fieldValue('Lore entry name')).toBe('Mara Reed');
  // Hits the page beside the text. A click that also moved the caret would put " came in."
  // elsewhere than behind "Fog".
  await page.mouse.click(1250, 800);
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await page.keyboard.type(' came in.');
  const lines = await page.$$eval('.scene-text p', (all) => all.map(({ textContent }) => textContent));
  expect(lines).toEqual(['Fog came in.', 'Rain']);
});

test('a card stays open when the writer answers a notice, and the next letters go on in it', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  await openNovel();
  await page.locator('.scene-text .ProseMirror').click();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[role=dialog] .ProseMirror').click();
  await page.keyboard.type('Rows');
  // No updates are announced to this program, so this fails.
  await program.call('updates.download');
  await page.locator('button ::-p-text(Dismiss)').click();
  // Typed at once after the click and before the notice is known to be gone, so the focus has to
  // be back in the card without delay.
  await page.keyboard.type(' at night.');
  await page.waitForSelector('button ::-p-text(Dismiss)', { hidden: true });
  expect(await page.$eval('[role=dialog] .ProseMirror', ({ textContent }) => textContent)).toBe(
    'Rows at night.',
  );
});

test('after a click has removed a detail, a space does not press the next button', async () => {
  const { id: born } = await call<LoreField>('loreFields.create', { name: 'Born', type: 'line', novelId });
  const fields = { [born]: { textarea: { contents: '1912' } } };
  await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara', fields });
  await program.go(`/novels/${novelId}/lore`);
  await page.locator('#main-content [aria-label="View details for Mara"]').click();
  await page.waitForSelector('[data-lore-entry] input:focus');
  await page.locator('#main-content h1 ~ div').click({ offset: { x: 5, y: 5 } });
  await page.locator('[aria-label="Options for Born"]').click();
  await choose('Remove from Entry');
  await page.waitForSelector('[aria-label="Options for Born"]', { hidden: true });
  // A space presses a button that has the focus. After a removal by mouse there must be none, and
  // an opened menu would give it away.
  await page.keyboard.press('Space');
  expect(await page.$('[role=menu]')).toBeNull();
});

test('after a click beside a card has closed it on a page without a text, the next letters press nothing', async () => {
  const { id } = await call<{ id: string }>('notes.create', { novelId, name: 'Oars' });
  // This page has no manuscript to which the focus could return.
  await program.go(`/novels/${novelId}/settings/export`);
  await page.locator('aside [aria-label="Note Book"]').click();
  const row = `[data-stop="${id}"]`;
  // Closes the card by a button of the page first, and by the row of the note the second time.
  for (const closing of ['button::-p-text(Clear Color Selection)', row]) {
    await page.locator(row).click();
    await page.locator('[role=dialog] .ProseMirror').click();
    await page.locator(closing).click();
    await page.waitForSelector('[role=dialog]', { hidden: true });
    // The letters begin with a space, which would open the note again if its row had kept the
    // focus.
    await page.keyboard.type(' and so on');
    expect(await page.$('[role=dialog]')).toBeNull();
  }
});

test('a menu of an entry returns the focus to its name, and another page closes the entry', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  await openNovel();
  await page.locator(`[data-stop="${id}"]`).click();
  await page.waitForSelector(`${field('Lore entry name')}:focus`);
  await page.locator(field('Lore entry options')).click();
  await page.locator('[role=menuitemradio]').click();
  // No click comes between the menu and these letters, so the name reads "Mara Reed" only if the
  // focus went back there by itself.
  await page.keyboard.type(' Reed');
  await eventually(async () => expect((await entries()).map(({ name }) => name)).toEqual(['Mara Reed']));
  await page.locator('[aria-label="Switch to Storyboard mode"]').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
});

test.each([
  ['entry', 'Lore Book', 'loreEntries', 'Lore entry options', 'Delete Entry'],
  ['note', 'Note Book', 'notes', 'Note actions', 'Delete note'],
] as const)('after a deletion the undo key and Enter restore the %s', async (_, tab, area, menu, item) => {
  const { id } = await call<{ id: string }>(`${area}.create`, { novelId, name: 'Mara' });
  const count = async () => (await call<object[]>(`${area}.getList`, { filter: { novelId } })).length;
  await openNovel(tab);
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator(field(menu)).click();
  await choose(item);
  await page.locator('[role=dialog] button::-p-text(Delete)').click();
  await eventually(async () => expect(await count()).toBe(0));
  // Waits until both the question and the card are gone, so that the undo key is not pressed
  // inside one of them.
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // The undo key does not restore the record at once but opens a menu, and Enter takes the item
  // that has the focus.
  await pressWithControl('z');
  await page.waitForSelector('[role=menu]');
  await page.keyboard.press('Enter');
  await eventually(async () => expect(await count()).toBe(1));
});

test.each([
  ['an entry', 'Lore Book', 'loreEntries'],
  ['a note', 'Note Book', 'notes'],
] as const)(
  'if a model deletes %s while the writer types in it, no other one gets the next keys',
  async (_, tab, area) => {
    // Ann is the neighbour that could wrongly get the focus, and be opened by the space in "
    // rows".
    await call(`${area}.create`, { novelId, name: 'Ann' });
    const { id } = await call<{ id: string }>(`${area}.create`, { novelId, name: 'Mara' });
    await openNovel(tab);
    await page.locator(`[data-stop="${id}"]`).click();
    await page.locator('[role=dialog] .ProseMirror').click();
    // Deletes through the program and not through the card, so the page learns of it while the
    // caret is still in the text.
    await call(`${area}.delete`, id);
    await page.waitForSelector('[role=dialog]', { hidden: true });
    await page.keyboard.type(' rows');
    expect(await page.$('[role=dialog], [role=menu]')).toBeNull();
  },
);

test('an entry that is opened by keyboard from the search replaces the open note, which would cover it', async () => {
  await call('loreEntries.create', { novelId, name: 'Mara' });
  const { id } = await call<{ id: string }>('notes.create', { novelId, name: 'Ideas' });
  await openNovel('Note Book');
  await page.locator(`[data-stop="${id}"]`).click();
  await eventually(async () => expect(await focusedLabel()).toBe('Note name'));
  // Control, Shift and F lead to the search while the note is still open.
  await page.keyboard.down('Control');
  await page.keyboard.down('Shift');
  await page.keyboard.press('f');
  await page.keyboard.up('Shift');
  await page.keyboard.up('Control');
  await page.waitForSelector('aside form input:focus');
  await page.keyboard.type('Mara');
  await page.waitForSelector('aside [role=tabpanel]:not([hidden]) [data-stop]');
  // Takes the result in the visible panel, since the hidden ones may hold rows too.
  await page.focus('aside [role=tabpanel]:not([hidden]) [data-stop]');
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=dialog][aria-label=Mara] :focus');
  // These keys act inside the dialog of Mara. After them her name field must be there, and that of
  // the note must be gone.
  for (const key of ['Tab', 'Enter'] as const) await page.keyboard.press(key);
  await page.waitForSelector(field('Lore entry name'));
  expect(await page.$(field('Note name'))).toBeNull();
});

test('after the last entry was deleted, the one before it has the focus, not its pin', async () => {
  for (const name of ['Mara', 'Tom']) await call('loreEntries.create', { novelId, name });
  await openNovel();
  // Works by focus and Enter alone. After a click the focus would not have to move to a neighbour.
  const press = async (label: string) => {
    await page.waitForSelector(`[aria-label="${label}"]`);
    await page.focus(`[aria-label="${label}"]`);
    await page.keyboard.press('Enter');
  };
  await press('View details for Tom');
  await page.waitForSelector(`${field('Lore entry name')}:focus`);
  await press('Lore entry options');
  await choose('Delete Entry');
  await page.locator('[role=dialog] button::-p-text(Delete Entry)').click();
  // No entry follows Tom, so the focus goes back to Mara. The label tells her row from the pin
  // beside it.
  await eventually(async () => expect(await focusedLabel()).toBe('View details for Mara'));
});

test.each(['Archive Entry', 'Delete Entry'])(
  'after a click on "%s" on the page of the lore, the next letters press and change nothing',
  async (item) => {
    // Mara stands between two others, so a focus that moved on in either direction would find an
    // entry to open.
    for (const name of ['Ann', 'Mara', 'Zoe']) await call('loreEntries.create', { novelId, name });
    await program.go(`/novels/${novelId}/lore`);
    await page.locator('#main-content [aria-label="View details for Mara"]').click();
    await page.waitForSelector('[data-lore-entry] input:focus');
    await page.locator('[aria-label="Lore entry options"]').click();
    await choose(item);
    // Deleting asks once more, archiving does not.
    if (item === 'Delete Entry') await page.locator('[role=dialog] button::-p-text(Delete Entry)').click();
    await page.waitForSelector('[data-lore-entry]', { hidden: true });
    // The first key is a space, which would open another entry if its row had the focus.
    await page.keyboard.type(' and so on');
    expect(await page.$('[data-lore-entry]')).toBeNull();
  },
);

/**
 * The two texts differ in the middle, by "and foe". After the undo the caret belongs between
 * "friend" and "of", which neither the start nor the end of the text would satisfy.
 */
const [oldText, newText] = ['Old friend of the weir.', 'Old friend and foe of the weir.'].map(paragraph);
test.each([
  ['loreEntries', 'description', JSON.stringify(oldText), JSON.stringify(newText)],
  ['notes', 'content', oldText, newText],
  ['loreEntries', 'name', 'Mara', 'Mara Quill'],
  ['loreEntries', 'tags', [], ['rower']],
  ['notes', 'name', 'Mara', 'Mara Quill'],
] as const)(
  'after an undo of %s %s in the history the writer goes on at a changed text, or else where they were',
  async (area, field, before, after) => {
    // The page that was open before saves its last changes first.
    await openNovel();
    // A description is passed as JSON text and the content of a note as a document. For the name,
    // the computed key sets the same "Mara" again.
    const { id } = await call<{ id: string }>(`${area}.create`, { novelId, name: 'Mara', [field]: before });
    await call(`${area}.update`, id, { [field]: after });
    const scene = `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;
    // Leaves the caret behind "waits" in the scene, the place to which the writer returns if no
    // text of the card has changed.
    await enterTextAfter(page, 'waits');
    await page.locator('[aria-label="Open undo history"]').click();
    await page.locator('[role=menuitem]').click();
    await page.waitForSelector('[role=dialog]');
    await page.keyboard.type(' too');
    const isOfText = field === 'description' || field === 'content';
    const changed = isOfText ? '[role=dialog] .ProseMirror' : scene;
    // For a text the letters follow the undone place: "Old friend too of the weir.". For a name or
    // tags they go on in the scene behind "waits".
    const expected = isOfText ? 'Old friend too of the weir.' : 'Mara waits too at the weir. Old Tom rows.';
    await holdsText(page, changed, expected);
    // The card would cover the text in which the writer types.
    if (!isOfText) expect(await page.$('[role=dialog]')).toBeNull();
    // Takes back just the typed " too". The name checked below shows that the step from the
    // history has stayed undone.
    await pressWithControl('z');
    await holdsText(page, changed, expected.replace(' too', ''));
    expect(await call(`${area}.getOne`, id)).toMatchObject({ name: 'Mara' });
  },
);

test('undo goes on in the card that a step from the history has opened, and leaves it for a change of the text', async () => {
  const { id } = await call<{ id: string }>('loreEntries.create', { novelId, name: 'Mara' });
  await openNovel();
  const scene = `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;
  await enterTextAfter(page, 'waits');
  await page.keyboard.type(' too');
  // Different group ids make two steps of these updates, so the name can be undone while the tag
  // remains.
  await call('loreEntries.update', id, { tags: ['rower'], __undoGroupId: 'tag' });
  await call('loreEntries.update', id, { name: 'Mara Quill', __undoGroupId: 'name' });
  await page.locator('[aria-label="Open undo history"]').click();
  // Undoes the newest step, the name. The card opens and still shows the tag, which is the next
  // step back.
  await page.locator('[role=menuitem]::-p-text(Mara Quill)').click();
  const tags = () => page.$$eval('[role=dialog] .MuiChip-root', (all) => all.map((tag) => tag.textContent));
  await eventually(async () => expect(await tags()).toEqual(['rower']));
  // Undoes the tag. This step belongs to the same entry, so the card stays open.
  await pressWithControl('z');
  await eventually(async () => expect(await tags()).toEqual([]));
  expect(await page.$('[role=dialog]')).not.toBeNull();
  // The next step back is the " too" in the scene, so the card closes and the text loses that
  // word.
  await pressWithControl('z');
  await holdsText(page, scene, 'Mara waits at the weir. Old Tom rows.');
  expect(await page.$('[role=dialog]')).toBeNull();
});

test('a deleted entry opens when the writer restores it in the history, and they go on in their text', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  await openNovel();
  await enterTextAfter(page, 'waits');
  await page.locator(`[data-stop="${id}"]`).click();
  await page.locator('[aria-label="Lore entry options"]').click();
  await choose('Delete Entry');
  await page.locator('[role=dialog] button::-p-text(Delete Entry)').click();
  await page.waitForSelector(`[data-stop="${id}"]`, { hidden: true });
  await page.locator('[aria-label="Open undo history"]').click();
  await page.locator('[role=menuitem]::-p-text(Mara)').click();
  await page.waitForSelector('[data-lore-entry]');
  // The entry is open now, but the letters belong behind "waits", where the writer was before the
  // deletion.
  await page.keyboard.type(' too');
  await holdsText(
    page,
    `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`,
    'Mara waits too at the weir. Old Tom rows.',
  );
  expect((await entries()).map(({ name }) => name)).toEqual(['Mara']);
});

test('a writer who is in no text goes on in the entry that they restore in the history, and presses no button', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  await program.go(`/novels/${novelId}/lore`);
  // Deleted through the program, so no text and no row had the focus before the history is opened.
  await call('loreEntries.delete', id);
  await page.locator('[aria-label="Open undo history"]').click();
  await page.locator('[role=menuitem]::-p-text(Mara)').click();
  await page.waitForSelector('[data-lore-entry]');
  // Contains spaces, which would press a button that had the focus. The whole sentence in the
  // description shows that none did.
  await page.keyboard.type('She rows home.');
  await holdsText(page, '[data-lore-entry] .ProseMirror', 'She rows home.');
  // Waits until the text is saved, so that no change is still on its way when the test ends.
  await page.waitForSelector('[data-saving-status=saved]');
});

test('a note that the writer restores, and leaves before its card has loaded, keeps no later keys', async () => {
  const { id } = await call<{ id: string }>('notes.create', { novelId, name: 'Mara' });
  await call('notes.delete', id);
  await openNovel('Note Book');
  const [read, answer] = deferred();
  // Keeps the card from loading for the whole test, so that the program is still looking for it
  // when the writer leaves.
  delayAnswer(program, notes.getOne.channel, () => read);
  await page.locator('[aria-label="Open undo history"]').click();
  await page.locator('[role=menuitem]::-p-text(Mara)').click();
  await page.waitForSelector('[role=dialog]');
  await page.locator('[aria-label="Back to Novels"]').click();
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // The program looks for the card for three seconds.
  await wait(3200);
  // If keys were still being kept for the card, Tab would move nothing and no button would have
  // the focus.
  await page.keyboard.press('Tab');
  expect(await page.$('button:focus')).not.toBeNull();
  // Released after the checks, so that the request does not stay open.
  answer();
});

test('a card that a step in the history of another novel has opened stays closed after a reload', async () => {
  const { id } = await call<LoreEntry>('loreEntries.create', { novelId, name: 'Mara' });
  await call('loreEntries.update', id, { name: 'Mara of the weir' });
  const { id: otherId } = await call<{ id: string }>('novels.create', { title: 'Low tide' });
  await program.go(`/novels/${otherId}/manuscript/all`);
  await page.locator('[aria-label="Open undo history"]').click();
  // The history in the other novel lists the renaming too. Undoing it leads back to the novel of
  // the entry, as the address shows.
  await page.locator('[role=menuitem]::-p-text(Mara)').click();
  await page.waitForSelector(field('Lore entry name'));
  expect(await page.evaluate(() => location.hash)).toContain(novelId);
  // Closes the card by hand. Whatever made the step open it must not open it again after the
  // reload.
  await page.keyboard.press('Escape');
  await page.waitForSelector('[role=dialog]', { hidden: true });

  await reload();
  // The text has to be there first, since a page that is still empty has no dialog either.
  await page.waitForSelector(`[data-scene-id="${sceneId}"] .ProseMirror`);
  expect(await page.$('[role=dialog]')).toBeNull();
});
