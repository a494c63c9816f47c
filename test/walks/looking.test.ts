/*
 * Plays a writer at random, in a short and in a long novel, and asks the page between the steps
 * what can be seen. Functions that run in the page report typed words and labels with their
 * visibility, and whether the caret is on the screen. The walk keeps the steps that can be undone
 * in order, and compares this list with the page to find out what an undo has taken back. Typing
 * and choosing labels share one counter, which must match the labels created before the walks.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Act, Scene } from '#shared/records/structure';
import { longNovel, storeLongNovel } from '../support/long-novel';
import { startProgram } from '../support/program';
import { createRandom } from '../support/seeded-random';
import { eventually } from '../support/waiting';

/**
 * Random steps of a writer who scrolls, types, opens other chapters, clicks beside the text, sets labels and undoes.
 * `WALKS=1,2,3 STEPS=100` runs the walks with these seeds and 100 steps each.
 */
const seeds = (process.env.WALKS ?? '1').split(',').map(Number);
const steps = Number(process.env.STEPS ?? 30);

const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-looking-'));
let program: Awaited<ReturnType<typeof startProgram>>;
beforeAll(async () => {
  // The novel has to be in the directory before the program starts with it.
  storeLongNovel(dataDir);
  program = await startProgram({ scripted: false, dataDir });
  await program.page.setViewport({ width: 1300, height: 900 });
  // A step uses at most one number, so `steps` labels are enough for a walk. Seed 1 with 30 steps
  // gets `Label 101` to `Label 130`, and up to 100 steps the next seed begins behind them.
  for (const seed of seeds)
    for (let count = 1; count <= steps; count += 1)
      await call('labels.create', { label: `Label ${seed * 100 + count}`, color: 'blue' });
});
afterAll(async () => {
  // The program stops first, so that it no longer uses the directory when that is removed.
  await program?.stop();
  rmSync(dataDir, { recursive: true, force: true });
});

const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;

async function writeShortNovel(): Promise<string> {
  const novel = await call<{ id: string }>('novels.create', { title: 'The Weir' });
  // Relies on a new novel having an act already.
  const [act] = await call<Act[]>('acts.getOutline', novel.id);
  for (const title of ['Low tide', 'High tide']) {
    const chapter = await call<{ id: string }>('chapters.create', { actId: act!.id, title });
    await call<Scene>('scenes.create', { chapterId: chapter.id });
  }
  return novel.id;
}

/** A typed word or a label, and whether it is visible. */
interface Trace {
  name: string;
  isSeen: boolean;
}

/** Runs in the page. */
function look() {
  const bars = document.querySelector('[data-tamberlyn-context-bar]')!.getBoundingClientRect().bottom;
  // A part in view is enough. If the bar ended at 120, a line from 110 to 130 would count as seen,
  // one from 90 to 120 would not.
  const isSeen = ({ top, bottom }: { top: number; bottom: number }) => bottom > bars && top < innerHeight;
  const texts = [...document.querySelectorAll<TiptapEditorHTMLElement>('.scene-text .ProseMirror')];
  const traces: Trace[] = [];
  for (const text of texts) {
    const { state, view } = text.editor!;
    // A text whose drawing the browser skips through `content-visibility: auto` counts as unseen,
    // and its coordinates are not asked for.
    const isDrawn = text.checkVisibility({ contentVisibilityAuto: true });
    state.doc.descendants((node, start) => {
      // `start + index` is the position before the `w`, and one more lies inside the word. In a
      // text node at 5 with ` w1001.`, the `w` has index 1, so position 7 is measured.
      for (const { 0: name, index } of node.text?.matchAll(/\bw\d+\./g) ?? [])
        traces.push({ name, isSeen: isDrawn && isSeen(view.coordsAtPos(start + index + 1)) });
    });
  }
  for (const chip of document.querySelectorAll('.scene .MuiChip-root')) {
    // A label counts as seen when some part of its scene is in view, even if the chip itself is
    // not.
    const scene = chip.closest('.scene')!.getBoundingClientRect();
    traces.push({ name: chip.textContent, isSeen: isSeen(scene) });
  }
  const text = texts.find((text) => text === document.activeElement);
  const caret = text && text.editor!.view.coordsAtPos(text.editor!.state.selection.head);
  return { traces, isWriting: Boolean(text), isCaretSeen: caret !== undefined && isSeen(caret) };
}

/** Runs in the page. */
function isInChosenPart() {
  // A hash with `chapter/abc` gives the element `chapter-abc`, which must contain the focus.
  // Without an act or chapter in the hash, any place will do.
  const [, part, id] = /(act|chapter)\/([^/?]+)/.exec(location.hash) ?? [];
  return !part || document.getElementById(`${part}-${id}`)!.contains(document.activeElement);
}

test.each(seeds.flatMap((seed) => ['short', 'long'].map((length) => ({ seed, length }))))(
  'typed words are visible, and undo reverts the last visible step or asks first ($length, $seed)',
  async ({ seed, length }) => {
    const { page } = program;
    const { pick, below } = createRandom(seed);
    const novelId = length === 'long' ? longNovel.id : await writeShortNovel();
    await program.go(`/novels/${novelId}/manuscript/all`);
    await page.waitForSelector('.scene-text .ProseMirror');
    await page.click('.scene-text .ProseMirror');
    const stepLog: string[] = [];
    /** The steps that can be undone, oldest first. */
    let done: string[] = [];
    let count = 0;
    // Set when the caret may have left the window, after a scroll or an undo. The next typing then
    // skips its check of the caret.
    let hasScrolled = false;
    const lastSteps = () => stepLog.slice(-12).join(', ');

    const type = async () => {
      if (!(await page.evaluate(look)).isWriting) await clickBeside();
      const { isCaretSeen } = await page.evaluate(look);
      // After scrolling, the first key scrolls back to the caret.
      if (!hasScrolled) expect(isCaretSeen, lastSteps()).toBe(true);
      count += 1;
      const word = `w${seed * 1000 + count}.`;
      stepLog.push(word);
      // The space keeps the word apart from text before it, since `look` finds a word only at a
      // word boundary.
      await page.keyboard.type(` ${word}`);
      // Keys pressed while the page still changes take effect a moment later.
      await eventually(async () =>
        expect(
          (await page.evaluate(look)).traces.filter(({ name }) => name === word),
          lastSteps(),
        ).toEqual([{ name: word, isSeen: true }]),
      );
      done.push(word);
      hasScrolled = false;
    };
    const scroll = async () => {
      stepLog.push('scrolls');
      await page.mouse.move(700, 500);
      await page.mouse.wheel({ deltaY: (below(2) ? 1 : -1) * pick([300, 2000, 60_000]) });
      // The page scrolls smoothly, so this waits until it stands still.
      let from: number | undefined;
      const hasStopped = async () => {
        // Reads the position once per frame. Two equal readings in a row mean that the page stands
        // still, and as `from` begins undefined, at least two frames are read.
        const at = await page.evaluate(
          () => new Promise((resolve) => requestAnimationFrame(() => resolve(scrollY))),
        );
        const isSame = at === from;
        from = at as number;
        return isSame;
      };
      while (!(await hasStopped()));
      hasScrolled = true;
    };
    const clickBeside = async () => {
      stepLog.push('clicks beside the text');
      await page.mouse.click(1052, 200 + below(650));
      const { isWriting, isCaretSeen } = await page.evaluate(look);
      expect({ isWriting, isCaretSeen }, lastSteps()).toEqual({ isWriting: true, isCaretSeen: true });
      hasScrolled = false;
    };
    const jump = async () => {
      const button = '[data-tamberlyn-context-bar] button[aria-haspopup=menu]';
      const byKeys = below(2) === 0;
      stepLog.push(`chooses a chapter by ${byKeys ? 'keys' : 'mouse'}`);
      // The menu of an undo may still be fading out. Its entries are no chapters.
      await page.waitForSelector('[role=menu]', { hidden: true });
      if (byKeys) {
        await page.focus(button);
        await page.keyboard.press('Enter');
      } else await page.click(button);
      await page.waitForSelector('[role=menu] [role=menuitem]');
      const chapters = await page.$$('[role=menuitem]');
      const chapter = pick(chapters);
      if (byKeys) {
        await chapter.focus();
        await page.keyboard.press('Enter');
      } else await chapter.click();
      // The caret must arrive in the chosen part by itself, without a click into the text.
      await eventually(async () => {
        expect((await page.evaluate(look)).isCaretSeen, lastSteps()).toBe(true);
        expect(await page.evaluate(isInChosenPart), lastSteps()).toBe(true);
      });
      hasScrolled = false;
    };
    const press = async () => {
      stepLog.push('presses a button in a bar');
      // The click must neither take the caret out of the text nor put it there.
      const { isWriting } = await page.evaluate(look);
      const buttons = ['#sidebar-tab-0', '#sidebar-tab-1', '[data-testid=context-bar-word-count]'];
      // The words of a long novel are counted a moment after it has opened.
      await page.locator(pick(buttons)).click();
      // A click on a button of a bar keeps the caret in the text.
      expect((await page.evaluate(look)).isWriting, lastSteps()).toBe(isWriting);
    };
    const label = async () => {
      const buttons = await page.$$('.scene [aria-label="Assign labels"]');
      for (const button of buttons) {
        const box = await button.boundingBox();
        // Leaves out buttons that are not drawn or lie near the edges of the window. If none
        // remains, the step does nothing and uses up no number.
        if (!box || box.y < 140 || box.y > 850) continue;
        const { isWriting } = await page.evaluate(look);
        await button.click();
        count += 1;
        const name = `Label ${seed * 100 + count}`;
        stepLog.push(name);
        await page.locator(`[aria-label="Assign label: ${name}"]`).click();
        await page.waitForSelector(`.MuiChip-root ::-p-text(${name})`);
        // While the focus is on the body, Escape would not reach the menu.
        await page.waitForFunction(() => document.activeElement !== document.body);
        await page.keyboard.press('Escape');
        await page.waitForSelector('[role=menu]', { hidden: true });
        if (isWriting) expect((await page.evaluate(look)).isWriting, lastSteps()).toBe(true);
        done.push(name);
        return;
      }
    };
    const undo = async () => {
      if (!done.length) return;
      // Read before the undo, because what it takes back can no longer be measured afterwards.
      const before = (await page.evaluate(look)).traces;
      const byKeys = below(2) === 0;
      stepLog.push(`undoes by ${byKeys ? 'keys' : 'mouse'}`);
      if (byKeys) {
        await page.keyboard.down('Control');
        await page.keyboard.press('z');
        await page.keyboard.up('Control');
      } else await page.click('[aria-label=Undo]');
      const remainingNames = () => page.evaluate(look).then(({ traces }) => traces.map(({ name }) => name));
      const undoneNames = async () => {
        const names = await remainingNames();
        // Keeps the order of `done`, so the last name is the newest step that was undone.
        return done.filter((name) => !names.includes(name));
      };
      // Either something has gone already, or the program asks first by showing an entry to click.
      await eventually(async () =>
        expect((await undoneNames()).length || (await page.$('[role=menuitem]')), lastSteps()).toBeTruthy(),
      );
      const entry = await page.$('[role=menuitem]');
      if (entry) {
        stepLog.push(`is told "${await entry.evaluate((item) => item.textContent)}"`);
        await entry.click();
        // Once the writer has agreed, the newest step must be among those undone.
        await eventually(async () => expect(await undoneNames(), lastSteps()).toContain(done.at(-1)));
      }
      const undone = await undoneNames();
      // With `w1001.`, `Label 102`, `w1003.` done and only the label undone, `since` holds
      // `w1003.`. If that word was visible before, the undo passed over a step the writer could
      // see, and the test fails.
      const since = done.slice(done.indexOf(undone.at(-1)!) + 1);
      expect(
        before.filter(({ name, isSeen }) => isSeen && since.includes(name)),
        lastSteps(),
      ).toEqual([]);
      done = done.filter((name) => !undone.includes(name));
      hasScrolled = true;
    };

    // Repeated entries raise the chance: typing gets three of ten steps and undo two.
    for (let step = 0; step < steps; step += 1)
      await pick([type, type, type, scroll, press, clickBeside, jump, label, undo, undo])();
  },
  60_000 + steps * 5000,
);
