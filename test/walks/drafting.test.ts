import { cpSync, mkdtempSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { KeyInput } from 'puppeteer-core';
import { expect, test } from 'vitest';
import { floaterOverlay } from '#shared/channels/index';
import type { DocumentNode } from '#shared/documents/index';
import type { Act } from '#shared/records/structure';
import { sendToWindow } from '../../src/main/app/broadcast';
import { createRandom } from '../support/seeded-random';
import { eventually } from '../support/waiting';
import { call, models, program, start, startOnce } from './program-with-models';

/**
 * Random days: models write prose, dialogue and rewrites, the writer types in and beside them, and a chat tool changes
 * the same scene. Then the writer accepts or discards the text, leaves the page, or loses the page or the whole program.
 * `DAYS=1,2,3 ROUNDS=50` runs these days with 50 requests each.
 */
const days = (process.env.DAYS ?? '1').split(',').map(Number);
const rounds = Number(process.env.ROUNDS ?? 6);

startOnce();

const paragraph = (words: string): DocumentNode => ({
  type: 'paragraph',
  content: [{ type: 'text', text: words }],
});
const beat = (id: string) => ({ type: 'beat', attrs: { id }, content: [paragraph('Ann rows.')] });

/** Joins pieces of text, with bold text between asterisks. */
const withForm = (pieces: [words: string, isBold: boolean][]) =>
  pieces
    .map(([words, isBold]) => (isBold ? `*${words}*` : words))
    .join('')
    .replaceAll('**', '');

/** Finds the words of the writer and of models, each of which is unique. A word that was cut off does not count. */
const wordsIn = (lines: string[]): string[] => lines.join(' ').match(/\b[wm]\d{5}\b/g) ?? [];

/** Pending text with at least one word. */
const waiting = '.ProseMirror [data-ai-call][data-is-pending]:not([data-is-processing], [data-is-queued])';

test.each(days)(
  'all drafted and typed words are stored exactly once, whatever happens in between (day %i)',
  async (day) => {
    const { below, pick } = createRandom(day);
    const steps: string[] = [];
    let count = 0;
    const word = (author: 'w' | 'm') => {
      count += 1;
      return `${author}${10_000 + count}`;
    };
    const sentence = (author: 'w' | 'm', length = 4) =>
      `${Array.from({ length }, () => word(author)).join(' ')}.`;

    const { id: novelId } = await call<{ id: string }>('novels.create', { title: `Day ${day}` });
    const [act] = await call<Act[]>('acts.getOutline', novelId);
    const sceneId = act!.chapters![0]!.scenes![0]!.id;
    const [one, two, three] = [1, 2, 3].map(() => paragraph(sentence('w')));
    const content = [one, beat(`first of ${day}`), two, beat(`second of ${day}`), three];
    await call('scenes.update', sceneId, { content: { type: 'doc', content } });
    const speaker = { novelId, name: 'Ann', type: 'character' };
    const { id: sourceId } = await call<{ id: string }>('loreEntries.create', speaker);

    const text = `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;
    const open = async () => {
      await program.go(`/novels/${novelId}/manuscript/all`);
      await program.page.waitForSelector(text);
    };
    /** The paragraphs on the page, without the beats. */
    const shown = async () => {
      const lines = await program.page.$$eval(`${text} > p`, (all) =>
        all.map((line) => {
          const words = document.createTreeWalker(line, NodeFilter.SHOW_TEXT);
          const pieces: [string, boolean][] = [];
          while (words.nextNode()) {
            const { textContent, parentElement } = words.currentNode;
            pieces.push([textContent!, parentElement!.closest('strong') !== null]);
          }
          return pieces;
        }),
      );
      return lines.map(withForm);
    };
    const stored = async () => {
      const { content } = await call<{ content: DocumentNode }>('scenes.getOne', sceneId);
      const isBold = ({ marks = [] }: DocumentNode) => marks.some(({ type }) => type === 'bold');
      const lines = content.content!.filter(({ type }) => type === 'paragraph');
      return lines.map((line) => withForm((line.content ?? []).map((piece) => [piece.text!, isBold(piece)])));
    };
    const exported = async () => {
      const path = join(program.dataDir, 'novel.md');
      program.program.desktop.askWhereToSave = async () => path;
      await call('novelExport.exportNovel', { novelId, format: 'markdown' });
      return readFileSync(path, 'utf8');
    };

    const pressWithControl = async (key: KeyInput) => {
      await program.page.keyboard.down('Control');
      await program.page.keyboard.press(key);
      await program.page.keyboard.up('Control');
    };
    const putCaretBehind = async (wordBefore: string) => {
      await program.page.focus(text);
      await program.page.evaluate(
        (selector, searched) => {
          const texts = document.createTreeWalker(document.querySelector(selector)!, NodeFilter.SHOW_TEXT);
          while (texts.nextNode()) {
            const found = new RegExp(`\\b${searched}\\b`).exec(texts.currentNode.textContent!);
            if (!found) continue;
            texts.currentNode.parentElement!.scrollIntoView({ block: 'center' });
            return getSelection()!.collapse(texts.currentNode, found.index + searched.length);
          }
        },
        text,
        wordBefore,
      );
    };
    /** Moves to the end of the paragraph. The End key would stop where a long line is wrapped. */
    const goToEndOfLine = (alter: 'move' | 'extend') =>
      program.page.evaluate((way) => getSelection()!.modify(way, 'forward', 'paragraphboundary'), alter);
    /** Types a word, which may be bold, and returns it. */
    const typeBehind = async (wordBefore: string, where: 'there' | 'at the end of its line' = 'there') => {
      const added = word('w');
      steps.push(`types ${added} behind ${wordBefore}, ${where}`);
      await putCaretBehind(wordBefore);
      if (where !== 'there') await goToEndOfLine('move');
      const isBold = below(3) === 0;
      if (isBold) await pressWithControl('b');
      await program.page.keyboard.type(` ${added}`);
      if (isBold) await pressWithControl('b');
      return added;
    };
    /** Adds a line to the scene and replaces a word of the pending text, as a chat tool does. Returns the line. */
    const changeElsewhere = async (pendingWord = '') => {
      const line = sentence('w');
      const newWord = word('m');
      steps.push(`somebody else adds a line, and replaces ${pendingWord} by ${newWord}`);
      // While a model writes, a busy page may always have something to save.
      const present = wordsIn(await shown());
      await eventually(async () => expect(wordsIn(await stored())).toEqual(expect.arrayContaining(present)));
      const { content } = await call<{ content: DocumentNode }>('scenes.getOne', sceneId);
      const before = JSON.stringify(content);
      const changed = JSON.parse(pendingWord ? before.replace(pendingWord, newWord) : before);
      changed.content.push(paragraph(line));
      await call('scenes.update', sceneId, { content: changed });
      await program.page.evaluate(() =>
        window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')),
      );
      await eventually(async () => expect(await shown(), steps.slice(-8).join()).toContain(line));
      if (pendingWord && before.includes(pendingWord))
        expect((await shown()).join(), steps.slice(-8).join()).toContain(newWord);
      return line;
    };
    const click = async (selector: string) => {
      const button = await program.page.waitForSelector(selector);
      await button!.evaluate((element) => element.scrollIntoView({ block: 'center' }));
      await button!.click();
    };
    /** Clicks a button of the pending text. Those of a line of dialogue are only shown while the line is visible. */
    const decide = async (name: string) => {
      await program.page.$eval(waiting, (words) => words.scrollIntoView({ block: 'center' }));
      await program.page.locator(`button:enabled::-p-text(${name})`).click();
    };

    const ask = {
      async prose() {
        const chosen = `[data-id="${pick(['first', 'second'])} of ${day}"]`;
        // Far from the screen, a beat has no buttons.
        await program.page.$eval(chosen, (element) => element.scrollIntoView({ block: 'center' }));
        await click(`${chosen} button::-p-text(General Prose)`);
      },
      async 'a line'() {
        await putCaretBehind(pick(wordsIn(await shown())));
        sendToWindow(program.program.windows.main, floaterOverlay.onDialogueRequest, { sourceId });
      },
      async 'a rewriting'() {
        const firstWord = pick((await shown()).flatMap((line) => wordsIn([line]).slice(0, -1)));
        const selectToEndOfLine = async () => {
          await putCaretBehind(firstWord);
          await goToEndOfLine('extend');
        };
        await selectToEndOfLine();
        const button = program.page.locator('[aria-label="Rewrite selected text"]:enabled');
        await button.wait();
        // Right after the start, the toolbar got its place before it had this button, which may be outside the window.
        await selectToEndOfLine();
        await button.click();
        await program.page.locator('[role=menuitem]::-p-text(Make longer)').click();
      },
    };
    const interruptions = {
      async 'goes elsewhere'() {
        await program.go(pick(['/settings', `/novels/${novelId}/storyboard`, '/novels']));
        await program.page.waitForSelector(text, { hidden: true });
      },
      async 'loads the page anew'() {
        const { page } = program;
        await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
        await page.waitForSelector('#main-content');
      },
      async 'closes the program'() {
        await program.stop();
        await start();
      },
      /** Continues with a copy of the files, as after a power cut. */
      async 'loses the program'() {
        const copy = mkdtempSync(join(dirname(program.dataDir), 'copy-'));
        // The browser may remove its temporary files meanwhile.
        cpSync(program.dataDir, copy, {
          recursive: true,
          filter: (path) => !path.includes('.org.chromium.'),
        });
        await program.stop();
        await start(copy);
      },
    };

    await open();
    for (let round = 0; round < rounds; round += 1) {
      const before = await shown();
      const textKind = pick(['prose', 'prose', 'a line', 'a rewriting'] as const);
      const isWhole = below(3) > 0;
      steps.push(`asks for ${textKind}${isWhole ? '' : ' that takes long'}`);
      models.setting.pace = isWhole ? 2 : 150;
      models.setting.play = () => {
        const paragraphs = [1, 2].map(() => sentence('m', isWhole ? 12 : 100));
        return { text: paragraphs.join('\n\n') };
      };
      await ask[textKind]();
      await program.page.waitForSelector(waiting);
      if (isWhole) await program.page.waitForSelector('button::-p-text(Apply)');

      const linesBefore = await shown();
      const ownWords = wordsIn(linesBefore.filter((line) => before.includes(line)));
      const written = async () =>
        wordsIn(await shown()).filter((each) => each.startsWith('m') && !wordsIn(before).includes(each));
      // A text that has just begun may not have a whole word yet.
      const hasWords = (await written()).length > 1;
      const isAtEdge = hasWords && below(4) === 0;
      const beside = isAtEdge ? [await typeBehind((await written()).at(-1)!, 'at the end of its line')] : [];
      if (ownWords.length && below(2)) beside.push(await typeBehind(pick(ownWords)));
      const inside = hasWords && below(2) ? [await typeBehind((await written())[0]!)] : [];
      // A rewriting that the writer has edited counts as accepted when the scene changes elsewhere.
      if (textKind !== 'a rewriting' && below(3) === 0)
        before.push(await changeElsewhere((await written())[1]));
      const atLast = await shown();

      /** Expects the old text, with the words that the writer has typed beside that of the model. */
      const isBack = async () => {
        const lines = await shown();
        expect(
          wordsIn(lines)
            .filter((each) => beside.includes(each))
            .toSorted(),
          `${steps.slice(-8)} ${lines.join('|')}`,
        ).toEqual(beside.toSorted());
        const others = lines.map((line) =>
          beside.reduce((rest, each) => rest.replace(new RegExp(`\\* ${each}\\*| ${each}\\b`), ''), line),
        );
        // A line that the writer has continued inside the model's text keeps its own paragraph.
        expect(isAtEdge ? others.join('') : others, steps.slice(-8).join()).toEqual(
          isAtEdge ? before.join('') : before,
        );
      };
      const isAsItWas = async () => expect(await shown(), steps.slice(-8).join()).toEqual(atLast);

      if (below(3) === 0) {
        // An undo would first take back what the writer has typed inside the text.
        const decision = pick(['Discard', 'Apply', inside.length ? 'Apply' : 'Apply and undo']);
        steps.push(decision);
        if (!isWhole) await decide('Stop');
        await decide(decision.split(' ')[0]!);
        if (decision === 'Apply and undo') {
          await program.page.focus(text);
          await pressWithControl('z');
        }
        if (decision !== 'Apply') await eventually(isBack);
        else if (isWhole) await isAsItWas();
      } else {
        const interruption = pick(Object.keys(interruptions) as (keyof typeof interruptions)[]);
        steps.push(interruption);
        const isKept = textKind !== 'a rewriting' || inside.length > 0;
        // A power cut may lose the last two seconds, so this waits for the save.
        if (interruption === 'loses the program')
          await eventually(async () => {
            const saved = await stored();
            expect(wordsIn(saved)).toEqual(expect.arrayContaining(beside));
            if (isWhole && isKept) expect(saved).toEqual(atLast);
          });
        await interruptions[interruption]();
        await open();
        if (!isKept) await isBack();
        else if (isWhole) await isAsItWas();
      }

      const lines = await shown();
      const words = wordsIn(lines);
      expect(new Set(words).size, steps.slice(-8).join()).toBe(words.length);
      await eventually(async () => expect(await stored(), steps.slice(-8).join()).toEqual(lines));
      const file = await exported();
      expect(wordsIn([file]), `${steps.slice(-8)} ${file} ${lines.join('|')}`).toEqual(words);
      // No text is pending any more.
      await eventually(async () =>
        expect(JSON.stringify(await call('scenes.getOne', sceneId))).not.toContain('aiInteraction'),
      );
    }
  },
  rounds * 20_000,
);
