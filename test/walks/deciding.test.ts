import { expect, test } from 'vitest';
import { floaterOverlay } from '#shared/channels/index';
import { sendToWindow } from '../../src/main/app/broadcast';
import { createRandom } from '../support/seeded-random';
import { eventually } from '../support/waiting';
import { call, models, program, startOnce } from './program-with-models';
import { openChats } from './replies';
import { openTwoScenes, pause, summaryModel } from './two-scenes';

/**
 * Random decisions about the texts of models, in and beside which the writer types, while a chat, drags and corrections
 * change the same scenes, and the page or the program may be lost. Then everything is undone and redone. That leads back to
 * the text at the start and at the end, and no typed word may be lost.
 *
 * `WALKS=1,2,3 STEPS=60` takes these ways with 60 steps each. `LEAVE_OUT=4,7` leaves out two steps while the others stay the
 * same, which helps to find the shortest way to a fault. `TELL=steps.txt` writes each step to a file as it is taken.
 */
const seeds = (process.env.WALKS ?? '1').split(',').map(Number);
const stepCount = Number(process.env.STEPS ?? 10);
const leftOut = (process.env.LEAVE_OUT ?? '').split(',').filter(Boolean).map(Number);

startOnce();

const ownWordsIn = (text: string): string[] => text.match(/\bw\d{5}\b/g) ?? [];

test.each(seeds)(
  'undo and redo of everything lead to the start and to the end, and no typed word is lost (seed %i)',
  async (seed) => {
    // Each step has its own numbers, so that it does not depend on how quick the program was in the steps before.
    let random = createRandom(seed);
    const below = (count: number) => random.below(count);
    const pick = <Item>(items: readonly Item[]) => random.pick(items);
    const story = await openTwoScenes(`Way ${seed}`);
    const { novelId, sceneIds, tell, steps, word, shown, stored, isDecided, step } = story;
    const { id: sourceId } = await call('loreEntries.create', { novelId, name: 'Ann', type: 'character' });

    /** Puts the caret behind a random word, which may be one of a model. Returns the word. */
    const enterSomewhere = (isInModelsText: boolean) => story.enterWord(below(1000) / 1000, isInModelsText);
    /** Clicks one of the buttons with these names, if there is any. */
    const clickAny = async (...names: string[]) => {
      const buttons = await program.page.$$('#main-content button:enabled, .MuiPopper-root button:enabled');
      const labels = await Promise.all(buttons.map((button) => button.evaluate((each) => each.textContent)));
      const offered = buttons.filter((_, index) => names.some((name) => labels[index]!.startsWith(name)));
      if (!offered.length) return false;
      const chosen = pick(offered);
      tell(await chosen.evaluate((each) => each.textContent));
      await chosen.evaluate((each) => {
        each.scrollIntoView({ block: 'center' });
        each.click();
      });
      return true;
    };
    const askToRewrite = (scope: 'selection' | 'scene', id: string) =>
      program.page.evaluate(
        (detail) => window.dispatchEvent(new CustomEvent('tamberlyn:textEnhancementRequested', { detail })),
        { target: { type: 'scene', id }, scope, mode: 'make_longer' },
      );

    /** The words that were typed since the page was opened. Undo takes back one of them at most. */
    let typedHere: string[] = [];

    const chats = openChats(story);
    models.setting.play = (asked) => {
      if (asked.model === summaryModel) return { text: `${word('m')} rose.` };
      if (asked.tools.length) return chats.play(asked);
      const line = () => `The river ${word('m')} rose. They could of ${word('m')}.`;
      return { text: Array.from({ length: models.setting.pace > 9 ? 6 : 2 }, line).join('\n\n') };
    };

    const acts = {
      write: () => clickAny('General Prose'),
      async line() {
        await enterSomewhere(false);
        tell('asks for a line');
        sendToWindow(program.program.windows.main, floaterOverlay.onDialogueRequest, { sourceId });
      },
      async rewrite() {
        const word = await enterSomewhere(below(3) === 0);
        if (!word) return false;
        const id = await program.page.evaluate(() => {
          getSelection()!.modify('extend', 'backward', 'paragraphboundary');
          return document.activeElement!.closest<HTMLElement>('[data-scene-id]')!.dataset.sceneId!;
        });
        await pause(100);
        tell(`rewrites the line until ${word}`);
        await askToRewrite('selection', id);
      },
      rewriteScene() {
        tell('rewrites the first scene');
        return askToRewrite('scene', sceneIds[0]!);
      },
      async type() {
        const place = (below(3) > 0 && (await enterSomewhere(true))) || (await enterSomewhere(false));
        const key = pick([undefined, undefined, undefined, 'Enter', 'Backspace'] as const);
        if (key) await program.page.keyboard.press(key);
        const word = await story.typeWord();
        typedHere.push(word);
        tell(`types ${key ?? ''} ${word} behind ${place}`);
      },
      async remove() {
        const word = await enterSomewhere(below(2) > 0);
        if (!word) return false;
        tell(`removes the line until ${word}`);
        await program.page.evaluate(() => getSelection()!.modify('extend', 'backward', 'paragraphboundary'));
        await program.page.keyboard.press('Delete');
      },
      decide: () => clickAny('Apply', 'Discard', 'Retry', 'Stop'),
      async chat() {
        const reply = await chats.begin(0, pick(['a beat', 'a paragraph']), below(2) ? acts.type : undefined);
        await reply.untilComplete();
      },
      async undo() {
        const count = 1 + below(4);
        tell(`undoes and redoes ${count}`);
        // A model may write on meanwhile, but the writer's words are the same.
        const isWriting = (await program.page.$('button::-p-text(Stop)')) !== null;
        const look = async () => (isWriting ? ownWordsIn((await shown()).join()) : shown());
        let now = await look();
        /** Returns the text after a press, or the former one if nothing was left to do. */
        const press = async (key: 'y' | 'z') => {
          const before = now.join();
          await step(key);
          now = await look();
          const taken = typedHere.filter((each) => before.includes(each) && !now.join().includes(each));
          if (key === 'z') expect(taken.length, steps.join('\n')).toBeLessThan(2);
          tell(`  ${key}: ${now.join(' / ')}`);
          // The writer's own words are stored as they see them, also while a text of a model waits.
          await eventually(async () => {
            const kept = (await stored()).join();
            const lost = ownWordsIn((await shown()).join()).filter((each) => !kept.includes(each));
            expect(lost, steps.join('\n')).toEqual([]);
          });
          return now;
        };
        const seen = [now];
        for (let left = count; left; left -= 1)
          if ((await press('z')).join() !== seen.at(-1)!.join()) seen.push(now);
        for (const expected of seen.slice(0, -1).reverse()) {
          const before = now.join();
          // A step may have changed nothing that is visible here.
          for (let left = count; left && now.join() === before; left -= 1) await press('y');
          expect(now, steps.join('\n')).toEqual(expected);
        }
      },
      async undoOnly() {
        const count = 1 + below(3);
        tell(`undoes ${count}`);
        for (let left = count; left; left -= 1) await step('z');
      },
      async correct() {
        const mark = await program.page.$('.scene-text .grammar-check-finding');
        if (!mark) return false;
        await mark.evaluate((each) => (each as HTMLElement).click());
        const all = await program.page
          .waitForSelector('[data-testid="writing-check-contextual-action"]', { timeout: 1000 })
          .catch(() => null);
        if (!all) return program.page.keyboard.press('Escape');
        tell(await all.evaluate((each) => each.textContent!));
        await all.evaluate((each) => (each as HTMLElement).click());
      },
      async drag() {
        // A growing text moves the words away from the pointer.
        if (await program.page.$('button::-p-text(Stop)')) return false;
        const placeOf = async () => {
          const word = await enterSomewhere(false);
          const place = await program.page.evaluate(() => {
            const { focusNode, focusOffset } = getSelection()!;
            const range = new Range();
            range.setStart(focusNode!, focusOffset - 1);
            range.setEnd(focusNode!, focusOffset);
            const { left, right, top, height } = range.getBoundingClientRect();
            return { x: (left + right) / 2, right, y: top + height / 2 };
          });
          return { word, ...place };
        };
        const to = await placeOf();
        const from = await placeOf();
        tell(`drags ${from.word} behind ${to.word}`);
        const { mouse } = program.page;
        await mouse.click(from.x, from.y, { count: 2 });
        await mouse.move(from.x, from.y);
        await mouse.down();
        await mouse.move(from.x + 5, from.y, { steps: 3 });
        await mouse.move(to.right, to.y, { steps: 5 });
        await mouse.up();
      },
    };
    const often = [
      ...(['type', 'type', 'type', 'decide', 'decide', 'write', 'rewrite'] as const),
      ...(['remove', 'line', 'rewriteScene', 'chat', 'drag', 'correct', 'undo', 'undoOnly'] as const),
    ];
    const interruptions = Object.keys(story.interruptions) as (keyof typeof story.interruptions)[];
    /** Most walks end with words in a text whose frame is still open. */
    const atLast = ['rewrite', 'type', 'type'] as const;

    for (let count = 0; count < stepCount; count += 1) {
      if (leftOut.includes(count)) continue;
      random = createRandom(seed * 1000 + count);
      models.setting.pace = pick([2, 60]);
      const last = atLast[count - stepCount + atLast.length];
      if (last) await acts[last]();
      // An act returns false if it is impossible now.
      else if (below(8)) while ((await acts[pick(often)]()) === false);
      else {
        const interruption = pick(interruptions);
        tell(interruption);
        typedHere = [];
        await story.interruptions[interruption]();
      }
      await pause(below(600));
      const texts = (await shown()).join(' / ');
      tell(`  ${count}: ${texts}`);
      const words = texts.match(/\b[mw]\d{5}\b/g) ?? [];
      expect(words.toSorted(), steps.join('\n')).toEqual([...new Set(words)].toSorted());
    }
    if (below(3) === 0) await story.interruptions.leave();
    // The frames of texts that the writer has changed stay open.
    else if (!(await isDecided())) while (await clickAny('Apply', 'Discard', 'Stop')) await story.untilCalm();
    await story.undoAndRedoAll();
  },
  stepCount * 60_000,
);
