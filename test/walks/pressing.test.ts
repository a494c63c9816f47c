/*
 * Walks through the page at random from a seed and checks that typed words land where the caret
 * stood. Each step clicks near a block, has the page predict its texts with the new words, presses
 * controls, closes what they opened, types, and waits for the save before it compares. The same
 * function in the page gives both the prediction and the later observation, so the two are written
 * alike. Faults are collected with the log of their step and asserted at the end, which lets a
 * walk go on after the first one.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TiptapEditorHTMLElement } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { expect, onTestFinished, test } from 'vitest';
import type { DocumentNode } from '#shared/documents/index';
import type { Scene } from '#shared/records/structure';
import { pressWithControl } from '../manuscript/novel';
import { startProgram } from '../support/program';
import { createRandom } from '../support/seeded-random';
import { openStory } from '../support/whole-story';

/**
 * Presses of a writer with the mouse: they click in, between or beside the blocks of their scenes, press something, close
 * what has opened, and type on at once. `WALKS=1,2,3 STEPS=100` runs the walks with these seeds and 100 steps each, and
 * `TELL=1` tells of each step.
 */
const { WALKS = '1', STEPS = 6, TELL } = process.env;

/** Controls that lead to another page or window, open a dialog later, delete the text or clear its selection. */
const elsewhere =
  /^(Close|Minimize|Maximize|Restore)( window)?$|Update|Back to|Storyboard|ettings|Chats|Prompts|Merge|Open in|Export|Configure|revisions|Rename|Switch to|Novel view|unavailable|provider|sidebar|https|^Delete$|Rewrite/;
/** Controls that open a field for the next words. */
const opensField = /Search|Subtitle|New (Act|Chapter)|[Cc]hat|Wrap in a section|Create new lore|New note/;

/** Runs in the page. Tells the texts of all scenes, what they become with these words at the caret, and where it is. */
function look(words: string) {
  // Node names and folds go into the text, so a block that changes its kind or folds up counts as
  // a difference. No-break spaces become plain ones, or they would not match the typed words.
  const tell = (node: Node): string => {
    if (node.isText) return node.text!.replaceAll('\u00a0', ' ');
    const fold = node.attrs.collapsed ? ' folded' : '';
    return `<${node.type.name}${fold}>${node.children.map(tell).join('')}</>`;
  };
  const fields = [...document.querySelectorAll<TiptapEditorHTMLElement>('.scene-text .ProseMirror')];
  const texts = fields.map(({ editor }) => tell(editor!.state.doc));
  const focused = document.activeElement as HTMLInputElement;
  const field = `${focused.ariaLabel ?? focused.localName}: ${focused.value ?? focused.textContent}`.slice(
    0,
    150,
  );
  const index = fields.indexOf(focused as TiptapEditorHTMLElement);
  const editor = fields[index]?.editor;
  // Without a focused scene editor, `expected` and `isSeen` stay undefined, and the callers take
  // that as the sign that the focus is elsewhere.
  if (!editor) return { texts: texts.join(), field };
  const { state, view } = editor;
  // `state.tr` begins a new transaction. It is not dispatched here, so the prediction leaves the
  // editor's own document as it is.
  const { tr, schema, selection } = state;
  const { $head, from, to } = selection;
  // An empty selection in a parent that takes no inline content is a caret between blocks. Words
  // typed there need a paragraph of their own.
  const isBetween = selection.empty && !$head.parent.inlineContent;
  if (isBetween) tr.insert(from, schema.nodes.paragraph!.create(null, schema.text(words)));
  else tr.insertText(words, from, to);
  // A caret between blocks has no line of text to measure, so its drawn cursor element gives the
  // position.
  const caret = isBetween
    ? view.dom.querySelector('.ProseMirror-gapcursor')!.getBoundingClientRect()
    : view.coordsAtPos($head.pos);
  // This may be a text node, which has no `checkVisibility`; its parent element answers instead.
  const { node } = view.domAtPos($head.pos);
  return {
    texts: texts.join(),
    expected: texts.with(index, tell(tr.doc)).join(),
    isSeen: (node instanceof Element ? node : node.parentElement!).checkVisibility(),
    isInFrame: $head.depth > 1 && /beat|collapsible/.test($head.node(1).type.name),
    top: caret.top,
    bottom: caret.bottom,
  };
}

/** Runs in the page. Lists the controls that the writer can press without scrolling. */
function controlsInSight() {
  const controls =
    'button, a, [role=combobox], [role^=menuitem], [role=option], [role=tab], [role=switch], [draggable=true]';
  return [...document.querySelectorAll<HTMLElement>(controls)].flatMap((element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    const [x, y] = [left + width / 2, top + height / 2];
    // The middle of the control must hit the control itself. This leaves out controls that are
    // covered, and those outside of the window, where `elementFromPoint` gives null.
    const isOnTop = document.elementFromPoint(x, y)?.closest(controls) === element;
    if (!isOnTop || element.matches(':disabled, [aria-disabled=true]')) return [];
    const name = (element.ariaLabel || element.title || element.textContent || element.className).slice(
      0,
      60,
    );
    return {
      name,
      x,
      y,
      isInPopup: element.closest('.MuiModal-root, [role=dialog], .MuiPopper-root') !== null,
    };
  });
}

/** Runs in the page. Returns the start of what differs between two texts, and the ends of it in both. */
function differenceOf(one: string, other: string): [start: number, end: number, otherEnd: number] {
  // For "tide low" and "tide was low" the common start has 5 characters and the common end 3, so
  // the result is 5, 5, 9: nothing in the first text, "was " in the second.
  const shorter = Math.min(one.length, other.length);
  let [start, same] = [0, 0];
  while (start < shorter && one[start] === other[start]) start += 1;
  // The bound keeps the common end out of the common start. For "aa" and "aaa" the start takes
  // both letters, and the result is 2, 2, 3.
  while (same < shorter - start && one.at(-1 - same) === other.at(-1 - same)) same += 1;
  return [start, one.length - same, other.length - same];
}

const line = (text: string): DocumentNode => ({ type: 'paragraph', content: [{ type: 'text', text }] });

test.each(WALKS.split(','))(
  'words that are typed after a press stand where the caret was: walk %s',
  { timeout: 120_000 + Number(STEPS) * 10_000 },
  async (seed) => {
    const { pick, below } = createRandom(Number(seed));
    // A redo could lead to the novel of another walk.
    const dataDir = mkdtempSync(join(tmpdir(), 'tamberlyn-pressing-'));
    // Registered before the program starts, so the folder is removed even if the start fails.
    onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
    const program = await startProgram({ scripted: false, dataDir });
    const { page } = program;
    await page.setViewport({ width: 1400, height: 900 });
    await page.waitForFunction(() => location.hash.startsWith('#/novels'));
    const story = openStory(program);
    const { novelId, first, second } = await story.writeNovel();
    const call = async (member: string, ...args: unknown[]) =>
      ((await program.call(member, ...args)) as { data: Scene }).data;

    // The whole list is built before one entry is picked, so the folds of all entries are drawn on
    // each call, whichever block comes out. A beat, section, quote or list holds both lines or the
    // second alone.
    const block = (): DocumentNode => {
      const lines = ['She waits.', 'The ferry came late, and nobody on the pier dared to speak.'].map(line);
      const content = lines.slice(below(2));
      const list = [{ type: 'listItem', content }];
      return pick<DocumentNode>([
        { type: 'beat', attrs: { collapsed: !below(2) }, content },
        { type: 'collapsible', attrs: { collapsed: !below(2), hideFromAi: !below(2) }, content },
        { type: 'blockquote', content },
        { type: 'bulletList', content: list },
        { type: 'orderedList', content: list },
        lines[1]!,
      ]);
    };
    const { chapterId } = await call('scenes.getOne', first);
    // `untilShown` counts on these three scenes, as it waits for more than two editors.
    for (const id of [first, second, (await call('scenes.create', { chapterId })).id]) {
      const content = { type: 'doc', content: [block(), line('The tide was low.'), block(), block()] };
      await call('scenes.update', id, { content });
    }
    const untilShown = () =>
      page.waitForFunction(() => document.querySelectorAll('.scene-text .ProseMirror').length > 2);
    await program.go(`/novels/${novelId}/manuscript/all`);
    await untilShown();

    const log: string[] = [];
    const tell = (text: string) => {
      log.push(text);
      if (TELL) process.stderr.write(`${text}\n`);
    };
    const faults: string[] = [];
    // The fault is logged first, and then the log is cut from the last line that begins with
    // "step", so each entry tells what led to it.
    const report = (fault: string) => {
      tell(`FAULT: ${fault}`);
      faults.push(log.slice(log.findLastIndex((text) => text.startsWith('step'))).join('\n'));
    };

    const now = (words = 'x') => page.evaluate(look, words);

    const clickSomewhere = async () => {
      const side = pick(['above', 'below', 'left', 'right', 'inside', 'inside']);
      const { x, y, isAtBlock } = await page.evaluate(
        async (where, at, which) => {
          // The cursor between blocks is an element of the editor too, and must not be taken for a
          // block.
          const blocks = [
            ...document.querySelectorAll('.scene-text .ProseMirror > :not(.ProseMirror-gapcursor)'),
          ];
          const block = blocks[Math.floor(which * blocks.length)]!;
          // Scenes that are drawn on the way move the block.
          for (let round = 0; round < 3; round += 1) {
            block.scrollIntoView({ block: 'center', behavior: 'instant' });
            await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));
          }
          const { left, right, top, bottom } = block.getBoundingClientRect();
          // Above and below aim 6 pixels outside of the block at a random share of its width; left
          // and right aim beside it at a random share of its height. A point inside uses the same
          // share for both.
          const y = { above: top - 6, below: bottom + 6 }[where] ?? top + (bottom - top) * at;
          const x = { left: left - 75, right: right + 30 }[where] ?? left + (right - left) * at;
          // Looks at the height alone, across all scenes. A click to the left of a block is thus
          // at a block, and a gap is a height that no block covers.
          const isAtBlock = blocks.some((other) => {
            const box = other.getBoundingClientRect();
            return box.top <= y && box.bottom >= y;
          });
          return { x, y, isAtBlock };
        },
        side,
        below(100) / 100,
        below(100) / 100,
      );
      const way = pick(['click', 'click', 'click', 'double click', 'drag']);
      tell(`${way} ${side} at ${Math.round(x)}, ${Math.round(y)}`);
      await page.mouse.move(x, y);
      if (way === 'drag') {
        await page.mouse.down();
        await page.mouse.move(x + 90, y + below(40), { steps: 5 });
        await page.mouse.up();
      } else await page.mouse.click(x, y, { count: way === 'click' ? 1 : 2 });
      const { isSeen, isInFrame, top = 0, bottom = 0 } = await now();
      // The checks below are for single clicks in a gap that set a caret in a scene.
      if (way !== 'click' || isAtBlock || isSeen === undefined) return;
      if (isInFrame) report('a click outside of a frame leads into it');
      // A click at 250 with a caret from 300 to 320 is 50 pixels off and is reported; one at 270
      // is 30 off and passes. A click within the caret's height makes both differences negative.
      if (Math.max(top - y, y - bottom) > 40) report(`the caret is at ${top}`);
    };
    const press = async () => {
      const pressed: string[] = [];
      // Some controls appear beside the block under the pointer.
      if (below(2)) await page.mouse.move(400 + below(600), 200 + below(600), { steps: 3 });
      for (let left = 1 + below(3); left; left -= 1) {
        const all = (await page.evaluate(controlsInSight)).filter(({ name }) => !elsewhere.test(name));
        // After the first press only controls in a popup qualify, so the chain goes on inside what
        // was opened, and ends when there is nothing to press.
        const control = pick(pressed.length ? all.filter(({ isInPopup }) => isInPopup) : all);
        if (!control) break;
        tell(`presses ${control.name}`);
        pressed.push(control.name);
        await page.mouse.click(control.x, control.y);
        if (left > 1) await story.pause();
      }
      return pressed.join(' > ');
    };
    const closeAll = async () => {
      for (
        let tries = 0;
        tries < 5 && (await page.$('.MuiModal-root:not([aria-hidden]), [role=dialog]'));
        tries += 1
      ) {
        // Only a modal can get the click near the lower right corner of the window; any other
        // dialog gets Escape. The loop gives up after five rounds.
        const isBeside = (await page.$('.MuiModal-root:not([aria-hidden])')) && !below(2);
        tell(isBeside ? 'clicks beside' : 'Escape');
        if (isBeside) await page.mouse.click(1370, 895);
        else await page.keyboard.press('Escape');
        if (below(2)) await story.pause();
      }
    };

    /** Tells what is wrong with the place of new words. Controls may change the texts too. */
    const findFault = (
      before: Awaited<ReturnType<typeof now>>,
      after: Awaited<ReturnType<typeof now>>,
      words: string,
      pressed: string,
    ) => {
      const at = after.texts.indexOf(words);
      if (after.field)
        return opensField.test(pressed) && after.field.includes(words.trim()) ? '' : `in ${after.field}`;
      if (!after.isSeen) return 'the caret is hidden';
      if (after.texts === before.expected) return '';
      // `rest` is what the controls left. If it equals the texts from before, they changed nothing
      // and the words are simply in the wrong place. Otherwise a changed text is accepted, except
      // after the controls tested below, where the words must be near the change.
      const rest = after.texts.replace(words, '');
      const found = `${after.texts.slice(Math.max(0, at - 80), at + 80)}\ninstead of ${before.expected?.replace(/^.*(.{80} zq)/, '$1').slice(0, 160)}`;
      if (at < 0 || rest === before.texts) return found;
      if (!/^(Undo|Redo|Open [ur])/.test(pressed)) return '';
      const [start, , end] = differenceOf(before.texts, rest);
      // `at` is also a position in `rest`, because the words were cut out at that very index. With
      // a change from 200 to 220, words from 185 to 235 pass.
      return at < start - 15 || at > end + 15 ? `${found}\nafter a change of ${rest.slice(start, end)}` : '';
    };

    for (let step = 0; step < Number(STEPS); step += 1) {
      tell(`step ${step}`);
      const words = ` zq${step} did dare`;
      await clickSomewhere();
      // Must come before the presses, as it fixes where the words belong.
      const before = await now(words);
      const pressed = await press();
      await closeAll();
      await page.keyboard.type(words);
      await story.saved();
      const after = await now();
      // If the click set no caret in a scene, there is no prediction and nothing to compare.
      const fault = before.expected && findFault(before, after, words, pressed);
      if (fault) report(fault);
      // The checks that follow need the words to stand in a scene at an accepted place.
      if (after.field || fault) continue;
      const others = Object.entries(story.read()).filter(([table]) => !/scene|revision/.test(table));
      if (JSON.stringify(others).includes(`zq${step} `)) report('the words are in another record too');
      if (below(4) === 0) {
        tell('loads the page again');
        // The wait starts together with the reload, or it could miss the navigation.
        await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
        await untilShown();
        // There is no new click: the page has to focus a scene again on its own, and the next
        // words must follow the earlier ones directly.
        await page.waitForFunction(() => document.activeElement?.matches('.scene-text .ProseMirror'));
        await expect.poll(async () => (await now()).texts, { message: log.join('\n') }).toBe(after.texts);
        await page.keyboard.type(' again');
        const { texts } = await now();
        if (!texts.includes(`${words} again`))
          report(`after a reload: ${texts.slice(texts.indexOf(' again') - 80)}`);
      } else if (after.texts === before.expected && below(3) === 0) {
        tell('undoes the words');
        // Letters that come slowly are several undo steps.
        let { texts } = after;
        // One undo for each character is the limit, 13 for " zq3 did dare". As the texts matched
        // the prediction, only the typing lies between them and `before.texts`.
        for (let left = words.length; left && texts !== before.texts; left -= 1) {
          await pressWithControl(page, 'z');
          await story.saved();
          ({ texts } = await now());
        }
        if (texts !== before.texts) report(`undo leaves ${texts}`);
      }
    }
    story.close();
    await program.stop();
    expect(faults.join('\n\n')).toBe('');
  },
);
