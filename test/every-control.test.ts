import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { listControls, pressControl } from './support/controls';
import { startProgram } from './support/program';
import { createRandom } from './support/seeded-random';
import { openStory } from './support/whole-story';

/**
 * Presses random controls of a novel's pages, also those in menus and dialogs. Each change of the story must be undone by
 * the next undo key and redone by the redo key. `PRESSES=1000` presses all controls, which takes half an hour, `PAGE=lore`
 * only those of one page, and `SEED=4` begins with others. `TELL=1` tells of each press.
 */
const presses = Number(process.env.PRESSES ?? 6);
const tell = process.env.TELL ? (line: string) => process.stderr.write(`${line}\n`) : () => {};

const pages = ['manuscript/all', 'storyboard', 'lore', 'settings/labels'];

const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-controls-'));
let program: Awaited<ReturnType<typeof startProgram>>;
let story: ReturnType<typeof openStory>;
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

test.each(pages.filter((path) => path.includes(process.env.PAGE ?? '')))(
  'undo and redo follow the controls of %s',
  { timeout: 60_000 + presses * 15_000 },
  async (path) => {
    const { page } = program;
    const { below } = createRandom(Number(process.env.SEED ?? 3));
    const addressNow = () => page.evaluate(() => location.hash);
    const faults: string[] = [];

    let home = '';
    const open = async () => {
      const { novelId, second } = await story.writeNovel();
      await program.go(`/novels/${novelId}/manuscript/all`);
      home = `[data-scene-id="${second}"] .scene-text .ProseMirror`;
      await (await page.waitForSelector(home))!.click();
      await page.keyboard.type('Fog. ');
      await story.saved();
      if (path.startsWith('manuscript')) return story.read();
      await program.go(`/novels/${novelId}/${path}`);
      await page.waitForSelector(home, { hidden: true });
      return story.saved();
    };
    let before = await open();
    const known = new Set<string>();
    const waiting: string[][] = [];
    const add = async (opened: string[]) => {
      const found = (await listControls(page)).filter((name) => !known.has(name));
      for (const name of found) waiting.push([...opened, name]);
      for (const name of found) known.add(name);
    };
    await add([]);
    for (let count = 0; count < presses && waiting.length; count += 1) {
      const [names] = waiting.splice(below(waiting.length), 1) as [string[]];
      if (path.startsWith('manuscript')) await page.focus(home);
      const [present, address] = [`${await listControls(page)}`, await addressNow()];
      let isThere = true;
      for (const name of names) isThere &&= await pressControl(page, name);
      const after = await story.saved();
      const hasChanged = !story.isSame(after, before);
      let fault = '';
      if (hasChanged) fault = (await story.step('undo', before)) || (await story.step('redo', after));
      else if (isThere && names.length < 4 && (await addressNow()) === address) await add(names);
      if (fault) faults.push(`${names.join(' > ')}: ${fault}`);
      tell(`${isThere ? (hasChanged ? fault || 'ok' : '-') : 'gone'} ${names.join(' > ')}`);
      // The next control is pressed on the same page if that is as before.
      if (hasChanged && !fault) await story.step('undo', before);
      for (let tries = 0; tries < 3; tries += 1) await page.keyboard.press('Escape');
      await story.pause();
      const isBack = (await addressNow()) === address && `${await listControls(page)}` === present;
      if (!isBack || !story.isSame(await story.saved(), before)) before = await open();
    }
    expect(faults).toEqual([]);
  },
);
