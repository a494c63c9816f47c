/*
 * Takes a novel through random rounds of change, undo and typing, and checks where the typed word
 * lands. A seed from `WALKS` drives the choices, so a walk can be repeated, and `STEPS` sets the
 * number of rounds. The order within a round matters: the story is saved before the undo, so that
 * the undo meets a finished change, and again at the end, so that the next round starts from a
 * settled story. `done` gathers the choices and becomes the message of a failed check.
 */
import { expect, onTestFinished, test } from 'vitest';
import { scenes } from '#shared/channels/index';
import { enterTextAfter } from '../support/controls';
import { startForTest } from '../support/program';
import { createRandom } from '../support/seeded-random';
import { paragraph } from '../support/small-novel';
import { eventually } from '../support/waiting';
import { openStory } from '../support/whole-story';

/** Where a word stands: not at all, in a name, under a card or off the screen, or where the writer looks. */
function placeOf(word: string): string {
  // Puppeteer runs this function inside the page, so it can use its argument and the browser's
  // globals, but nothing from this module. An input keeps its text in `value`, an editor in
  // `textContent`, so both are searched.
  const fields = [...document.querySelectorAll<HTMLElement>('[contenteditable=true], input, textarea')];
  const holding = fields.filter((field) =>
    `${Reflect.get(field, 'value')}${field.textContent}`.includes(word),
  );
  if (!holding.length) return 'nowhere';
  if (holding[0] !== document.activeElement || !holding[0]!.matches('.ProseMirror'))
    return `in ${holding[0]!.ariaLabel}`;
  // The tested point is one pixel left of the caret at half its height, on the last typed letter:
  // a caret at left 300 and top 500 with height 20 gives (299, 510). `elementFromPoint` returns
  // what is topmost there, so a card over the text gives 'hidden', and so does a point off the
  // screen, where it returns null.
  const { left, top, height } = getSelection()!.getRangeAt(0).getBoundingClientRect();
  return holding[0].contains(document.elementFromPoint(left - 1, top + height / 2)) ? 'in sight' : 'hidden';
}

/** Changes everything that can be undone, undoes it by key, by button and in the history, and types a word each time. */
test.each((process.env.WALKS ?? '1').split(','))(
  'the next word after an undo stands where the writer looks, and one undo takes it away: walk %s',
  async (seed) => {
    const { pick, below } = createRandom(Number(seed));
    const program = await startForTest({ scripted: false });
    const { page, call } = program;
    await page.setViewport({ width: 1400, height: 2600 });
    await page.waitForFunction(() => location.hash.startsWith('#/novels'));
    const story = openStory(program);
    onTestFinished(() => void story.close());
    const { novelId, first, second, entry, note } = await story.writeNovel();
    const { data: label } = (await call('labels.create', { label: 'Fog' })) as { data: { id: string } };
    await program.go(`/novels/${novelId}/manuscript/all`);
    let count = 0;
    // Typed words and changed names share this counter, so a word from an earlier round cannot
    // pass for a new one.
    const word = () => {
      count += 1;
      return `w${count}`;
    };
    const changes = {
      type: () => page.keyboard.type(` ${word()}`),
      entryName: () => call('loreEntries.update', entry, { name: word() }),
      tag: () => call('loreEntries.update', entry, { tags: [word()] }),
      description: () =>
        call('loreEntries.update', entry, { description: JSON.stringify(paragraph(word())) }),
      noteName: () => call('notes.update', note, { name: word() }),
      noteText: () => call('notes.update', note, { content: paragraph(word()) }),
      label: () => call('labels.update', label.id, { label: word() }),
      subtitle: () => call('scenes.update', first, { subtitle: word() }),
      newNote: () => call('notes.create', { novelId, name: word() }),
      newScene: async () => {
        // `writeNovel` returns no chapter id, so the second scene is asked for it.
        const { data } = (await call('scenes.getOne', second)) as { data: { chapterId: string } };
        await call('scenes.create', { chapterId: data.chapterId });
      },
    };
    const undo = {
      async key() {
        await page.keyboard.down('Control');
        await page.keyboard.press('z');
        await page.keyboard.up('Control');
      },
      button: () => page.click('[aria-label="Undo"]'),
      async history() {
        await page.click('[aria-label="Open undo history"]');
        await page.locator('[role=menuitem]').click();
      },
    };
    const done: string[] = [];
    for (let step = 0; step < Number(process.env.STEPS ?? 8); step += 1) {
      // The card of the last change may cover the text.
      for (let tries = 0; tries < 3; tries += 1) await page.keyboard.press('Escape');
      await enterTextAfter(page, 'Low tide.');
      const changed = pick(Object.keys(changes) as (keyof typeof changes)[]);
      const way = pick(Object.keys(undo) as (keyof typeof undo)[]);
      done.push(`${changed} by ${way}`);
      await changes[changed]();
      await story.saved();
      await undo[way]();
      // A model writes in another scene meanwhile.
      const change = { id: first, data: { content: paragraph(`Rain ${step}.`) } };
      // This goes to the router directly instead of through `call`. It writes to the first scene,
      // while 'Low tide.' is the text of the second.
      if (below(2)) await program.program.router.handleRequest(scenes.update.channel, change, {} as never);
      // The history asks if the writer would not see the change.
      if (way !== 'history') {
        await story.saved();
        await (await page.$('[role=menuitem]:focus'))?.press('Enter');
      }
      // The next keys wait until the text is there again.
      if (below(3) === 0) {
        done.push('storyboard');
        for (const mode of ['Storyboard', 'Write'])
          await page.locator(`[aria-label="Switch to ${mode} mode"]`).click();
      }
      // The full stop ends the word, so that a search for `w1.` does not find `w12.`.
      const typed = `${word()}.`;
      await page.keyboard.type(` ${typed}`);
      await eventually(async () => expect(await page.evaluate(placeOf, typed), done.join()).toBe('in sight'));
      // One key press must be enough: a word that needed a second undo would stay in the text, and
      // the wait for 'nowhere' would run out.
      await undo.key();
      await eventually(async () => expect(await page.evaluate(placeOf, typed), done.join()).toBe('nowhere'));
      await story.saved();
    }
  },
  240_000,
);
