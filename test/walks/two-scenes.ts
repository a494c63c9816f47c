import { appendFileSync, cpSync, mkdtempSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { TiptapEditorHTMLElement } from '@tiptap/core';
import Sqlite from 'better-sqlite3';
import type { KeyInput } from 'puppeteer-core';
import { expect } from 'vitest';
import type { DocumentNode } from '#shared/documents/index';
import type { Prompt } from '#shared/records/prompts';
import type { SceneRevision } from '#shared/records/revisions';
import type { Act, Scene } from '#shared/records/structure';
import { eventually } from '../support/waiting';
import { call, models, program, start } from './program-with-models';

/** The model that writes the summaries. All others write prose. */
export const summaryModel = 'model-c';

/** The editors of the scenes. */
export const text = '.scene-text .ProseMirror';

export const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

const paragraph = (words: string): DocumentNode => ({
  type: 'paragraph',
  content: [{ type: 'text', text: words }],
});

/** The words of a document, with its blocks in brackets. */
const read = ({ type, text, content = [] }: DocumentNode): string =>
  text ?? `${type.replace(/^(doc|paragraph)$/, '')}[${content.map(read).join('')}]`;

/** The connection to the models, in a program in which nothing has happened yet: the history holds the changes of all novels. */
async function beginAnew() {
  const [connection] = await call<{ id: string }[]>('llmProviders.list');
  if (connection && !(await call<unknown[]>('undoHistory.list', {})).length) return connection.id;
  await program.stop();
  await start(mkdtempSync(join(dirname(program.dataDir), 'walk-')));
  const { id } = await call('llmProviders.create', models.connection('ollama'));
  await call('llmProviders.test', id);
  return id;
}

/**
 * Opens a novel of two scenes, whose summaries follow each accepted text of a model, and returns what random walks do there.
 * Undo ends at the texts that the scenes have now.
 */
export async function openTwoScenes(title: string) {
  const connectionId = await beginAnew();
  const { id: novelId } = await call('novels.create', { title });
  const prompts = await call<Prompt[]>('prompts.getList', { page: 1, perPage: 200 });
  const { id: promptId } = prompts.find(({ type }) => type === 'scene_summarization')!;
  await call('novelPreferences.save', {
    novelId,
    spellcheckSettings: { grammarCheckEnabled: true },
    autoSummarySettings: {
      mode: 'regenerate',
      regeneratePromptId: promptId,
      updatePromptId: promptId,
      model: { connectionId, modelId: summaryModel },
      includeRewriteApply: true,
    },
  });
  const [act] = await call<Act[]>('acts.getOutline', novelId);
  const chapter = act!.chapters![0]!;
  const sceneIds = [chapter.scenes![0]!.id, (await call('scenes.create', { chapterId: chapter.id })).id];
  const beat = (id: string, instruction: string, attrs = {}) => ({
    type: 'beat',
    attrs: { id, ...attrs },
    content: [paragraph(instruction)],
  });
  const contents = [
    [
      paragraph('She could of known.'),
      beat('one', 'Ann rows.'),
      paragraph('Nobody came.'),
      beat('two', 'Ann waits.', { model: { connectionId, modelId: 'model-b' } }),
      paragraph('It was late.'),
    ],
    [paragraph('He could of gone.'), paragraph('Morning came.')],
  ];
  const written = sceneIds.map((sceneId, index) => ({
    sceneId,
    content: { type: 'doc', content: contents[index] },
  }));
  for (const { sceneId, content } of written) await call('scenes.update', sceneId, { content });
  const database = new Sqlite(join(program.dataDir, 'app.db'));
  database.exec('delete from undo_history; delete from scene_revisions');
  database.close();
  for (const revision of written) await call('sceneRevisions.create', revision);

  const open = async () => {
    await program.page.setViewport({ width: 1300, height: 1800 });
    await program.go(`/novels/${novelId}/manuscript/all`);
    await program.page.waitForFunction(
      (selector) => document.querySelectorAll(selector).length === 2,
      {},
      text,
    );
  };
  /** The texts on the page. */
  const shown = async () =>
    (
      await program.page.$$eval(text, (all) =>
        all.map((element) => (element as TiptapEditorHTMLElement).editor!.getJSON() as DocumentNode),
      )
    ).map((document) => read(document));
  const storedScenes = () => Promise.all(sceneIds.map((id) => call<Scene>('scenes.getOne', id)));
  const stored = async () => (await storedScenes()).map(({ content }) => read(content as DocumentNode));
  /** The texts on the page, each behind the number of the scene's labels. */
  const look = async () => {
    const [act] = await call<Act[]>('acts.getOutline', novelId);
    const scenes = act!.chapters![0]!.scenes!;
    return (await shown()).map((text, index) => `${scenes[index]!.scenesLabels!.length} ${text}`);
  };
  /** Whether every text of a model is accepted. Then the program stores what the page shows, without a mark. */
  const isDecided = async () => {
    for (let tries = 0; tries < 60; tries += 1) {
      const contents = (await storedScenes()).map(({ content }) => content as DocumentNode);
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

  /** Waits until no model writes any more. The summary of a scene follows the text that was accepted there. */
  const untilIdle = async () => {
    await program.page.waitForSelector('[data-testid=app-state-indicator]:not([aria-label*=running])');
    await untilCalm();
  };

  const pressWithControl = async (key: KeyInput) => {
    await program.page.keyboard.down('Control');
    await program.page.keyboard.press(key);
    await program.page.keyboard.up('Control');
  };
  const enterText = async () => {
    if (!(await program.page.evaluate((selector) => document.activeElement?.matches(selector), text)))
      await program.page.focus(text);
  };
  /** The history asks before a change that is not in sight. Chooses the offered step. */
  const answerHistory = async () => {
    const { page } = program;
    if (!(await page.$('[role=menu]'))) return;
    const offered = await page.waitForSelector('[role=menuitem]:focus', { timeout: 1000 }).catch(() => null);
    await offered?.evaluate((item) => (item as HTMLElement).click());
    await untilCalm();
    // There may be nothing to choose.
    if (await page.$('[role=menu]')) await page.keyboard.press('Escape');
  };
  /** Undoes or redoes one step. */
  const step = async (key: 'y' | 'z') => {
    await enterText();
    await pressWithControl(key);
    await untilCalm();
    await answerHistory();
  };

  /** The steps so far, for the message of a failed check. */
  const steps: string[] = [];
  const tell = (step: string) => {
    steps.push(step);
    if (process.env.TELL) appendFileSync(process.env.TELL, `${step}\n`);
  };
  /** Undoes or redoes until nothing changes any more. Calls `see` with the texts after each change. */
  const goOn = async (key: 'y' | 'z', see: (texts: string[]) => void) => {
    for (let unchanged = 0; unchanged < 3; ) {
      const before = (await look()).join();
      await step(key);
      const now = await look();
      unchanged = now.join() === before ? unchanged + 1 : 0;
      if (unchanged) continue;
      tell(`${key === 'z' ? 'undo' : 'redo'}: ${now.join(' / ')}`);
      see(now);
    }
  };
  const summaries = async () => (await storedScenes()).map(({ summary }) => summary || '');

  await open();
  const atStart = await look();
  const typed: string[] = [];
  let wordCount = 0;
  /** Returns a word that no text has yet. */
  const word = (author: 'w' | 'm') => {
    wordCount += 1;
    return `${author}${10_000 + wordCount}`;
  };

  return {
    novelId,
    sceneIds,
    steps,
    tell,
    word,
    /**
     * Puts the caret behind one of the words, which may be those of a model's open text. `place` is a number from 0 to 1.
     * Returns the word.
     */
    enterWord: (place: number, isInOpenText = false) =>
      program.page.evaluate(
        (selector, isPending, part) => {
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
          const chosen = places[Math.floor(part * places.length)];
          if (!chosen) return undefined;
          chosen.field.focus();
          getSelection()!.collapse(chosen.node, chosen.end);
          chosen.node.parentElement!.scrollIntoView({ block: 'nearest' });
          return chosen.word;
        },
        text,
        isInOpenText,
        place,
      ),
    /** Types a new word behind the caret, and returns it. */
    async typeWord() {
      const added = word('w');
      typed.push(added);
      await program.page.keyboard.type(` ${added}`);
      return added;
    },
    shown,
    look,
    stored,
    isDecided,
    untilCalm,
    untilIdle,
    enterText,
    pressWithControl,
    step,
    /**
     * Undoes and redoes everything. That leads to the texts at the start and at the end, and each typed word is there again on
     * the way, or in a revision. Calls `see` with the texts after each step.
     */
    async undoAndRedoAll(see: (texts: string[]) => void = () => undefined) {
      const seen: string[] = [];
      const note = (texts: string[]) => {
        seen.push(...texts);
        see(texts);
      };
      await untilIdle();
      note(await look());
      // The end includes the last undone changes.
      await goOn('y', note);
      const atEnd = await look();
      const summariesAtEnd = await summaries();
      tell(`end: ${atEnd.join(' / ')}, summaries: ${summariesAtEnd.join(' / ')}`);
      for (const [key, expected, expectedSummaries] of [
        ['z', atStart, ['', '']],
        ['y', atEnd, summariesAtEnd],
      ] as const) {
        await goOn(key, note);
        expect(await look(), steps.join('\n')).toEqual(expected);
        const texts = await shown();
        await eventually(async () => expect(await stored(), steps.join('\n')).toEqual(texts));
        const present = await summaries();
        // An automatic summary waits until all frames are closed. If an undo does that, it comes back with its text.
        const isLate = (index: number) => key === 'y' && !expectedSummaries[index];
        expect(
          present.map((summary, index) => (isLate(index) ? '' : summary)),
          steps.join('\n'),
        ).toEqual(expectedSummaries);
      }
      const revisions = await Promise.all(
        sceneIds.map((sceneId) =>
          call<SceneRevision[]>('sceneRevisions.getList', { filter: { sceneId }, perPage: 200 }),
        ),
      );
      const kept = [...seen, JSON.stringify(revisions)].join();
      const lost = typed.filter((each) => !kept.includes(each));
      expect(lost, steps.join('\n')).toEqual([]);
    },
    /** The ways in which a writer leaves the page or loses it, and comes back. */
    interruptions: {
      async leave() {
        await program.go('/settings');
        await program.page.waitForSelector(text, { hidden: true });
        await open();
      },
      async reload() {
        const { page } = program;
        await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
        await open();
      },
      async restart() {
        await program.page.close({ runBeforeUnload: true });
        await program.program.ended;
        await program.stop();
        await start();
        await open();
      },
      /** Continues with a copy of the files, as after a power cut. */
      async kill() {
        // The last two seconds of typing may be lost in a kill.
        await pause(2500);
        const copy = mkdtempSync(join(dirname(program.dataDir), 'copy-'));
        // The browser may remove its temporary files meanwhile.
        cpSync(program.dataDir, copy, {
          recursive: true,
          filter: (path) => !path.includes('.org.chromium.'),
        });
        await program.stop();
        await start(copy);
        await open();
      },
    },
  };
}
