/*
 * Lets a writer type into two scenes, leave the manuscript at once and return in varying ways,
 * then checks that no typed word was lost or doubled. For each scene the test keeps the words that
 * were typed and the lines that another author added. `isThere` compares these lists with both the
 * page and the stored scenes. After the last step the program is started again, and the same lists
 * must still hold.
 */
import { expect, test } from 'vitest';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { Act, Scene } from '#shared/records/structure';
import { createRandom } from '../support/seeded-random';
import { paragraph } from '../support/small-novel';
import { eventually } from '../support/waiting';
import { call, program, start, startOnce } from './program-with-models';

/**
 * Random steps of a writer who types and changes pages without a pause, while a model writes and another author changes
 * the same scene. `WALKS=1,2,3 STEPS=100` runs the walks with these seeds and 100 steps each.
 */
const seeds = (process.env.WALKS ?? '1,2').split(',').map(Number);
/**
 * The time limit grows with the steps: 12 steps give 60,000 + 12 × 5,000 = 120,000 milliseconds.
 */
const steps = Number(process.env.STEPS ?? 12);

// The model's text contains nothing that `ownWords` or `othersLines` would find, so it may be
// applied, discarded or cut short without changing the comparison.
startOnce({ pace: 15, play: () => ({ text: 'The river rose over the fields. '.repeat(40) }) });

/** Finds the words of the writer. Each is unique and ends with a full stop. */
const ownWords = (text: string) => text.match(/w\d+\./g) ?? [];
/**
 * Sorted, because the order of the other author's lines is not checked. The order of the writer's
 * words is.
 */
const othersLines = (text: string) => (text.match(/Somebody else \d+\./g) ?? []).toSorted();
const textIn = (sceneId: string) => `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;

/** Creates a novel with two scenes, the first of which has a beat. */
async function writeNovel(title: string) {
  const novel = await call<{ id: string }>('novels.create', { title });
  const [act] = await call<Act[]>('acts.getOutline', novel.id);
  const chapter = act!.chapters![0]!;
  const second = await call<Scene>('scenes.create', { chapterId: chapter.id });
  const sceneIds = [chapter.scenes![0]!.id, second.id];
  const beat = { type: 'beat', attrs: { id: `beat of ${title}` }, content: paragraph('Ann rows.').content };
  const line = paragraph('It was late.');
  await call('scenes.update', sceneIds[0], { content: { ...line, content: [...line.content!, beat] } });
  await call('scenes.update', sceneIds[1], { content: paragraph('Morning.') });
  return { novelId: novel.id, sceneIds };
}

test.each(seeds)(
  'all typed words are on the page and stored, whatever page is opened in between (walk %i)',
  async (seed) => {
    const dice = createRandom(seed);
    const title = `Way ${seed}`;
    const { novelId, sceneIds } = await writeNovel(title);
    // A map keeps the order of insertion, so its values line up with `sceneIds` and with the texts
    // read in that order.
    const typed = new Map(sceneIds.map((id) => [id, [] as string[]]));
    const added = new Map(sceneIds.map((id) => [id, [] as string[]]));
    const stepLog: string[] = [];
    let word = 0;
    const manuscript = `/novels/${novelId}/manuscript/all`;
    const otherPaths = [
      ...['/novels', '/settings', '/prompts', '/chats'],
      ...['storyboard', 'lore', 'revisions', 'settings/meta'].map((page) => `/novels/${novelId}/${page}`),
    ];

    const type = async (sceneId: string) => {
      const { page } = program;
      word += 1;
      stepLog.push(`types w${word}`);
      // The caret goes to the end of the first block, so new words follow the earlier ones and
      // stand in the order in which they are listed.
      await page.$eval(textIn(sceneId), (text) => {
        (text as HTMLElement).focus();
        getSelection()!.selectAllChildren(text.firstElementChild!);
        getSelection()!.collapseToEnd();
      });
      await page.keyboard.type(` w${word}.`);
      typed.get(sceneId)!.push(`w${word}.`);
    };
    // Must directly follow `type` for the same scene: the keys go to the text that has the focus,
    // and the word dropped from the list is the last one typed there.
    const undo = async (sceneId: string) => {
      const { keyboard } = program.page;
      stepLog.push('undoes it');
      await keyboard.down('Control');
      await keyboard.press('z');
      await keyboard.up('Control');
      typed.get(sceneId)!.pop();
    };
    /** Adds a line to the stored scene as another author. */
    const changeElsewhere = async (sceneId: string) => {
      stepLog.push('is joined by somebody else');
      const { content } = (await call<{ content: EditorDocument }>('scenes.getOne', sceneId))!;
      // The log only grows, so its length gives each line a number of its own.
      const line = `Somebody else ${stepLog.length}.`;
      added.get(sceneId)!.push(line);
      const lines = [...content.content!, ...paragraph(line).content!];
      return call('scenes.update', sceneId, { content: { ...content, content: lines } });
    };
    const decide = async () => {
      const offered = await program.page.$$('.scene button');
      for (const button of offered.reverse()) {
        const name = await button.evaluate((element) => element.textContent);
        // The dice skip about half of the matching buttons. At most one is pressed, and the search
        // starts with the last one on the page.
        if (!/^(Apply|Discard|Stop|General Prose Generation)$/.test(name) || dice.below(2)) continue;
        stepLog.push(`presses ${name}`);
        // The model goes on writing meanwhile, so a button may vanish before the click. That is
        // logged and does not fail the walk.
        await button.click().catch(() => stepLog.push('which has gone'));
        return;
      }
    };
    const arrive = async () => {
      const { page } = program;
      // If there is no button to press, the writer follows the link instead. Going back works
      // because each round opens the other page straight from the manuscript.
      const action = dice.pick([
        'follows a link',
        'goes back',
        'opens the novel on the shelf',
        'presses a button',
      ]);
      stepLog.push(action);
      const button = await page.$('button ::-p-text(Write), button ::-p-text(Back to the novel)');
      if (action === 'presses a button' && button) await button.click();
      else if (action === 'goes back') await page.goBack();
      else if (action === 'opens the novel on the shelf') {
        await program.go('/novels');
        await page.locator(`main button ::-p-text(${title})`).click();
      } else await program.go(manuscript);
      await page.waitForFunction(
        (path) => location.hash.startsWith(path),
        {},
        `#/novels/${novelId}/manuscript`,
      );
      await Promise.all(sceneIds.map((id) => page.waitForSelector(textIn(id))));
    };
    const isThere = async () => {
      const shown = await Promise.all(
        sceneIds.map((id) => program.page.$eval(textIn(id), (text) => text.textContent)),
      );
      const scenes = await Promise.all(sceneIds.map((id) => call<Scene>('scenes.getOne', id)));
      const lastSteps = stepLog.slice(-12).join(', ');
      // Both sides begin with the last twelve steps. They are always equal, but make a failed
      // comparison show what led to it.
      const expected = [
        lastSteps,
        ...typed.values(),
        ...[...added.values()].map((lines) => lines.toSorted()),
      ];
      const stored = scenes.map(({ content }) => docToPlainText(content));
      for (const texts of [shown.map(String), stored])
        expect([lastSteps, ...texts.map(ownWords), ...texts.map(othersLines)]).toEqual(expected);
    };

    await program.go(manuscript);
    await Promise.all(sceneIds.map((id) => program.page.waitForSelector(textIn(id))));
    for (let step = 0; step < steps; step += 1) {
      const sceneId = dice.pick(sceneIds);
      // One throw decides, so these events exclude each other: 0 and 1 bring the other author, 4 a
      // check, 5 and 6 a button, 8 and 9 an undo. With 3 and 7 the writer only types.
      const chance = dice.below(10);
      if (chance < 2) {
        // The other author writes back a whole scene, so the earlier words must be stored before
        // it is read. The change is then started without waiting, so that the writer types while
        // it is under way.
        await eventually(isThere);
        const change = changeElsewhere(sceneId);
        await type(sceneId);
        await change;
      } else await type(sceneId);
      if (chance > 7) await undo(sceneId);
      if (chance === 5 || chance === 6) await decide();
      if (chance === 4) await eventually(isThere);
      // About every second round types once more right before the page is left, with no wait for
      // saving.
      if (dice.below(2)) await type(dice.pick(sceneIds));
      const path = dice.pick(otherPaths);
      stepLog.push(`goes to ${path.replace(novelId, 'it')}`);
      await program.go(path);
      await program.page.waitForSelector(textIn(sceneId), { hidden: true });
      if (dice.below(12) === 0) {
        stepLog.push('loads the page anew');
        const { page } = program;
        await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
        await program.page.waitForSelector('#main-content');
      }
      await arrive();
    }
    await eventually(isThere);

    await program.stop();
    await start();
    await program.go(manuscript);
    await Promise.all(sceneIds.map((id) => program.page.waitForSelector(textIn(id))));
    // Checked once, without retries: after a restart the texts must be complete as soon as the
    // editors appear.
    await isThere();
  },
  60_000 + steps * 5000,
);
