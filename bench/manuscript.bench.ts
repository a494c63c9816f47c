import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { build } from 'vite';
import { longNovel, storeLongNovel, writeLongScene } from '../test/support/long-novel';
import { startProgram } from '../test/support/program';
import { costOfKey } from './keys';
import { fastest, type Pair } from './times';

interface ManuscriptMeasures {
  /** The time from opening the novel until its first scene shows a typed letter, and that of a static page with its text. */
  opening: Pair;
  /** The time of a key, and that when every scene has a bare editor instead. */
  key: Pair;
}

const scenes = longNovel.acts * longNovel.chaptersPerAct * longNovel.scenesPerChapter;
const rounds = 3;

/**
 * Measures the manuscript of a long novel in the running program, and the least that the browser needs for the same.
 */
export async function measureManuscript(): Promise<ManuscriptMeasures> {
  const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-bench-'));
  storeLongNovel(dataDir);
  const program = await startProgram({ scripted: false, dataDir });
  try {
    const { page } = program;
    await page.setViewport({ width: 1300, height: 900 });
    await page.waitForFunction(() => location.hash.startsWith('#/novels'));
    const openings: Pair[] = [];
    for (let round = 0; round < rounds; round += 1) {
      const takes = await page.evaluate(openNovel, longNovel.id, scenes);
      await leaveNovel(page);
      openings.push({ takes, floor: await page.evaluate(drawStatically, longNovel.id) });
    }
    await page.evaluate(openNovel, longNovel.id, scenes);
    const look = await page.evaluate(readLook);
    await leaveNovel(page);
    const keys: Pair[] = [];
    for (let round = 0; round < rounds; round += 1) {
      await page.evaluate(openNovel, longNovel.id, scenes);
      // The editors have more to do after they have opened, which would count for the first keys.
      await wait(2000);
      await page.focus('.scene-text .ProseMirror');
      const takes = await costOfKey(page);
      await leaveNovel(page);
      await openBareEditors(page, look);
      keys.push({ takes, floor: await costOfKey(page) });
      await page.evaluate(() => document.getElementById('bare')!.remove());
    }
    return { opening: fastest(openings), key: fastest(keys) };
  } finally {
    await program.stop();
    rmSync(dataDir, { recursive: true, force: true });
  }
}

async function leaveNovel(page: Page) {
  await page.evaluate(() => {
    location.hash = '#/novels';
  });
  await page.waitForFunction(() => !document.querySelector('[data-scene-id]'));
}

/** Runs in the page. Returns the time until the first scene shows a letter, when all scenes have their editors. */
async function openNovel(novelId: string, sceneCount: number): Promise<number> {
  const start = performance.now();
  const nextFrame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
  const waitForEditors = (count: number) =>
    new Promise<void>((done) => {
      const look = () => {
        if (document.querySelectorAll('.scene-text .ProseMirror').length < count) return;
        changes.disconnect();
        done();
      };
      const changes = new MutationObserver(look);
      changes.observe(document.body, { childList: true, subtree: true });
      look();
    });
  location.hash = `#/novels/${novelId}/manuscript/all`;
  await waitForEditors(1);
  document.querySelector<HTMLElement>('.scene-text .ProseMirror')!.focus();
  document.execCommand('insertText', false, 'x');
  await nextFrame();
  const firstKey = performance.now() - start;
  await waitForEditors(sceneCount);
  return firstKey;
}

/** Runs in the page. */
async function drawStatically(novelId: string): Promise<number> {
  interface Outline {
    data: { chapters: { scenes: { id: string }[] }[] }[];
  }
  interface Texts {
    data: { content: { content: { content?: { text: string }[] }[] } }[];
  }
  const bridge = globalThis as unknown as {
    acts: { getOutline: (id: string) => Promise<Outline> };
    scenes: { getTexts: (ids: string[]) => Promise<Texts> };
  };
  const { data } = await bridge.acts.getOutline(novelId);
  const ids = data.flatMap(({ chapters }) =>
    chapters.flatMap((chapter) => chapter.scenes.map(({ id }) => id)),
  );
  const texts = await bridge.scenes.getTexts(ids);
  const paragraphs = texts.data.flatMap(({ content }) =>
    content.content.map((block) => block.content?.[0]?.text),
  );
  const style = 'body { font: 17px/1.6 serif; max-width: 750px; margin: auto }';
  const frame = document.createElement('iframe');
  frame.style.cssText =
    'position: fixed; inset: 0; width: 100%; height: 100%; background: white; z-index: 9999';
  frame.srcdoc = `<!doctype html><style>${style}</style>${paragraphs.map((text) => `<p>${text}</p>`).join('')}`;
  const start = performance.now();
  document.body.append(frame);
  await new Promise((done) => {
    frame.onload = done;
  });
  await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
  const time = performance.now() - start;
  frame.remove();
  return time;
}

type BareEditor = typeof import('../test/editor/bare-editor');

/**
 * Opens a bare editor for each scene in the same window, after the novel was closed. In a page of this size, the browser
 * itself needs more for a key than in a small one.
 */
async function openBareEditors(page: Page, look: string) {
  const entry = join(import.meta.dirname, '../test/editor/bare-editor.ts');
  const lib = { entry, formats: ['iife' as const], name: 'bareEditor', fileName: 'bare' };
  const [bundle] = (await build({ configFile: false, logLevel: 'warn', build: { lib, write: false } })) as {
    output: { code: string }[];
  }[];
  await page.evaluate(`${bundle!.output[0]!.code}; globalThis.bareEditor = bareEditor`);
  await page.evaluate(
    (texts, css) => {
      const { openBareEditor } = (globalThis as unknown as { bareEditor: BareEditor }).bareEditor;
      const card = document.createElement('div');
      card.id = 'bare';
      card.style.cssText = 'position: absolute; inset: 130px 0 auto; background: white; z-index: 9999';
      document.body.append(card);
      for (const text of texts) {
        const scene = document.createElement('div');
        // Like the program, this leaves out the scenes that are not on the screen.
        scene.style.cssText = 'content-visibility: auto; contain-intrinsic-height: auto 10000px';
        card.append(scene);
        openBareEditor(text, scene).dom.style.cssText = css;
      }
    },
    Array.from({ length: scenes }, (_, scene) => writeLongScene(scene + 1)),
    look,
  );
  await page.focus('#bare .ProseMirror');
}

/** Runs in the page. Reads single properties, since `font` is empty for a text without ligatures. */
function readLook(): string {
  const style = getComputedStyle(document.querySelector('.scene-text .ProseMirror')!);
  const properties = [
    'font-family',
    'font-size',
    'font-variant-ligatures',
    'font-feature-settings',
    'line-height',
    'white-space',
    'box-sizing',
    'width',
    'padding',
  ];
  return properties.map((property) => `${property}: ${style.getPropertyValue(property)}`).join('; ');
}
