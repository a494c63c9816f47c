import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { KeyInput, Page } from 'puppeteer-core';
import { longNovel, storeLongNovel } from '../test/support/long-novel';
import { startProgram } from '../test/support/program';
import type { Measurement } from './measurements';
import { copyPage } from './page-copy';
import { fastest, type Pair } from './times';

const rounds = 5;
const scenes = longNovel.acts * longNovel.chaptersPerAct * longNovel.scenesPerChapter;

/** The buttons for each kind of new record. The last one creates it, the others lead there. */
const kinds = [
  {
    name: 'New in the notes',
    buttons: ['aside [aria-label="Note Book"]', 'aside [aria-label="Create new note"]'],
    limit: 1.75,
  },
  { name: 'New Scene', buttons: ['.add-buttons button ::-p-text(New Scene)'], limit: 3 },
  { name: 'New Chapter', buttons: ['.add-buttons button ::-p-text(New Chapter)'], limit: 2.5 },
  {
    name: 'New in the lore',
    buttons: [
      'aside [aria-label="Lore Book"]',
      'aside [aria-label="Create new lore entry"]',
      '[role=menuitem] ::-p-text(Character)',
    ],
    limit: 1.25,
  },
];

/** Measures the time from the click that creates a record until a letter typed right after it is visible there. */
export async function measureCreation(): Promise<Measurement[]> {
  const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-bench-'));
  storeLongNovel(dataDir);
  const program = await startProgram({ scripted: false, dataDir });
  try {
    const { page } = program;
    await page.setViewport({ width: 1300, height: 900 });
    await program.go(`/novels/${longNovel.id}/manuscript/all`);
    const areAllOpen = (count: number) =>
      document.querySelectorAll('.scene-text .ProseMirror').length === count;
    await page.waitForFunction(areAllOpen, {}, scenes);
    const measurements: Measurement[] = [];
    for (const { name, buttons, limit } of kinds) {
      const times: Pair[] = [];
      const nextKeys: Pair[] = [];
      for (let round = 0; round < rounds; round += 1) {
        times.push({ takes: await create(page, buttons), floor: await page.evaluate(copyPage) });
        if (name === 'New in the lore')
          nextKeys.push({ takes: await longestKey(page), floor: await page.evaluate(copyPage) });
      }
      measurements.push({
        name: `click on ${name} until a letter stands there`,
        ...fastest(times),
        limit,
      });
      if (nextKeys.length)
        measurements.push({
          name: 'longest key of the name of a new lore entry',
          ...fastest(nextKeys),
          limit: 1.5,
        });
    }
    return measurements;
  } finally {
    await program.stop();
    rmSync(dataDir, { recursive: true, force: true });
  }
}

async function create(page: Page, buttons: string[]): Promise<number> {
  // The work of the previous round finishes first, and Escape closes its card, which could cover the button.
  await wait(1000);
  await page.keyboard.press('Escape');
  for (const button of buttons.slice(0, -1)) await page.locator(button).click();
  await pointAt(page, buttons.at(-1)!);
  const letter = await page.evaluateHandle(watchLetter);
  await page.mouse.down();
  await Promise.all([page.mouse.up(), page.keyboard.press('x')]);
  return letter.evaluate(({ drawn }) => drawn);
}

/** Types on for longer than a save can wait. Returns the longest time from a key until the next frame. */
async function longestKey(page: Page): Promise<number> {
  const keys = await page.evaluateHandle(timeKeys);
  for (const letter of 'marthalenora of the long weir') {
    await page.keyboard.press(letter as KeyInput);
    await wait(80);
  }
  return keys.evaluate(({ longest }) => longest);
}

/** Runs in the page. */
function timeKeys(): { longest: number } {
  const keys = { longest: 0 };
  const onKey = ({ timeStamp }: Event) =>
    requestAnimationFrame(() => {
      const note = () => {
        keys.longest = Math.max(keys.longest, performance.now() - timeStamp);
      };
      scheduler.postTask(note, { priority: 'user-blocking' });
    });
  addEventListener('keydown', onKey, { capture: true });
  return keys;
}

/** Moves the pointer to a button. The parts around the button may still be rendering and move it away. */
async function pointAt(page: Page, selector: string) {
  const button = (await page.waitForSelector(selector))!;
  for (let isThere = false; !isThere; ) {
    await button.evaluate((element) => element.scrollIntoView({ block: 'center', behavior: 'instant' }));
    await wait(300);
    const { x, y, width, height } = (await button.boundingBox())!;
    await page.mouse.move(x + width / 2, y + height / 2);
    isThere = await button.evaluate((element) => element.matches(':hover'));
  }
}

/** Runs in the page. `drawn` is the time from the click until the frame with the letter. */
function watchLetter(): { drawn: Promise<number> } {
  const drawn = new Promise<number>((resolve) => {
    const onClick = ({ timeStamp }: Event) => {
      const checkField = () => {
        const field = document.activeElement as HTMLInputElement;
        const isThere = (field.value ?? field.textContent) === 'x';
        // This task runs right after the frame. A timer would also wait for other work, such as the program's answers.
        if (isThere)
          scheduler.postTask(() => resolve(performance.now() - timeStamp), { priority: 'user-blocking' });
        else requestAnimationFrame(checkField);
      };
      requestAnimationFrame(checkField);
    };
    addEventListener('click', onClick, { capture: true, once: true });
  });
  return { drawn };
}
