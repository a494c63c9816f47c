/*
 * Drives the program in a browser page through random but repeatable walks, and checks what undo
 * and redo do to the texts. Every seed in `WALKS` runs each of the three tests once, and `STEPS`
 * sets the number of rounds. The first test mixes typing with undo, page changes and another
 * author's edits, the second checks where the caret stands after redo, and the third records the
 * states of a story and retraces them. Each walk logs its actions in `done`, which is printed when
 * a check fails. Comparisons wait or are retried, because the page may still be busy when a key
 * press returns.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'puppeteer-core';
import { afterAll, expect, onTestFinished, test } from 'vitest';
import { docToPlainText, type EditorDocument } from '#shared/documents/index';
import type { SceneRevision } from '#shared/records/revisions';
import type { Act, Scene } from '#shared/records/structure';
import { paragraphs, putCaretAfter, writeNovel } from '../manuscript/novel';
import { isForStory, listControls, pressControl } from '../support/controls';
import { startForTest } from '../support/program';
import { createRandom } from '../support/seeded-random';
import { eventually } from '../support/waiting';
import { openStory } from '../support/whole-story';

/**
 * The tests share this folder, so a program that is stopped and opened again finds its novels. It
 * must therefore stay until the last test has ended. Each walk writes a novel of its own, which
 * keeps the walks apart.
 */
const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-reach-'));
afterAll(() => rmSync(dataDir, { recursive: true, force: true }));

async function openProgram() {
  const program = await startForTest({ scripted: false, dataDir });
  await program.page.setViewport({ width: 1300, height: 800 });
  await program.page.waitForFunction(() => location.hash.startsWith('#/novels'));
  return program;
}

const textIn = (sceneId: string) => `[data-scene-id="${sceneId}"] .scene-text .ProseMirror`;
/**
 * Trimmed like the stored text of the first test, so that spaces at the ends make no difference
 * when the two are compared.
 */
const shown = (page: Page, sceneId: string) => page.$eval(textIn(sceneId), (text) => text.textContent.trim());

async function pressWithControl(page: Page, letter: 'v' | 'x' | 'y' | 'z') {
  await page.keyboard.down('Control');
  await page.keyboard.press(letter);
  await page.keyboard.up('Control');
}

/** Waits until the page has received all keys. While an undo waits for late answers, later keys wait for it. */
async function untilKeysArrive(page: Page) {
  // The key goes the same way as the letters before it. Once the page has seen it, the earlier
  // keys have been delivered too.
  const unusedKey = 'F9';
  const awaited = await page.evaluateHandle((awaitedKey) => {
    const hasArrived = new Promise<void>((resolve) => {
      window.addEventListener('keydown', ({ key }) => key === awaitedKey && resolve());
    });
    // The promise is wrapped in an object, because `evaluateHandle` awaits a promise that is
    // returned directly. It would then wait for a key that is pressed only afterwards. The
    // listener has to be in place before the press, or the key could be missed.
    return { hasArrived };
  }, unusedKey);
  await page.keyboard.press(unusedKey);
  await awaited.evaluate(({ hasArrived }) => hasArrived);
}

test.each((process.env.WALKS ?? '1').split(','))(
  'a writer who types, undoes, leaves and comes back loses nothing: walk %s',
  async (seed) => {
    const { below, pick } = createRandom(Number(seed));
    // A restart replaces the program, so the helpers below read `program` and its page anew on
    // each call and must not keep them.
    let program = await openProgram();
    const { data: novel } = (await program.call('novels.create', { title: 'The Weir' })) as {
      data: { id: string };
    };
    const { data: acts } = (await program.call('acts.getOutline', novel.id)) as { data: Act[] };
    const scene = acts[0]!.chapters![0]!.scenes![0]!.id;
    const stored = async () => {
      const { data } = (await program.call('scenes.getOne', scene)) as { data: Scene };
      return docToPlainText(data.content as EditorDocument).trim();
    };
    const text = () => shown(program.page, scene);
    // The keys have to arrive first. Otherwise the stored text could equal a page that has yet to
    // receive the last letters, and the check would pass too early.
    const isSaved = async () => {
      await untilKeysArrive(program.page);
      await eventually(async () => expect(await stored()).toBe(await text()));
    };

    // Changes only the hash, so the route changes without loading the document again.
    const go = (place: string) =>
      program.page.evaluate((hash) => {
        location.hash = hash;
      }, `#/novels/${novel.id}/${place}`);
    // Leaves the caret at the end of its line. An open menu is closed before the focus is set, as
    // it would otherwise receive the keys meant for the text.
    const enter = async () => {
      await go(`manuscript/all/${scene}`);
      await program.page.waitForSelector(textIn(scene));
      await closeMenu();
      await program.page.focus(textIn(scene));
      await program.page.keyboard.press('End');
    };
    const leave = async () => {
      await go('storyboard');
      await program.page.waitForSelector(textIn(scene), { hidden: true });
    };
    /** The undo key opens the menu of the whole history when nothing is left to undo in the scene. */
    const closeMenu = async () => {
      while (await program.page.$('[role="menu"]')) await program.page.keyboard.press('Escape');
    };
    // The names are also the values of `way` in `thereAndBack`. The random choice there is between
    // `stay` and `storyboard`; `restart` is left to the end of the walk.
    const comeBack = {
      stay: async () => {},
      async storyboard() {
        await leave();
        await enter();
      },
      async restart() {
        await program.stop();
        program = await openProgram();
        await enter();
      },
    };

    // Counts the words of the writer (`w`, `v`) and of the other author (`o`) together, so no
    // number is used twice in a walk.
    let words = 0;
    const done: string[] = [];
    /** Texts that were undone or replaced by another author. The history of the scene keeps them. */
    const replacedTexts = new Set<string>();
    const type = async () => {
      // Two of the six entries are `undefined`: then the word is typed where the caret stands. The
      // other keys first delete something or move the caret, so words also land inside earlier
      // text.
      const key = pick([undefined, undefined, 'Backspace', 'Delete', 'ArrowLeft', 'Home'] as const);
      if (key) await program.page.keyboard.press(key);
      words += 1;
      await program.page.keyboard.type(` w${words}`);
    };
    const actions = {
      type,
      async pause() {
        await isSaved();
      },
      storyboard: comeBack.storyboard,
      async undoAndType() {
        const before = await text();
        await pressWithControl(program.page, 'z');
        await pressWithControl(program.page, 'z');
        await untilKeysArrive(program.page);
        // Typing after an undo gives up the redo, so the text from before must turn up among the
        // versions at the end. If the undos changed nothing, there is no such text to look for.
        if ((await text()) !== before) replacedTexts.add(before);
        words += 1;
        const word = `v${words}`;
        await program.page.keyboard.type(word);
        await eventually(async () => expect(await text()).toContain(word));
      },
      // Undoes one to five steps, comes back in the given way and redoes as many. The text must
      // then be the same as before, even if the page or the program was left in between.
      async thereAndBack(way: keyof typeof comeBack = pick(['stay', 'stay', 'storyboard'])) {
        const before = await text();
        const steps = 1 + below(5);
        for (let step = 0; step < steps; step += 1) await pressWithControl(program.page, 'z');
        done.push(`${steps} ${way}`);
        if (way !== 'stay') await isSaved();
        // An undo with nothing left opens the history menu. With `stay` nothing else would close
        // it, and the redo keys would go to the menu instead of the text.
        await closeMenu();
        await comeBack[way]();
        for (let step = 0; step < steps; step += 1) await pressWithControl(program.page, 'y');
        await untilKeysArrive(program.page);
        await eventually(async () => expect(await text()).toBe(before));
        await closeMenu();
      },
      async other() {
        // The writer's text must be stored before it is overwritten. Only then is the text noted
        // in `replacedTexts` the one that the other author really replaces.
        await isSaved();
        replacedTexts.add(await text());
        words += 1;
        const content = {
          type: 'doc',
          content: [{ type: 'paragraph', content: [{ type: 'text', text: `o${words}` }] }],
        };
        await program.call('scenes.update', scene, { content });
        // The call above bypasses the editor, so the page is told of the change by an event. The
        // walk goes on once the new text is shown, so that later keys act on it.
        await program.page.evaluate(() =>
          window.dispatchEvent(new CustomEvent('tamberlyn:novelStructureChanged')),
        );
        await eventually(async () => expect(await text()).toBe(`o${words}`));
      },
    };

    try {
      await enter();
      for (let count = 0; count < Number(process.env.STEPS ?? 18); count += 1) {
        // Of the nine entries four are `type`: the three extra ones and its own key in `actions`.
        // The writer thus has something to undo in most rounds.
        const name = pick(['type', 'type', 'type', ...Object.keys(actions)]) as keyof typeof actions;
        done.push(name);
        await actions[name]();
      }
      await actions.thereAndBack('restart');
      await leave();
      const { data: versions } = (await program.call('sceneRevisions.getList', {
        filter: { sceneId: scene },
        perPage: 200,
      })) as { data: SceneRevision[] };
      const kept = versions.map(({ contentText }) => contentText.trim());
      // A new scene has no version of its empty text.
      expect(kept).toEqual(expect.arrayContaining([...replacedTexts].filter(Boolean)));
    } catch (error) {
      // The seed and the actions are enough to follow a failed walk; running it again with this
      // seed in `WALKS` repeats the random choices.
      console.error(`Walk ${seed}: ${done.join(', ')}`);
      throw error;
    }
  },
  240_000,
);

test.each((process.env.WALKS ?? '1').split(','))(
  'the next letter after undo and redo stands where the last change has ended: walk %s',
  async (seed) => {
    const { below, pick } = createRandom(Number(seed));
    const program = await openProgram();
    const { page } = program;
    const content = paragraphs('Low tide.', 'High tide.', 'Fog.');
    const { novelId, sceneIds } = await writeNovel(program, content);
    const scene = sceneIds[0]!;
    const go = (place: string) => program.go(`/novels/${novelId}/${place}`);
    const comeBack = async () => {
      await go('storyboard');
      await page.waitForSelector(textIn(scene), { hidden: true });
      await go('manuscript/all');
      await page.waitForSelector(textIn(scene));
      await page.focus(textIn(scene));
    };
    await program.call('sceneRevisions.create', { sceneId: scene, content });
    // Places for the caret. Each round adds its own word, so later rounds also type behind text
    // that went through undo and redo.
    const words = ['Low', 'tide.', 'High', 'Fog.'];
    const done: string[] = [];
    for (let count = 1; count <= Number(process.env.STEPS ?? 8); count += 1) {
      // The words of one visit can be a single step, which must have one end.
      await comeBack();
      const after = pick(words);
      await putCaretAfter(page, scene, after);
      // The full stop keeps words apart: `w1.` is not found in `w10.`, whereas `w1` would be.
      const word = `w${count}.`;
      await page.keyboard.type(` ${word}`);
      const isLeft = below(2) > 0;
      if (isLeft) await comeBack();
      // The first round undoes one step, the second one or two, and later ones up to three. Undo
      // thus reaches back into earlier rounds, but not beyond the number of rounds so far.
      const steps = 1 + below(Math.min(count, 3));
      done.push(`${word} after ${after}${isLeft ? ', left' : ''}, ${steps} steps`);
      for (const key of ['z', 'y'] as const)
        for (let step = 0; step < steps; step += 1) await pressWithControl(page, key);
      // The caret is deliberately not set before this key. If redo leaves it behind the last
      // change, round 2 yields `w2.+`; anywhere else the plus sign is separated from its word.
      await page.keyboard.type('+');
      await eventually(async () => expect(await shown(page, scene), done.join('; ')).toContain(`${word}+`));
      words.push(`${word}+`);
    }
  },
  240_000,
);

/**
 * Presses random controls, types in two scenes, cuts and pastes between them, looks at the storyboard and starts the
 * program again.
 */
test.each((process.env.WALKS ?? '1').split(','))(
  'undo leads back to the start of a day step by step, and redo to its end: walk %s',
  async (seed) => {
    const { below, pick } = createRandom(Number(seed));
    let program = await openProgram();
    let story = openStory(program);
    // The arrow function reads `story` when the test ends, so it closes the one opened by the last
    // restart.
    onTestFinished(() => void story.close());
    const { novelId, first, second } = await story.writeNovel();
    const go = async (place: 'manuscript/all' | 'storyboard') => {
      await program.go(`/novels/${novelId}/${place}`);
      // On the storyboard this waits until both editors are gone, in the manuscript until both are
      // there.
      const text = { hidden: place === 'storyboard' };
      for (const scene of [first, second]) await program.page.waitForSelector(textIn(scene), text);
    };
    /** Puts the caret into the last line of a scene. */
    const enter = async (scene: string) => {
      await program.page.$eval(textIn(scene), (text) => {
        (text as HTMLElement).focus();
        getSelection()!.selectAllChildren(text.lastElementChild!);
        getSelection()!.collapseToEnd();
      });
    };
    const done: string[] = [];
    const listStoryControls = async () => (await listControls(program.page)).filter(isForStory);
    const press = async () => {
      const name = pick(await listStoryControls());
      done.push(name);
      await pressControl(program.page, name);
      const opened = (await listStoryControls()).filter((other) => other.startsWith('popup'));
      if (opened.length) {
        // Noted before it is pressed, so the log names the control even if pressing it fails.
        done.push(pick(opened));
        await pressControl(program.page, done.at(-1)!);
      }
    };
    const type = async () => {
      await enter(pick([first, second]));
      // The loop adds an entry to `done` before each action, so the length has grown since the
      // last word and the new word is unique.
      await program.page.keyboard.type(` w${done.length}`);
    };
    const actions = {
      type,
      press,
      async cutAndPaste() {
        const [from, to] = pick([
          [first, second],
          [second, first],
        ] as const);
        await enter(from);
        await program.page.keyboard.down('Shift');
        await program.page.keyboard.press('Home');
        await program.page.keyboard.up('Shift');
        await pressWithControl(program.page, 'x');
        // In about half of the cases the cut is saved before the paste, in the others both follow
        // each other without a wait.
        if (below(2)) await story.saved();
        await enter(to);
        await pressWithControl(program.page, 'v');
      },
      async storyboard() {
        await go('storyboard');
        await press();
      },
      async restart() {
        await story.saved();
        // The story belongs to the program that is about to stop, so it is closed first and opened
        // anew on the next program.
        story.close();
        await program.stop();
        program = await openProgram();
        story = openStory(program);
      },
    };
    const open = async () => {
      for (let tries = 0; tries < 3; tries += 1) await program.page.keyboard.press('Escape');
      await go('manuscript/all');
    };

    await open();
    const states = [await story.saved()];
    for (let count = 0; count < Number(process.env.STEPS ?? 8); count += 1) {
      const name = pick(['type', 'type', 'press', 'press', ...Object.keys(actions)]) as keyof typeof actions;
      done.push(`[${name}]`);
      await actions[name]();
      const state = await story.saved();
      // Neighbouring states always differ. An action without effect must not add a state, because
      // undo could not arrive at it as a step of its own.
      if (!story.isSame(state, states.at(-1)!)) states.push(state);
      else done.push('(no change)');
      await open();
    }
    await enter(first);
    /** Presses a key, and Enter if the history asks because the change is not in sight. */
    const step = async (key: 'y' | 'z') => {
      await pressWithControl(program.page, key);
      await story.saved();
      await (await program.page.$('[role=menuitem]:focus'))?.press('Enter');
      return story.saved();
    };
    // A paragraph that was moved to another scene returns in two steps once the writer has left the page.
    const most = 2 * states.length;
    // Counts the states that undo has yet to reach, in reverse order. With the states A, B and C
    // it starts at 2, falls to 1 at B and to 0 at A. A step that ends between two states leaves it
    // unchanged, and after six keys the walk gives up.
    let left = states.length - 1;
    for (let keys = 0; keys < most && left; keys += 1)
      if (story.isSame(await step('z'), states[left - 1]!)) left -= 1;
    expect(left, done.join(' ')).toBe(0);
    let isAtEnd = false;
    // On the way forward only the last state is compared, not those in between.
    for (let keys = 0; keys < most && !isAtEnd; keys += 1)
      isAtEnd = story.isSame(await step('y'), states.at(-1)!);
    expect(isAtEnd, done.join(' ')).toBe(true);
  },
  600_000,
);
