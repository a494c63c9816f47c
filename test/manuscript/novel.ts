import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, onTestFinished } from 'vitest';
import type { EditorDocument } from '#shared/documents/index';
import type { Act, Scene } from '#shared/records/structure';
import { startProgram } from '../support/program';

export type Program = Awaited<ReturnType<typeof startProgram>>;

async function start(dataDir?: string) {
  const program = await startProgram({ scripted: false, dataDir });
  await program.page.setViewport({ width: 1300, height: 800 });
  await program.page.waitForFunction(() => location.hash.startsWith('#/novels'));
  return program;
}

/** Deleted after all tests, since programs in one process share a log file, which is in the folder of the latest one. */
let folder: string;

export let program: Program;
export let page: Page;
export let call: Program['call'];

/** Starts the program for all tests of a file that need no restart. Each of them creates its own novel. */
export function startOnce() {
  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'tamberlyn-manuscript-'));
    program = await start();
    ({ page, call } = program);
  });
  afterAll(async () => {
    await program.stop();
    rmSync(folder, { recursive: true, force: true });
  });
}

/** Returns a function that starts the program, each time with the same data. */
export function restarts() {
  const dataDir = mkdtempSync(join(folder, 'data-'));
  return async () => {
    const started = await start(dataDir);
    onTestFinished(started.stop);
    return started;
  };
}

export const idOf = (text: string, index: number) => `${text.slice(0, 12)}-${index}`;

export const paragraphs = (...texts: string[]): EditorDocument => ({
  type: 'doc',
  content: texts.map((text, index) => ({
    type: 'paragraph',
    attrs: { id: idOf(text, index) },
    content: [{ type: 'text', text }],
  })),
});

/** Creates a novel whose only chapter has scenes with these texts. */
export async function writeNovel({ call }: Program, ...texts: EditorDocument[]) {
  const { data: novel } = (await call('novels.create', { title: 'The Weir' })) as { data: { id: string } };
  const { data: acts } = (await call('acts.getOutline', novel.id)) as { data: Act[] };
  const chapter = acts[0]!.chapters![0]!;
  const ids = [chapter.scenes![0]!.id];
  while (ids.length < texts.length) {
    const { data: scene } = (await call('scenes.create', { chapterId: chapter.id })) as { data: Scene };
    ids.push(scene.id);
  }
  for (const [index, content] of texts.entries()) await call('scenes.update', ids[index], { content });
  return { novelId: novel.id, sceneIds: ids };
}

export const textIn = (sceneId: string) => `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;

export async function open(page: Page, address: string, sceneId: string) {
  await page.evaluate((hash) => {
    location.hash = hash;
  }, address);
  await page.waitForSelector(textIn(sceneId));
}

/** Creates a novel as `writeNovel` does, and opens its manuscript. */
export async function openNovel(...texts: EditorDocument[]) {
  const novel = await writeNovel(program, ...texts);
  for (const sceneId of novel.sceneIds) await open(page, `#/novels/${novel.novelId}/manuscript/all`, sceneId);
  return novel;
}

export async function putCaretAfter(page: Page, sceneId: string, words: string) {
  await page.focus(textIn(sceneId));
  await page.evaluate(
    (selector, searched) => {
      const texts = document.createTreeWalker(document.querySelector(selector)!, NodeFilter.SHOW_TEXT);
      while (texts.nextNode()) {
        const at = texts.currentNode.textContent!.indexOf(searched);
        if (at >= 0) return getSelection()!.collapse(texts.currentNode, at + searched.length);
      }
      throw new Error(`"${searched}" is not there`);
    },
    textIn(sceneId),
    words,
  );
}

export const shown = (page: Page, sceneId: string) =>
  page.$eval(textIn(sceneId), (text) => text.textContent.trim());

export const labelsOf = (page: Page, sceneId: string) =>
  page.$$eval(`#scene-${sceneId} .MuiChip-root`, (chips) => chips.map(({ textContent }) => textContent));

/** Sets labels with the mouse while the writer is in the text of the scene, and returns there. */
export async function setLabels(page: Page, sceneId: string, ...labels: string[]) {
  await page.click(`#scene-${sceneId} [aria-label="Assign labels"]`);
  for (const label of labels) await page.locator(`[aria-label="Assign label: ${label}"]`).click();
  // The chosen item leaves the menu, and the next one takes the focus.
  await page.waitForFunction(() => document.activeElement !== document.body);
  await page.keyboard.press('Escape');
  await page.waitForSelector(`${textIn(sceneId)}:focus`);
}

export async function stored({ call }: Program, sceneId: string): Promise<string> {
  const { data } = (await call('scenes.getOne', sceneId)) as { data: Scene };
  return JSON.stringify(data.content);
}

/**
 * Delays the page's timers until the test ends, so that the program answers before they run. With `from`, only those that
 * run after this time are delayed.
 */
export async function delayTimers(page: Page, delay: number, from = 0) {
  await page.evaluate(
    (by, first) => {
      const onTime = window.setTimeout;
      const delayedTimeout = (run: () => void, after = 0) => onTime(run, after < first ? after : after + by);
      Object.assign(window, { onTime, setTimeout: delayedTimeout });
    },
    delay,
    from,
  );
  onTestFinished(() =>
    page.evaluate(() => void Object.assign(window, { setTimeout: Reflect.get(window, 'onTime') })),
  );
}

/** Delays the frames that the page renders until the test ends, as on a busy machine. */
export async function delayFrames(page: Page, delay: number) {
  await page.evaluate((by) => {
    const { requestAnimationFrame } = window;
    Object.assign(window, { drawSoon: requestAnimationFrame });
    window.requestAnimationFrame = (draw) => window.setTimeout(() => requestAnimationFrame(draw), by);
  }, delay);
  onTestFinished(() =>
    page.evaluate(
      () => void Object.assign(window, { requestAnimationFrame: Reflect.get(window, 'drawSoon') }),
    ),
  );
}

export const pressWithControl = async (page: Page, key: KeyInput) => {
  await page.keyboard.down('Control');
  await page.keyboard.press(key);
  await page.keyboard.up('Control');
};

export const longNight = Array.from({ length: 40 }, (_, index) => `Line ${index} of a long night.`);

/** The first visible line of a scene, and its distance from the bars above it, as the next frame shows them. */
export const topLine = (page: Page, sceneId: string) =>
  page.evaluate((selector) => {
    const text = document.querySelector(selector)!;
    const find = () => {
      const bar = document.querySelector('[data-tamberlyn-context-bar]')!.getBoundingClientRect();
      const visible = [...text.children].find((line) => line.getBoundingClientRect().bottom > bar.bottom)!;
      return { text: visible.textContent, top: Math.round(visible.getBoundingClientRect().top - bar.bottom) };
    };
    return new Promise<ReturnType<typeof find>>((resolve) => {
      // The page returns to its line at the end of each frame. In between, a sidebar may already be wider.
      const observer = new ResizeObserver(() => {
        observer.disconnect();
        resolve(find());
      });
      observer.observe(text);
    });
  }, textIn(sceneId));
