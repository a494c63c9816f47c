/*
 * Drives one browser page through the menus for prompts, models, context and inputs, and compares
 * what the page shows with what the program and the model server receive. The setup starts the
 * model server and the program, enables two models and opens the page on a scene with a beat. The
 * tests share this page and run in order: each leaves the menus closed, and later ones build on
 * the focus, prompt and inputs left by earlier ones. Choices are read back from JSON that the page
 * prints, mostly by polling, since the page updates some time after a key.
 */
import { rmSync } from 'node:fs';
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findNodes, parseEditorDocument } from '#shared/documents/index';
import type { Novel } from '#shared/records/novels';
import type { Act, Scene } from '#shared/records/structure';
import { buildPage } from '../support/browser';
import { startModels } from '../support/models';
import { startProgram } from '../support/program';
import { eventually } from '../support/waiting';

let models: Awaited<ReturnType<typeof startModels>>;
let program: Awaited<ReturnType<typeof startProgram>>;
let page: Page;
let pageFolder: string;
let studyId: string;
/**
 * Both the address of the page and the request for prose in the last test use these ids, so the
 * preview and the generation speak of the same place.
 */
let ids: { sceneId: string; beatNodeId: string };

beforeAll(async () => {
  pageFolder = await buildPage(import.meta.dirname);
  models = await startModels();
  program = await startProgram({ scripted: false, pageFolder });
  page = program.page;
  await page.setViewport({ width: 1200, height: 1000 });

  // The id of this connection becomes the first half of each model key, such as the one that ends
  // in ":model-b", so it has to be known before a test can compare a chosen model.
  const study = await call<{ id: string }>('llmProviders.create', models.connection('ollama'));
  studyId = study.id;
  await call('llmProviders.test', studyId);
  // The first model is chosen by keys later on, and the second is there to be switched off while a
  // menu is open.
  for (const modelId of ['model-b', 'model-c']) await switchModel(modelId, true);

  const [novel] = await call<Novel[]>('novels.getList', { page: 1, perPage: 1 });
  const acts = await call<Act[]>('acts.getList', { page: 1, perPage: 50, filter: { novelId: novel!.id } });
  // Chapters and scenes may be absent from an act or a chapter. The empty defaults let such a one
  // add nothing instead of breaking the search.
  const scenes = acts.flatMap(({ chapters = [] }) => chapters.flatMap(({ scenes = [] }) => scenes));
  // The first scene with a beat is taken. The sample novel must contain one, or the setup fails on
  // the next line.
  const scene = scenes.find((scene) => beatOf(scene))!;
  ids = { sceneId: scene.id, beatNodeId: beatOf(scene)! };
  const address = `#/novels/${novel!.id}/settings/choices?scene=${ids.sceneId}&beat=${ids.beatNodeId}`;
  await page.evaluate((hash) => {
    location.hash = hash;
  }, address);
  await page.waitForSelector('#beat');
}, 120_000);
afterAll(async () => {
  // The setup may have failed before the program or the models were started, hence the optional
  // calls.
  await program?.stop();
  await models?.stop();
  rmSync(pageFolder, { recursive: true, force: true });
});

const call = async <Data>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Data }).data;
const switchModel = (modelId: string, enabled: boolean) =>
  call('llmProviderModelAvailability.upsert', { providerId: studyId, modelId, enabled });
const beatOf = ({ content }: Scene) => {
  // A scene without a readable document gives a falsy result, and one without a beat gives
  // undefined. The search in the setup passes over both.
  const document = parseEditorDocument(content);
  return document && (findNodes(document, 'beat')[0]?.attrs?.id as string | undefined);
};

/**
 * The workbench prints its state as JSON into this element. A prompt that is not chosen is missing
 * there, as JSON leaves out undefined.
 */
const storedChoice = async () => JSON.parse(await page.$eval('#chosen', ({ textContent }) => textContent!));
const press = async (...keys: string[]) => {
  // Keys go one after the other, as the second may need the menu that the first has changed. The
  // cast is there for the type alone; other key names pass too.
  for (const key of keys) await page.keyboard.press(key as 'Enter');
};
const focused = () =>
  page.evaluate(
    () => document.activeElement?.getAttribute('aria-label') ?? document.activeElement?.textContent,
  );
/** Waits until no menu is left, since a closing one still handles keys. */
const menusAreGone = () => page.waitForSelector('[role=menu]', { hidden: true });
const until = (check: () => Promise<void>) => eventually(check);

test('a prompt and a model can be chosen by keyboard alone', async () => {
  // The button is enabled when the prompts are loaded.
  await page.waitForSelector('#chat button:enabled');
  await page.focus('#chat button');
  await press('Enter');
  await page.waitForSelector('[role=menu]');
  // Part of the name is enough: the Enter that follows has to pick "General Prose Generation".
  await page.keyboard.type('General');
  await press('Enter');
  await until(async () => expect(await storedChoice()).toMatchObject({ prompt: 'General Prose Generation' }));
  await menusAreGone();

  // Nothing is focused here by the test. Enter opens the menu again only if the focus went back to
  // the button when the menu closed.
  await press('Enter');
  await page.waitForSelector('[role=menu]');
  await page.keyboard.type('Select');
  // The typed word has led to the entry for the models, and the right arrow opens its side menu.
  // Typing the model's name has to wait until the focus is inside, or the keys would go to the
  // outer menu.
  await press('ArrowRight');
  await until(async () => expect(await focused()).toContain('Provider default'));
  await page.keyboard.type('model-b');
  await press('Enter');
  await until(async () => expect(await storedChoice()).toMatchObject({ modelKey: `${studyId}:model-b` }));
  await menusAreGone();
});

test('the arrow keys go into a side menu that was opened by mouse', async () => {
  await page.locator('#chat button::-p-text(Context)').click();
  await page.locator('[role=menuitem][aria-label="Entries by Type"]').click();
  await press('ArrowDown');
  await page.waitForSelector('[role=menu][aria-label="Entries by Type"] :focus');
  // The first Escape closes the side menu, the second the menu that it belongs to.
  await press('Escape', 'Escape');
  await menusAreGone();

  await page.locator('#chat button').click();
  await page.locator('[role=menuitem][aria-label^="Select Model"]').click();
  await page.waitForSelector('[role=menu][aria-label="Select Model"]');
  await press('ArrowDown');
  await page.waitForSelector('[role=menu][aria-label="Select Model"] :focus');
  // From inside the side menu, Escape has to lead back to the entry that opened it, with the outer
  // menu still there for one more Escape.
  await press('ArrowDown', 'Escape');
  await until(async () => expect(await focused()).toContain('Select Model'));
  await press('Escape');
  await menusAreGone();
});

test('a model that is disabled disappears from an open menu', async () => {
  // This relies on the test before, which left the focus on the button of the chat section.
  await press('Enter');
  await page.waitForSelector('[role=menu]');
  await page.keyboard.type('Select');
  await press('ArrowRight');
  const offered = () =>
    page.$$eval('[role=menu][aria-label="Select Model"] [role=menuitemradio]', (items) =>
      items.map((item) => item.textContent),
    );
  // The model has to be seen in the list first. Otherwise its absence below would also hold for a
  // list that is still empty.
  await until(async () => expect((await offered()).join()).toContain('model-c'));
  // The change goes to the program and not through the page, so the open menu has to hear of it by
  // itself.
  await switchModel('model-c', false);
  await until(async () => expect((await offered()).join()).not.toContain('model-c'));
  await press('Escape', 'Escape');
  await menusAreGone();
});

test('a text input shows the typed text, and its default after it was emptied', async () => {
  const field = await page.waitForSelector('#chat input[aria-label*="custom value"]');
  const pressed = () =>
    page.$$eval('#chat [aria-pressed=true]', (all) => all.map((button) => button.textContent));
  // Before anything is typed, the pressed button is the default. Its label is kept to compare with
  // after the field was emptied.
  const [byDefault] = await pressed();
  await field!.click();
  await page.keyboard.type('around 300 ');
  // The space at the end must stay while the writer types, or no second word could follow. It is
  // cut from the stored value: "around 300 " is kept as "around 300".
  expect(await field!.evaluate((input) => (input as HTMLInputElement).value)).toBe('around 300 ');
  expect(await pressed()).toEqual([]);
  await press('Tab');
  // The values are keyed by the ids of the inputs. Taking them without their keys spares the test
  // from knowing the id, and shows too that no other input was set.
  expect(Object.values((await storedChoice()).values)).toEqual(['around 300']);
  // Three clicks select the whole line, so that one Backspace empties the field.
  await field!.click({ count: 3 });
  await press('Backspace', 'Tab');
  await until(async () => expect(await pressed()).toEqual([byDefault]));
});

test('chosen context is shown with the names from the menu', async () => {
  await page.locator('#chat button::-p-text(Context)').click();
  await page.locator('[role=menuitemcheckbox]::-p-text(Full Outline)').click();
  await page.locator('[role=menuitem][aria-label="Entries by Type"]').hover();
  await page.locator('[role=menuitemcheckbox]::-p-text(Characters)').click();
  await press('Escape', 'Escape');
  await menusAreGone();
  const chips = () => page.$$eval('#chat .MuiChip-label', (all) => all.map((chip) => chip.textContent));
  // The number of characters depends on the sample novel, so the pattern leaves it open. It ends
  // at "entr" to fit both "entry" and "entries".
  await until(async () =>
    expect(await chips()).toEqual(['Full Outline', expect.stringMatching(/^Characters: \d+ entr/)]),
  );
});

test('entries can be found by typing a name or an alias, and chosen by keyboard', async () => {
  // The hash starts with "#/novels/" and the id, so splitting it at the slashes gives "#",
  // "novels" and then the id at index 2.
  const novelId = new URL(page.url()).hash.split('/')[2]!;
  for (const name of ['Zoe', 'Ada', 'Bea', 'Cid', 'Dov', 'Eli', 'Fay', 'Gil', 'Hal', 'Ida', 'Jon'])
    await call('loreEntries.create', { novelId, name, aliases: name === 'Dov' ? ['The Miller'] : [] });
  await page.locator('#chat button::-p-text(Context)').click();
  await page.locator('[role=menuitem][aria-label="Lore Entries"]').hover();
  // The search field takes the focus when the side menu opens. Words typed before that would go to
  // the outer menu.
  await page.waitForSelector('[role=menu] input:focus');
  const offered = () =>
    page.$$eval('[role=menu][aria-label="Lore Entries"] [role=menuitemcheckbox]', (all) =>
      all.map(({ textContent }) => textContent!),
    );
  const names = await offered();
  // The sorted copy is made from the same list, so the check holds whichever entries the sample
  // novel has besides the new ones.
  expect(names).toEqual(names.toSorted(new Intl.Collator('en').compare));
  // The word is in lower case and appears in no name. It finds Dov through the alias "The Miller".
  await page.keyboard.type('miller');
  await until(async () => expect(await offered()).toEqual(['Dov']));
  // The arrow leads from the search field to the one entry left, Enter ticks it, and the two
  // Escapes close both menus.
  await press('ArrowDown', 'Enter', 'Escape', 'Escape');
  await menusAreGone();
  await page.waitForSelector('#chat .MuiChip-label::-p-text(Dov)');
});

test('a side menu opens beside its entry, or closes for good by Escape where it has to cover it', async () => {
  const openLoreEntries = async () => {
    await page.locator('#chat button::-p-text(Context)').click();
    await page.locator('[role=menuitem][aria-label="Lore Entries"]').hover();
    await page.waitForSelector('[role=menu] input:focus');
  };
  const isCovered = () =>
    page.$eval('[role=menuitem][aria-label="Lore Entries"]', (entry) => {
      const { left, top, width, height } = entry.getBoundingClientRect();
      // Whatever the browser finds at the middle of the entry tells whether something lies over
      // it. A child of the entry counts as the entry itself.
      return !entry.contains(document.elementFromPoint(left + width / 2, top + height / 2));
    });
  await openLoreEntries();
  expect(await isCovered()).toBe(false);
  await press('Escape', 'Escape');
  await menusAreGone();

  await page.locator('[aria-label="Collapse sidebar"]').click();
  // At this width there is no room beside the menu, so the side menu has to lie over its own
  // entry.
  await page.setViewport({ width: 360, height: 1000 });
  await openLoreEntries();
  expect(await isCovered()).toBe(true);
  await press('Escape');
  await page.waitForSelector('[role=menu] input', { hidden: true });
  // The browser soon reports that the pointer is over the entry again.
  await new Promise((resolve) => setTimeout(resolve, 300));
  // If the pointer had opened the side menu again, this Escape would close just that one, and the
  // wait for the menus to go would fail.
  await press('Escape');
  await menusAreGone();
  // The tests that follow share the page and need the width back.
  await page.setViewport({ width: 1200, height: 1000 });
});

test('a side menu stays open on the straight way to its last entry, and Escape leads back from it', async () => {
  const middleOf = async (selector: string) => {
    const { x, y, width, height } = (await (await page.waitForSelector(selector))!.boundingBox())!;
    return [x + width / 2, y + height / 2] as const;
  };
  // The outer menu has no label and does not show up here, so an empty list means that no side
  // menu is open, though the outer one still is.
  const isOpen = () => page.$$eval('[role=menu][aria-label]', (menus) => menus.map((menu) => menu.ariaLabel));
  await page.locator('#chat button::-p-text(Context)').click();
  const entry = '[role=menuitem][aria-label="Entries by Type"]';
  await page.hover(entry);
  const last = await middleOf('[role=menu][aria-label="Entries by Type"] [role^=menuitem]:last-of-type');
  // This entry lies on the way from the open entry to the last item of its side menu. Merely
  // crossing it must not open its own menu.
  const between = await middleOf('[role=menuitem][aria-label="Entries by Tag"]');
  // The moves are sent together, because a slow machine would let the pointer rest between them.
  await Promise.all([page.mouse.move(...between), page.mouse.move(...last)]);
  // A change of menu that is due after a short delay gets the time to happen before the check.
  await new Promise((resolve) => setTimeout(resolve, 400));
  expect(await isOpen()).toEqual(['Entries by Type']);

  // Now the pointer rests on the entry, and this does have to switch the side menu.
  await page.mouse.move(...between);
  await until(async () => expect(await isOpen()).toEqual(['Entries by Tag']));
  // The arrow moves to the entry above and closes the side menu, without opening the next one
  // until the right arrow asks for it.
  await press('ArrowUp');
  await until(async () => expect(await isOpen()).toEqual([]));
  await press('ArrowRight');
  await until(async () => expect(await isOpen()).toEqual(['Entries by Detail']));
  await press('Escape');
  expect(await focused()).toBe('Entries by Detail');
  await press('Escape');
  await menusAreGone();
});

test('tags are offered in alphabetical order', async () => {
  const novelId = new URL(page.url()).hash.split('/')[2]!;
  // Sorted by character codes the tags would come as "Їжак", "вир", "яр", "Ґава", because Ї stands
  // before the basic letters and Ґ after them. The alphabet puts Ґ after Г and Ї after І.
  await call('loreEntries.create', { novelId, name: 'Weir', tags: ['яр', 'Їжак', 'вир', 'Ґава'] });
  await page.locator('#chat button::-p-text(Context)').click();
  await page.locator('[role=menuitem][aria-label="Entries by Tag"]').hover();
  await page.locator('[role=menuitemcheckbox]::-p-text(Їжак)').wait();
  const offered = await page.$$eval(
    '[role=menu][aria-label="Entries by Tag"] [role=menuitemcheckbox]',
    (all) => all.map(({ textContent }) => textContent!),
  );
  await press('Escape', 'Escape');
  await menusAreGone();
  // Tags of the sample novel in other letters are left out. The range from а to я does not contain
  // ґ and ї, which are therefore named.
  expect(offered.filter((tag) => /[а-яґї]/i.test(tag))).toEqual(['вир', 'Ґава', 'Їжак', 'яр']);
});

test('the page can scroll while the menu for the context closes', async () => {
  const errors: unknown[] = [];
  // Errors that nothing in the page catches arrive here. The listener has to be there before the
  // menu opens.
  page.on('pageerror', (error) => errors.push(error));
  await page.locator('#chat button::-p-text(Context)').click();
  await page.waitForSelector('[role=menu]');
  await page.keyboard.press('Escape');
  // The event is sent without waiting for the menu to go, so that it falls into the time of
  // closing.
  await page.evaluate(() => window.dispatchEvent(new Event('scroll')));
  await menusAreGone();
  expect(errors).toEqual([]);
});

test('the preview shows exactly the messages that the model gets, with the current inputs', async () => {
  await page.evaluate(() => {
    const copied: string[] = [];
    // Copying goes into a list that the test can read, instead of the clipboard. The text is added
    // during the call itself, before the promise settles.
    navigator.clipboard.writeText = async (text) => void copied.push(text);
    Object.assign(globalThis, { copied });
  });
  const preview = async () => {
    await page.locator('[role=dialog] button[value=preview]').click();
    await page.waitForSelector('[role=dialog] section');
    return page.evaluate(async () => {
      const { copied } = globalThis as unknown as { copied: string[] };
      // The list is emptied in place, since the replaced function keeps adding to this same array.
      // The copy that is returned is not touched by the next preview.
      copied.length = 0;
      for (const section of document.querySelectorAll('[role=dialog] section'))
        section.querySelector('button')!.click();
      return [...copied];
    });
  };
  await page.locator('#beat button[aria-label="Open Prompt Actions"]').click();
  await page.locator('[role=menuitem]::-p-text(Tweak and Preview)').click();
  const before = await preview();
  await page.locator('[role=dialog] button[value=tweak]').click();
  await page.locator('[role=dialog] input[aria-label*="Tone"]').fill('Dry as dust');
  const after = await preview();
  expect(before.join()).not.toContain('Dry as dust');
  expect(after.join()).toContain('Dry as dust');

  // The inputs are read from the page after the change, so the request below carries the same tone
  // as the second preview.
  const { values } = await storedChoice();
  const promptId = (
    await call<{ id: string; name: string }[]>('prompts.getList', { page: 1, perPage: 100 })
  ).find(({ name }) => name === 'General Prose Generation')!.id;
  const request = {
    ...ids,
    promptId,
    inputValues: values,
    model: { connectionId: studyId, modelId: 'model-b' },
  };
  // The bridge answers by callbacks, which become a promise here. Only when the generation is
  // complete has the model server surely received the request.
  await page.evaluate(
    (payload) =>
      new Promise<void>((onComplete, onError) => {
        const { ai } = globalThis as unknown as { ai: { generateProse: (...args: unknown[]) => void } };
        ai.generateProse(payload, { onData: () => {}, onComplete, onError });
      }),
    request,
  );
  const received = models.requests.findLast(({ path }) => path === '/api/chat')!.body as {
    messages: { content: string }[];
  };
  // Both the texts and their order have to agree with the second preview.
  expect(received.messages.map(({ content }) => content)).toEqual(after);
});
