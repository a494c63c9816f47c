/*
 * Types a word straight after each random way into a text, and checks that it lands in the field
 * where that way leads. Every walk makes a novel of its own in the program that the walks share. A
 * way returns the name of its field, the step adds its word to the list of that field in `typed`,
 * and `isStored` compares these lists with what the program has stored. Chats are checked on the
 * page alone, since `stored` does not read them. `stepLog` supplies the last steps for the message
 * of a failed check.
 */
import { expect, test } from 'vitest';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { LoreEntry } from '#shared/records/lore';
import type { Note } from '#shared/records/notes';
import type { Act, Scene } from '#shared/records/structure';
import { createRandom } from '../support/seeded-random';
import { paragraph } from '../support/small-novel';
import { eventually } from '../support/waiting';
import { call, program, startOnce } from './program-with-models';

/**
 * Random ways to texts: the writer opens a novel, a scene, a chat, a note or a lore entry, types without waiting for it,
 * and often goes on at once. `WALKS=1,2,3 STEPS=100` runs the walks with these seeds and 100 steps each.
 */
const seeds = (process.env.WALKS ?? '1').split(',').map(Number);
/**
 * The count also sets the time limit of a walk: 12 steps give 60,000 + 12 * 10,000 = 180,000 ms.
 */
const steps = Number(process.env.STEPS ?? 12);

// This answer has no word like `w1000.`, so `wordsIn` does not take it for typed text when a way
// applies it to a scene.
startOnce({ play: () => ({ text: 'The river rose.' }) });

/** The fields for the typed words. */
const fields = {
  scene: '.scene-text .ProseMirror',
  chat: 'aside [data-chat] [data-disabled=false] .ProseMirror',
  note: '[role=dialog][aria-label="Note"] input',
  entry: '[role=dialog][aria-label="Lore entry"] input',
};
type Field = keyof typeof fields;

test.each(seeds)(
  'the first letters arrive in the text that the writer has opened (walk %i)',
  { timeout: 60_000 + steps * 10_000 },
  async (seed) => {
    const { below, pick } = createRandom(seed);
    const title = `Way ${seed}`;
    const { id: novelId } = await call('novels.create', { title });
    const [act] = await call<Act[]>('acts.getOutline', novelId);
    const chapter = act!.chapters![0]!;
    await call('scenes.create', { chapterId: chapter.id });
    // `paragraph` gives a whole document, so its inner content is taken here and below, and both
    // parts are joined under a single doc node.
    const beat = { type: 'beat', attrs: { id: `beat of ${title}` }, content: paragraph('Ann rows.').content };
    const { content } = paragraph('It was late.');
    await call('scenes.update', chapter.scenes![0]!.id, {
      content: { type: 'doc', content: [...content!, beat] },
    });
    for (const name of ['Oars', 'Nets']) await call('notes.create', { novelId, name });
    for (const name of ['Mara', 'Tom'])
      await call('loreEntries.create', { novelId, name, type: 'character' });
    for (const chat of ['Nights', 'Days']) await call('chat.createConversation', { novelId, title: chat });

    const click = (selector: string) => program.page.locator(selector).click();
    /** Clicks by script. The page, which opens at the caret, would scroll back from a distant button. */
    const press = async (button: string) =>
      (await program.page.waitForSelector(button))!.evaluate((found) => (found as HTMLElement).click());
    const go = (path: string) => program.go(`/novels/${novelId}/${path}`);
    /** Opens a page of the novel without a note or entry, whose card would cover its controls. */
    const reopen = async (path = 'manuscript/all') => {
      await program.go('/novels');
      await go(path);
    };
    const openTab = async (name: string) => {
      await reopen();
      // The scene text must be there before the tab is clicked, so that a note or entry opens
      // beside a text that could also take the letters.
      await program.page.waitForSelector(fields.scene);
      await click(`aside [role=tab][aria-label="${name}"]`);
    };
    // Each way ends with the action that opens the text and returns the field that should get the
    // next letters. It must not wait for that field, or the test would no longer show what happens
    // to letters typed too early.
    const ways: Record<string, () => Promise<Field>> = {
      async 'opens the novel on the shelf'() {
        await program.go('/novels');
        await click(`main button ::-p-text(${title})`);
        return 'scene';
      },
      async 'comes back from the prompts'() {
        await go('manuscript/all');
        await program.go('/prompts');
        await click('::-p-aria([name="Back to the novel"])');
        return 'scene';
      },
      async 'comes back from the storyboard'() {
        await go('storyboard');
        await click('[aria-label="Switch to Write mode"]');
        return 'scene';
      },
      async 'goes back'() {
        await reopen();
        await program.page.waitForSelector(fields.scene);
        // The storyboard follows the manuscript in the browser's history, so the back button of
        // the mouse leads to the manuscript again.
        await go('storyboard');
        await program.page.mouse.move(700, 400);
        await program.page.mouse.down({ button: 'back' });
        await program.page.mouse.up({ button: 'back' });
        return 'scene';
      },
      async 'chooses a part'() {
        await reopen();
        await click('[data-tamberlyn-context-bar] button[aria-haspopup=menu]');
        // `$$` does not wait and would give an empty list before the menu opens, so the first item
        // is awaited here.
        await program.page.waitForSelector('[role=menu] [role=menuitem]');
        await pick(await program.page.$$('[role=menuitem]')).click();
        return 'scene';
      },
      async 'adds a scene'() {
        await go('manuscript/all');
        await press('.add-buttons button ::-p-text(New Scene)');
        return 'scene';
      },
      async 'jumps to the source of a job'() {
        await reopen();
        await press('.scene button ::-p-text(General Prose)');
        await press('.scene button ::-p-text(Apply)');
        // The jump starts from a random page, which can also be the manuscript itself.
        await go(pick(['manuscript/all', 'storyboard', 'chats']));
        await click('[data-testid=app-state-indicator]');
        await click('[data-ai-job-type=scene_beat_generation] ::-p-text(Jump to source)');
        return 'scene';
      },
      async 'opens a chat'() {
        await reopen('chats');
        await click(`main ::-p-text(${pick(['Nights', 'Days'])})`);
        return 'chat';
      },
      async 'begins a chat'() {
        await go('chats');
        await click('header [aria-label="Create new chat"]');
        return 'chat';
      },
      async 'adds a note'() {
        await openTab('Note Book');
        await click('aside [aria-label="Create new note"]');
        return 'note';
      },
      async 'opens a note'() {
        await openTab('Note Book');
        await click('aside [role=tabpanel]:not([hidden]) [data-stop]');
        return 'note';
      },
      async 'opens an entry'() {
        await openTab('Lore Book');
        await click('aside [role=tabpanel]:not([hidden]) [data-stop]');
        return 'entry';
      },
    };

    const stepLog: string[] = [];
    const lastSteps = () => stepLog.slice(-8).join(', ');
    const typed: Record<Field, string[]> = { scene: [], chat: [], note: [], entry: [] };
    /** The typed words as they are stored. */
    const stored = async () => {
      const filter = { novelId };
      const acts = await call<Act[]>('acts.getList', { filter });
      const scenes = acts.flatMap(({ chapters = [] }) =>
        chapters.flatMap(({ scenes = [] }) => scenes as Scene[]),
      );
      // Null texts join as empty ones, and a word counts only if it is complete. The names 'Oars
      // w1003. w1001.' and 'Nets' give ['w1001.', 'w1003.'], while a word that lost its first
      // letter is missing and one stored twice appears twice.
      const wordsIn = (texts: (string | null | undefined)[]) =>
        (texts.join(' ').match(/w\d+\./g) ?? []).toSorted();
      return {
        scene: wordsIn(scenes.map(({ content }) => docToPlainText(content as EditorDocument))),
        note: wordsIn((await call<Note[]>('notes.getList', { filter })).map(({ name }) => name)),
        entry: wordsIn((await call<LoreEntry[]>('loreEntries.getList', { filter })).map(({ name }) => name)),
      };
    };
    const isStored = async () => {
      const { chat: _, ...expected } = typed;
      // Sorting makes the order of typing irrelevant, as `wordsIn` sorts too. It changes the lists
      // in `typed` themselves, which does no harm because nothing reads their order. The lists
      // grow through the whole walk, so each check also covers the words of earlier steps.
      for (const words of Object.values(expected)) words.sort();
      await eventually(async () => expect(await stored(), lastSteps()).toEqual(expected));
    };

    // The shelf does not show a novel that is added while it is open.
    await go('manuscript/all');
    for (let step = 0; step < steps; step += 1) {
      const way = pick(Object.keys(ways));
      stepLog.push(way);
      const field = await ways[way]!();
      const word = `w${1000 + step}.`;
      stepLog.push(`types ${word}`);
      // The delay is the pause between keys in milliseconds. Zero is listed twice to make it the
      // more frequent choice.
      await program.page.keyboard.type(` ${word}`, { delay: pick([0, 0, 20, 60]) });
      typed[field].push(word);
      const isThere = async () => {
        // Several fields can match, such as the editors of two scenes, so their texts are joined.
        // An editor has no `value` and falls back to `textContent`. If no field is there yet, the
        // text is empty and `eventually` tries again.
        const texts = await program.page.$$eval(fields[field], (all) =>
          all.map((element) => (element as HTMLInputElement).value ?? element.textContent),
        );
        expect(texts.join(), lastSteps()).toContain(word);
      };
      if (['note', 'entry'].includes(field) && below(2) === 0) {
        stepLog.push('returns to the text at once');
        await program.page.mouse.click(1020, 600);
        // The click can take the card and its field off the page, so the word is sought in the
        // stored data instead.
        await isStored();
      } else await eventually(isThere);
      if (below(4) === 0) await isStored();
      if (below(8) === 0) {
        stepLog.push('loads the page anew');
        const { page } = program;
        // The wait for the navigation starts together with the reload, since a wait that started
        // later could miss it. The last word may not have been checked in the store by now, so a
        // later `isStored` also shows whether the reload lost it.
        await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
        await page.waitForSelector('#main-content');
      }
    }
    // The checks within the loop depend on chance, so this one makes sure that all words typed in
    // scenes, notes and entries are compared at least once.
    await isStored();
  },
);
