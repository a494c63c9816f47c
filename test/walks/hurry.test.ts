/*
 * Walks at random through the manuscript page of a running program, adding scenes, chapters and
 * notes, typing, moving scenes and deleting them, while a spy on the router delays answers and
 * refuses some changes. Each typed word is unique and goes into a list, and at the end the stored
 * texts must contain just these words. One seeded generator decides both the actions and the
 * refusals. The walks share one program, so each creates its own novel and takes its spy away when
 * it finishes.
 */
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { scenes as sceneRequests } from '#shared/channels/structure';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { Note } from '#shared/records/notes';
import type { Act } from '#shared/records/structure';
import { startProgram } from '../support/program';
import { createRandom } from '../support/seeded-random';
import { eventually } from '../support/waiting';

/**
 * Random changes without a pause, while each answer comes a second late and one in six changes is refused.
 * `WALKS=1,2,3 STEPS=100` runs the walks with these seeds and 100 steps each.
 */
const seeds = (process.env.WALKS ?? '2,3').split(',').map(Number);
const steps = Number(process.env.STEPS ?? 12);
// The delayed answers alone take some seconds for each step.
vi.setConfig({ testTimeout: steps * 15_000 });

let program: Awaited<ReturnType<typeof startProgram>>;
beforeAll(async () => {
  program = await startProgram();
  await program.page.setViewport({ width: 1300, height: 900 });
});
afterAll(() => program?.stop());

const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;

test.each(seeds)(
  'no text is lost when changes are made in a hurry and some are refused: walk %i',
  async (seed) => {
    const { page } = program;
    const novel = await call<{ id: string }>('novels.create', { title: `Way ${seed}` });
    await program.go(`/novels/${novel.id}/manuscript/all`);
    await page.waitForSelector('.scene-text .ProseMirror');
    await page.locator('aside [role=tab][aria-label="Note Book"]').click();
    const newNote = 'aside [aria-label="Create new note"]';
    await page.waitForSelector(newNote);

    const dice = createRandom(seed);
    const { router } = program.program;
    // Taken before the spy replaces the method. If the spy called `router.handleRequest` itself,
    // it would call itself without end.
    const ask = router.handleRequest.bind(router);
    /** The number of deleted scenes whose deletion was not refused. */
    let deletions = 0;
    const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (...question) => {
      // The dice are thrown only for channels that end in a change, so a reading request uses up
      // no random number. A refused change never reaches the real handler.
      const isRefused = /:(create|update|reorder|move|delete|undo)$/.test(question[0]) && dice.below(6) === 0;
      const answer = isRefused ? Promise.reject(new Error('The disk is full.')) : ask(...question);
      // Waits for the slower of the two: an answer after 300 ms is held back until 1000 ms, one
      // after 1400 ms is passed on then. `allSettled` does not reject, so a refusal comes just as
      // late as a success.
      await Promise.allSettled([answer, new Promise((resolve) => setTimeout(resolve, 1000))]);
      if (question[0] === sceneRequests.delete.channel && !isRefused) deletions += 1;
      return answer;
    });
    // Also runs when an expectation fails before the end of the walk. Otherwise the spy would stay
    // for the next seed.
    onTestFinished(() => line.mockRestore());

    const written: string[] = [];
    const write = async () => {
      // The third word of seed 2 is `w2x2.`. The full stop keeps `w2x1.` apart from `w2x10.` and
      // separates words typed without a space.
      const word = `w${seed}x${written.length}.`;
      written.push(word);
      await page.keyboard.type(word);
    };
    /** Opens another mode. Repeats the click, since a page with unsaved changes stays open. */
    const switchTo = async (mode: string, selector: string) => {
      for (let isThere = false; !isThere; ) {
        await page.locator(`[aria-label="Switch to ${mode} mode"]`).click();
        isThere = await page.waitForSelector(selector, { timeout: 4000 }).then(Boolean, () => false);
      }
      return page.$$(selector);
    };
    const press = (button: string) => page.locator(button).click();
    const enterText = async () => (await page.waitForSelector('.scene-text .ProseMirror'))!.focus();
    const add = (button: string) => async () => {
      await press(button);
      await write();
    };
    const actions = [
      add('.add-buttons button ::-p-text(New Scene)'),
      add('.add-buttons button ::-p-text(New Chapter)'),
      add(newNote),
      write,
      async () => {
        const handles = await switchTo('Storyboard', '.scene-drag-handle');
        await handles[dice.below(handles.length)]!.focus();
        // The first Space picks the scene up, the arrow moves it by one place and the second Space
        // drops it.
        for (const key of ['Space', dice.below(2) ? 'ArrowUp' : 'ArrowDown', 'Space'] as const)
          await page.keyboard.press(key);
        await switchTo('Write', '.scene-text .ProseMirror');
        await enterText();
      },
      async () => {
        const deletionsBefore = deletions;
        const countScenes = () => page.$$eval('.scene', ({ length }) => length);
        const scenes = await countScenes();
        const untilThere = (count: number) =>
          page.waitForFunction((all) => document.querySelectorAll('.scene').length === all, {}, count);
        await press('.scene:last-of-type .scene-menus button');
        await page.locator('[role="menuitem"] ::-p-text(Delete)').click();
        await page.locator('[role="dialog"] button ::-p-text(Delete)').click();
        await untilThere(scenes - 1);
        // A refused deletion brings the scene back.
        const isRefused = async () => (await countScenes()) === scenes;
        // The outcome is open until the late answer arrives. With 4 scenes the page shows 3, and
        // then either the counter rises or the page shows 4 again.
        await eventually(async () => expect(deletions > deletionsBefore || (await isRefused())).toBe(true));
        if (await isRefused()) return enterText();
        const notice = '[role="alert"] ::-p-text(Unable to undo)';
        // The undo is a change too and can be refused, so it is repeated until the scene is back.
        for (let isBack = false; !isBack; ) {
          // A notice left from the previous attempt would be taken for a new refusal.
          await page.waitForSelector(notice, { hidden: true });
          await page.locator('[aria-label="Open undo history"]').click();
          await page.locator('[role="menuitem"] ::-p-text(Delete)').click();
          const refusal = page.waitForSelector(notice).then(() => false);
          // When the scene comes back first, nobody waits for the notice any more. Its later
          // timeout would be an unhandled rejection.
          refusal.catch(() => undefined);
          isBack = await Promise.race([untilThere(scenes).then(() => true), refusal]);
        }
        await enterText();
      },
    ];
    await enterText();
    for (let step = 0; step < steps; step += 1) await actions[dice.below(actions.length)]!();
    line.mockRestore();

    // Changes may still be on their way to the store, so everything is read anew until it fits.
    await eventually(async () => {
      const acts = await call<Act[]>('acts.getList', { filter: { novelId: novel.id } });
      const notes = await call<Note[]>('notes.getList', { filter: { novelId: novel.id } });
      const chapters = acts.flatMap((act) => act.chapters ?? []);
      // Titles and note names are included, since a word goes wherever the caret stands after a
      // button is pressed.
      const texts = [
        ...chapters.flatMap(({ title, scenes = [] }) => [
          title,
          ...scenes.map(({ content }) => docToPlainText(content as EditorDocument)),
        ]),
        ...notes.map(({ name, content }) => `${name} ${docToPlainText(content as EditorDocument)}`),
      ].join(' ');
      // Sorting leaves the order of the words open, but a lost word fails and so does a doubled
      // one.
      expect(texts.match(/w\d+x\d+\./g)?.toSorted()).toEqual(written.toSorted());
    });
  },
);
