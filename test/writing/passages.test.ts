/*
 * Random walks check that rewriting a passage leaves the text beside it as it was. A walk writes a
 * document with nested blocks into a scene, a note or a lore entry, then repeatedly selects words
 * with the mouse, has them replaced by one of the prepared answers, types in the last line, and
 * ends with Discard, a restart or Apply. Its choices come from a seed, so a failing walk can be
 * repeated. The program variable is replaced at a restart, and the helpers read it at the time of
 * each call. The models and the temporary folder are shared by the walks and removed at the end.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DocumentNode } from '#shared/documents/index';
import type { Act } from '#shared/records/structure';
import { startModels } from '../support/models';
import { startForTest } from '../support/program';
import { createRandom } from '../support/seeded-random';
import { eventually } from '../support/waiting';
import { paragraph } from './scene';

/**
 * Seeds are separated by commas: "3,7" gives two seeds, and with the three kinds of text six
 * walks.
 */
const seeds = (process.env.WALKS ?? '1').split(',').map(Number);
/**
 * The ending of a step follows from its number modulo 3, so the default of three steps tries
 * Discard, a restart and Apply once.
 */
const steps = Number(process.env.STEPS ?? 3);

const folder = mkdtempSync(join(tmpdir(), 'tamberlyn-passages-'));
let models: Awaited<ReturnType<typeof startModels>>;
beforeAll(async () => {
  models = await startModels();
});
afterAll(async () => {
  await models.stop();
  rmSync(folder, { recursive: true, force: true });
});

const block = (type: string, id: string, ...content: DocumentNode[]) => ({ type, attrs: { id }, content });
const item = (id: string, ...content: DocumentNode[]) => block('listItem', id, ...content);
/**
 * Sentences consist of a capitalised word, a small word and a full stop, which is the pattern by
 * which a step finds its words. The first paragraph holds two sentences, so that a passage can
 * also begin or end inside a paragraph.
 */
const content: DocumentNode[] = [
  paragraph('Alpha one. Bravo two.', 'a'),
  block(
    'bulletList',
    'b',
    item('c', paragraph('Charlie three.', 'd')),
    item(
      'e',
      paragraph('Delta four.', 'f'),
      block(
        'bulletList',
        'g',
        item('h', paragraph('Echo five.', 'i')),
        item('j', paragraph('Foxtrot six.', 'k')),
      ),
    ),
  ),
  block('blockquote', 'l', paragraph('Golf seven.', 'm')),
  block('collapsible', 'n', paragraph('Hotel eight.', 'o')),
  paragraph('India nine.', 'p'),
];
/**
 * None of these answers contains a capitalised word followed by a small word and a full stop, so
 * new text is not taken for one of the words to select in a later step.
 */
const answers = [
  'New.',
  'New.\n\nNewer.',
  '- new\n- newer',
  '> new\n\nNewer.',
  'New:\n\n1. newer\n2. newest',
];

const document = { type: 'doc', content };

type Call = <Answer>(member: string, ...args: unknown[]) => Promise<Answer>;
/** The texts that can be rewritten. Each function writes one, and returns its id. */
const texts = {
  async scene(call: Call, novelId: string) {
    const [act] = await call<Act[]>('acts.getOutline', novelId);
    const { id } = act!.chapters![0]!.scenes![0]!;
    await call('scenes.update', id, { content: document });
    return id;
  },
  async note(call: Call, novelId: string) {
    return (await call<{ id: string }>('notes.create', { novelId, name: 'Ideas', content: document })).id;
  },
  async entry(call: Call, novelId: string) {
    // The description of an entry is passed as a JSON string, while scenes and notes take the
    // document itself.
    const entry = { novelId, name: 'Ann', type: 'character', description: JSON.stringify(document) };
    return (await call<{ id: string }>('loreEntries.create', entry)).id;
  },
};

test.each(seeds.flatMap((seed) => Object.entries(texts).map(([kind, write]) => ({ seed, kind, write }))))(
  'a rewritten passage of a $kind changes nothing beside it: walk $seed',
  async ({ seed, kind, write }) => {
    const { below, pick } = createRandom(seed);
    // The folder belongs to one walk but outlives a restart within it, so the restarted program
    // finds what the former one has stored.
    const dataDir = mkdtempSync(join(folder, kind));
    const start = async () => {
      const program = await startForTest({ scripted: false, dataDir });
      // The mouse works with window coordinates and nothing here scrolls to the words, so the
      // window is made high.
      await program.page.setViewport({ width: 1300, height: 1300 });
      await program.page.waitForFunction(() => location.hash.startsWith('#/novels'));
      return program;
    };
    let program = await start();
    const call: Call = async (member, ...args) => {
      const { data } = (await program.call(member, ...args)) as { data: never };
      return data;
    };
    const connection = await call<{ id: string }>('llmProviders.create', models.connection('ollama'));
    await call('llmProviders.test', connection.id);
    const novel = await call<{ id: string }>('novels.create', { title: 'The Weir' });
    const id = await write(call, novel.id);
    const member = `${{ scene: 'scenes', note: 'notes', entry: 'loreEntries' }[kind]}.getOne`;
    const text = kind === 'scene' ? '.scene-text .ProseMirror' : '[role=dialog] .ProseMirror';

    const open = async () => {
      const { page } = program;
      await program.go(`/novels/${novel.id}/manuscript/all`);
      await page.waitForSelector('.scene-text .ProseMirror');
      if (kind === 'scene') return;
      await page.locator(`aside [role=tab][aria-label="${kind === 'note' ? 'Note' : 'Lore'} Book"]`).click();
      await page.locator(`[data-stop="${id}"]`).click();
      await page.waitForSelector(text);
    };
    /** The lines of the text with the kinds of the blocks around them. */
    const shown = () =>
      program.page.$eval(text, (root) =>
        [...root.querySelectorAll('p')].map((line) => {
          const kinds: string[] = [];
          // Climbs from the line to the root and puts outer blocks first, so a line in a nested
          // list reads "LI LI Echo five.". UL is not among the kinds, but the items in it are.
          for (let block = line.parentElement!; block !== root; block = block.parentElement!)
            if (/^(LI|OL|BLOCKQUOTE|DETAILS)$/.test(block.tagName)) kinds.unshift(block.tagName);
          return [...kinds, line.textContent].join(' ');
        }),
      );
    const placeOf = (words: string) =>
      program.page.$eval(
        text,
        (root, searched) => {
          // The plain name document means the constant of this module to the type checker, so the
          // page's own document is reached through window.
          const walker = window.document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
          while (walker.nextNode()) {
            // The words must lie within one text node, and the first place where they occur
            // counts.
            const at = walker.currentNode.textContent!.indexOf(searched);
            if (at < 0) continue;
            const range = new Range();
            range.setStart(walker.currentNode, at);
            range.setEnd(walker.currentNode, at + searched.length);
            const { left, right, top, bottom } = range.getBoundingClientRect();
            return { left, right, y: (top + bottom) / 2 };
          }
          throw new Error(`"${searched}" is not there`);
        },
        words,
      );

    /** Selects words with the mouse, from the first letter of one to the last letter of another. */
    const select = async (first: string, last: string) => {
      const { mouse } = program.page;
      const [begin, end] = [await placeOf(first), await placeOf(last)];
      // A drag that begins in selected text would move this text.
      await mouse.click(end.right, end.y);
      // One pixel inside the first letter is still nearest to the position in front of it, so the
      // selection takes in the whole word.
      await mouse.move(begin.left + 1, begin.y);
      await mouse.down();
      await mouse.move(end.right, end.y);
      await mouse.up();
    };
    const panel = (button: string) =>
      program.page.locator(`[data-testid=scene-rewrite-panel] button::-p-text(${button})`);

    await open();
    for (let step = 0; step < steps; step += 1) {
      const before = await shown();
      const words = before.join(' ').match(/[A-Z][a-z]+(?= [a-z]+\.)/g)!;
      // Two words are needed as the ends of the selection and a third to type behind.
      if (words.length < 3) break;
      const from = below(words.length - 2);
      // The last word is kept out of the selection. If below(n) yields 0 to n - 1, nine words give
      // a start of 0 to 6; a start of 2 then gives an end of 3 to 7, and index 8 stays free for
      // typing.
      const [first, last] = [words[from]!, words[from + 1 + below(words.length - from - 2)]!];
      const answer = pick(answers);
      models.setting.play = () => ({ text: answer });
      const end = ['Discard', 'a restart', 'Apply'][step % 3]!;
      const told = `${first} to ${last} by ${JSON.stringify(answer)}, then ${end}`;

      await select(first, last);
      await program.page.keyboard.down('Alt');
      await program.page.keyboard.press('F10');
      await program.page.keyboard.up('Alt');
      await program.page.locator('[aria-label="Rewrite selected text"]:enabled').click();
      await program.page.locator('[role=menuitem]::-p-text(Make longer)').click();
      await panel('Apply').wait();
      // The writer goes on in the last line.
      const { right, y } = await placeOf(words.at(-1)!);
      await program.page.mouse.click(right, y);
      await program.page.keyboard.type('more');
      // In the replacement, $& stands for the word that was found, so "India nine." becomes
      // "Indiamore nine.".
      const typed = before.map((line) => line.replace(words.at(-1)!, '$&more'));
      if (end === 'a restart') {
        // The typed word has to be stored before the program stops, or its loss would look like a
        // fault of the restart.
        await eventually(async () =>
          expect(JSON.stringify(await call(member, id))).toContain(`${words.at(-1)}more`),
        );
        await program.stop();
        program = await start();
        await open();
      } else await panel(end).click();
      if (end !== 'Apply') {
        // Discard and a restart have the same outcome: the old passage is back, and the word typed
        // meanwhile stays.
        await eventually(async () => expect(await shown(), told).toEqual(typed));
        continue;
      }
      const lines = await shown();
      // Demands a small letter in each line. The kinds of blocks are written in capitals, so an
      // item that was left empty would read "LI " and fail.
      expect(lines, told).not.toContainEqual(expect.not.stringMatching(/[a-z]/));
      // Removes the kinds of the blocks, because an answer with a list may change these around the
      // passage, while the words outside must stay.
      const [whole, now] = [typed, lines].map((all) => all.join(' ').replace(/[A-Z]{2,} /g, ''));
      // For Bravo to Echo, the text before is "Alpha one. " and the text behind begins with "
      // five. Foxtrot". The text behind cannot be empty, as the last word is not selected; a slice
      // from -0 would return the whole string.
      const [textBefore, textBehind] = [whole!.split(first)[0]!, whole!.split(last)[1]!];
      expect([now!.slice(0, textBefore.length), now!.slice(-textBehind.length)], told).toEqual([
        textBefore,
        textBehind,
      ]);
      await program.page.focus(text);
      await program.page.keyboard.down('Control');
      await program.page.keyboard.press('z');
      await program.page.keyboard.up('Control');
      // One undo takes back the accepted rewrite but not the word typed below it. The next step
      // starts from this state.
      await eventually(async () => expect(await shown(), `${told}, then undo`).toEqual(typed));
    }
  },
);
