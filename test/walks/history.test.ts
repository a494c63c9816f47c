import { expect, test } from 'vitest';
import type { UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { createRandom } from '../support/seeded-random';
import { call, models, program, startOnce } from './program-with-models';
import { openChats } from './replies';
import { openTwoScenes, pause } from './two-scenes';

/**
 * Random changes of two scenes by the writer and a chat, whose replies are stopped and continued. The writer undoes and redoes
 * them by key, in a hurry and from the menus of the history, also after a visit elsewhere. As many steps back lead to where
 * they were.
 *
 * `WALKS=1,2,3 STEPS=60` takes these ways with 60 steps each. `LEAVE_OUT=4,7` leaves out two steps while the others stay the
 * same. `TELL=steps.txt` writes each step to a file as it is taken.
 */
const seeds = (process.env.WALKS ?? '1').split(',').map(Number);
const stepCount = Number(process.env.STEPS ?? 5);
const leftOut = (process.env.LEAVE_OUT ?? '').split(',').filter(Boolean).map(Number);

startOnce();

const keys = { undo: 'z', redo: 'y' } as const;

test.each(seeds)(
  'undo and redo take back each other, however the writer asks for them (seed %i)',
  async (seed) => {
    // Each step has its own numbers, so that it does not depend on how quick the program was in the steps before.
    let random = createRandom(seed);
    const below = (count: number) => random.below(count);
    const pick = <Item>(items: readonly Item[]) => random.pick(items);
    const story = await openTwoScenes(`Way ${seed}`);
    const { novelId, tell, steps, look, step } = story;
    const chats = openChats(story);
    // A request without tools is for the title of a chat.
    models.setting.play = (asked) => (asked.tools.length ? chats.play(asked) : { text: 'Fog' });
    models.setting.pace = 5;

    const listSteps = (status: UndoDirection) =>
      call<UndoHistoryEntry[]>('undoHistory.list', { novelId, status });
    /** Undoes or redoes up to so many steps, until everything is as it was. */
    const tryToComeBack = async (before: string[], direction: UndoDirection, count: number) => {
      for (let left = count; left && (await look()).join() !== before.join(); left -= 1)
        await step(keys[direction]);
    };
    const comeBack = async (...[before, direction, count]: Parameters<typeof tryToComeBack>) => {
      await tryToComeBack(before, direction, count);
      expect(await look(), steps.join('\n')).toEqual(before);
    };
    const undo = async (count: number) => {
      tell(`undoes ${count}`);
      for (let left = count; left; left -= 1) await step('z');
      tell(`  ${(await look()).join(' / ')}`);
    };

    const changes = {
      async type() {
        await story.enterWord(below(1000) / 1000);
        tell(`types ${await story.typeWord()}`);
      },
      async cutAndPaste() {
        await story.enterWord(below(1000) / 1000);
        await program.page.evaluate(() => getSelection()!.modify('extend', 'backward', 'word'));
        tell(`cuts ${await program.page.evaluate(() => `${getSelection()}`)} and pastes it back`);
        for (const key of ['x', 'v'] as const) await story.pressWithControl(key);
      },
      async label() {
        const scene = below(2);
        const buttons = await program.page.$$('.scene [aria-label="Assign labels"]');
        await buttons[scene]!.evaluate((button) => (button as HTMLElement).click());
        const label = await program.page.waitForSelector('[role=menuitem][aria-label^="Assign label"]');
        tell(`labels scene ${scene + 1}`);
        await label!.evaluate((item) => (item as HTMLElement).click());
        // The menu stays open for further labels.
        await program.page.keyboard.press('Escape');
        await program.page.waitForSelector('[role=menu]', { hidden: true });
      },
      async chat() {
        const meanwhile = below(2) ? changes.type : undefined;
        const reply = await chats.begin(below(2), pick(['a beat', 'a paragraph']), meanwhile);
        if (below(2)) return reply.untilComplete();
        await reply.stop();
        if (below(2)) await undo(1);
        const next = await chats.continueStopped(pick(['a beat', 'a paragraph']));
        await next.untilComplete();
      },
    };
    const change = () =>
      changes[pick(['type', 'type', ...Object.keys(changes)] as (keyof typeof changes)[])]();

    const ways = {
      async byKey() {
        const count = 1 + below(3);
        const before = await look();
        await undo(count);
        // The page saves three seconds after an undo.
        if (below(3) === 0) await pause(4000);
        await comeBack(before, 'redo', count);
      },
      async inHurry() {
        const count = 1 + below(3);
        const before = await look();
        tell(`undoes and redoes ${count} in a hurry`);
        await story.enterText();
        for (const key of ['z', 'y'] as const)
          for (let left = count; left; left -= 1) await story.pressWithControl(key);
        await story.untilCalm();
        // A step that is not in sight has opened the menu instead. Then there was one undo or redo too few.
        await tryToComeBack(before, 'redo', count);
        await comeBack(before, 'undo', count);
      },
      async fromMenu() {
        const before = await look();
        const { length: redoable } = await listSteps('redo');
        const count = await pickStep('undo');
        if (below(2)) return comeBack(before, 'redo', count);
        await pickStep('redo', count - 1);
        expect(await look(), steps.join('\n')).toEqual(before);
        expect(await listSteps('redo'), steps.join('\n')).toHaveLength(redoable);
      },
      async fromMenuLater() {
        await undo(1 + below(2));
        await change();
        const before = await look();
        await comeBack(before, 'undo', await pickStep('redo'));
      },
    };
    /** Picks a step from the menu of the history. Returns how many steps were undone or redone with it. */
    const pickStep = async (direction: UndoDirection, index?: number): Promise<number> => {
      const { page } = program;
      await page.click(`[aria-label="Open ${direction} history"]`);
      const items = await page
        .waitForSelector('[role=menu] [role=menuitem]')
        .then(() => page.$$('[role=menuitem]'));
      // The page has saved the last words before it has opened the menu.
      const { length } = await listSteps(direction);
      if (!length) {
        await page.keyboard.press('Escape');
        return 0;
      }
      const item = items[index ?? below(Math.min(length, 4))]!;
      tell(`picks from the ${direction} history: ${await item.evaluate((each) => each.textContent)}`);
      await item.evaluate((each) => (each as HTMLElement).click());
      await page.waitForSelector('[role=menu]', { hidden: true });
      await story.untilCalm();
      const count = length - (await listSteps(direction)).length;
      tell(`  ${count} steps: ${(await look()).join(' / ')}`);
      return count;
    };

    for (let count = 0; count < stepCount; count += 1) {
      if (leftOut.includes(count)) continue;
      random = createRandom(seed * 1000 + count);
      await change();
      if (below(4) === 0) {
        const interruption = pick(Object.keys(story.interruptions) as (keyof typeof story.interruptions)[]);
        tell(interruption);
        await story.interruptions[interruption]();
      }
      await story.untilCalm();
      tell(`  ${count}: ${(await look()).join(' / ')}`);
      if (below(2)) await ways[pick(Object.keys(ways) as (keyof typeof ways)[])]();
    }
    await story.undoAndRedoAll();
  },
  stepCount * 90_000,
);
