import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  closePopups,
  enterTextAfter,
  findTyped,
  isForStory,
  listControls,
  pressControl,
  staysInText,
} from './support/controls';
import { startProgram } from './support/program';
import { createRandom } from './support/seeded-random';
import { openStory, type Story } from './support/whole-story';

/**
 * Presses random controls of a novel's pages, also those in menus and dialogs. `PRESSES=1000` presses all controls, which
 * takes about ten minutes for each test of this file, `PAGE=lore` only those of one page, `CONTROL='Actions|Cut'` only
 * those with such a name, and `SEED=4` begins with others. `TELL=1` tells of each press, and how many are left.
 */
const { PRESSES = 6, PAGE = '', CONTROL = '', SEED = 3, TELL } = process.env;
const presses = Number(PRESSES);
const tell = TELL ? (line: string) => process.stderr.write(`${line}\n`) : () => {};

const pagesOf = <Page extends { path: string }>(pages: Page[]) =>
  pages.filter(({ path }) => path.includes(PAGE));

const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-controls-'));
let program: Awaited<ReturnType<typeof startProgram>>;
let story: ReturnType<typeof openStory>;
let lastNovel: string | undefined;
beforeAll(async () => {
  program = await startProgram({ scripted: false, dataDir });
  // Everything is in sight, since undo first asks about what the writer does not see.
  await program.page.setViewport({ width: 1400, height: 2600 });
  await program.page.waitForFunction(() => location.hash.startsWith('#/novels'));
  story = openStory(program);
});
afterAll(async () => {
  story?.close();
  await program?.stop();
  rmSync(dataDir, { recursive: true, force: true });
});

interface Walk {
  /** Opens a page of a new novel. */
  open: () => Promise<Story>;
  /** Whether to press a control with this name. */
  isMeant: (name: string) => boolean;
  /** Whether to press each control of the page also a second time, which closes what the first press has opened. */
  isTwice?: boolean;
  /** Puts the caret where the writer is when they press a control. */
  enter: () => Promise<unknown>;
  /** Tells what is wrong after a press. `addOpened` adds the controls that it has opened to those that are pressed later. */
  findFault: (before: Story, addOpened: () => Promise<void>) => Promise<string>;
}

/** Creates a novel in place of the last one, since `story` would read more with each, and opens a page of it. */
async function openNewNovel(path: string) {
  const { page } = program;
  await program.go('/novels');
  if (lastNovel) await program.call('novels.delete', lastNovel);
  const novel = await story.writeNovel();
  lastNovel = novel.novelId;
  await program.go(`/novels/${novel.novelId}/${path}`);
  // The sidebar is still as a press has left it: closed, or with another list, whose controls are others.
  const tab = 'aside [role=tab]';
  const opener = await page.waitForSelector(`${tab}, [aria-label="Expand sidebar"]`);
  await opener!.click();
  await page.locator(tab).click();
  return novel;
}

/** Presses one control after another, each on the same page as before, and returns the faults. */
async function pressControls({ open, enter, isMeant, isTwice, findFault }: Walk): Promise<string[]> {
  const { page } = program;
  const { below } = createRandom(Number(SEED));
  const list = async () => (await listControls(page)).filter(isMeant);
  const addressNow = () => page.evaluate(() => location.hash);
  const faults: string[] = [];

  let before = await open();
  const known = new Set<string>();
  const waiting: string[][] = [];
  const add = async (opened: string[]) => {
    const listed = await list();
    // A menu or dialog covers the rest of the page.
    const open = listed.filter((name) => name.startsWith('popup'));
    const found = (open.length ? open : listed).filter((name) => !known.has(name));
    for (const name of found) waiting.push([...opened, name]);
    if (isTwice && !opened.length) for (const name of found) waiting.push([name, name]);
    for (const name of found) known.add(name);
  };
  await add([]);
  if (CONTROL) waiting.splice(0, waiting.length, ...waiting.filter(([name]) => name!.match(CONTROL)));
  for (let count = 0; count < presses && waiting.length; count += 1) {
    const [names] = waiting.splice(below(waiting.length), 1) as [string[]];
    await enter();
    const [present, address] = [`${await list()}`, await addressNow()];
    let isThere = true;
    for (const name of names) isThere &&= await pressControl(page, name);
    const addOpened = async () => {
      const isSecondPress = names[0] === names[1];
      if (isThere && !isSecondPress && names.length < 4 && (await addressNow()) === address) await add(names);
    };
    const fault = isThere ? await findFault(before, addOpened) : '';
    if (fault) faults.push(`${names.join(' > ')}: ${fault}`);
    tell(`${waiting.length} left: ${isThere ? fault || 'ok' : 'gone'} ${names.join(' > ')}`);
    for (let tries = 0; tries < 3; tries += 1) await page.keyboard.press('Escape');
    await story.pause();
    // The next control is pressed on the same page if that is as before.
    const isBack = (await addressNow()) === address && `${await list()}` === present;
    if (!isBack || !story.isSame(await story.saved(), before)) before = await open();
  }
  return faults;
}

const openEntry = async () => {
  await program.page.locator('main ::-p-text(Mara)').click();
  await program.page.waitForSelector('[data-lore-entry] [role=textbox]');
};

const storyPages = ['manuscript/all', 'storyboard', 'lore', 'settings/labels'].map((path) => ({ path }));
test.each(pagesOf(storyPages))(
  'undo and redo follow the controls of $path',
  { timeout: 60_000 + presses * 15_000 },
  async ({ path }) => {
    const { page } = program;
    let text = '';
    const open = async () => {
      const { novelId, second } = await openNewNovel('manuscript/all');
      text = `[data-scene-id="${second}"] .scene-text .ProseMirror`;
      await (await page.waitForSelector(text))!.click();
      await page.keyboard.type('Fog. ');
      await story.saved();
      if (path.startsWith('manuscript')) return story.read();
      await program.go(`/novels/${novelId}/${path}`);
      await page.waitForSelector(text, { hidden: true });
      if (path === 'lore') await openEntry();
      return story.saved();
    };
    const enter = async () => path.startsWith('manuscript') && page.focus(text);
    const findFault: Walk['findFault'] = async (before, addOpened) => {
      const after = await story.saved();
      if (story.isSame(after, before)) {
        await addOpened();
        return '';
      }
      // The text of a new entry is undone before the entry itself.
      const hasNewEntry = after.lore_entries!.length > before.lore_entries!.length;
      const step = async (direction: 'undo' | 'redo', expected: Story) => {
        const fault = await story.step(direction, expected);
        return fault && hasNewEntry ? story.step(direction, expected) : fault;
      };
      const fault = (await step('undo', before)) || (await step('redo', after));
      if (!fault) await step('undo', before);
      return fault;
    };
    expect(await pressControls({ open, enter, isMeant: isForStory, findFault })).toEqual([]);
  },
);

/** The pages with a text, and the words in it behind which the writer goes on. */
const textPages = [
  { path: 'manuscript/all', words: 'Morning came' },
  { path: 'manuscript/all', words: 'no dialogue' },
  { path: 'manuscript/all', words: 'They wait' },
  { path: 'storyboard', words: 'They wait' },
  { path: 'lore', words: 'Rows' },
];
test.each(pagesOf(textPages))(
  'after a press on the controls of $path, the next words stand behind "$words"',
  { timeout: 60_000 + presses * 15_000 },
  async ({ path, words }) => {
    const { page } = program;
    const enter = () => enterTextAfter(page, words);
    const open = async () => {
      await openNewNovel(path);
      if (path === 'lore') await openEntry();
      await enter();
      return story.saved();
    };
    const added = ' and so on';
    let byMouse = false;
    const findFault: Walk['findFault'] = async (_, addOpened) => {
      await addOpened();
      byMouse = !byMouse;
      await closePopups(page, { byMouse });
      await page.keyboard.type(added);
      const typed = await findTyped(page, { words, added });
      // The text is as before for the next control.
      if (typed.place === 'text') for (const _letter of added) await page.keyboard.press('Backspace');
      else tell(`${typed.place}, ${typed.in}`);
      return typed.place === 'wrong place' ? typed.in : '';
    };
    const faults = await pressControls({ open, enter, isMeant: staysInText, isTwice: true, findFault });
    expect(faults).toEqual([]);
  },
);
