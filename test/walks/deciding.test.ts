import { appendFileSync, cpSync, mkdtempSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TiptapEditorHTMLElement } from '@tiptap/core';
import Sqlite from 'better-sqlite3';
import { expect, test } from 'vitest';
import { floaterOverlay } from '#shared/channels/index';
import type { DocumentNode } from '#shared/documents/index';
import type { SceneRevision } from '#shared/records/revisions';
import type { Act, Scene } from '#shared/records/structure';
import { sendToWindow } from '../../src/main/app/broadcast';
import type { Asked } from '../support/models';
import { createRandom } from '../support/seeded-random';
import { eventually } from '../support/waiting';
import { call, models, program, start, startOnce } from './program-with-models';

/**
 * Random decisions about the texts of models, in and beside which the writer types, while a chat, drags and corrections
 * change the same scenes, and the page or the program may be lost. Then everything is undone and redone. That leads back to
 * the text at the start and at the end, and no typed word may be lost.
 *
 * `WALKS=1,2,3 STEPS=60` takes these ways with 60 steps each. `LEAVE_OUT=4,7` leaves out two steps while the others stay the
 * same, which helps to find the shortest way to a fault. `TELL=steps.txt` writes each step to a file as it is taken.
 */
const seeds = (process.env.WALKS ?? '1').split(',').map(Number);
const stepCount = Number(process.env.STEPS ?? 12);
const leftOut = (process.env.LEAVE_OUT ?? '').split(',').filter(Boolean).map(Number);

startOnce();

const paragraph = (words: string): DocumentNode => ({
  type: 'paragraph',
  content: [{ type: 'text', text: words }],
});

/** The words of a document, with its blocks in brackets. */
const read = ({ type, text, content = [] }: DocumentNode): string =>
  text ?? `${type.replace(/^(doc|paragraph)$/, '')}[${content.map(read).join('')}]`;

const ownWordsIn = (text: string): string[] => text.match(/\bw\d{5}\b/g) ?? [];

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

test.each(seeds)(
  'undo and redo of everything lead to the start and to the end, and no typed word is lost (seed %i)',
  async (seed) => {
    // Each step has its own numbers, so that it does not depend on how quick the program was in the steps before.
    let random = createRandom(seed);
    const below = (count: number) => random.below(count);
    const pick = <Item>(items: readonly Item[]) => random.pick(items);
    const done: string[] = [];
    const tell = (step: string) => {
      done.push(step);
      if (process.env.TELL) appendFileSync(process.env.TELL, `${step}\n`);
    };
    const typed: string[] = [];
    let wordCount = 0;
    /** Returns a word that no text has yet. */
    const word = (author: 'w' | 'm') => {
      wordCount += 1;
      return `${author}${10_000 + wordCount}`;
    };

    // The history holds the changes of all novels, so each walk has a program of its own.
    await program.stop();
    await start(mkdtempSync(join(dirname(program.dataDir), 'walk-')));
    const { id: connectionId } = await call('llmProviders.create', models.connection('ollama'));
    await call('llmProviders.test', connectionId);
    const { id: novelId } = await call('novels.create', { title: `Way ${seed}` });
    await call('novelPreferences.save', { novelId, spellcheckSettings: { grammarCheckEnabled: true } });
    const { id: sourceId } = await call('loreEntries.create', { novelId, name: 'Ann', type: 'character' });
    const [act] = await call<Act[]>('acts.getOutline', novelId);
    const chapter = act!.chapters![0]!;
    const sceneIds = [chapter.scenes![0]!.id, (await call('scenes.create', { chapterId: chapter.id })).id];
    const beat = (id: string, attrs = {}) => ({
      type: 'beat',
      attrs: { id, ...attrs },
      content: [paragraph('Ann rows.')],
    });
    const contents = [
      [
        paragraph('She could of known.'),
        beat('one'),
        paragraph('Nobody came.'),
        beat('two', { model: { connectionId, modelId: 'model-b' } }),
        paragraph('It was late.'),
      ],
      [paragraph('He could of gone.'), paragraph('Morning came.')],
    ];
    const written = sceneIds.map((sceneId, index) => ({
      sceneId,
      content: { type: 'doc', content: contents[index] },
    }));
    for (const { sceneId, content } of written) await call('scenes.update', sceneId, { content });
    // Undo ends at the start of the walk.
    const database = new Sqlite(join(program.dataDir, 'app.db'));
    database.exec('delete from undo_history; delete from scene_revisions');
    database.close();
    for (const revision of written) await call('sceneRevisions.create', revision);

    const text = '.scene-text .ProseMirror';
    const open = async () => {
      await program.page.setViewport({ width: 1300, height: 1800 });
      await program.go(`/novels/${novelId}/manuscript/all`);
      await program.page.waitForFunction(
        (selector) => document.querySelectorAll(selector).length === 2,
        {},
        text,
      );
    };
    const shown = async () =>
      (
        await program.page.$$eval(text, (all) =>
          all.map((element) => (element as TiptapEditorHTMLElement).editor!.getJSON() as DocumentNode),
        )
      ).map((document) => read(document));
    const storedContents = async () =>
      (await Promise.all(sceneIds.map((id) => call<Scene>('scenes.getOne', id)))).map(
        ({ content }) => content as DocumentNode,
      );
    const stored = async () => (await storedContents()).map(read);
    /** Whether every text of a model is accepted. Then the program stores what the page shows, without a mark. */
    const isDecided = async () => {
      for (let tries = 0; tries < 60; tries += 1) {
        const contents = await storedContents();
        const isSame = contents.map(read).join() === (await shown()).join();
        if (isSame) return !JSON.stringify(contents).includes('aiInteraction');
        await pause(50);
      }
      return false;
    };

    /** Waits until the page has all answers, and its texts stay the same. */
    const untilCalm = async () => {
      let [last, since] = ['', Date.now()];
      while (Date.now() - since < 150) {
        await program.page.waitForFunction('!isAnswerDue()', { polling: 20 });
        const now = (await shown()).join();
        if (now !== last) [last, since] = [now, Date.now()];
        await pause(20);
      }
    };
    const pressWithControl = async (key: 'y' | 'z') => {
      await program.page.keyboard.down('Control');
      await program.page.keyboard.press(key);
      await program.page.keyboard.up('Control');
    };
    const directions = { z: 'undo', y: 'redo' } as const;
    /** Undoes or redoes one step. */
    const step = async (key: 'y' | 'z') => {
      if (!(await program.page.evaluate((selector) => document.activeElement?.matches(selector), text)))
        await program.page.focus(text);
      await pressWithControl(key);
      await untilCalm();
      // The history asks before a change that is not in sight.
      await (await program.page.$('[role=menuitem]:focus'))?.press('Enter');
      await untilCalm();
      await program.page.keyboard.press('Escape');
    };

    /** Puts the caret behind a random word, which may be one of a model. Returns the word. */
    const enterSomewhere = (isInModelsText: boolean) =>
      program.page.evaluate(
        (selector, isPending, chance) => {
          const places = [...document.querySelectorAll(selector)].flatMap((field) => {
            const texts = document.createTreeWalker(field, NodeFilter.SHOW_TEXT);
            const found: { node: Node; end: number; word: string; field: HTMLElement }[] = [];
            while (texts.nextNode()) {
              const node = texts.currentNode;
              if (!node.parentElement!.isContentEditable) continue;
              if (isPending && !node.parentElement!.closest('[data-ai-call]')) continue;
              for (const { 0: word, index } of node.textContent!.matchAll(/(?<![\w.])[a-z.]+(?!\w)/gi))
                found.push({ node, end: index + word.length, word, field: field as HTMLElement });
            }
            return found;
          });
          const place = places[Math.floor(chance * places.length)];
          if (!place) return undefined;
          place.field.focus();
          getSelection()!.collapse(place.node, place.end);
          place.node.parentElement!.scrollIntoView({ block: 'nearest' });
          return place.word;
        },
        text,
        isInModelsText,
        below(1000) / 1000,
      );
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

    /** The tool that the model of the chat calls after it has read the scenes. */
    let changeByChat: (scenes: { id: string; manuscript: string }[]) => { name: string; arguments: object };
    models.setting.play = ({ messages, tools }: Asked) => {
      if (!tools.length) {
        const line = () => `The river ${word('m')} rose. They could of ${word('m')}.`;
        return { text: Array.from({ length: models.setting.pace > 9 ? 6 : 2 }, line).join('\n\n') };
      }
      const results = messages.filter(({ role }) => role === 'tool');
      if (!results.length) return { calls: [{ name: 'get_scenes', arguments: { ids: sceneIds } }] };
      if (results.length > 1) return { text: 'Done.' };
      return { calls: [changeByChat(JSON.parse(results[0]!.content).scenes)] };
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
        if (!word) return;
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
        const added = word('w');
        typed.push(added);
        const key = pick([undefined, undefined, undefined, 'Enter', 'Backspace'] as const);
        tell(`types ${key ?? ''} ${added} behind ${place}`);
        if (key) await program.page.keyboard.press(key);
        await program.page.keyboard.type(` ${added}`);
      },
      async remove() {
        const word = await enterSomewhere(below(2) > 0);
        if (!word) return;
        tell(`removes the line until ${word}`);
        await program.page.evaluate(() => getSelection()!.modify('extend', 'backward', 'paragraphboundary'));
        await program.page.keyboard.press('Delete');
      },
      decide: () => clickAny('Apply', 'Discard', 'Retry', 'Stop'),
      async chat() {
        const line = `Chat ${done.length}.`;
        const isBeat = below(2) > 0;
        changeByChat = ([scene]) =>
          isBeat
            ? {
                name: 'create_scene_beats',
                arguments: { sceneId: scene!.id, beats: [{ instruction: line }] },
              }
            : {
                name: 'update_scene',
                arguments: { id: scene!.id, contentText: `${scene!.manuscript}\n\n${line}` },
              };
        tell(`a chat adds ${isBeat ? 'a beat' : 'a paragraph'}`);
        const { conversation, branch } = await call<{ conversation: { id: string }; branch: { id: string } }>(
          'chat.createConversation',
          { novelId },
        );
        const request = { conversationId: conversation.id, branchId: branch.id, text: 'Go on.' };
        const error = await program.page.evaluate(
          (question) =>
            new Promise((resolve) => {
              const { chat } = window as unknown as { chat: { sendMessage: (...args: unknown[]) => void } };
              chat.sendMessage(question, {
                onData() {},
                onComplete: () => resolve(undefined),
                onError: (reason: unknown) => resolve(String(reason)),
              });
            }),
          request,
        );
        expect(error).toBeUndefined();
        await eventually(async () => expect((await stored()).join()).toContain(line));
      },
      async undo() {
        const isComparable = await isDecided();
        const count = 1 + below(4);
        const { length: stepsLeft } = await call<unknown[]>('undoHistory.list', { novelId });
        const before = (await shown()).join('\n');
        tell(`undoes and redoes ${count}`);
        for (let left = count; left; left -= 1) await step('z');
        for (let left = count; left && (await shown()).join('\n') !== before; left -= 1) await step('y');
        const after = (await shown()).join('\n');
        if (isComparable) expect(after, done.join('\n')).toBe(before);
        // A model may have written on, but the writer's words are there again, in their order.
        else if (stepsLeft >= count) {
          const present = ownWordsIn(after);
          const expected = ownWordsIn(before);
          expect(
            present.filter((each) => expected.includes(each)),
            done.join('\n'),
          ).toEqual(expected);
        }
      },
      async undoOnly() {
        const count = 1 + below(3);
        tell(`undoes ${count}`);
        for (let left = count; left; left -= 1) await step('z');
      },
      async correct() {
        const mark = await program.page.$('.scene-text .grammar-check-finding');
        if (!mark) return;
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
        if (await program.page.$('button::-p-text(Stop)')) return;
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
      async leave() {
        tell('leaves');
        await program.go('/settings');
        await program.page.waitForSelector(text, { hidden: true });
        await open();
      },
      async reload() {
        tell('loads the page anew');
        const { page } = program;
        await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
        await open();
      },
      async restart() {
        tell('restarts');
        await program.stop();
        await start();
        await open();
      },
      /** Continues with a copy of the files, as after a power cut. */
      async kill() {
        tell('loses the program');
        // The last two seconds of typing may be lost in a kill.
        await pause(2500);
        const copy = mkdtempSync(join(dirname(program.dataDir), 'copy-'));
        cpSync(program.dataDir, copy, { recursive: true });
        await program.stop();
        await start(copy);
        await open();
      },
    };
    const often = [
      ...(['type', 'type', 'type', 'decide', 'decide', 'write', 'rewrite'] as const),
      ...(['remove', 'line', 'rewriteScene', 'chat', 'drag', 'correct', 'undo', 'undoOnly'] as const),
    ];
    const rarely = ['leave', 'reload', 'restart', 'kill'] as const;
    /** Most walks end with words in a text whose frame is still open. */
    const atLast = ['rewrite', 'type', 'type'] as const;

    await open();
    const atStart = await shown();
    for (let count = 0; count < stepCount; count += 1) {
      if (leftOut.includes(count)) continue;
      random = createRandom(seed * 1000 + count);
      models.setting.pace = pick([2, 60]);
      const next = below(10) ? pick(often) : pick(rarely);
      await acts[atLast[count - stepCount + atLast.length] ?? next]();
      await pause(below(600));
      const texts = (await shown()).join(' / ');
      tell(`  ${count}: ${texts}`);
      const words = texts.match(/\b[mw]\d{5}\b/g) ?? [];
      expect(words.toSorted(), done.join('\n')).toEqual([...new Set(words)].toSorted());
    }
    if (below(3) === 0) await acts.leave();
    // The frames of texts that the writer has changed stay open.
    else if (!(await isDecided())) while (await clickAny('Apply', 'Discard', 'Stop')) await untilCalm();
    await untilCalm();
    const seen: string[] = [];
    /** Undoes or redoes until nothing changes any more. */
    const goOn = async (key: 'y' | 'z') => {
      for (let unchanged = 0; unchanged < 3; ) {
        const before = (await shown()).join();
        await step(key);
        const now = await shown();
        unchanged = now.join() === before ? unchanged + 1 : 0;
        if (!unchanged) tell(`${directions[key]}: ${now.join(' / ')}`);
        seen.push(...now);
      }
    };
    // The end includes the last undone changes.
    await goOn('y');
    const atEnd = await shown();
    const steps = () => done.join('\n');
    await eventually(async () => expect(await stored(), steps()).toEqual(atEnd));
    tell(`end: ${atEnd.join(' / ')}`);
    for (const [key, expected] of [
      ['z', atStart],
      ['y', atEnd],
    ] as const) {
      await goOn(key);
      expect(await shown(), steps()).toEqual(expected);
      await eventually(async () => expect(await stored(), steps()).toEqual(expected));
    }
    const revisions = await Promise.all(
      sceneIds.map((sceneId) =>
        call<SceneRevision[]>('sceneRevisions.getList', { filter: { sceneId }, perPage: 200 }),
      ),
    );
    const kept = [...seen, JSON.stringify(revisions)].join();
    expect(
      typed.filter((word) => !kept.includes(word)),
      steps(),
    ).toEqual([]);
  },
  stepCount * 60_000,
);
