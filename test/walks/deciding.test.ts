import { expect, test } from 'vitest';
import type { DocumentNode } from '#shared/documents/index';
import type { Act } from '#shared/records/structure';
import { createRandom } from '../support/seeded-random';
import { eventually } from '../support/waiting';
import { call, models, program, start, startOnce } from './program-with-models';

/**
 * Random decisions about the texts of two models, in which the writer also types. No typed word may be lost: it is on the
 * page, or comes back by undo. `WALKS=1,2,3 STEPS=60` takes these ways with 60 steps each.
 */
const seeds = (process.env.WALKS ?? '1').split(',').map(Number);
const stepCount = Number(process.env.STEPS ?? 16);

startOnce();

const paragraph = (words: string): DocumentNode => ({
  type: 'paragraph',
  content: [{ type: 'text', text: words }],
});
const waiting = '.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing], [data-is-queued])';
const decisions = ['Apply', 'Discard', 'Retry', 'Stop'];

test.each(seeds)(
  'each word that the writer types in a waiting text is on the page, or comes back by undo (seed %i)',
  async (seed) => {
    const { below, pick } = createRandom(seed);
    const done: string[] = [];
    const typed: string[] = [];
    const { id: novelId } = await call('novels.create', { title: `Way ${seed}` });
    const [act] = await call<Act[]>('acts.getOutline', novelId);
    const sceneId = act!.chapters![0]!.scenes![0]!.id;
    const { id: connectionId } = await call('llmProviders.create', models.connection('ollama'));
    await call('llmProviders.test', connectionId);
    const beats = [{}, { model: { connectionId, modelId: 'model-b' } }].map((attrs, index) => ({
      type: 'beat',
      attrs: { id: `${index} of ${seed}`, ...attrs },
      content: [paragraph('Ann rows.')],
    }));
    const content = [paragraph('It was late.'), beats[0], paragraph('Nobody came.'), beats[1]];
    await call('scenes.update', sceneId, { content: { type: 'doc', content } });

    const text = `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;
    const open = async () => {
      await program.go(`/novels/${novelId}/manuscript/all`);
      await program.page.waitForSelector(text);
    };
    const shown = () => program.page.$eval(text, (element) => element.textContent);
    const lost = async () => {
      const words = await shown();
      return typed.filter((word) => !words.includes(word));
    };
    const untilAnswered = async () => {
      await new Promise((resolve) => setTimeout(resolve, 100));
      await program.page.waitForFunction('!isAnswerDue()', { polling: 50 });
    };
    const press = async (key: 'z' | 'y') => {
      await program.page.focus(text);
      await program.page.keyboard.down('Control');
      await program.page.keyboard.press(key);
      await program.page.keyboard.up('Control');
      await untilAnswered();
    };
    /** Clicks one of the buttons with these names, if there is any. */
    const clickAny = async (...names: string[]) => {
      const buttons = await program.page.$$('#main-content button:enabled, .MuiPopper-root button:enabled');
      const labels = await Promise.all(buttons.map((button) => button.evaluate((each) => each.textContent)));
      const offered = buttons.filter((_, index) => names.some((name) => labels[index]!.startsWith(name)));
      if (!offered.length) return;
      const chosen = pick(offered);
      done.push(await chosen.evaluate((each) => each.textContent));
      await chosen.evaluate((each) => {
        each.scrollIntoView({ block: 'center' });
        each.click();
      });
    };

    const acts = {
      write: () => clickAny('General Prose'),
      async rewrite() {
        await program.page.focus(text);
        await program.page.evaluate(() => getSelection()!.modify('extend', 'forward', 'paragraphboundary'));
        const button = await program.page.$('[aria-label="Rewrite selected text"]:enabled');
        if (!button) return;
        done.push('rewrites');
        await button.evaluate((each) => (each as HTMLElement).click());
        await program.page.locator('[role=menuitem]::-p-text(Make longer)').click();
      },
      async type() {
        const isThere = await program.page.$$eval(
          waiting,
          (all, at) => {
            const words = all[at % all.length]?.firstChild;
            // The model may have written on meanwhile.
            if (!words?.isConnected || words.textContent!.length < 3) return false;
            words.parentElement!.closest<HTMLElement>('.ProseMirror')!.focus();
            // The last letter is the model's. Another place could be within an earlier word of the writer.
            getSelection()!.collapse(words, words.textContent!.length - 1);
            return true;
          },
          below(100),
        );
        if (!isThere) return;
        const word = `w${100 + typed.length}w`;
        typed.push(word);
        done.push(`types ${word}`);
        if (below(3) === 0) await program.page.keyboard.press('Enter');
        await program.page.keyboard.type(word);
      },
      decide: () => clickAny(...decisions),
      async undo() {
        const before = await lost();
        const count = 1 + below(3);
        done.push(`undoes and redoes ${count}`);
        for (let left = count; left; left--) await press('z');
        for (let left = count; left; left--) await press('y');
        await program.page.keyboard.press('Escape');
        await eventually(async () =>
          expect(before, done.join()).toEqual(expect.arrayContaining(await lost())),
        );
      },
      async leave() {
        done.push('leaves');
        await program.go('/settings');
        await program.page.waitForSelector(text, { hidden: true });
        await open();
      },
      async restart() {
        done.push('restarts');
        await program.stop();
        await start();
        await open();
      },
    };
    const often = ['write', 'write', 'rewrite', 'type', 'type', 'type', 'decide', 'decide', 'undo'] as const;

    await open();
    for (let step = 0; step < stepCount; step += 1) {
      models.setting.pace = pick([2, 60]);
      models.setting.play = () => ({ text: 'The river rose. It was cold.\n\nNobody slept that night.' });
      await acts[below(12) ? pick(often) : pick(['leave', 'restart'] as const)]();
      await new Promise((resolve) => setTimeout(resolve, below(600)));
    }
    let missing = await lost();
    for (let presses = 0; missing.length && presses < 4 * stepCount; presses += 1) {
      await press('z');
      const item = await program.page.$('[role=menu] [role=menuitem]');
      await item?.click();
      await untilAnswered();
      const stillLost = await lost();
      missing = missing.filter((word) => stillLost.includes(word));
    }
    expect(missing, done.join()).toEqual([]);
  },
  stepCount * 30_000,
);
