/*
 * Writes one novel with scenes of 10 to 20,000 words, then walks through it once for each seed.
 * Each step types a marker word at a random place, leaves by one of several ways, comes back, and
 * checks that the same part of the novel is named and the marker is on the screen. A second word
 * must then land right behind the first, which proves that the caret came back too. The walks
 * share the novel and the program, and a restart replaces `program`, so the helpers read it anew
 * on each call.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ElementHandle } from 'puppeteer-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { EditorDocument } from '#shared/documents/index';
import type { Act, Scene } from '#shared/records/structure';
import { untilCalm } from '../support/inspect-page';
import { writeLongScene } from '../support/long-novel';
import { startProgram } from '../support/program';
import { createRandom } from '../support/seeded-random';
import { eventually } from '../support/waiting';

/**
 * Returns of a writer to random places in scenes of very different lengths. `WALKS=1,2,3 STEPS=100` runs the walks with
 * these seeds and 100 steps each.
 */
const seeds = (process.env.WALKS ?? '1').split(',').map(Number);
/**
 * The default of 6 steps takes each entry of `ways` once, since the steps go through them in turn.
 */
const steps = Number(process.env.STEPS ?? 6);

/** The numbers of words in the scenes of each chapter. */
const chapters = [
  [10, 2000, 300],
  [20_000, 10, 4000],
  [50, 8000, 700],
  [2000, 10, 10],
];

/**
 * Each restart uses this folder again, which is how the novel and the writer's place can outlast
 * the program.
 */
const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-returning-'));
let program: Awaited<ReturnType<typeof startProgram>>;
let novelId: string;

async function start() {
  program = await startProgram({ scripted: false, dataDir });
  await program.page.setViewport({ width: 1300, height: 900 });
  await program.page.waitForFunction(() => location.hash.startsWith('#/novels'));
}
/**
 * A close that runs the handlers for leaving the page does not wait until the page is gone. The
 * wait for the end of the program therefore comes before `stop`, and the new start comes last,
 * because both runs use the same folder.
 */
async function restart() {
  await program.page.close({ runBeforeUnload: true });
  await program.program.ended;
  await program.stop();
  await start();
}
const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;

/**
 * Joins as many parts as there are started 2000s in `words`, then keeps the matching share of the
 * blocks. For 300 words that is one part and 15 % of it, 6 blocks of 40; for 20,000 words it is
 * ten whole parts. Rounding up leaves at least one block even for 10 words.
 */
function write(scene: number, words: number): EditorDocument {
  // Steps of 20 give each scene its own range of numbers, as the longest scene takes 10 parts.
  const parts = Array.from({ length: Math.ceil(words / 2000) }, (_, part) =>
    writeLongScene(scene * 20 + part),
  );
  const content = parts.flatMap((part) => part.content!);
  return {
    type: 'doc',
    content: content.slice(0, Math.ceil((content.length * words) / 2000 / parts.length)),
  };
}

beforeAll(async () => {
  await start();
  ({ id: novelId } = await call<{ id: string }>('novels.create', { title: 'The Weir' }));
  const [act] = await call<Act[]>('acts.getOutline', novelId);
  let count = 0;
  for (const lengths of chapters) {
    const chapter = await call<{ id: string }>('chapters.create', { actId: act!.id, title: `Tide ${count}` });
    for (const words of lengths) {
      // The count runs on across chapters, so no two scenes get the same text numbers.
      count += 1;
      const scene = await call<Scene>('scenes.create', { chapterId: chapter.id });
      await call('scenes.update', scene.id, { content: write(count, words) });
    }
  }
});
afterAll(async () => {
  // `program` is still undefined if the first start failed.
  await program?.stop();
  rmSync(dataDir, { recursive: true, force: true });
});

/** Runs in the page. Tells how far below the bars a word stands; undefined if it is not on the screen. */
function heightOf(word: string) {
  const bars = document.querySelector('[data-tamberlyn-context-bar]')!.getBoundingClientRect().bottom;
  for (const line of document.querySelectorAll('.scene-text .ProseMirror > *')) {
    if (!line.textContent.includes(word)) continue;
    // A range needs a text node and an offset in it, so the walker looks for the node that holds
    // the word. A word that is split between two nodes is not found.
    const texts = document.createTreeWalker(line, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const start = texts.currentNode.textContent!.indexOf(word);
      if (start < 0) continue;
      const place = new Range();
      place.setStart(texts.currentNode, start);
      place.setEnd(texts.currentNode, start + word.length);
      const { top, bottom } = place.getBoundingClientRect();
      // A line whose drawing the browser skips through `content-visibility` has no true position,
      // so it counts as not on the screen.
      const isDrawn = line.checkVisibility({ contentVisibilityAuto: true });
      // With bars that end at 100, a word at 340.4 gives 240. A word that is partly under the bars
      // or below the window gives undefined.
      return isDrawn && top >= bars && bottom <= innerHeight ? Math.round(top - bars) : undefined;
    }
  }
}

/** Runs in the page. Returns the part of the novel that the bar names. */
const viewShown = () =>
  document
    .querySelector('[data-tamberlyn-context-bar] button[aria-haspopup=menu]')
    ?.getAttribute('aria-label')
    ?.replace(/ —.*/, '');

test.each(seeds)(
  'the page shows where the writer stopped, whichever way they return, and they go on there (walk %i)',
  { timeout: 600_000 },
  async (seed) => {
    const { pick, below } = createRandom(seed);
    const stepLog: string[] = [];
    const lastSteps = () => stepLog.slice(-8).join(', ');
    let count = 0;

    const press = async (name: string) => {
      await program.page.locator(`::-p-aria([name="${name}"])`).click();
    };
    const choosePart = async () => {
      const { page } = program;
      // An earlier menu must be gone first, or its items could be picked instead of those of the
      // new one.
      await page.waitForSelector('[role=menu]', { hidden: true });
      await page.click('[data-tamberlyn-context-bar] button[aria-haspopup=menu]');
      await page.waitForSelector('[role=menu] [role=menuitem]');
      await pick(await page.$$('[role=menuitem]')).click();
    };
    const goBack = async () => {
      await program.page.mouse.move(700, 400);
      await program.page.mouse.down({ button: 'back' });
      await program.page.mouse.up({ button: 'back' });
    };
    const openFromShelf = async () => {
      await program.page.waitForFunction(() => location.hash === '#/novels');
      // The card moves when the list is loaded again.
      await untilCalm(program.page);
      await program.page.locator('main button ::-p-text(The Weir)').click();
    };
    const storyboard = async () => {
      await press('Switch to Storyboard mode');
      await program.page.waitForSelector('.scene-card');
    };
    // Leaving and coming back are separate, so that the window can change its size between them.
    const ways: [name: string, leave: () => Promise<unknown>, comeBack: () => Promise<unknown>][] = [
      ['the storyboard', storyboard, () => press('Switch to Write mode')],
      ['the storyboard by the back button', storyboard, goBack],
      ['the prompts', () => program.go('/prompts'), () => press('Back to the novel')],
      ['the shelf', () => press('Back to Novels'), openFromShelf],
      ['another chapter by the back button', choosePart, goBack],
      ['a restart', restart, openFromShelf],
    ];

    const stopSomewhere = async () => {
      const { page } = program;
      const place = pick(['start', 'center', 'end'] as const);
      const scenes = await page.$$('.scene');
      const scene = pick(scenes);
      const which = pick([0, 0.5, 0.9, 1]);
      // Scrolls to the scene on each try. While the scene has no lines the result is null, and
      // `eventually` tries again. A share of 0.9 in a scene of 41 lines gives the line with index
      // 36.
      const lineAt = async () => {
        const line = await scene.evaluateHandle((element, part) => {
          element.scrollIntoView();
          const lines = element.querySelectorAll('.scene-text .ProseMirror > *');
          return lines[Math.round(part * (lines.length - 1))] ?? null;
        }, which);
        return line.asElement() as ElementHandle<Element> | null;
      };
      const line = await eventually(async () => {
        const found = await lineAt();
        if (!found) throw new Error('The scene is not there yet.');
        return found;
      });
      // Scenes that are drawn on the way move the line.
      for (let round = 0; round < 4; round += 1)
        await line.evaluate((element, block) => {
          element.scrollIntoView({ block, behavior: 'instant' });
          return new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
        }, place);
      // The middle of a long paragraph can lie under the bars or below the window. The click is
      // held at least 14 pixels inside the visible part.
      const { x, y } = await line.evaluate((element) => {
        const { left, top, bottom } = element.getBoundingClientRect();
        const bars = document.querySelector('[data-tamberlyn-context-bar]')!.getBoundingClientRect().bottom;
        return { x: left + 90, y: Math.min(Math.max((top + bottom) / 2, bars + 14), innerHeight - 14) };
      });
      await page.mouse.click(x, y);
      count += 1;
      // Seed 1 types w1001, w1002 and so on, and seed 2 starts at w2001, so the walks can share a
      // novel without finding each other's words.
      const word = `w${seed * 1000 + count}.`;
      stepLog.push(`types ${word} in scene ${scenes.indexOf(scene) + 1} at ${which * 100} %`);
      await page.keyboard.type(` ${word}`);
      await eventually(async () => expect(await page.evaluate(heightOf, word), lastSteps()).toBeDefined());
      return word;
    };

    await program.go(`/novels/${novelId}/manuscript/all`);
    await program.page.waitForSelector('.scene-text .ProseMirror');
    for (let step = 0; step < steps; step += 1) {
      if (below(2)) {
        stepLog.push('chooses a part of the novel');
        await choosePart();
      }
      const word = await stopSomewhere();
      const [way, leave, comeBack] = ways[step % ways.length]!;
      stepLog.push(`comes back from ${way}`);
      // Read before leaving, to be compared after the return.
      const view = await program.page.evaluate(viewShown);
      const size = { width: pick([800, 1300, 1300, 1700]), height: pick([600, 900, 900, 1000]) };
      await leave();
      // A new width breaks the lines elsewhere, so an old scroll position alone would not lead
      // back to the word.
      if (below(2)) {
        stepLog.push(`to a window of ${size.width} × ${size.height}`);
        await program.page.setViewport(size);
      }
      await comeBack();
      // In a hurry, the writer types as soon as the bar names the right part, without waiting for
      // the marker to be in sight.
      const isInHurry = below(2) === 0;
      // Taken after the return, because a restart has brought a new page.
      const { page } = program;
      if (!isInHurry)
        await eventually(async () => expect(await page.evaluate(heightOf, word), lastSteps()).toBeDefined());
      await eventually(async () => expect(await page.evaluate(viewShown), lastSteps()).toBe(view));
      const next = `v${seed * 1000 + count}.`;
      stepLog.push(`types ${next} ${isInHurry ? 'at once' : 'there'}`);
      await page.keyboard.type(` ${next}`);
      // Both words must stand side by side in one text node, so a second word typed elsewhere
      // makes the check fail.
      const both = `${word} ${next}`;
      await eventually(async () => expect(await page.evaluate(heightOf, both), lastSteps()).toBeDefined());
      const before = await page.evaluate(heightOf, both);
      // By then the scenes around have their real height.
      await new Promise((resolve) => setTimeout(resolve, 700));
      expect(await page.evaluate(heightOf, both), lastSteps()).toBe(before);
    }
  },
);
