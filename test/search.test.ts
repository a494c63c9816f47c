/*
 * Drives the search in the side panel, mostly by keyboard, in one started program with a lore
 * entry, a note and a chat that share the word "lantern". Results are read from the panel as a
 * list of titles and compared in order. The tests depend on their order, because a novel keeps its
 * search: the third test expects the results that the second one left.
 */
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Novel } from '#shared/records/novels';
import { startProgram } from './support/program';
import { paragraph } from './support/small-novel';
import { eventually } from './support/waiting';

let program: Awaited<ReturnType<typeof startProgram>>;
let page: Page;
let novelId: string;

const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;
/**
 * The keys go down in this order without waiting for the page to react. Keys sent right after them
 * can thus arrive before the search has opened.
 */
const pressSearchKeys = () =>
  Promise.all([
    page.keyboard.down('Control'),
    page.keyboard.down('Shift'),
    page.keyboard.press('KeyF'),
    page.keyboard.up('Shift'),
    page.keyboard.up('Control'),
  ]);
/**
 * Waits for the focus, not just for the field, so that text typed next cannot land elsewhere.
 */
const openSearch = async () => {
  await page.waitForSelector('aside');
  await pressSearchKeys();
  await page.waitForSelector('aside input[type=search]:focus');
};
/**
 * Three clicks select the old search, and typing replaces it.
 */
const type = async (text: string) => {
  await page.locator('aside input').click({ count: 3 });
  await page.keyboard.type(text);
};
const found = () =>
  page.$$eval('aside [data-stop] .MuiTypography-subtitle2', (all) => all.map((e) => e.textContent));
/**
 * The comparison is exact, so the order of the results counts and a surplus one fails.
 */
const finds = (titles: string[]) => eventually(async () => expect(await found()).toEqual(titles));

beforeAll(async () => {
  program = await startProgram();
  page = program.page;
  await page.setViewport({ width: 1400, height: 900 });
  novelId = (await call<Novel>('novels.create', { title: 'The Weir' })).id;
  // The word stands in a different place in each record: here in the description, then in the
  // content of a note and in the title of a chat. "oars" is in the note alone.
  await call('loreEntries.create', {
    novelId,
    name: 'Mara',
    type: 'character',
    aliases: ['the ferryman'],
    description: 'She keeps the lantern.',
  });
  await call('notes.create', { novelId, name: 'Props', content: paragraph('One lantern, two oars.') });
  await call('chat.createConversation', { novelId, title: 'By lantern light' });
  await program.go(`/novels/${novelId}/settings/labels`);
});
afterAll(() => program?.stop());

test('letters typed before the search has opened go into its field, not into the text', async () => {
  await program.go(`/novels/${novelId}/manuscript/all`);
  const text = (await page.waitForSelector('.scene-text .ProseMirror'))!;
  await text.focus();
  // Proves that the text had the focus when the shortcut was pressed, so stray letters would show
  // up in it.
  await page.keyboard.type('Low');
  const aside = await page.waitForSelector('aside');
  // The letters are sent together with the shortcut, without waiting for the field to appear.
  await Promise.all([
    pressSearchKeys(),
    ...[...'oars'].map((letter) => page.keyboard.press(letter as KeyInput)),
  ]);
  const written = () => aside!.$eval('form input', (field) => (field as HTMLInputElement).value);
  await page.waitForSelector('aside form input');
  await eventually(async () => expect(await written()).toBe('oars'));
  // The handle from before the shortcut is read again: a stray letter would make this "Low" plus
  // that letter.
  expect(await text.evaluate(({ textContent }) => textContent)).toBe('Low');
  await program.go(`/novels/${novelId}/settings/labels`);
});

test('lore, notes and chats are found, and can be previewed and opened by keyboard', async () => {
  await openSearch();
  // The field is not cleared here, so the "oars" of the test before must not remain in front of
  // the new word.
  await page.keyboard.type('lantern');
  await finds(['Mara', 'Props', 'By lantern light']);
  expect(await page.$$eval('aside mark', (all) => all.map((mark) => mark.textContent))).toEqual(
    Array(3).fill('lantern'),
  );

  // The keyboard leads to the note, into its preview, back to the list and into the note itself.
  await page.focus('aside [data-stop]');
  for (const key of ['ArrowDown', 'Enter'] as const) await page.keyboard.press(key);
  await page.locator('[role=dialog] ::-p-text(One lantern, two oars.)').wait();
  await page.keyboard.press('Escape');
  // Until the preview has gone, the next Enter could still reach it instead of the list.
  await page.waitForSelector('[role=dialog]', { hidden: true });
  // Enter opens "Props" again without another arrow key, which shows that the focus came back to
  // the same result.
  await page.keyboard.press('Enter');
  await page.waitForSelector('[role=dialog][aria-label=Props]');
  for (const key of ['Tab', 'Enter'] as const) await page.keyboard.press(key);
  await page.waitForSelector('[role=dialog] .ProseMirror');
  await page.keyboard.press('Escape');
});

test('each novel keeps its search, and the preview closes when its record is no longer found', async () => {
  const other = await call<Novel>('novels.create', { title: 'Salt' });
  await program.go(`/novels/${other.id}/settings/labels`);
  await openSearch();
  expect(await page.$eval('aside input', (input) => input.value)).toBe('');
  await program.go(`/novels/${novelId}/settings/labels`);
  await openSearch();
  // Nothing is typed in this visit. The results come from "lantern", kept from the test before.
  await finds(['Mara', 'Props', 'By lantern light']);

  await page.locator('aside [data-stop]').click();
  await page.locator('[role=dialog] ::-p-text(Aliases: the ferryman)').wait();
  // "Mara" does not contain "oars", so the record in the open preview drops out of the results.
  await type('oars');
  await finds(['Props']);
  await page.waitForSelector('[role=dialog]', { hidden: true });
  await type('heron');
  await page.locator('aside ::-p-text(No matches found.)').wait();

  // Enter repeats the search.
  await call('chat.createConversation', { novelId, title: 'The heron' });
  await page.keyboard.press('Enter');
  await finds(['The heron']);
});

test('the search field has the focus as soon as its tab is opened', async () => {
  await page.locator('aside [role=tab][aria-label="Lore Book"]').click();
  await page.locator('aside [role=tab][aria-label="Search"]').click();
  await page.waitForSelector('aside input[aria-label="Global search"]:focus');
  // The field held "heron" until now. Finding "Props" requires that the new word replaces it.
  await page.keyboard.type('oars');
  await finds(['Props']);
});
