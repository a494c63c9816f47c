/*
 * Drives one running program and its page for the tests that import it. `startOnce` registers
 * hooks that fill the exported `program` and `page` once and set a new `novelId` and `sceneId`
 * before each test. The other helpers read these variables at the moment they are called, so they
 * may run within a test, but not while a test file is still loading. `call` works on the stored
 * data directly, whereas `openNovel` and the helpers below it act on the page as a writer would.
 */
import type { Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, expect } from 'vitest';
import type { LoreEntry } from '#shared/records/lore';
import type { Act } from '#shared/records/structure';
import { startProgram } from '../support/program';
import { paragraph } from '../support/small-novel';
import { eventually } from '../support/waiting';

export let program: Awaited<ReturnType<typeof startProgram>>;
export let page: Page;
export let novelId: string;
export let sceneId: string;

/**
 * `Answer` is a plain cast: nothing compares the data with the type that the caller names.
 */
export const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;

/** Starts the program for all tests of a file. Each of them has its own novel with one scene. */
export function startOnce() {
  beforeAll(async () => {
    program = await startProgram();
    page = program.page;
    await page.setViewport({ width: 1400, height: 900 });
    await page.waitForSelector('#main-content');
  });
  // If the start failed, `program` is still undefined, and the `?.` keeps a second error from
  // covering the first.
  afterAll(() => program?.stop());
  beforeEach(async () => {
    ({ id: novelId } = await call<{ id: string }>('novels.create', { title: 'The Weir' }));
    const acts = await call<Act[]>('acts.getOutline', novelId);
    sceneId = acts[0]!.chapters![0]!.scenes![0]!.id;
    const text = paragraph('Mara waits at the weir. Old Tom rows.');
    await call('scenes.update', sceneId, { content: text });
  });
}

export async function openNovel(tab: 'Lore Book' | 'Note Book' = 'Lore Book') {
  // The function runs in the browser and cannot see `novelId`, so the hash is passed as an
  // argument.
  await page.evaluate((hash) => {
    location.hash = hash;
  }, `#/novels/${novelId}/manuscript/all`);
  // The scene id in the selector keeps a scene of the previous test's novel from ending this wait.
  await page.waitForSelector(`[data-scene-id="${sceneId}"] .ProseMirror`);
  await page.locator(`aside [role=tab][aria-label="${tab}"]`).click();
}

export const field = (label: string) => `[role=dialog] [aria-label="${label}"]`;
export const fieldValue = (label: string) =>
  page.$eval(field(label), (input) => (input as HTMLInputElement).value);
export const focusedLabel = () => page.evaluate(() => document.activeElement?.getAttribute('aria-label'));
export const choose = (item: string) => page.locator(`[role=menuitem]::-p-text(${item})`).click();
export const mentionsInText = () =>
  page.$$eval(`[data-scene-id="${sceneId}"] .lore-match`, (all) => all.map((mark) => mark.textContent));
export const entries = () => call<LoreEntry[]>('loreEntries.getList', { filter: { novelId } });
export async function pressWithControl(letter: 'y' | 'z') {
  await page.keyboard.down('Control');
  await page.keyboard.press(letter);
  await page.keyboard.up('Control');
}

/** Waits until the typed text is saved. What is typed afterwards gets its own undo step. */
export const untilSaved = async (isSaved: () => Promise<boolean>) => {
  await eventually(async () => expect(await isSaved()).toBe(true));
  // The page has received the answer too.
  await page.waitForSelector('[data-saving-status=saved]');
};

/** Reloads the page by a script, which still lets it save. */
export const reload = () => Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
