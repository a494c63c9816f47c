/*
 * Types into each kind of text field, kills the program and checks that the words have survived.
 * The two tables describe the fields, and `open`, `typeIn` and `read` work with such a
 * description. Texts in `inDatabase` are also looked up in the database while the program runs,
 * those in `inBrowser` just on their page after the kill. `restart` puts a new program into the
 * shared variable, so the helpers read it anew at each call.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Locator } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { unlockProfile } from '#host';
import { storeLongChat } from '../support/long-chat';
import { startToKill } from '../support/start-to-kill';
import { openStory } from '../support/whole-story';

const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-typed-'));
let program: Awaited<ReturnType<typeof startToKill>>;
let novel: string;
beforeAll(async () => {
  program = await startToKill(dataDir);
  const story = openStory(program);
  const { novelId } = await story.writeNovel();
  story.close();
  novel = `/novels/${novelId}`;
  storeLongChat(dataDir, { title: 'Nights', length: 2 });
});
afterAll(async () => {
  // The killed program leaves its browser profile behind, which is unlocked before the folder is
  // removed. `?.` covers a start that has failed.
  await program?.kill();
  await unlockProfile(join(dataDir, 'browser'));
  rmSync(dataDir, { recursive: true, force: true });
});

interface Kind {
  /** The page of the text, and what the writer presses there to open its field. */
  path: () => string;
  field: string;
  pressed?: string[];
}

/**
 * A function, because `novel` gets its value in `beforeAll`, long after the tables below are
 * built.
 */
const manuscript = () => `${novel}/manuscript/all`;
const lore = () => `${novel}/lore`;
/**
 * The first control opens the list of the lore, the second the entry in it.
 */
const openEntry = ['aside [aria-label="Lore Book"]', 'main ::-p-text(Mara)'];
/**
 * Many fields are found by words that they already contain. Typing adds to these and does not
 * replace them, so the same selector finds the field again after the restart.
 */
const inDatabase: Record<string, Kind> = {
  'a scene': { path: manuscript, field: '.scene-text p::-p-text(Low tide)' },
  'the instruction of a beat': { path: manuscript, field: '.scene-text p::-p-text(no dialogue)' },
  'the title of a section': { path: manuscript, field: '[aria-label="Section title"]' },
  'the title of a chapter': { path: manuscript, field: '[aria-label="Chapter title"]' },
  'a subtitle': { path: manuscript, field: '[aria-label="Scene subtitle"]' },
  'a summary': { path: manuscript, field: '.scene-summary [role=textbox]' },
  'a note': {
    path: manuscript,
    field: '[role=textbox] p::-p-text(Two of them)',
    pressed: ['aside [aria-label="Note Book"]', 'aside ::-p-text(Oars)'],
  },
  'the description of an entry': { path: lore, field: '[aria-label=Description]', pressed: openEntry },
  'a detail of an entry': { path: lore, field: '[aria-label="Home line input"]', pressed: openEntry },
  'a prompt': {
    path: () => '/prompts',
    field: '[aria-label=User]',
    pressed: ['main [data-stop]', '[role=tab]::-p-text(Instructions)'],
  },
  'the title of a novel': { path: () => `${novel}/settings/meta`, field: 'input[name=title]' },
  'a label': { path: () => `${novel}/settings/labels`, field: '[data-label-id] input' },
};

/**
 * This is the novel with the id `novel`, not the one whose path is in the variable of that name.
 */
const chat = () => '/novels/novel/manuscript/all';
const openChat = 'aside [aria-label=Chat]';
const inBrowser: Record<string, Kind> = {
  'a question that was not sent': {
    path: chat,
    field: 'aside:has([aria-label="Send chat message"]) [role=textbox]',
    pressed: [openChat],
  },
  'a reply that is being edited': {
    path: chat,
    field: '[aria-label="Editing assistant reply"]',
    pressed: [openChat, '[aria-label="Edit this reply"]'],
  },
};

async function open({ path, field, pressed = [] }: Kind) {
  const { page } = program;
  await page.setViewport({ width: 1400, height: 1000 });
  // After a restart the page may still be loading, and a route set too early could be lost.
  await page.waitForSelector('#main-content');
  await page.evaluate((route) => {
    location.hash = route;
  }, path());
  const text = page.locator(field);
  // The field may be open already, as a reply that is still being edited.
  for (const control of pressed) await Locator.race([text, page.locator(control)]).click();
  // A locator searches again at each use, so it still works if the page replaces the element.
  return text;
}

async function typeIn(kind: Kind, words: string) {
  await (await open(kind)).click();
  // Moves the caret to the end of the line, since the click may have put it in the middle of the
  // text.
  await program.page.keyboard.press('End');
  await program.page.keyboard.type(words, { delay: 30 });
}

async function restart() {
  // A kill gives the program no time to save on its way out, so what is read later had been stored
  // before.
  await program.kill();
  program = await startToKill(dataDir);
}

/**
 * An editor may store a typed space as a no-break one, and a search for plain words would then
 * miss it.
 */
const withPlainSpaces = (text: string) => text.replaceAll('\u00a0', ' ');

async function read(kind: Kind) {
  // Inputs have a `value`, and an empty one counts as such. Editable elements have none, so their
  // text is taken.
  const text = (await open(kind)).map(
    (element) => (element as HTMLInputElement).value ?? element.textContent,
  );
  return withPlainSpaces(await text.wait());
}

test('each text is in the database three seconds after the last letter, and on its page after a kill', async () => {
  const story = openStory(program);
  // The number makes the words of each field unique, so that one text cannot be mistaken for
  // another.
  const typed = Object.entries(inDatabase).map(([name, kind], index) => ({
    name,
    kind,
    words: ` The river rose ${index} feet`,
  }));
  // Searches everything that the database holds, wherever the kind of text is kept.
  const isStored = (words: string) => withPlainSpaces(JSON.stringify(story.read())).includes(words);
  for (const { name, kind, words } of typed) {
    await typeIn(kind, words);
    // The writer stays in the field meanwhile, since leaving it would save the text.
    await vi.waitFor(() => expect(isStored(words), name).toBe(true), { timeout: 3000 });
  }
  // The database is let go before the program is killed and started again on the same folder.
  story.close();
  await restart();
  for (const { name, kind, words } of typed) expect(await read(kind), name).toContain(words);
}, 300_000);

test.each(Object.entries(inBrowser))(
  '%s has every word that was typed until three seconds before a kill',
  async (_, kind) => {
    const words = ' The river rose all night';
    await typeIn(kind, words);
    // A fixed wait, since the words are not looked for outside the page while the program runs.
    await wait(3000);
    await restart();
    expect(await read(kind)).toContain(words);
  },
);
