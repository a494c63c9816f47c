/*
 * Drives the running program through a random series of writing, adding and deleting, and then
 * checks that each word typed is stored exactly once. The router's request handler is replaced for
 * the length of the walk, which makes answers slow and some changes fail. One seeded generator
 * chooses both the steps and the refusals, and the words collected in `written` are the measure
 * for the stored titles, scenes and notes.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { Note } from '#shared/records/notes';
import type { Act } from '#shared/records/structure';
import { startProgram } from './support/program';
import { createRandom } from './support/seeded-random';
import { eventually } from './support/waiting';

/**
 * A writer who adds, names, writes, deletes and undoes without a pause, while each answer comes a second late and one
 * in six changes is refused. `WALKS=1,2,3 STEPS=100` goes these ways, and that far.
 */
const seeds = (process.env.WALKS ?? '2,3').split(',').map(Number);
const steps = Number(process.env.STEPS ?? 12);

let program: Awaited<ReturnType<typeof startProgram>>;
beforeAll(async () => {
  program = await startProgram();
  await program.page.setViewport({ width: 1300, height: 900 });
});
// The optional call keeps a failed start from being followed by a second error here.
afterAll(() => program?.stop());

const call = async <Answer>(member: string, ...args: unknown[]) =>
  ((await program.call(member, ...args)) as { data: Answer }).data;

test.each(seeds)('nothing is lost on a hurried way, whatever is refused: %i', async (seed) => {
  const { page } = program;
  const novel = await call<{ id: string }>('novels.create', { title: `Way ${seed}` });
  await program.go(`/novels/${novel.id}/manuscript/all`);
  await page.waitForSelector('.scene-text .ProseMirror');
  await page.locator('aside [role=tab][aria-label="Note Book"]').click();
  const newNote = 'aside [aria-label="Create new note"]';
  await page.waitForSelector(newNote);

  const dice = createRandom(seed);
  const { router } = program.program;
  const ask = router.handleRequest.bind(router);
  const line = vi.spyOn(router, 'handleRequest').mockImplementation(async (...question) => {
    // The dice are thrown just for requests that create, update or reorder, so a deletion is never
    // refused. Since the steps use the same dice, the moment at which a request arrives also
    // shifts the later choices.
    const isRefused = /:(create|update|reorder)$/.test(question[0]) && dice.below(6) === 0;
    const answer = isRefused ? Promise.reject(new Error('The disk is full.')) : ask(...question);
    // Waits for the answer and for at least one second. A refusal does not throw here but on the
    // return below, and so it comes late as well.
    await Promise.allSettled([answer, new Promise((resolve) => setTimeout(resolve, 1000))]);
    return answer;
  });

  const written: string[] = [];
  const write = async () => {
    // Seed 2 gives `w2x0.`, then `w2x1.`. The dot ends the number, so `w2x1.` cannot be found
    // inside `w2x10.`.
    const word = `w${seed}x${written.length}.`;
    written.push(word);
    await page.keyboard.type(word);
  };
  const add = (button: string) => async () => {
    await page.locator(button).click();
    await write();
  };
  const ways = [
    add('.add-buttons button ::-p-text(New Scene)'),
    add('.add-buttons button ::-p-text(New Chapter)'),
    add(newNote),
    write,
    async () => {
      await page.locator('.scene:last-of-type .scene-menus button').click();
      await page.locator('[role="menuitem"] ::-p-text(Delete)').click();
      await page.locator('[role="dialog"] button ::-p-text(Delete)').click();
      // The history is listed without waiting for long, and may not know of the deletion yet.
      const deletion = '[role="menuitem"] ::-p-text(Delete)';
      // Opens the history again until it lists the deletion. Escape closes the menu in between, so
      // that the next click opens it anew.
      for (let isListed = false; !isListed; ) {
        await page.locator('[aria-label="Open undo history"]').click();
        const menu = page.waitForSelector(deletion, { timeout: 4000 });
        isListed = await menu.then(Boolean, () => false);
        if (!isListed) await page.keyboard.press('Escape');
      }
      await page.locator(deletion).click();
      // The next step may type at once, and needs a text that has the focus.
      await (await page.waitForSelector('.scene-text .ProseMirror'))!.focus();
    },
  ];
  await page.focus('.scene-text .ProseMirror');
  for (let step = 0; step < steps; step += 1) await ways[dice.below(ways.length)]!();
  // From here new requests reach the router without delay or refusal, so changes that are still
  // waiting can get through.
  line.mockRestore();

  await eventually(async () => {
    const acts = await call<Act[]>('acts.getList', { filter: { novelId: novel.id } });
    const notes = await call<Note[]>('notes.getList', { filter: { novelId: novel.id } });
    const chapters = acts.flatMap((act) => act.chapters ?? []);
    const texts = [
      ...chapters.flatMap(({ title, scenes = [] }) => [
        title,
        ...scenes.map(({ content }) => docToPlainText(content as EditorDocument)),
      ]),
      ...notes.map(({ name, content }) => `${name} ${docToPlainText(content as EditorDocument)}`),
    ].join(' ');
    // Sorting makes the order of scenes and notes irrelevant but keeps duplicates, so a word saved
    // twice fails just like a lost one.
    expect(texts.match(/w\d+x\d+\./g)?.toSorted()).toEqual(written.toSorted());
  });
});
