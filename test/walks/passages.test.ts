import { expect, test } from 'vitest';
import { createRandom } from '../support/seeded-random';
import { eventually } from '../support/waiting';
import { models, program, startOnce } from './program-with-models';
import { openTwoScenes, pause, summaryModel, text } from './two-scenes';

/**
 * Models rewrite random passages and write below beats, again if the writer presses Retry. In any phase of that, the writer
 * types in the text, undoes in a hurry, decides, leaves the page or loses it. Then the scene has the old passage or a whole
 * version of the new one, never a part, unless the writer has changed or stopped that part or it is all that a beat has.
 *
 * `WALKS=1,2,3 STEPS=20` takes these ways with 20 passages each. `TELL=steps.txt` writes each step to a file.
 */
const seeds = (process.env.WALKS ?? '1').split(',').map(Number);
const passageCount = Number(process.env.STEPS ?? 3);

startOnce();

/** A text that a model has begun to write for the present passage. */
interface Version {
  lines: string[];
  /** Whether the page has shown all of it. */
  isWhole: boolean;
  /** Whether the writer has typed between its words, so that it is theirs. */
  isChanged: boolean;
  /** Whether the writer has stopped it, because it was long enough. */
  isStopped?: boolean;
  /** Whether the writer has redone it, as a step of its own. */
  isRedone?: boolean;
}

const inBlocks = (lines: string[]) => lines.map((line) => `[${line}]`).join('');
/** Whether a text is the same as before, or a longer one. */
const continues = (now: string, before: string) => now.startsWith(before.replace(/\]$/, ''));
const withoutTyped = (scene: string) => scene.replace(/ \bw\d{5}\b/g, '');

test.each(seeds)(
  'a scene holds the old passage or a whole new one, whenever the writer leaves (seed %i)',
  async (seed) => {
    let random = createRandom(seed);
    const below = (count: number) => random.below(count);
    const pick = <Item>(items: readonly Item[]) => random.pick(items);
    const story = await openTwoScenes(`Way ${seed}`);
    const { tell, steps, word, untilCalm } = story;
    const shown = async () => withoutTyped((await story.shown())[0]!);

    const findButton = async (name: string, index = 0) => {
      const buttons = await program.page.$$('.scene button:enabled');
      const names = await Promise.all(buttons.map((button) => button.evaluate((each) => each.textContent)));
      return buttons.filter((_, position) => names[position]!.startsWith(name))[index];
    };
    const click = async (name: string, index?: number) => {
      await eventually(async () => expect(await findButton(name, index), steps.join('\n')).toBeDefined());
      await (await findButton(name, index))!.evaluate((button) => button.click());
    };

    /** Notes a broken rule. The walk goes on, since one fault may hide another. */
    const check = (holds: boolean, rule: string) => {
      if (!holds) tell(`BROKEN: ${rule}`);
      expect.soft(holds, steps.join('\n')).toBe(true);
    };

    let versions: Version[] = [];
    const allVersions: Version[] = [];
    /** The passages that were replaced by a later text, or could have been. */
    const rewritten: string[] = [];
    models.setting.play = ({ model }) => {
      if (model === summaryModel) return { text: `${word('m')} rose.` };
      const lines = Array.from({ length: 5 }, () => `Once ${word('m')} rose over ${word('m')}.`);
      versions.push({ lines, isWhole: false, isChanged: false });
      allVersions.push(versions.at(-1)!);
      return { text: lines.join('\n\n') };
    };

    /** The phases of a text. Each function asks a model, and resolves in its phase. */
    const phases = {
      async waiting(ask: () => Promise<unknown>) {
        models.setting.fault = 'silent';
        const { length } = models.requests;
        await ask();
        await eventually(() => expect(models.requests.length).toBeGreaterThan(length));
      },
      async writing(ask: () => Promise<unknown>) {
        const { length } = versions;
        models.setting.pace = 80;
        await ask();
        await eventually(() => expect(versions.length).toBeGreaterThan(length));
        const beginning = versions.at(-1)!.lines[0]!.slice(0, 11);
        await eventually(async () => expect(await shown()).toContain(beginning));
      },
      async stopped(ask: () => Promise<unknown>) {
        await phases.writing(ask);
        await click('Stop');
        versions.at(-1)!.isStopped = true;
      },
      async over(ask: () => Promise<unknown>) {
        await phases.writing(ask);
        models.setting.pace = 1;
        const version = versions.at(-1)!;
        await eventually(async () => expect(await shown()).toContain(inBlocks(version.lines)));
        await eventually(async () => expect(await findButton('Apply')).toBeDefined());
        version.isWhole = true;
      },
      async broken(ask: () => Promise<unknown>) {
        models.setting.fault = 'cut';
        const { length } = versions;
        await ask();
        await eventually(() => expect(versions.length).toBeGreaterThan(length));
        await eventually(async () => expect(await findButton('Stop')).toBeUndefined());
      },
      async refused(ask: () => Promise<unknown>) {
        const { play } = models.setting;
        const isRefused = new Promise<void>((resolve) => {
          models.setting.play = () => {
            resolve();
            return { refusal: { status: 429, message: 'Too much to do.' } };
          };
        });
        await ask();
        await isRefused;
        await eventually(async () => expect(await findButton('Stop')).toBeUndefined());
        models.setting.play = play;
      },
    };
    const reach = async (ask: () => Promise<unknown>) => {
      const phase = pick(Object.keys(phases) as (keyof typeof phases)[]);
      tell(`  ${phase}`);
      await phases[phase](ask);
      models.setting.fault = null;
      return phase;
    };

    /** Types between random words of the open text, if it has any. */
    const type = async () => {
      const place = await program.page.evaluate(
        (selector, chance) => {
          const field = document.querySelector<HTMLElement>(selector)!;
          const texts = document.createTreeWalker(field, NodeFilter.SHOW_TEXT);
          const found: [node: Node, end: number, word: string][] = [];
          while (texts.nextNode()) {
            const node = texts.currentNode;
            if (!node.parentElement!.closest('[data-ai-call]:not([data-is-queued])')) continue;
            for (const { 0: word, index } of node.textContent!.matchAll(/\bm\d{5}\b/g))
              found.push([node, index + word.length, word]);
          }
          // Words that are typed behind the last one are no part of the text.
          const place = found[Math.floor(chance * (found.length - 1))];
          if (found.length < 2 || !place) return;
          field.focus();
          getSelection()!.collapse(place[0], place[1]);
          return place[2];
        },
        text,
        below(1000) / 1000,
      );
      if (!place) return;
      versions.find(({ lines }) => lines.join().includes(place))!.isChanged = true;
      tell(`  types behind ${place}`);
      await story.typeWord();
    };

    const undoInHurry = async (count: number) => {
      tell(`  undoes and redoes ${count} in a hurry`);
      await story.enterText();
      for (const key of ['z', 'y'] as const)
        for (let left = count; left; left -= 1) await story.pressWithControl(key);
      await untilCalm();
      // The history may have asked before a step.
      await story.step('y');
    };

    /** Chooses what a model writes: a line or the beginning of the scene anew, or text below a beat. */
    const choosePassage = async (scene: string) => {
      const beats = ['beat[[Ann rows.]]', 'beat[[Ann waits.]]'];
      const place = below(3);
      if (place === 0) {
        const index = below(2);
        const [head, tail] = scene.split(beats[index]!);
        return {
          before: head! + beats[index],
          passage: '',
          after: tail!,
          ask: () => click('General Prose', index),
        };
      }
      const askToRewrite = (scope: 'selection' | 'scene') =>
        program.page.evaluate(
          (detail) => window.dispatchEvent(new CustomEvent('tamberlyn:textEnhancementRequested', { detail })),
          { target: { type: 'scene', id: story.sceneIds[0] }, scope, mode: 'make_longer' },
        );
      if (place === 1) {
        const end = scene.indexOf(beats[0]!);
        return {
          before: '[',
          passage: scene.slice(1, end),
          after: scene.slice(end),
          ask: () => askToRewrite('scene'),
        };
      }
      const lines = scene.replace(/beat\[\[.*?\]\]/g, '').match(/\[[^[\]]+\]/g)!;
      const line = pick(lines);
      const start = scene.indexOf(line);
      return {
        before: scene.slice(0, start),
        passage: line,
        after: scene.slice(start + line.length),
        async ask() {
          await program.page.evaluate(
            (selector, words) => {
              const field = document.querySelector<HTMLElement>(selector)!;
              const block = [...field.children].find(
                (each) => each.textContent.replace(/ \bw\d{5}\b/g, '') === words,
              );
              field.focus();
              getSelection()!.selectAllChildren(block!);
            },
            text,
            line.slice(1, -1),
          );
          await pause(100);
          await askToRewrite('selection');
        },
      };
    };

    for (let count = 0; count < passageCount; count += 1) {
      // Each passage has its own numbers, so that it does not depend on how quick the program was before.
      random = createRandom(seed * 1000 + count);
      await story.untilIdle();
      versions = [];
      await eventually(async () => expect(await story.isDecided(), steps.join('\n')).toBe(true));
      const { before, passage, after, ask } = await choosePassage(await shown());
      tell(`${count}: ${passage || `below ${before}`}`);
      rewritten.push(passage);
      /** The text in the place of the passage. */
      const present = async () => {
        const scene = await shown();
        check(scene.startsWith(before) && scene.endsWith(after), 'the text around a passage stays');
        return scene.slice(before.length, scene.length - after.length);
      };
      await reach(ask);
      if (below(2)) await type();
      for (let retries = below(3); retries && (await findButton('Retry')); retries -= 1) {
        const earlier = await present();
        const isUsable = (await findButton('Apply')) !== undefined;
        tell('  Retry');
        const phase = await reach(() => click('Retry'));
        if (isUsable && (phase === 'waiting' || phase === 'refused')) {
          await untilCalm();
          check((await present()) === earlier, 'a text stays until the next one has words');
        }
        if (below(3) === 0) await type();
      }
      const last = versions.at(-1);
      const isChanged = last?.isChanged === true;
      const read = await present();
      tell(`  reads ${read}`);
      const decision = pick(['Apply', 'Discard', undefined, undefined] as const);
      const isDecided = decision && (await findButton(decision)) !== undefined;
      if (isDecided) {
        tell(`  ${decision}`);
        await click(decision);
      } else if (below(2)) {
        await undoInHurry(1 + below(3));
        // After a changed version, the next one is a step of its own.
        if (last && versions.some((version) => version.isChanged)) last.isRedone = true;
        if (isChanged) check(continues(await present(), read), 'redo brings back what the writer has read');
      }
      const way = pick(Object.keys(story.interruptions) as (keyof typeof story.interruptions)[]);
      tell(`  ${way}`);
      await story.interruptions[way]();
      await eventually(async () => expect(await story.isDecided(), steps.join('\n')).toBe(true));
      const now = await present();
      tell(`  finds ${now}`);
      if (isDecided) {
        check(now === (decision === 'Apply' ? read : passage), 'a decision holds');
        continue;
      }
      const isPartOf = ({ lines }: Version) => continues(inBlocks(lines), now);
      /** All that a beat has may be the beginning of a text. */
      const isFirst = !passage && versions.every(({ isWhole }) => !isWhole);
      const isVersion = versions.some(
        (version) =>
          now === inBlocks(version.lines) ||
          (isPartOf(version) && (version.isChanged || version.isStopped || version.isRedone || isFirst)),
      );
      check(isVersion || now === passage, 'no part of a text is left, unless the writer has changed it');
      if (last?.isStopped && !passage)
        check(continues(now, read), 'a text that the writer has stopped stays');
      // A power cut loses what the model has added in the last minute.
      if (isChanged)
        check(
          way === 'kill' ? now !== passage : continues(now, read),
          'a text that the writer has changed stays',
        );
    }
    await story.undoAndRedoAll(([scene]) => {
      for (const { lines } of allVersions) {
        const isThere = lines
          .map((line) => line.split(' ')[1]!)
          .filter((first) => !rewritten.join().includes(first))
          .map((first) => scene!.includes(first));
        const firstMissing = isThere.indexOf(false);
        const isTorn = firstMissing >= 0 && isThere.includes(true, firstMissing);
        check(!isTorn, 'undo takes back the end of a text before its beginning');
      }
    });
  },
  passageCount * 90_000 + 60_000,
);
