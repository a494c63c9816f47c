import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { isForStory, listControls, pressControl } from '../support/controls';
import { startForTest } from '../support/program';
import { createRandom } from '../support/seeded-random';
import { openStory } from '../support/whole-story';

const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-cards-'));
afterAll(() => rmSync(dataDir, { recursive: true, force: true }));

const popups = ':is([role=menu], [role=listbox], .MuiPopover-paper)';
/** Controls that close the card, only apply to an empty selection, or ask a model. */
const avoided = /Delete|Archive|Rewrite|Improve|Translate|Expand|Shorten|Hide/;

/**
 * Types in the fields of an open lore entry or note, presses its controls, writes in the scene beside it, closes it and
 * loads the page again in between. Each undo must take back exactly the newest change, and each redo bring it back.
 */
test.each((process.env.WALKS ?? '1').split(','))(
  'undo takes back one change of an open card after another: walk %s',
  async (seed) => {
    const { below, pick } = createRandom(Number(seed));
    const program = await startForTest({ scripted: false, dataDir });
    const { page } = program;
    // Everything is in sight, since undo first asks about what the writer does not see.
    await page.setViewport({ width: 1400, height: 2400 });
    await page.waitForFunction(() => location.hash.startsWith('#/novels'));
    const story = openStory(program);
    onTestFinished(() => void story.close());
    const { novelId, second, entry, note } = await story.writeNovel();
    const place = pick(['lore', 'lore', 'notes', 'lore page']);
    const scene = `[data-scene-id="${second}"] .scene-text .ProseMirror`;
    const card = place === 'lore page' ? '[data-lore-entry]' : '[role=dialog]';
    const openCard = async () => {
      if (await page.$(card)) return;
      await page.locator(`[data-stop="${place === 'notes' ? note : entry}"]`).click();
      await page.waitForSelector(`${card} :is(.ProseMirror, [role=tabpanel])`);
    };
    const openList = async () => {
      if (place === 'lore page') return;
      await page.waitForSelector(scene);
      await page.locator(`aside [aria-label="${place === 'notes' ? 'Note' : 'Lore'} Book"]`).click();
    };
    await program.go(`/novels/${novelId}/${place === 'lore page' ? 'lore' : 'manuscript/all'}`);
    await openList();
    await openCard();

    const done = [place];
    const write = async (field: string) => {
      await page.click(field);
      await page.keyboard.press('End');
      await page.keyboard.type(` w${done.length} and`);
    };
    /** Presses a control of the card, and one of each menu that it opens. */
    const press = async () => {
      const list = async () => {
        const all = await listControls(page);
        const inCard = await page.$$eval(`:is(${card}, ${popups}) [data-control]`, (controls) =>
          controls.map((control) => (control as HTMLElement).dataset.control!),
        );
        return all.filter((name) => inCard.includes(name) && isForStory(name) && !avoided.test(name));
      };
      const known = await list();
      for (let offered = known; offered.length; ) {
        done.push(pick(offered));
        await pressControl(page, done.at(-1)!);
        await story.pause();
        offered = (await page.$(popups)) ? (await list()).filter((name) => !known.includes(name)) : [];
      }
      for (let tries = 0; tries < 3 && (await page.$(popups)); tries += 1) {
        await page.keyboard.press('Escape');
        await story.pause();
      }
    };
    const states = [await story.saved()];
    const step = async (direction: 'undo' | 'redo', index: number) =>
      expect(
        await story.step(direction, states[index]!),
        `${done.join('\n')}\n${direction} to ${index}`,
      ).toBe('');
    const actions = {
      press,
      async type() {
        const fields = await page.$$eval(
          `${card} :is([contenteditable=true], input:not([type=radio], [role=combobox], [aria-hidden]), textarea:not([aria-hidden]))`,
          (all) => all.map((field, index) => ((field as HTMLElement).dataset.field = `${index}`)),
        );
        await write(`[data-field="${pick(fields)}"]`);
      },
      async typeInScene() {
        if (place !== 'lore page') await write(scene);
      },
      async close() {
        await page.keyboard.press('Escape');
      },
      /** The editors then no longer know their steps. */
      async reload() {
        await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
        await openList();
      },
      /** Hiding the outline is no change of the story, and does not end redo. */
      async thereAndBack() {
        const end = states.length - 1;
        const start = Math.max(0, end - 1 - below(3));
        for (let index = end - 1; index >= start; index -= 1) await step('undo', index);
        await (await page.$(':is([aria-label="Hide outline"], [aria-label="Show outline"])'))?.click();
        for (let index = start + 1; index <= end; index += 1) await step('redo', index);
      },
    };
    for (let count = 0; count < Number(process.env.STEPS ?? 8); count += 1) {
      const name = pick(['type', 'press', 'press', ...Object.keys(actions)]) as keyof typeof actions;
      // The letters typed in a plain field until the writer leaves it can be one step.
      await page.evaluate(() => (document.activeElement as HTMLElement).blur());
      done.push(`[${name}]`);
      await actions[name]();
      const state = await story.saved();
      if (!story.isSame(state, states.at(-1)!)) states.push(state);
      done.push(`= ${states.length - 1}`);
      await openCard();
    }
    for (let index = states.length - 2; index >= 0; index -= 1) await step('undo', index);
    for (let index = 1; index < states.length; index += 1) await step('redo', index);
  },
  300_000,
);
