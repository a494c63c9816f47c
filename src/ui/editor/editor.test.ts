/*
 * Runs the editor in one browser page that the whole suite shares and works it with real key
 * strokes, mouse moves and pastes. A test first opens fresh editors through the workbench of the
 * page, which also puts the caret at the end of the first one, then acts on whatever has the
 * focus, and finally reads text, HTML or ids back. Functions that touch an editor are sent into
 * the page as source, so they see nothing of the test around them. The list of console problems
 * and the page outlive a single test: the list is emptied before each test, and a changed page
 * language has to be put back by the test that changed it.
 */
import { join } from 'node:path';
import type { Editor } from '@tiptap/core';
import type { KeyInput, Page } from 'puppeteer-core';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { type DocumentNode, type EditorDocument, isTooDeep } from '#shared/documents/index';
import { defaultSpellcheckSettings } from '#shared/records/textcheck';
import type { Workbench } from '../../../test/editor/workbench';
import { openPage } from '../../../test/support/browser';
import type { FancyEditorProps } from './FancyEditor';

/** Tests of the editor in a browser, with real keys and a real mouse. */
declare const workbench: Workbench;

/**
 * Both are set in beforeAll, so the helpers below may use the page only from within hooks and
 * tests, not while the suite is being collected.
 */
let page: Page;
let stop: () => Promise<void>;
/**
 * Collects uncaught page errors and console errors and warnings. The listeners hold on to this one
 * array for the whole run, which is why it is emptied in place by setting its length.
 */
const problems: string[] = [];

// Starts the browser page once and attaches the listeners once. Attaching them per test would push
// the same message several times, because the page is not replaced between tests.
beforeAll(async () => {
  ({ page, stop } = await openPage(join(import.meta.dirname, '../../../test/editor')));
  page.on('pageerror', (error) => problems.push(String(error)));
  page.on('console', (message) => {
    if (['error', 'warn'].includes(message.type())) problems.push(message.text());
  });
});
// The arrow function looks up stop when the suite has ended. Passing stop itself would hand over
// undefined, because it gets its value later, in beforeAll.
afterAll(() => stop());
beforeEach(() => {
  problems.length = 0;
});

/**
 * Without marks the spread receives 0, which adds no key, so the node has no marks key instead of
 * an empty list. With marks, text('bold', 'bold') gives the words "bold" and marks: [{ type:
 * 'bold' }].
 */
const text = (words: string, ...marks: string[]): DocumentNode => ({
  type: 'text',
  text: words,
  ...(marks.length && { marks: marks.map((type) => ({ type })) }),
});
/**
 * Unlike paragraph, this writes attrs and content even when they are empty. A block that needs
 * text inside gets its text nodes or paragraphs as the remaining arguments.
 */
const block = (type: string, attrs: Record<string, unknown>, ...content: DocumentNode[]): DocumentNode => ({
  type,
  attrs,
  content,
});
/**
 * An empty paragraph has no content key, because ProseMirror refuses text nodes without
 * characters. Without an id the attrs are left out too, so the block counts as one that has not
 * got an id yet.
 */
const paragraph = (words = '', id?: string): DocumentNode => ({
  type: 'paragraph',
  ...(id && { attrs: { id } }),
  ...(words && { content: [text(words)] }),
});
const doc = (...content: DocumentNode[]): EditorDocument => ({ type: 'doc', content });

/**
 * Settings travel into the page as serialized arguments of evaluate. Functions cannot make that
 * journey, so the two callbacks are not part of the type.
 */
type Settings = Omit<Partial<FancyEditorProps>, 'onChange' | 'onEditorReady'>;

/** Opens editors with these settings, and puts the caret at the end of the first. */
async function open(...settings: Settings[]) {
  // The position 1e6 lies far behind the text; Tiptap limits it to the last place that can hold a
  // caret. The view is focused directly, because the focus command of the editor waits for a frame
  // and the first keys of a test could come before it.
  await page.evaluate((all) => {
    workbench.open(...all);
    workbench.cards[0]!.editor!.commands.setTextSelection(1e6);
    workbench.cards[0]!.editor!.view.focus();
  }, settings);
  await settle();
}

/**
 * Waits 30 milliseconds by a timer of the page itself, so that rendering and shorter timers there
 * have had their turn. Steps that may take longer wait for a selector or poll instead.
 */
const settle = () => page.evaluate(() => new Promise((done) => setTimeout(done, 30)));
/** Waits until a menu has faded out, because it catches clicks until then. */
const menuToClose = () => page.waitForFunction(() => !document.querySelector('.MuiModal-root'));
/**
 * Characters that have a key in puppeteer's keyboard layout come as real key events. Others, such
 * as Cyrillic letters or curly quotes, are inserted as text without a key, which takes another
 * path through the editor.
 */
const type = (words: string) => page.keyboard.type(words);

/** `press('Control+Shift+B')` */
async function press(...strokes: string[]) {
  // For 'Control+Shift+B' this holds Control, then Shift, presses B, and releases Shift before
  // Control. Several strokes run one after the other, each with its own modifiers released before
  // the next begins. The plus sign separates keys, so it cannot be pressed this way itself.
  for (const stroke of strokes) {
    const keys = stroke.split('+') as KeyInput[];
    const last = keys.pop()!;
    for (const key of keys) await page.keyboard.down(key);
    await page.keyboard.press(last);
    for (const key of keys.toReversed()) await page.keyboard.up(key);
  }
}

/**
 * The function goes into the page as source text and is rebuilt there, because evaluate cannot
 * pass a function as an argument. It therefore must not use variables of the test around it:
 * whatever it needs comes in as the one argument. Argument and result are serialized, so a
 * ProseMirror node has to be turned into a string, JSON or plain values before it is returned. The
 * card is the index of the editor, 0 for the first.
 */
const withEditor = <Result, Argument>(
  use: (editor: Editor, argument: Argument) => Result,
  argument?: Argument,
  card = 0,
) =>
  page.evaluate(
    (source, value, index) =>
      new Function('editor', 'value', `return (${source})(editor, value)`)(
        workbench.cards[index]!.editor,
        value,
      ),
    use.toString(),
    argument,
    card,
  ) as Promise<Result>;

/** Drags the first block of the first editor below another one by its handle. */
async function dragFirstBlockBelow(selector: string) {
  // The pointer enters the block, leaves it for the top of the page and enters it again, with time
  // to settle after both entries. The handle is looked up and measured only after that, since its
  // box decides where the drag begins.
  await page.hover('.ProseMirror > *');
  await settle();
  await page.mouse.move(500, 2);
  await page.hover('.ProseMirror > *');
  await settle();
  const handle = (await (await page.$('[aria-label="Drag block or open options"]'))!.boundingBox())!;
  // The drop is aimed two pixels above the lower edge of the target, so that the block lands below
  // it and not above. For a paragraph at y 100 with a height of 24, the pointer is released at y
  // 122.
  const target = (await (await page.$(selector))!.boundingBox())!;
  // Twelve pixels inside the corner of the handle, so that the press hits the handle itself and
  // not its edge.
  await page.mouse.move(handle.x + 12, handle.y + 12);
  await page.mouse.down();
  // A quick drag: its first move is already far from the handle.
  await page.mouse.move(target.x + 60, target.y + target.height - 2);
  // A browser that is busy at the first move learns the place from the next one.
  await page.mouse.move(target.x + 61, target.y + target.height - 2);
  // The release happens at the place of the last move. The browser then delivers the drop, and the
  // editor needs a moment to move the block before a test reads the text.
  await page.mouse.up();
  await settle();
}

/**
 * A bar is written before a block that starts behind the beginning of the document, and containers
 * count as blocks. A beat at the very start therefore reads as "|She leaves.", and a section
 * further down gives two bars, one for itself and one for its first paragraph.
 */
const plainText = (card = 0) => withEditor((editor) => editor.getText({ blockSeparator: '|' }), null, card);
/**
 * Generated ids differ from run to run, so they are taken out of the HTML before it is compared.
 * Tests about ids read them through ids instead.
 */
const html = () => withEditor((editor) => editor.getHTML().replace(/ data-id="[^"]*"/g, ''));
/**
 * Here the bars come from ProseMirror's own textBetween, which separates text blocks and ignores
 * the containers around them. A selected beat with two paragraphs gives "one|two", where plainText
 * would add a bar for the beat.
 */
const selectedText = (card = 0) =>
  withEditor(
    ({ state: { doc, selection } }) => doc.textBetween(selection.from, selection.to, '|'),
    null,
    card,
  );
/**
 * Lists the ids in document order, a container before its children. Text and line breaks are
 * inline and have none.
 */
const ids = () =>
  withEditor((editor) => {
    // A block without an id leaves undefined here, which arrives as null in the test because the
    // list is serialized. That is what the type check in expectUnique catches.
    const found: string[] = [];
    editor.state.doc.descendants((node) => {
      if (!node.isInline) found.push(node.attrs.id);
    });
    return found;
  });
/**
 * Runs the paste handling of the view directly with HTML, without the clipboard of the browser.
 * The content replaces the selection, so the caret has to be placed first.
 */
const paste = (content: string) => withEditor((editor, pasted) => editor.view.pasteHTML(pasted), content);
/**
 * Counts the documents that the first editor has reported. Comparing the count before and after a
 * step shows whether that step was reported at all, which the text alone cannot show.
 */
const changes = () => page.evaluate(() => workbench.cards[0]!.changes.length);

/**
 * Uniqueness alone is not enough: a single missing id is a distinct value as well, so [null, 'a']
 * would have two different members. The first check demands real, non-empty strings.
 */
function expectUnique(found: string[]) {
  expect(found.every((id) => typeof id === 'string' && id !== '')).toBe(true);
  expect(new Set(found).size).toBe(found.length);
}

describe('the text and its host', () => {
  test('a text has the name and the language that its host sets later', async () => {
    await open({ editorUi: { label: 'Scene 1' } });
    const spellcheckSettings = { ...defaultSpellcheckSettings(), locales: ['uk-UA'] };
    // Passes only the settings that change. The second update names just the label, and the
    // language from the first one must still be there, so an update may not reset what it leaves
    // out.
    const update = (settings: Settings) => page.evaluate((changed) => workbench.update(changed), settings);
    const nameAndLanguage = () => page.$eval('div.ProseMirror', ({ ariaLabel, lang }) => [ariaLabel, lang]);
    await update({ spellcheckSettings });
    expect(await nameAndLanguage()).toEqual(['Scene 1', 'uk-UA']);
    await update({ editorUi: { label: 'Scene 2' } });
    expect(await nameAndLanguage()).toEqual(['Scene 2', 'uk-UA']);
  });

  test('a text that replaces the typed one is not reported, and its steps cannot be undone', async () => {
    // The typed mark is one report. The replacement is dispatched with its update suppressed, so
    // the count stays at 1, and because no steps are given the undo history is forgotten. The
    // reporter then remembers the incoming text as the known one, so the next typed mark differs
    // from it and makes the count 2.
    await open({ value: doc(paragraph('old')) });
    await press('End');
    await type('!');
    expect(await changes()).toBe(1);
    await page.evaluate(
      (value) => workbench.replaceDocument(workbench.cards[0]!.editor!, value),
      doc(paragraph('taken back by an undo of the story')),
    );
    expect(await plainText()).toBe('taken back by an undo of the story');
    expect(await changes()).toBe(1);
    expect(await withEditor((editor) => editor.can().undo())).toBe(false);
    await type('!');
    expect(await changes()).toBe(2);
  });

  const beat = block('beat', {}, paragraph('She leaves.'));
  // A row has the blocks before, the blocks after and the expected text. The caret itself is
  // invisible in plain text, so a typed "^" shows where it went: from "a dark night" to "a very
  // dark night" the result is "a very^ dark night", right behind the word that came. Where
  // something went, the caret stands at the gap.
  test.each([
    [
      'a sentence that comes',
      [paragraph('It rose.')],
      [paragraph('It rose. It fell.')],
      'It rose. It fell.^',
    ],
    ['a sentence that goes', [paragraph('It rose. It fell.')], [paragraph('It rose.')], 'It rose.^'],
    [
      'a word that comes',
      [paragraph('a dark night')],
      [paragraph('a very dark night')],
      'a very^ dark night',
    ],
    ['a word that goes', [paragraph('a very dark night')], [paragraph('a dark night')], 'a^ dark night'],
    ['letters within a word', [paragraph('a happy end')], [paragraph('a unhappy end')], 'a un^happy end'],
    ['a paragraph that comes', [paragraph('No.')], [paragraph('No.'), paragraph('No.')], 'No.|No.^'],
    ['a paragraph that goes', [paragraph('A.'), paragraph('B.')], [paragraph('A.')], 'A.^'],
    ['a new passage', [paragraph('It rained.')], [paragraph('One.'), paragraph('Two.')], 'One.|Two.^'],
    [
      'prose that comes below a beat',
      [beat, paragraph('Morning.')],
      [beat, paragraph('Night.'), paragraph('Morning.')],
      '|She leaves.|Night.^|Morning.',
    ],
    [
      'prose that goes below a beat',
      [beat, paragraph('Night.'), paragraph('Morning.')],
      [beat, paragraph('Morning.')],
      '|She leaves.|^Morning.',
    ],
    ['the only prose below a beat', [beat, paragraph('Night.')], [beat], '|She leaves.|^'],
  ])('an undo of the story moves the caret to %s', async (_, before, after, expected) => {
    await open({ value: doc(...before) });
    await page.evaluate(
      (value) => {
        const editor = workbench.cards[0]!.editor!;
        // The document has to be taken before the replacement, because afterwards the state holds
        // only the new one. ProseMirror documents are immutable, so the old one stays as it was
        // and can be handed to goToChange.
        const old = editor.state.doc;
        workbench.replaceDocument(editor, value);
        workbench.goToChange(editor, old);
      },
      doc(...after),
    );
    await type('^');
    expect(await plainText()).toBe(expected);
  });

  test('typed characters get the position and the format of the caret', async () => {
    await open({ value: doc(block('paragraph', {}, text('One '), text('bold', 'bold'), text(' word'))) });
    // Strokes in before are pressed after the caret is placed and before the typing. That order
    // matters for Control+i without a selection: the format is held for the next character, and
    // moving the caret would drop it.
    const typeAt = async (from: number, to: number, words: string, ...before: string[]) => {
      await withEditor((editor, range) => editor.commands.setTextSelection(range), { from, to });
      await press(...before);
      await type(words);
    };
    // The text is "One bold word" with "bold" from 5 to 9. At 9 the caret is behind a bold letter,
    // so "er" becomes bold; at 5 it is behind a plain space, so "a " stays plain. These eight
    // positions... the four new characters move "rd" to 16, where " new" goes in between "wo" and
    // "rd" in italics.
    await typeAt(9, 9, 'er');
    await typeAt(5, 5, 'a ');
    await typeAt(16, 16, ' new', 'Control+i');
    // A selection in one block, replaced with a character that no key has.
    await typeAt(1, 4, '“A” 🙂');
    expect(await html()).toBe('<p>“A” 🙂 a <strong>bolder</strong> wo<em> new</em>rd</p>');
    // The replacement of "One" by the quoted letter and the emoji is the last change. One undo
    // must take it back as a whole and leave the three earlier insertions alone.
    await press('Control+z');
    expect(await plainText()).toBe('One a bolder wo newrd');
  });

  test('undo removes one sentence of fast typing, and restores deleted text in one step', async () => {
    await open({ value: doc(paragraph('Low tide.', 'a')) });
    await type(' It rose. "Run!" she said.');
    await press('Enter');
    await type('Nobody ran');
    // Control+Backspace removes "ran", and the two single strokes remove the space and the "y",
    // which leaves "Nobod". The typing that follows makes "Nobody moved.", and a single undo has
    // to lead from there straight back to "Nobody ran".
    await press('Control+Backspace', 'Backspace', 'Backspace');
    await type('y moved.');
    const steps: string[] = [];
    // The text is read before the undo of each round, so the first entry is the finished text and
    // the six entries show the effect of five undos.
    for (let step = 0; step < 6; step += 1) {
      steps.push(await plainText());
      await press('Control+z');
    }
    // The space behind a sentence belongs to the step of that sentence. Taking back "she said."
    // therefore leaves a text that ends in a space, while the very first text, "Low tide.", ends
    // without one.
    const before = 'Low tide. It rose. "Run!" ';
    expect(steps).toEqual([
      `${before}she said.|Nobody moved.`,
      `${before}she said.|Nobody ran`,
      `${before}she said.`,
      before,
      'Low tide. It rose. ',
      'Low tide.',
    ]);
  });

  test('undo takes back formats, new items of a list and what was pasted one by one, however fast they came', async () => {
    await open({ value: doc(paragraph()) });
    await type('Milk');
    await press('Control+Shift+8');
    await type(' and');
    await press('Enter');
    await type('eggs');
    // The word is copied before it becomes bold and italic, so the pasted "eggs" is plain and can
    // be told from the formatted one beside it. End removes the selection, otherwise the paste
    // would replace the word.
    await press('Control+Shift+ArrowLeft', 'Control+c', 'Control+b', 'Control+i', 'End', 'Control+v');
    await type('!');
    const steps: string[] = [];
    // Nine readings, again taken before the undo. The mark, the paste, the italics and the bold go
    // one by one; then "eggs" goes together with the Enter that made its item, then " and", the
    // list and "Milk".
    for (let step = 0; step < 9; step += 1) {
      steps.push((await html()).replace(/<.?p>/g, ''));
      await press('Control+z');
    }
    expect(steps).toEqual([
      '<ul><li>Milk and</li><li><strong><em>eggs</em></strong>eggs!</li></ul>',
      '<ul><li>Milk and</li><li><strong><em>eggs</em></strong>eggs</li></ul>',
      '<ul><li>Milk and</li><li><strong><em>eggs</em></strong></li></ul>',
      '<ul><li>Milk and</li><li><strong>eggs</strong></li></ul>',
      '<ul><li>Milk and</li><li>eggs</li></ul>',
      '<ul><li>Milk and</li></ul>',
      '<ul><li>Milk</li></ul>',
      'Milk',
      '',
    ]);
  });

  test.each([
    ['before all timers that the focus has started', 0],
    ['between them, as on a busy machine', 1],
  ])('a caret that moves to the start right after the focus stays there: %s', async (_, early) => {
    await open({ value: doc(paragraph('Boats.')) });
    // In "Boats." the letters take the positions 1 to 7, so the caret is at the end and the later
    // jump to the start is a real move.
    await withEditor((editor) => editor.commands.setTextSelection(7));
    await page.evaluate(async (early) => {
      const text = document.querySelector<HTMLElement>('.ProseMirror')!;
      const goToStart = () => getSelection()!.collapse(text.querySelector('p')!.firstChild, 0);
      // Stops the selection events of the browser in the capture phase at the window, before they
      // reach listeners on the document. The editor thus does not hear from them that the caret
      // has moved, as if the events were late.
      const keepBack = (event: Event) => event.isTrusted && event.stopImmediatePropagation();
      window.addEventListener('selectionchange', keepBack, true);
      text.blur();
      const timers: (() => void)[] = [];
      const { setTimeout: start } = window;
      // While the text receives the focus, the timers that the handlers start are collected and
      // not run. The focus handlers run synchronously inside focus(), so it is enough to swap the
      // function for the length of that call.
      window.setTimeout = ((run: () => void) => timers.push(run)) as typeof start;
      goToStart();
      text.focus();
      window.setTimeout = start;
      // Takes the first timers out of the list and runs them before the key: none for 0, one for
      // 1. What is left in the list starts after the caret has moved, which gives the two orders
      // that the table names.
      for (const run of timers.splice(0, early)) run();
      const home = { key: 'Home', keyCode: 36, bubbles: true, cancelable: true };
      // A key event made by a script has no default action, so it does not move the caret. The
      // editor sees the key, and the next call moves the caret as the browser would have done.
      text.dispatchEvent(new KeyboardEvent('keydown', home));
      goToStart();
      for (const run of timers) start(run);
      // The collected timers have started without a delay, and 50 milliseconds let them finish
      // while the selection events are still held back. Only then is the listener removed.
      await new Promise((resolve) => setTimeout(resolve, 50));
      window.removeEventListener('selectionchange', keepBack, true);
    }, early);
    // Typing shows where the editor believes the caret to be. Had one of the late timers restored
    // the old place, the word would stand behind "Boats.".
    await type('Many ');
    expect(await plainText()).toBe('Many Boats.');
  });

  test.each<[place: string, incoming: string, expected: string, ids?: string[]]>([
    ['behind it', 'Fog. Rain.', 'Fog. Rain. She rows.'],
    ['in the next paragraph', 'Fog.|Rain.', 'Fog. She rows.|Rain.'],
    ['before it', 'Rain. Fog.', 'Rain. Fog. She rows.'],
    ['in place of the one before it', 'Rain.', 'Rain. She rows.'],
    [
      'above it and before it, in a text without ids',
      'Rain.|Now fog. Fog.',
      'Rain.|Now fog. Fog. She rows.',
      [],
    ],
  ])(
    'a word that the writer is typing stays whole when others add words %s',
    async (_, incoming, expected, ids = ['a', 'b']) => {
      // A bar separates paragraphs, and the index picks the id: "Fog.|Rain." gives the paragraphs
      // a and b. The first paragraph of both versions shares the id a unless the row passes an
      // empty list, in which case the merge has to find the matching paragraphs by their words.
      const versions = ['Fog.', incoming].map((all) =>
        doc(...all.split('|').map((words, index) => paragraph(words, ids[index]))),
      );
      await open({ value: versions[0]! });
      await type(' She ro');
      // The known version is "Fog." and lacks the words that are being typed. The editor holds
      // "Fog. She ro", so the merge has two sides that both changed the known text at the same
      // place.
      await page.evaluate(
        (...both) => void workbench.mergeChanges(workbench.cards[0]!.editor!, ...both),
        ...(versions as [EditorDocument, EditorDocument]),
      );
      // Finishes the word after the merge. The result is right only if the words came through
      // whole and the caret still stands behind "ro": with "Fog. Rain." coming in, the text
      // becomes "Fog. Rain. She rows.".
      await type('ws.');
      expect(await plainText()).toBe(expected);
    },
  );

  test.each([
    [
      'move its paragraph',
      'b: It rained.|a: Ann ran.|c: Bo slept.',
      'It rained. She rows.|Ann ran.|Bo slept.',
    ],
    ['move other ones', 'c: Bo slept.|b: It rained.|a: Ann ran.', 'Bo slept.|It rained. She rows.|Ann ran.'],
    ['split it', 'a: Ann ran.|b: It|d: rained.|c: Bo slept.', 'Ann ran.|It|rained. She rows.|Bo slept.'],
    [
      'join it with the next',
      'a: Ann ran.|b: It rained. Bo slept.',
      'Ann ran.|It rained. She rows. Bo slept.',
    ],
    [
      'join it with the one before, and move others above',
      'c: Bo slept.|a: Ann ran. It rained.',
      'Bo slept.|Ann ran. It rained. She rows.',
    ],
    [
      'join it with the one before',
      'a: Ann ran. It rained.|c: Bo slept.',
      'Ann ran. It rained. She rows.|Bo slept.',
    ],
  ])('a sentence that the writer is typing stays whole when others %s', async (_, incoming, expected) => {
    // The letter before the colon is the id and the first three characters are cut off, so "b: It
    // rained." is a paragraph with the id b. In the incoming version, the same letter marks the
    // block that was moved, and a new letter such as d marks one that a split created.
    const [before, after] = ['a: Ann ran.|b: It rained.|c: Bo slept.', incoming].map((lines) =>
      doc(...lines.split('|').map((line) => paragraph(line.slice(3), line[0]))),
    ) as [EditorDocument, EditorDocument];
    await open({ value: before });
    // The caret starts at the end of the third paragraph. Up and End lead to the end of "It
    // rained.", which is the paragraph that the others move, split or join.
    await press('ArrowUp');
    await press('End');
    await type(' She ro');
    await page.evaluate(
      (...both) => void workbench.mergeChanges(workbench.cards[0]!.editor!, ...both),
      before,
      after,
    );
    // The unfinished sentence must have followed the end of "It rained." wherever that went. After
    // a split it belongs to the second half, which gives "It|rained. She rows.".
    await type('ws.');
    expect(await plainText()).toBe(expected);
  });

  test('Tab indents a list item, and leaves the text only after Escape', async () => {
    const list = block(
      'bulletList',
      {},
      ...['One', 'Two'].map((name) => block('listItem', {}, paragraph(name))),
    );
    await open({ value: doc(list) }, { value: doc(paragraph('Next')) });
    const hasFocus = () => withEditor((editor) => editor.isFocused);
    // The caret is in "Two", which has an item above it and can therefore become its child.
    await press('Tab');
    expect(await html()).toMatch(/One<\/p><ul/);
    // The second Tab changes nothing, because "Two" is the first item of its inner list by then.
    // The first Shift+Tab brings it back to the outer list, the next one out of the list, and the
    // last has nothing left to do. The focus must stay even for the strokes without an effect.
    await press('Tab', 'Shift+Tab', 'Shift+Tab', 'Shift+Tab');
    expect(await html()).toContain('One</p></li></ul><p>Two</p>');
    expect(await hasFocus()).toBe(true);
    for (const key of ['Tab', 'Shift+Tab']) {
      // The editor's own focus command waits for a frame, which may come after the keys.
      await withEditor((editor) => editor.view.focus());
      // Escape gives the next Tab back to the browser. It is pressed anew for both directions, and
      // the text is compared afterwards, because the leaving Tab must not indent anything either.
      await press('Escape', key);
      expect(await hasFocus()).toBe(false);
    }
    expect(await html()).toContain('One</p></li></ul><p>Two</p>');
  });

  test.each([
    ['the first beat', 'One', ['Tab'], 'Hide in Two'],
    ['the second beat', 'Two', ['Tab'], 'Hide in Three'],
    ['the second beat, backwards', 'Two', ['Shift+Tab'], 'Delete Beat in Two'],
    ['a paragraph', 'Between', ['Tab'], 'Hide in Three'],
    ['the second beat and back again', 'Two', ['Tab', 'Shift+Tab'], 'text'],
    ['the second beat and back from above', 'Two', ['Shift+Tab', 'Tab'], 'text'],
    ['the last paragraph', 'End', ['Tab'], 'next text'],
    ['the first beat, past its controls', 'One', ['Shift+Tab', 'Shift+Tab', 'Shift+Tab'], 'outside'],
  ])('after Escape, Tab goes on from the caret: from %s', async (_, words, keys, expected) => {
    const beat = (plan: string) => block('beat', {}, paragraph(plan));
    const value = doc(beat('One'), beat('Two'), paragraph('Between'), beat('Three'), paragraph('End'));
    await open({ value }, { value: doc(paragraph('Next')) });
    // Looks for the text node with exactly these words and puts the caret behind its last letter.
    // The searched words come in as the argument, as the function cannot see the row of the table.
    await withEditor((editor, searched) => {
      editor.state.doc.descendants((node, position) => {
        if (node.text === searched) editor.commands.setTextSelection(position + searched!.length);
      });
    }, words);
    await press('Escape', ...keys);
    const reached = await page.evaluate(() => {
      const focused = document.activeElement!;
      // The index is -1 if the focus is in neither editor, which counts as "outside", and 1 for
      // the editor that follows.
      const index = workbench.cards.findIndex(({ editor }) => editor!.view.dom.contains(focused));
      if (index !== 0) return index === 1 ? 'next text' : 'outside';
      // The controls of a beat lie inside the wrapper of its node view, while the editable root
      // has no such wrapper above it. A focused control is named together with the words of its
      // beat, as in "Hide in Two", so that equal buttons of different beats can be told apart.
      const beat = focused.closest('[data-node-view-wrapper]');
      if (!beat) return 'text';
      const plan = beat.querySelector('[data-node-view-content]')!.textContent;
      return `${focused.ariaLabel ?? focused.textContent} in ${plan}`;
    });
    expect(reached).toBe(expected);
    // If the focus has come back to the text, the caret must also be at its old place: from "Two"
    // and back, the text contains "Two!". For a focused button the stroke has no meaning and the
    // text is not checked.
    await type('!');
    if (expected === 'text') expect(await plainText()).toContain(`${words}!`);
  });

  test('a block that cannot be read keeps its text', async () => {
    // The schema has no such type, so reading it throws and the block is replaced by plain
    // paragraphs with its words.
    const unknown = { type: 'footnote', content: [paragraph('and what it says')] };
    // This one can be read, but marks on a block are not allowed. They are taken off the block and
    // the paragraph stays, with its words and without the bold.
    const marked = { ...paragraph('all bold'), marks: [{ type: 'bold' }] };
    await open({ value: doc(paragraph('Before'), unknown, marked, paragraph('after')) });
    expect(await plainText()).toBe('Before|and what it says|all bold|after');
    problems.length = 0;
  });

  test('a block that needs a parent gets one', async () => {
    const item = block('listItem', {}, paragraph('an item'));
    // Blocks are read one at a time and each gets the wrapping that the top of the document needs.
    // The item gets a list, and the bare words and the line break get a paragraph each, so they do
    // not end up in a common one.
    await open({ value: doc(paragraph('Before'), item, text('bare words'), { type: 'hardBreak' }) });
    await type('!');
    expect(await html()).toMatch(/^<p>Before<\/p><ul.*an item.*<\/ul><p>bare words<\/p><p><br.*!<\/p>$/);
  });
});

describe('a text that a model writes', () => {
  // An empty range is a place between blocks or letters where the text of the model goes in. A
  // range with a length is a passage that it will replace.
  const place = (from: number, to = from) => ({ from, to });
  /** Shows the whole text that the model has written so far. */
  const write = (...paragraphs: string[]) =>
    page.evaluate(
      (blocks) => workbench.models.showText(workbench.cards[0]!.editor!, 'call', blocks),
      paragraphs.map((words) => paragraph(words)),
    );
  // The id of the call is left out of what a test has to give, because begin fills in the same id
  // that the helpers for writing and ending use. A test thus has one waiting text at a time.
  type Waiting = Omit<Parameters<Workbench['models']['awaitText']>[1], 'callId'>;
  const begin = (waiting: Waiting) =>
    page.evaluate(
      (options: Waiting) =>
        workbench.models.awaitText(workbench.cards[0]!.editor!, { callId: 'call', ...options }),
      waiting,
    );
  // The method goes into the page by name and is looked up there, as a function could not be
  // passed. The four names differ in what becomes of the text: two of the tests below compare what
  // is stored after accepting and after removing it.
  const end = (method: 'endText' | 'acceptText' | 'closeText' | 'removeText') =>
    page.evaluate((name) => void workbench.models[name](workbench.cards[0]!.editor!, 'call'), method);
  // Reads the document that was reported last, which can differ from what the page shows while a
  // replacement is pending. One entry stands for one top-level block; nothing may be read before
  // the first report, since there is no document then.
  const stored = () =>
    page.evaluate(() => {
      const { content = [] } = workbench.cards[0]!.changes.at(-1)!;
      return content.map((node) => node.content?.map(({ text }) => text).join(''));
    });

  test('excludes what the writer types beside it, and includes what they type inside it', async () => {
    await open({ value: doc(paragraph('Mine.', 'a'), paragraph('Last.', 'b')) });
    // "Mine." fills the positions 1 to 6 and its paragraph ends at 7. The caret is at the end of
    // the words, and the text of the model is awaited at 7, between the two paragraphs, so that
    // typing happens right beside it.
    await withEditor((editor) => editor.commands.setTextSelection(6));
    await begin({ place: place(7), label: 'Processing...' });
    expect(
      await page.$eval('[data-is-processing]', (span) => span.getAttribute('data-processing-label')),
    ).toBe('Processing...');
    await type(' More');
    // The model first shows one word and then two paragraphs. The caret stays in the paragraph of
    // the writer meanwhile, so " here." still joins "Mine. More".
    await write('It');
    await write('It rose.', 'And fell.');
    await type(' here.');
    expect(await plainText()).toBe('Mine. More here.|It rose.|And fell.|Last.');
    expect(await stored()).toEqual(['Mine. More here.', 'It rose.', 'And fell.', 'Last.']);

    // The writer types in the middle of the model's words, and at their end.
    await withEditor((editor) =>
      editor.commands.setTextSelection(editor.getText({ blockSeparator: '  ' }).indexOf('rose') + 1),
    );
    // The search above joins blocks with two spaces, as many characters as there are positions
    // between the end of one paragraph and the first letter of the next. The index plus one is
    // therefore a document position: "It" has the index 18 and the position 19, "rose" follows at
    // 22.
    await type('always ');
    await press('End');
    await type(' Always.');
    // The model sends its whole text again and knows nothing of the words typed into it. Its own
    // addition, " Twice.", must arrive without removing "always " and " Always.".
    await write('It rose.', 'And fell. Twice.');
    expect(await plainText()).toBe('Mine. More here.|It always rose. Always.|And fell. Twice.|Last.');
    await end('endText');
    expect(await stored()).toEqual([
      'Mine. More here.',
      'It always rose. Always.',
      'And fell. Twice.',
      'Last.',
    ]);
    await press('End');
    // "Last." takes seven positions, five letters and two edges, so this is the boundary in front
    // of that paragraph.
    await withEditor((editor) => editor.commands.setTextSelection(editor.state.doc.content.size - 7));
    await type(' Mine.');
    // What the writer typed into the text while the model was writing goes with it. What was typed
    // after its end is the writer's own and stays, here as the paragraph " Mine.".
    await end('removeText');
    expect(await plainText()).toBe('Mine. More here.| Mine.|Last.');
    expect(await stored()).toEqual(['Mine. More here.', ' Mine.', 'Last.']);
  });

  test('replaces a passage, which returns when the text is rejected', async () => {
    await open({ value: doc(paragraph('The river rose slowly.', 'a')) });
    const before = await html();
    // "rose slowly" reaches from 11 to 22, and the full stop behind it is not part of the passage.
    // That is why the stop stands behind "Nobody came" later on.
    await begin({ place: place(11, 22) });
    expect(await page.$eval('[data-is-queued]', (span) => span.textContent)).toBe('rose slowly');
    // The caret goes behind "rose", inside the passage that waits to be replaced. The writer's
    // change there has to survive although the passage disappears from the page for a while.
    await withEditor((editor) => editor.commands.setTextSelection(15));
    await type(' and fell');
    await write('stood.', 'Nobody came');
    expect(await plainText()).toBe('The river stood.|Nobody came.');
    // A replacement that nobody has accepted is shown but not stored. The stored text has the old
    // passage, together with the words that were typed into it.
    expect(await stored()).toEqual(['The river rose and fell slowly.']);
    await end('removeText');
    expect(await plainText()).toBe('The river rose and fell slowly.');
    // The HTML is the same as at the beginning except for the typed words, so the rejected text
    // leaves neither marks nor paragraphs behind.
    expect(await html()).toBe(before.replace('rose', 'rose and fell'));
  });

  test('loses its mark when it is accepted or copied', async () => {
    await open({ value: doc(paragraph('Mine.', 'a')) });
    await begin({ place: place(7), label: '' });
    await write('It rose.');
    await press('Control+a', 'Control+a', 'Control+c', 'ArrowRight');
    await press('Control+v');
    // The mark is still there, because the text has not been accepted yet. The stored text already
    // contains the copied words in plain form.
    expect(await html()).toContain('data-ai-call');
    expect((await stored()).join('|')).toMatch(/Mine\.\|It rose\.$/);
    // The count is taken after the paste has been reported. Accepting and closing must add exactly
    // one report between them, and the HTML must be free of the mark afterwards, including in the
    // pasted part.
    const count = await changes();
    await end('acceptText');
    await end('closeText');
    expect(await html()).not.toContain('data-ai-call');
    expect(await changes()).toBe(count + 1);
  });

  test('leaves a caret that was in it before the next paragraph when it is rejected', async () => {
    await open({ value: doc(paragraph('One.', 'a'), paragraph('Two.', 'b')) });
    await begin({ place: place(6), label: '' });
    await write('It rose.');
    // "One." ends at 6, so the words of the model begin at 7 and position 10 lies in the middle of
    // them. When they are removed the caret has to go somewhere, and the typed mark shows that it
    // goes to the end of "One.".
    await withEditor((editor) => editor.commands.setTextSelection(10));
    await end('removeText');
    await type('!');
    expect(await plainText()).toBe('One.!|Two.');
  });

  test('goes on behind the words that the writer changes at its end, also when they undo that', async () => {
    await open({ value: doc(paragraph('The river rose slowly.', 'a')) });
    await begin({ place: place(11, 15) });
    await write('stood up');
    // "stood up" has taken the place of "rose" and reaches from 11 to 19, so this is the end of
    // the words of the model and the place where it will go on writing.
    await withEditor((editor) => editor.commands.setTextSelection(19));
    // The page accepts a text before the first change.
    await end('acceptText');
    await press('Backspace', 'Backspace');
    await type('ta');
    // The writer has turned "up" into "ta" meanwhile. The model repeats its words with " high"
    // added, and only the addition is put in, behind the changed words. The caret stays in front
    // of it, so that "ll" completes "tall".
    await write('stood up high');
    await type('ll');
    expect(await plainText()).toBe('The river stood tall high slowly.');
    // Accepting covered what the model had written up to then. The later " high" is on the page
    // but still pending, so it is absent here.
    expect(await stored()).toEqual(['The river stood tall slowly.']);
    // How many undo steps the typing was divided into does not matter, so the loop goes on until
    // the text is reached. If the text never returned, the test would run into its time limit.
    while ((await plainText()) !== 'The river stood up high slowly.') await press('Control+z');
    await type('!');
    expect(await plainText()).toBe('The river stood up! high slowly.');
    // Removing the text brings back "rose" and drops the accepted words, the writer's mark in them
    // and the pending rest together.
    await end('removeText');
    expect(await plainText()).toBe('The river rose slowly.');
  });

  test('stays in place when an undo of the story changes the text around it', async () => {
    const value = doc(paragraph('One.', 'a'), paragraph('Two.', 'b'));
    await open({ value });
    await begin({ place: place(6), label: '' });
    await write('It rose.');
    // The two versions know nothing of the paragraph that the model is writing. The last argument
    // says that the change is an undo, and the pending paragraph must neither be taken for a
    // difference nor lose its place between the two blocks.
    await page.evaluate(
      (...versions) => void workbench.mergeChanges(workbench.cards[0]!.editor!, ...versions, true),
      value,
      doc(paragraph('One.', 'a'), paragraph('Two again.', 'b')),
    );
    expect(await plainText()).toBe('One.|It rose.|Two again.');
    // Shows that the place is still known after the merge: the model can go on in the same
    // paragraph, and removing it leaves just the changed text of the story.
    await write('It rose. Ever.');
    await end('removeText');
    expect(await plainText()).toBe('One.|Two again.');
  });
});

test('typed Markdown stays plain text', async () => {
  // Every line begins or is marked in a way that Markdown would turn into a list, a heading, a
  // quote, a rule or formatted words.
  const lines = ['- Привіт!', '1984. A year.', '* * *', '# one', '> quoted', '---', '*sighs* **no** ~~way~~'];
  await open({ value: doc(paragraph()) });
  for (const line of lines) {
    await type(line);
    await press('Enter');
  }
  // The HTML escapes ">", and a line has at most one, so replacing the first is enough. The empty
  // paragraph at the end comes from the last Enter.
  expect(await html()).toBe(`${lines.map((line) => `<p>${line.replace('>', '&gt;')}</p>`).join('')}<p></p>`);
});

test.each(['beat', 'collapsible', 'blockquote'])(
  'Enter in an empty line within a %s keeps it whole, and in its last line leaves it',
  async (name) => {
    await open({ value: doc(block(name, {}, paragraph('one'), paragraph('two')), paragraph('after')) });
    const shape = () => withEditor((editor) => editor.state.doc.toString());
    // Position 5 is the end of "one": the container takes 0, the paragraph 1, and the letters
    // start at 2. Two strokes there must add two empty lines and not split the container.
    await withEditor((editor) => editor.commands.setTextSelection(5));
    await press('Enter', 'Enter');
    const inner = 'paragraph("one"), paragraph, paragraph, paragraph("two")';
    expect(await shape()).toBe(`doc(${name}(${inner}), paragraph("after"))`);
    // The caret goes from the second empty line into "two". The first Enter makes an empty last
    // line, and the second one takes that line out of the container, which leaves the inside as it
    // was.
    await press('ArrowDown', 'End', 'Enter', 'Enter');
    expect(await shape()).toBe(`doc(${name}(${inner}), paragraph, paragraph("after"))`);
  },
);

describe('block ids', () => {
  test('stay with their blocks and are never shared', async () => {
    await open({ value: doc(paragraph('One two', 'first'), paragraph('Three', 'second')) });
    // Behind "One" in "One two". The front half keeps the id and the new block behind it gets one
    // of its own.
    await withEditor((editor) => editor.commands.setTextSelection(4));
    await press('Enter');
    let found = await ids();
    expect(found).toEqual(['first', expect.any(String), 'second']);
    expectUnique(found);

    await withEditor((editor) => {
      const { doc: current, tr } = editor.state;
      const last = current.lastChild!;
      // Both copies go in at the old end, directly behind the original, and carry its id. Three
      // blocks share "second" for a moment, and the first of them in the text has to keep it.
      editor.view.dispatch(tr.insert(current.content.size, last).insert(current.content.size, last));
    });
    found = await ids();
    expect(found[2]).toBe('second');
    expectUnique(found);

    await withEditor((editor) => editor.commands.setTextSelection(1));
    // One attribute is an ordinary id of a page, the other is the one that the editor writes
    // itself. Both values are already in use in the text, so the pasted blocks must not bring them
    // along.
    await paste('<p id="first">From a page</p><p data-id="second">with ids of its own</p>');
    found = await ids();
    expectUnique(found);
    // The new ids are reported with the writer's own changes, never by themselves.
    expect(await changes()).toBe(3);
  });

  test('stay in the text when a copy is pasted above it, and come with one that takes its place', async () => {
    await open({ value: doc(paragraph('One', 'one'), paragraph('Two', 'two')) });
    const copy = '<p>Zero</p><p data-id="two">Two</p><p>More </p>';
    await withEditor((editor) => editor.commands.setTextSelection(1));
    // The paste begins at the start of "One". "Zero" takes the front of that paragraph, the copy
    // of "Two" needs a new id because the original still stands below, and the original keeps
    // "two".
    await paste(copy);
    expect(await ids()).toEqual(['one', expect.not.stringMatching('two'), expect.any(String), 'two']);
    // This time the whole text is replaced, so no other block has the id "two" any more and the
    // pasted one may keep it.
    await press('Control+a');
    await paste(copy);
    expect((await ids())[1]).toBe('two');
  });

  test('tell that copied lines of a quote belong to it', async () => {
    const lines = [paragraph('One'), paragraph('Two'), paragraph()];
    await open({ value: doc(block('blockquote', { id: 'quote' }, ...lines)) });
    // The quote takes 0 and its first paragraph 1, so the range from 2 to 10 covers "One" and
    // "Two" completely but not the edges of the quote.
    await withEditor((editor) => editor.commands.setTextSelection({ from: 2, to: 10 }));
    // The first arrow leaves the selection at its end, the second goes on into the empty third
    // line. The lines pasted there must continue the quote and not put a second quote inside it.
    await press('Control+c', 'ArrowRight', 'ArrowRight', 'Control+v');
    expect(await html()).toBe('<blockquote><p>One</p><p>Two</p><p>One</p><p>Two</p></blockquote>');
  });

  test('stay with the words when Enter moves them down', async () => {
    const item = block('listItem', { id: 'item' }, paragraph('in a list', 'listed'));
    await open({
      value: doc(
        paragraph('plain', 'plain'),
        block('heading', { id: 'title', level: 2 }, text('A title')),
        block('bulletList', { id: 'list' }, item),
        block('beat', { id: 'beat' }, paragraph('of a beat', 'beaten')),
      ),
    });
    const places = await withEditor(({ state }) => {
      const starts: number[] = [];
      state.doc.descendants((node, position) => {
        // The starts are collected with the last one first. An Enter moves what stands behind it,
        // so working from the end to the beginning keeps the remaining positions valid.
        if (node.isTextblock) starts.unshift(position + 1);
      });
      return starts;
    });
    for (const place of places) {
      await withEditor((editor, position) => editor.commands.setTextSelection(position), place);
      await press('Enter');
    }
    // The last Enter was pressed at the beginning of the first paragraph, and the caret went down
    // with its words. The typed word therefore belongs to the block with the id "plain".
    await type('the ');
    const found = await withEditor(({ state }) => {
      const words: Record<string, string> = {};
      state.doc.descendants((node) => {
        // The ids are the keys, so two blocks with the same id would overwrite each other here.
        // The separate check for unique ids at the end covers that case.
        if (!node.isInline) words[node.attrs.id] = `${node.type.name}: ${node.textContent}`;
      });
      return words;
    });
    expect(found).toMatchObject({
      plain: 'paragraph: the plain',
      title: 'heading: A title',
      item: 'listItem: in a list',
      listed: 'paragraph: in a list',
      beaten: 'paragraph: of a beat',
    });
    // One empty paragraph stands above each of the four texts. The one in the list has an item of
    // its own around it, which has another type name and is not counted.
    expect(Object.values(found).filter((words) => words === 'paragraph: ')).toHaveLength(4);
    expectUnique(await ids());
  });

  test('go along when the handle moves a block, also into another scene', async () => {
    await open(
      {
        value: doc(paragraph('One', 'one'), paragraph('Two', 'two'), paragraph('Three', 'three')),
        sceneId: 'a',
      },
      { value: doc(paragraph('Elsewhere', 'else')), sceneId: 'b' },
    );
    // The first block goes below the last one within the same editor, and its id has to go along
    // instead of being renewed.
    await dragFirstBlockBelow('.ProseMirror > p:last-child');
    expect(await ids()).toEqual(['two', 'three', 'one']);
    expect(await plainText()).toBe('Two|Three|One');
    // The first block is "Two" by now. It leaves the first scene and arrives behind "Elsewhere" in
    // the second, so the drag has to remove it from one editor and insert it into the other.
    await dragFirstBlockBelow('section:last-child .ProseMirror > p');
    expect(await plainText(0)).toBe('Three|One');
    expect(await plainText(1)).toBe('Elsewhere|Two');
  });
});

describe('beats', () => {
  const beat = (attrs: Record<string, unknown>, ...content: DocumentNode[]) =>
    block('beat', attrs, ...content);

  test('are created by typing a bar, by pasting lines that begin with one, and by the shortcut', async () => {
    await open({ value: doc(paragraph()) });
    // The bar at the beginning of a line makes the beat and disappears from the text.
    await type('| She finds the key');
    expect(await html()).toContain('class="story-beat"><p>She finds the key</p></div>');
    // The first Enter makes an empty line in the beat, the second leaves the beat, so the prose
    // that follows begins outside. A bar in the middle of it does not make a beat; the shortcut
    // does.
    await press('Enter', 'Enter');
    await type('Prose | with a bar');
    await press('Control+Shift+B');
    const types = () =>
      withEditor((editor) => editor.state.doc.content.content.map((node) => node.type.name));
    expect(await types()).toEqual(['beat', 'beat']);
    await press('Control+Shift+B');
    expect(await types()).toEqual(['beat', 'paragraph']);

    await withEditor((editor) => editor.chain().toggleBulletList().selectAll().run());
    // Control+B is the stroke for bold, and this one differs only by Shift. In a list it must not
    // fall through to that command.
    await press('Control+Shift+B');
    expect(await html()).not.toContain('<strong>');

    await open({ value: doc(paragraph()) });
    // A line becomes a beat if it begins with a bar, whether formatted words or nothing but a
    // no-break space follow. The line between them stays prose.
    await paste('<p>| one</p><p>between</p><p>| <b>three</b></p><p>|&nbsp;</p>');
    expect(await types()).toEqual(['beat', 'paragraph', 'beat', 'beat']);
    expectUnique(await ids());
  });

  test('keep their options when they are copied and pasted', async () => {
    // The attributes cover a flag, a string, an object and a list. The quotation marks in the
    // model id would end an HTML attribute too early if they were not escaped on the way through
    // the clipboard.
    const attrs = {
      collapsed: true,
      prompt: 'prompt-1',
      model: { connectionId: 'c', modelId: 'm "large"' },
      reasoningEffort: 'high',
      inputs: { tone: ['dark'] },
    };
    await open({ value: doc(beat({ id: 'b', ...attrs }, paragraph('Do it')), paragraph('Text')) });
    // The beat is the first block, so a node selection at 0 takes it whole. A text selection
    // inside it would copy its words without the options.
    await withEditor((editor) => editor.commands.setNodeSelection(0));
    const copied = await withEditor(({ view, state }) => {
      const { dom } = view.serializeForClipboard(state.selection.content());
      return dom.innerHTML;
    });
    await withEditor((editor) => editor.commands.setTextSelection(1e6));
    await press('Enter');
    await paste(copied);
    const pasted = await withEditor(({ state }) => state.doc.lastChild!.toJSON());
    // The options are compared as a subset, because the copy has a different id from the original;
    // the next check makes sure of that.
    expect(pasted).toMatchObject({ type: 'beat', attrs });
    expectUnique(await ids());
  });

  test('stay when all text of the scene is selected and deleted or undone in them', async () => {
    await open({ value: doc(paragraph()) });
    const types = () => withEditor((editor) => editor.state.doc.toString());
    await type('| Run.');
    // Selects the words of the beat and undoes them. The beat itself stays, since the typing of
    // its words and the conversion by the bar are different steps; the next two undos take back
    // the rest.
    await press('Control+a', 'Control+z');
    expect(await types()).toBe('doc(beat(paragraph))');
    await press('Control+z', 'Control+z');
    expect(await types()).toBe('doc(paragraph)');
    await type('| Rest.');
    // The selection reaches around the whole text of the scene, and deleting it must empty the
    // beat without turning it into a paragraph.
    await press('Control+a', 'Backspace');
    expect(await types()).toBe('doc(beat(paragraph))');
  });

  test('are not deleted by Backspace, and their prose can be cleared up to the next beat', async () => {
    await open({
      value: doc(
        paragraph('Start'),
        paragraph(),
        beat({}, paragraph('one'), paragraph('two')),
        paragraph('written'),
        paragraph('from it'),
        beat({}, paragraph('next')),
      ),
    });
    const shape = () =>
      withEditor((editor) => editor.state.doc.content.content.map((node) => node.textContent).join('|'));
    await withEditor((editor) => {
      const { doc: current } = editor.state;
      // "Start" takes 7 positions and the empty paragraph 2, so with the edge of the beat this is
      // 10. The first paragraph in the beat takes 5 more, and one edge further is the first letter
      // of "two", at 16.
      const inBeat = current.child(0).nodeSize + current.child(1).nodeSize + 1;
      editor.commands.setTextSelection(inBeat + current.child(2).child(0).nodeSize + 1);
    });
    await press('Backspace');
    expect(await shape()).toBe('Start|onetwo|written|from it|next');
    expect(await withEditor((editor) => editor.state.doc.child(1).childCount)).toBe(2);

    // The command wants the node of the beat, which cannot be passed into the page, so the index
    // goes in and the node is looked up there. Its boolean result tells whether there was prose to
    // clear.
    const clear = (index: number) =>
      withEditor((editor, at) => editor.commands.clearBeat(editor.state.doc.child(at)), index);
    // The prose between the first beat and the next goes, and the next beat stays. A second call
    // finds nothing between them, and the last beat has nothing below it, so both report false.
    expect(await clear(1)).toBe(true);
    expect(await shape()).toBe('Start|onetwo|next');
    expect(await clear(1)).toBe(false);
    expect(await clear(2)).toBe(false);
    await press('Control+z');
    expect(await shape()).toBe('Start|onetwo|written|from it|next');
  });

  test('are folded by mouse without taking the writer out of the text', async () => {
    await open({ value: doc(beat({}, paragraph('plan')), paragraph('text')) });
    const toggle = async () => {
      await page.click('[data-node-view-wrapper] button');
      await settle();
    };
    // The caret is in the prose at first, and a click on the button of the beat must leave it
    // there: the mark typed next ends up behind "text".
    await toggle();
    await type('!');
    await toggle();
    // Now the caret is inside the plan of the beat. Folding hides that place, so the caret has to
    // move into the prose below, where "A " appears at the beginning.
    await withEditor((editor) => editor.commands.setTextSelection(3));
    await toggle();
    await type('A ');
    const texts = await withEditor(({ state }) => state.doc.content.content.map((node) => node.textContent));
    expect(texts).toEqual(['plan', 'A text!']);
  });

  test('are selected by the first Mod-a, the whole text by the second', async () => {
    await open({
      value: doc(paragraph('before'), beat({}, paragraph('one'), paragraph('two')), paragraph('after')),
    });
    // "before" takes 8 positions, the beat and its paragraph one edge each, so 11 is inside "one".
    await withEditor((editor) => editor.commands.setTextSelection(11));
    const selected: string[] = [];
    // Three rounds show that the selection grows from the beat to the whole text and then stays as
    // it is.
    for (let time = 0; time < 3; time++) {
      await press('Control+a');
      selected.push(await selectedText());
    }
    expect(selected).toEqual(['one|two', 'before|one|two|after', 'before|one|two|after']);

    const text = () => withEditor((editor) => editor.getText({ blockSeparator: '|' }));
    const before = await text();
    // Enter over the whole text empties it, beat included, and one undo must bring back every
    // block.
    await press('Enter');
    expect(await text()).toBe('');
    await press('Control+z');
    expect(await text()).toBe(before);
  });
});

describe('sections', () => {
  const section = (title: string, ...content: DocumentNode[]) =>
    block('collapsible', { title, color: 'red' }, ...content);

  test('are wrapped around a selection, and dissolved again', async () => {
    await open({ value: doc(paragraph('one two'), paragraph('three four')), sceneId: 'scene' });
    await press('Control+a');
    await settle();
    expect(await page.$eval('[role="toolbar"]', (toolbar) => toolbar.textContent)).toContain('4 Words');
    await page.click('[aria-label="Wrap in a section"]');
    expect(await withEditor((editor) => editor.state.doc.firstChild!.attrs)).toMatchObject({
      title: 'Untitled Section',
      color: 'blue',
      collapsed: false,
      hideFromAi: false,
      excludeFromWordCount: false,
    });
    // After the section is made, typing goes into its title. Enter then leads into the text in
    // front of the first word, which is why "Day " becomes part of the first paragraph and not of
    // the title.
    await type('Fog');
    await press('Enter');
    await type('Day ');
    expect(await html()).toMatch(/data-title="Fog".*<p>Day one two<\/p><p>three four<\/p><\/div>$/);
    await page.click('[aria-label="Exclude from AI"]');
    await page.click('[aria-label="Section options"]');
    await settle();
    // "Day one two" and "three four" are five words; the title "Fog" is not among them.
    expect(await page.$eval('.MuiPopover-paper', (menu) => menu.textContent)).toContain(
      '5 Words in this section',
    );
    await press('ArrowDown', 'Enter');
    await menuToClose();
    expect(await withEditor((editor) => editor.state.doc.firstChild!.attrs)).toMatchObject({
      color: 'orange',
      hideFromAi: true,
    });

    await page.click('[aria-label="Section options"]');
    await settle();
    // In an open menu, typed letters move to the entry that begins with them, and Enter chooses
    // it. This is how the tests below choose entries too.
    await type('dis');
    await press('Enter');
    await settle();
    // Dissolving removes the section and leaves its paragraphs in place. The undo brings back the
    // section with its title.
    expect(await html()).toBe('<p>Day one two</p><p>three four</p>');
    await withEditor((editor) => editor.commands.undo());
    expect(await html()).toContain('data-title="Fog"');
  });

  test('take a list whole, and give it back', async () => {
    const item = (words: string) => block('listItem', {}, paragraph(words));
    await open({ value: doc(paragraph('above'), block('bulletList', {}, item('one'), item('two'))) });
    const list = await html();
    const toggle = async () => {
      // In the plain text the range covers the "n" of "one", a single letter of one item. The
      // section must still take the entire list. Inside the section the same numbers cover the
      // "o", since its edge moves the letters by one, so the range suits the second call as well.
      await withEditor((editor) => editor.commands.setTextSelection({ from: 11, to: 12 }));
      await page.waitForSelector('[aria-label="Wrap in a section"]');
      await page.click('[aria-label="Wrap in a section"]');
    };
    await toggle();
    const types = await withEditor((editor) => editor.state.doc.toString());
    expect(types).toMatch(/^doc\(paragraph\("above"\), collapsible\(bulletList\(.*"one".*"two"/);
    // Leads from the title of the new section back into its text, so that the selection for the
    // second click is made in the editor.
    await press('Enter');
    await toggle();
    expect(await html()).toBe(list);
  });

  test.each([
    ['Backspace', 'below'],
    ['Shift+Backspace', 'below'],
    ['Control+Backspace', 'below'],
    ['Delete', 'above'],
    ['Control+Delete', 'above'],
  ])('that are folded are opened before %s joins them with the text %s', async (key, side) => {
    const folded = block('collapsible', { collapsed: true }, paragraph('hidden'));
    await open({ value: doc(paragraph('above'), folded, paragraph('below')) });
    // Position 6 is the end of "above". For the keys that delete backwards, the caret goes to the
    // beginning of "below", the last block, where it was put on opening.
    if (side === 'above') await withEditor((editor) => editor.commands.setTextSelection(6));
    else await press('Home');
    const before = await plainText();
    await press(key);
    // The first stroke does no more than open the section: its paragraph is visible now and the
    // text is the same. Otherwise the writer would join words that they cannot see.
    expect(await page.$eval('[data-node-view-content] p', (hidden) => hidden.checkVisibility())).toBe(true);
    expect(await plainText()).toBe(before);
  });

  const withParagraphs =
    (hideFromAi: boolean) =>
    (...words: string[]) =>
      block('collapsible', { hideFromAi }, ...words.map((each) => paragraph(each)));
  // The same builder gives sections that are hidden from models and sections that are not, so that
  // the rows below can name both briefly.
  const [hidden, shown] = [withParagraphs(true), withParagraphs(false)];

  /** Opens blocks in which "^" is the caret, and "<" and ">" are the ends of the selection. */
  async function openWithCaret(...blocks: (string | DocumentNode)[]) {
    // The signs are part of the words while the document is loaded and are removed afterwards. A
    // bare string is a paragraph of its own.
    await open({ value: doc(...blocks.map((each) => (typeof each === 'string' ? paragraph(each) : each))) });
    await withEditor((editor) => {
      const [ends, { doc: current, tr }]: [number[], typeof editor.state] = [[], editor.state];
      current.descendants(({ text: words = '' }, position) => {
        // The signs found so far will be gone by the time a position is used, so their number is
        // subtracted. In "ab<ove" followed by a section with "sec>ret", the signs stand at 3 and
        // 13, and the ends become 3 and 12.
        for (const { index } of words.matchAll(/[<^>]/g)) ends.push(position + index - ends.length);
      });
      // The signs are deleted from front to back. Their positions already allow for the earlier
      // deletions, so they fit here without mapping.
      for (const end of ends) tr.delete(end, end + 1);
      // Taken out of the undo history, so that Control+z in a test undoes the tested key and does
      // not bring back the signs.
      editor.view.dispatch(tr.setMeta('addToHistory', false));
      // With a single "^" the first and the last end are the same, which gives a caret instead of
      // a selection.
      editor.commands.setTextSelection({ from: ends[0]!, to: ends.at(-1)! });
    });
  }
  /** The paragraphs with the caret. Those of a hidden section are in brackets, and those of another one in braces. */
  const outline = () =>
    withEditor(({ state }) => {
      // The head is the moving end of the selection. With a selected range, the sign in the
      // outline therefore shows one end and not the range.
      const { $head } = state.selection;
      const read = (node: typeof state.doc): string => {
        const words = node.textContent;
        if (node.isTextblock)
          return node === $head.parent
            ? `${words.slice(0, $head.parentOffset)}^${words.slice($head.parentOffset)}`
            : words;
        const blocks = node.children.map(read).join('|');
        if (node === state.doc) return blocks;
        // Anything that contains blocks and is not hidden gets braces, lists and their items
        // included. A list with two items in it reads as "{{two}|{below}}".
        return node.attrs.hideFromAi ? `[${blocks}]` : `{${blocks}}`;
      };
      return read(state.doc);
    });

  // The rule behind the rows: hidden words may be deleted, but they do not move into text that
  // models can read. After "y" over a range that ends in "t>wo", the rest "wo" stays behind in
  // brackets instead of joining "ab". Text from outside may move in, as "below" does when Delete
  // is pressed at the end of a hidden section.
  test.each([
    ['Delete', ['above^', hidden('secret', 'two')], 'above^|[secret|two]'],
    ['Control+Delete', ['above^', hidden('secret', 'two')], 'above^|[secret|two]'],
    ['Backspace', ['above', hidden('^secret', 'two')], 'above|[^secret|two]'],
    ['Backspace', [hidden('^secret', 'two')], '[^secret|two]'],
    ['Backspace', [shown('open'), hidden('^secret', 'two')], '{open}|[^secret|two]'],
    ['Backspace', ['above', '', hidden('^secret')], 'above|[^secret]'],
    ['Backspace', [shown('open'), '^', hidden('secret')], '{open|^}|[secret]'],
    ['Backspace', [shown('open'), '^between', hidden('secret')], '{open|^between}|[secret]'],
    ['Backspace', [hidden('secret', '^two')], '[secret^two]'],
    ['Delete', [hidden('secret^'), 'below'], '[secret^|below]'],
    ['Backspace', ['ab<ove', hidden('sec>ret', 'two'), 'below'], 'ab^|[ret|two]|below'],
    ['Control+x', ['ab<ove', hidden('sec>ret'), 'below'], 'ab^|[ret]|below'],
    ['y', ['ab<ove', hidden('secret', 't>wo')], 'aby^|[wo]'],
    ['Enter', [shown('op<en'), hidden('sec>ret', 'two')], '{op|^}|[ret|two]'],
    ['Delete', ['ab<ove', hidden('secret'), 'be>low'], 'ab^low'],
    ['Delete', ['above^', shown('open', 'two')], 'above^|open|{two}'],
  ])('that are hidden from models keep their text when %s joins blocks: %j', async (key, blocks, after) => {
    await openWithCaret(...blocks);
    const before = await html();
    await press(key);
    expect(await outline()).toBe(after);
    // In some rows the key only changes nothing or moves the caret, and then there is no step to
    // take back. In the others a single undo must restore the text completely, including the
    // section.
    if ((await html()) !== before) await press('Control+z');
    expect(await html()).toBe(before);
  });

  test('keep a paragraph that gets another format', async () => {
    await openWithCaret('above', hidden('se^cret', 'two'));
    // The list contains a repeated format and a list that is made and taken away. After all of
    // them the paragraph has to be in its section, next to its neighbour; the outline would show a
    // remaining list as extra braces.
    for (const format of ['setParagraph', 'setHeading', 'setHeading', 'toggleBulletList', 'toggleBulletList'])
      await withEditor((editor, name) => editor.commands[name as 'setHeading']({ level: 2 }), format);
    expect(await outline()).toBe('above|[se^cret|two]');
  });

  test('give their selected text to a list that also has text from outside, unless they are hidden', async () => {
    const makeList = () => withEditor((editor) => editor.commands.toggleBulletList());
    await openWithCaret(shown('one', 't<wo'), 'be>low');
    await makeList();
    // The section that is not hidden gives up "two", which becomes the first item of a list behind
    // it, and keeps "one".
    expect(await outline()).toBe('{one}|{{two}|{be^low}}');
    await openWithCaret(hidden('one', 't<wo'), 'be>low');
    await makeList();
    // A list that spans both places would take "two" out of its hidden section, so nothing changes
    // and no list appears.
    expect(await outline()).toBe('[one|two]|be^low');
  });

  test('that are hidden keep their text when a part of it is dropped into the rest', async () => {
    await openWithCaret('ab<ove', hidden('one >two', 'three'));
    await withEditor(({ view, state: { selection } }) => {
      // The drop point lies two positions behind the end of the selection, inside the word "two"
      // of the hidden section.
      const { left: clientX, top: clientY } = view.coordsAtPos(selection.to + 2);
      // ProseMirror reads this property on a drop to learn what is being dragged. Setting it by
      // hand stands for the beginning of a drag, and move asks for the source to be deleted.
      view.dragging = { slice: selection.content(), move: true };
      const dataTransfer = new DataTransfer();
      view.dom.dispatchEvent(new DragEvent('drop', { clientX, clientY, dataTransfer, bubbles: true }));
    });
    // The outline is the same as before the drop. Moving the range would have mixed hidden words
    // with words from outside.
    expect(await outline()).toBe('above|[one ^two|three]');
  });

  test('stay whole when they are dragged while the caret is in one, also into another scene', async () => {
    const kept = block('collapsible', { hideFromAi: true }, paragraph('secret'));
    const outer = section('Outer', paragraph('one'));
    await open({ value: doc(kept, outer, paragraph('last')) }, { value: doc(outer, paragraph('end')) });
    // The first section takes the positions 0 to 10, so 12 is the beginning of "one" in the second
    // section. The caret is thus in one section while another is dragged.
    await withEditor((editor) => editor.commands.setTextSelection(12));
    await withEditor((editor) => editor.commands.setTextSelection(3), null, 1);
    const lastBlock = (card: number) =>
      withEditor(
        ({ state: { doc } }) => [doc.lastChild!.attrs.hideFromAi, doc.lastChild!.textContent],
        null,
        card,
      );
    await dragFirstBlockBelow('.ProseMirror > p:last-child');
    expect(await lastBlock(0)).toEqual([true, 'secret']);
    // Brings the hidden section back to the top of the first scene, so that the same block can be
    // dragged once more, now into the other editor.
    await press('Control+z');
    await dragFirstBlockBelow('section:last-child .ProseMirror > p');
    expect(await lastBlock(1)).toEqual([true, 'secret']);
  });

  test('cannot contain a pasted section', async () => {
    const copy =
      '<div data-type="collapsible" data-title="Inner" data-color="red"><p>two</p><p>three</p></div>';
    await open({ value: doc(section('Outer', paragraph('one')), paragraph('outside')) });
    // The end of "one" within the outer section; the Enter that follows makes an empty line there
    // for the paste.
    await withEditor((editor) => editor.commands.setTextSelection(5));
    await press('Enter');
    await paste(`${copy}<blockquote>${copy}</blockquote>`);
    const outer = await withEditor((editor) => editor.state.doc.firstChild!.toString());
    // The text form of a document has the type names without attributes, so one match means that
    // just the outer section is left. The pasted ones have given up their frames and kept their
    // paragraphs, also inside the quote.
    expect(outer.match(/collapsible/g)).toHaveLength(1);
    expect(outer).toContain(
      'paragraph("two"), paragraph("three"), blockquote(paragraph("two"), paragraph("three"))',
    );

    await withEditor((editor) => editor.commands.setTextSelection(1e6));
    await press('Enter');
    // Outside of a section the same HTML keeps its frame, its title and its colour.
    await paste(copy);
    expect(await withEditor((editor) => editor.state.doc.lastChild!.attrs)).toMatchObject({
      title: 'Inner',
      color: 'red',
    });
  });

  test('are followed by a pasted one that is hidden from models', async () => {
    // ProseMirror writes data-pm-slice on copied HTML. The two numbers say how many levels are
    // open at the start and at the end; with "0 0" the section was copied as a closed whole.
    const copy =
      '<div data-pm-slice="0 0 []" data-type="collapsible" data-hide-from-ai="true"><p>secret</p></div>';
    await openWithCaret(shown('op^en', 'two'), 'below');
    await paste(copy);
    // A hidden section cannot lie within another one, and its words must not lose their
    // protection. So it goes behind the section with the caret, whose paragraph "open" is not even
    // split.
    expect(await outline()).toBe('{open|two}|[secret^]|below');
    await press('Control+z');
    await paste(`<p>one</p>${copy}<blockquote>${copy}</blockquote><p>three</p>`);
    // In a mixed paste the prose goes to the caret, and both hidden sections follow behind the
    // outer one, the second without the quote that surrounded it.
    expect(await outline()).toBe('{op|one|three|^en|two}|[secret]|[secret]|below');
    await openWithCaret(shown('op<en'), 'be>low');
    // "1 1" means that the first and last paragraphs are open and join the text beside them: "one"
    // continues "op", and "three" continues into "low".
    await paste(`<p data-pm-slice="1 1 []">one</p>${copy}<p>three</p>`);
    expect(await outline()).toBe('{opone|three^low}|[secret]');
  });
});

describe('the slash menu', () => {
  // Gives an empty list if the menu is closed, so it can also show that nothing is offered. The
  // helper for the selected entry fails in that case, because it needs an element.
  const offered = () =>
    page.$$eval('.slash-command .MuiListItemButton-root', (items) => items.map((item) => item.textContent));
  const selected = () => page.$eval('.slash-command .Mui-selected', (item) => item.textContent);

  test('is searched and run by keyboard', async () => {
    await open({ value: doc(paragraph()) });
    await type('/');
    await settle();
    expect(await offered()).toHaveLength(8);
    // The first entry is selected when the menu opens. Up from there goes round to the last one,
    // and down from the last returns to the first.
    await press('ArrowUp');
    await settle();
    expect(await selected()).toBe('Horizontal Rule');
    await press('ArrowDown');
    await settle();
    expect(await selected()).toBe('Heading 1');
    await type('list');
    await settle();
    expect(await offered()).toEqual(['Bullet List', 'Numbered List']);
    await press('Escape');
    await settle();
    expect(await offered()).toEqual([]);
    // Escape closes the menu for the text as it stands. Deleting a letter changes it to "/lis",
    // which opens the menu again with the same two results.
    await press('Backspace');
    await settle();
    expect(await offered()).toEqual(['Bullet List', 'Numbered List']);
    // Removes "lis" and leaves the bar of the command, so that "hr" is a new search.
    await press('Backspace', 'Backspace', 'Backspace');
    await type('hr');
    await press('Enter');
    await type('after');
    expect(await html()).toBe('<hr><p>after</p>');
  });

  test('stays open when another author deletes the text above it', async () => {
    await open({ value: doc(paragraph('The river rose.'), paragraph()) });
    await type('/');
    await settle();
    // The deletion moves the slash up by the size of the first paragraph while the menu is open.
    // The command run by Enter must remove the slash at its new place, and the result is a lone
    // empty heading.
    await withEditor(({ view, state }) => view.dispatch(state.tr.delete(0, state.doc.child(0).nodeSize)));
    await settle();
    expect(await offered()).toHaveLength(8);
    await press('Enter');
    expect(await html()).toBe('<h1></h1>');
  });

  test('one undo takes back a command with what was typed for it', async () => {
    await open({ value: doc(paragraph()) });
    await type('/');
    // After a pause, the next letters would usually be a step of their own.
    await new Promise((resolve) => setTimeout(resolve, 600));
    await type('bullet');
    await settle();
    await press('Enter');
    expect(await html()).toMatch(/^<ul>/);
    // The slash, the letters after the pause and the list itself go together, and the empty
    // paragraph from the beginning is back.
    await press('Control+z');
    expect(await html()).toBe('<p></p>');
  });

  test('is translated into the language of the page', async () => {
    await page.evaluate(() => workbench.speak('uk'));
    await open({ value: doc(paragraph()) });
    // The search words are matched against the translated names, so a Ukrainian word finds both
    // kinds of list.
    await type('/список');
    await settle();
    expect(await offered()).toEqual(['Маркований список', 'Нумерований список']);
    // The tests share one page, so its language has to be put back for those that follow.
    await page.evaluate(() => workbench.speak('en'));
  });

  test('stays closed in a list and after other text', async () => {
    await open({
      value: doc({ type: 'bulletList', content: [{ type: 'listItem', content: [paragraph()] }] }),
    });
    await type('/');
    await settle();
    expect(await offered()).toEqual([]);

    await open({ value: doc(paragraph('and')), enableSceneBeats: false });
    await type('/or');
    await settle();
    // The slash stands directly behind a word here, and in the list above it stood inside an item.
    // Neither place offers the menu.
    expect(await offered()).toEqual([]);
    await press('Enter');
    await type('/');
    await settle();
    // Seven entries and not eight, because scene beats are switched off for this editor.
    expect(await offered()).toHaveLength(7);
    // Spaces behind the slash end the search and close the menu.
    await type('  ');
    await settle();
    expect(await offered()).toEqual([]);
  });
});

describe('the handle beside a block', () => {
  test('adds, duplicates, copies and clears', async () => {
    // Reading the clipboard from a page needs a permission that the browser would otherwise ask
    // the user for. It is granted to the origin of this page alone.
    await page
      .browserContext()
      .overridePermissions(new URL(page.url()).origin, ['clipboard-read', 'clipboard-sanitized-write']);
    const list = ['a lamp', 'two keys'].map((item) => ({ type: 'listItem', content: [paragraph(item)] }));
    const heading = block('heading', { level: 2 }, text('Title', 'bold'));
    await open({ value: doc(heading, { type: 'bulletList', content: list }) });
    // Brings the handle to the block that the selector names, opens its menu and chooses the entry
    // by its first letters. It returns when the menu has gone, because the next hover would
    // otherwise meet the fading menu.
    const choose = async (selector: string, item: string) => {
      await page.hover(selector);
      await settle();
      await page.mouse.move(500, 5);
      await page.hover(selector);
      await settle();
      await page.click('[aria-label="Drag block or open options"]');
      await settle();
      await type(item);
      await press('Enter');
      await menuToClose();
    };
    await choose('.ProseMirror h2', 'clear');
    // Clearing takes away the level of the heading and the bold of its words.
    expect(await html()).toMatch(/^<p>Title<\/p><ul>/);
    await choose('.ProseMirror ul', 'copy');
    // The copied text has one item per line, without bullets.
    expect(await page.evaluate(() => navigator.clipboard.readText())).toBe('a lamp\ntwo keys');
    await choose('.ProseMirror > p', 'dup');
    expect(await html()).toMatch(/^<p>Title<\/p><p>Title<\/p><ul>/);
    expectUnique(await ids());
    await choose('.ProseMirror > p', 'del');
    await page.hover('.ProseMirror > p');
    await settle();
    await page.click('[aria-label="Add new block below"]');
    await settle();
    // The button adds a paragraph that already contains a slash, so the menu for new blocks opens
    // at once.
    expect(await html()).toMatch(/^<p>Title<\/p><p>\/<\/p><ul>/);
    expect(await page.$('.slash-command')).not.toBeNull();
  });

  test('and the toolbar add no undo step if a block has the chosen format already', async () => {
    await open({ value: doc(paragraph('one')) });
    await type(' two');
    await page.hover('.ProseMirror > p');
    await settle();
    await page.click('[aria-label="Drag block or open options"]');
    await settle();
    await type('clear');
    await press('Enter');
    await menuToClose();
    await press('Control+a');
    await settle();
    await page.click('[value="heading"]');
    await settle();
    await page.locator('[role=menuitem]::-p-text(None)').click();
    // Neither the cleared paragraph nor the choice of "None" changed anything. If one of them had
    // left an empty step in the history, this undo would use it up and " two" would still be
    // there.
    await withEditor((editor) => editor.commands.undo());
    expect(await plainText()).toBe('one');
  });

  test('deletes nothing if another author has replaced the block while its menu was open', async () => {
    await open({ value: doc(paragraph('One', 'one'), paragraph('Two', 'two')) });
    await page.hover('.ProseMirror > p:last-child');
    await settle();
    await page.click('[aria-label="Drag block or open options"]');
    await settle();
    // The new paragraph has no id yet. The editor adds one in a second transaction.
    await withEditor(({ state, view, schema }) => {
      const replacement = schema.node('paragraph', null, schema.text('New'));
      // The second paragraph reaches from 5 to 10. The new one takes exactly its place, so a menu
      // that remembered only the position would delete the wrong block.
      view.dispatch(state.tr.delete(5, 10).insert(5, replacement));
    });
    await type('del');
    await press('Enter');
    await menuToClose();
    expect(await plainText()).toBe('One|New');
  });
});

describe('the toolbar over a selection', () => {
  test('changes marks, colours, headings and lists, by mouse and by keyboard', async () => {
    await open({ value: doc(paragraph('one two')) });
    await press('Control+a');
    await settle();
    const pick = async (value: string, label: string) => {
      await page.click(`[value="${value}"]`);
      await settle();
      const items = await page.$$('[role="menuitem"]');
      // The labels are in the same order as the elements, so the index of a label is also that of
      // the item to click. With an unknown label there is no item at that index, and the click
      // fails the test.
      const labels = await Promise.all(items.map((item) => item.evaluate((element) => element.textContent)));
      await items[labels.indexOf(label)]!.click();
      await settle();
    };
    await page.click('[aria-label="Italic"]');
    await pick('highlight', 'Red');
    expect(await html()).toBe('<p><em><mark data-color="red">one two</mark></em></p>');
    expect(await page.$eval('[value="highlight"]', (button) => button.ariaPressed)).toBe('true');
    await pick('highlight', 'None');
    await pick('heading', 'Heading 2');
    expect(await html()).toBe('<h2><em>one two</em></h2>');
    expect(await page.$eval('[value="heading"]', (button) => button.textContent)).toBe('H2');
    // Choosing the level that the text already has turns the heading back into a paragraph, so the
    // list in the next step contains a paragraph.
    await pick('heading', 'Heading 2');
    // Changes within half a second are undone together.
    await new Promise((resolve) => setTimeout(resolve, 600));
    await pick('list', 'Numbered List');
    expect(await html()).toBe('<ol><li><p><em>one two</em></p></li></ol>');
    expect(await selectedText()).toBe('one two');

    // Alt+F10 takes the focus from the text to the toolbar, and Enter presses the button there.
    // Afterwards the focus has to be in the text again.
    await press('Alt+F10', 'Enter');
    await settle();
    // The first button is undo.
    expect(await html()).toBe('<p><em>one two</em></p>');
    expect(await withEditor((editor) => editor.view.hasFocus())).toBe(true);
  });

  test('stays when a press on it opens the menu of the browser', async () => {
    await open({ value: doc(paragraph('one two')) });
    await press('Control+a');
    await page.waitForSelector('[role=toolbar]');
    const { left, top } = await withEditor(({ view }) => view.coordsAtPos(3));
    // The point lies within the selected words, a little below the upper edge of the line, so the
    // press of the right button hits the selection.
    await page.mouse.move(left, top + 5);
    await page.mouse.down({ button: 'right' });
    await settle();
    // The toolbar is looked for while the button is held down. The button is released before the
    // result is checked, so that a failure does not leave it pressed for the tests that follow.
    const shown = await page.$('[role=toolbar]');
    await page.mouse.up({ button: 'right' });
    expect(shown).not.toBeNull();
  });

  test('returns for the next selection after selected text was dragged to another place', async () => {
    await open({ value: doc(paragraph('one two'), paragraph('three')) });
    await withEditor((editor) => editor.commands.setTextSelection({ from: 1, to: 4 }));
    await page.waitForSelector('[role=toolbar]');
    // Position 2 is inside the selected "one" and 15 is the end of "three". The middle of the line
    // is used for the height, so that the pointer meets the letters.
    const [start, end] = await withEditor(({ view }) =>
      [2, 15].map((position) => {
        const { left, top, bottom } = view.coordsAtPos(position);
        return { x: left, y: (top + bottom) / 2 };
      }),
    );
    await page.mouse.move(start!.x, start!.y);
    await page.mouse.down();
    // Several small moves are needed for the browser to begin a drag and to follow the pointer
    // over the text.
    await page.mouse.move(end!.x, end!.y, { steps: 8 });
    await settle();
    expect(await page.$('[role=toolbar]')).toBeNull();
    await page.mouse.up();
    expect(await plainText()).toBe(' two|threeone');
    // The toolbar was hidden during the drag. A new selection by keyboard shows whether the end of
    // the drag was noticed.
    await press('Shift+ArrowLeft');
    await page.waitForSelector('[role=toolbar]');
  });
});

test('copied text has one blank line between its blocks, however deep they lie', async () => {
  const item = (words: string) => block('listItem', {}, paragraph(words));
  const rule: DocumentNode = { type: 'horizontalRule' };
  // The items lie three levels deep, in a list within a section. The copied text must separate
  // them by one blank line like top-level blocks, without extra lines for the containers, and show
  // the rule as "* * *".
  const list = block('bulletList', {}, item('two'), item('three'));
  await open({ value: doc(paragraph('one '), block('collapsible', {}, list), rule, paragraph('four')) });
  await press('Control+a');
  const copied = await withEditor(
    ({ view, state }) => view.serializeForClipboard(state.selection.content()).text,
  );
  expect(copied).toBe('one \n\ntwo\n\nthree\n\n* * *\n\nfour');
});

describe('pasted text', () => {
  // A letter whose long paragraph is broken into lines, with blank lines between its parts. It
  // serves as source and, with its line ends turned into bars, as the expected text: the lines
  // become paragraphs and the blank lines between them go.
  const letter = `Dear Bob,

the rain has not stopped since you left, and the harbour has risen
over the second step. I have carried the maps upstairs, because the
pilot says that it will reach the door.

Yours,
Ann`;

  // The rows compare the complete HTML, so a leftover style, link, empty element or stray space
  // would show. An empty line that stands between nearly all paragraphs is mere spacing and goes,
  // and two in a row leave one empty paragraph, as between scenes. Where paragraphs follow each
  // other directly, a single empty line means something and stays.
  test.each([
    [
      'a word processor',
      `<html xmlns:o="urn:schemas-microsoft-com:office:office"><head><style><!-- p.MsoNormal {margin:0cm;} --></style>
       </head><body><!--StartFragment--><p class=MsoNormal><span style='font-size:12.0pt'>She said <i
       style='mso-bidi-font-style:normal'>nothing</i>.<o:p></o:p></span></p><p class=MsoListParagraph
       style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>1.<span>&nbsp;&nbsp; </span></span>one<o:p></o:p></p>
       <p class=MsoListParagraph style='mso-list:l0 level1 lfo1'><span style='mso-list:Ignore'>2.<span>&nbsp;
       </span></span>two<o:p></o:p></p><!--EndFragment--></body></html>`,
      '<p>She said <em>nothing</em>.</p><ol><li><p>one</p></li><li><p>two</p></li></ol>',
    ],
    [
      'a novel in a word processor',
      `<html><body lang=EN-GB>\r\n<!--StartFragment-->\r\n<p class=MsoNormal align=center style='text-align:center'><span>Chapter
       One<o:p></o:p></span></p>\r\n\r\n<p class=MsoNormal style='text-align:justify'><span>She waited.<o:p></o:p></span></p>
       <p class=MsoNormal align=right style='text-align:right'><span>Ann<o:p></o:p></span></p><!--EndFragment--></body></html>`,
      '<p style="text-align: center;">Chapter One</p><p>She waited.</p><p style="text-align: right;">Ann</p>',
    ],
    ['a lone divider', '<p align="center">* * *</p>', '<p style="text-align: center;">* * *</p>'],
    [
      'an e-mail whose lines are paragraphs',
      `<div dir="ltr">She waited.<div>It rained.</div><div><br></div><div>Dawn came.</div>\n<div>He rowed.<br></div></div>`,
      '<p>She waited.</p><p>It rained.</p><p></p><p>Dawn came.</p><p>He rowed.</p>',
    ],
    [
      'an e-mail with an empty line after each paragraph, and two between scenes',
      `<meta charset='utf-8'><span style="color: black">She waited.</span><div><br></div><div>It rained.</div><div><br></div><div><br>
       </div><div>Dawn came.</div><div><br></div><div>He rowed.</div>`,
      '<p>She waited.</p><p>It rained.</p><p></p><p>Dawn came.</p><p>He rowed.</p>',
    ],
    [
      'an e-mail with a quote',
      `<div>Yes.</div><div><br></div><div>No.</div><div><br></div><blockquote type="cite"><div>Where?</div><div>When?</div>
       <div>Who?</div><div><br></div><div>Dear Ann,</div><div>come home.</div><div>Bob</div></blockquote>`,
      '<p>Yes.</p><p>No.</p><blockquote><p>Where?</p><p>When?</p><p>Who?</p><p></p><p>Dear Ann,</p><p>come home.</p><p>Bob</p></blockquote>',
    ],
    [
      'a page with line breaks',
      `<i>She waited.<br>\n<br>\nIt rained.</i><br><br><br>Row, row,<br>row your boat.<br>`,
      '<p><em>She waited.</em></p><p><em>It rained.</em></p><p></p><p>Row, row,<br>row your boat.</p>',
    ],
    [
      'a page whose paragraphs are lines',
      '<p>She waited.<br>It rained.<br>Dawn came.<br><br>He rowed.<br>Nobody slept.<br>Boats came.</p>',
      '<p>She waited.<br>It rained.<br>Dawn came.</p><p></p><p>He rowed.<br>Nobody slept.<br>Boats came.</p>',
    ],
    [
      'a word processor with a new page',
      `<p class=MsoNormal>She waited.</p>\n<span><br clear=all style='page-break-before:always'></span>\n<p>It rained.</p>`,
      '<p>She waited.</p><p></p><p>It rained.</p>',
    ],
    [
      'LibreOffice',
      `<html><head><style>p { line-height: 115% }</style></head><body lang="en-US"><p align="justify">She said
       <i>nothing</i>.</p>\n<p align="center" style="margin-bottom: 0in">* * *</p><p align="justify">It rained.</p></body></html>`,
      '<p>She said <em>nothing</em>.</p><p style="text-align: center;">* * *</p><p>It rained.</p>',
    ],
    [
      'an online document',
      `<meta charset='utf-8'><b style="font-weight:normal;" id="docs-1"><p dir="ltr" style="line-height:1.38"><span
       style="font-weight:400;white-space:pre-wrap;">She waited. </span><span style="font-style:italic">He did
       not.</span></p><br /><p dir="ltr"><span style="font-weight:700">Then</span></p></b>`,
      '<p>She waited. <em>He did not.</em></p><p></p><p><strong>Then</strong></p>',
    ],
    [
      'a page that shows a text in one element',
      '<span style="color: red; white-space: pre-wrap;">She waited.\n\nIt rained.</span>',
      '<p>She waited.</p><p>It rained.</p>',
    ],
    [
      'a web page',
      `<div class="article"><p id="x" style="color:red">A <a href="https://example.org">link</a>, <em>stress</em>
       <img src="x.png"></p><table><tr><td>left</td><td>right</td></tr></table><script>alert(1)</script></div>`,
      '<p>A link, <em>stress</em></p><p>left right</p>',
    ],
    [
      'a table',
      `<p class=MsoNormal>Cast</p>\n<table><colgroup><col></colgroup><thead>\n<tr>\n<th><p>Name</p></th>\n<th><p>Age</p></th>
       </tr></thead><tbody><tr><td>\n<p class=MsoNormal><span><i>Ann</i><o:p></o:p></span></p>\n</td><td>\n<p>34,
       or more</p>\n<p>&nbsp;</p></td></tr>\n<tr><td><p>Bob</p></td><td><p><br>\n</p></td></tr></tbody></table>\n<p>It rained.</p>`,
      '<p>Cast</p><p>Name Age</p><p><em>Ann</em> 34, or more</p><p>Bob</p><p>It rained.</p>',
    ],
    [
      'a page with columns',
      '<table><tr><td><p>It rained.</p><p>Ann rowed.</p></td><td><p>Sources</p></td></tr></table>',
      '<p>It rained.</p><p>Ann rowed.</p><p>Sources</p>',
    ],
    [
      'a letter that a table arranges on the page',
      '<table><tr><td></td><td><table><tr><td><p>Dear Ann,</p><p>come.</p></td></tr></table></td></tr></table>',
      '<p>Dear Ann,</p><p>come.</p>',
    ],
  ])('from %s arrives clean, with its italics', async (_, source, expected) => {
    // The paste goes into an empty paragraph, which must not be left over before or behind the
    // pasted blocks.
    await open({ value: doc(paragraph()) });
    await paste(source);
    expect(await html()).toBe(expected);
  });

  // The same rule for plain text. With paragraphs on lines of their own, a blank line becomes an
  // empty paragraph. With a blank line behind each paragraph, it takes two blank lines to make
  // one. Verses and couplets among such paragraphs keep their lines.
  test.each([
    [
      'paragraphs are lines',
      'He left.\r\nIt rained.\r\n\r\nDawn came.\r\nShe',
      'He left.|It rained.||Dawn came.|She rows.',
    ],
    [
      'each is followed by a blank line',
      'He left.\n\nIt rained.\n\n\nDawn came.\n\nShe',
      'He left.|It rained.||Dawn came.|She rows.',
    ],
    ['the lines of an e-mail are broken', letter, `${letter.replace(/\n+/g, '|')} rows.`],
    [
      'a song stands among them',
      'He sang.\n\nRow, row,\nrow your boat,\ngently down,\ndown the stream.\n\nIt rained.\n\n\nDawn came.\n\nShe',
      'He sang.|Row, row,|row your boat,|gently down,|down the stream.|It rained.||Dawn came.|She rows.',
    ],
    [
      'couplets stand among them',
      'He sang:\n\nRow, row,\nrow your boat,\n\ngently down\nthe stream.\n\nShe',
      'He sang:|Row, row,|row your boat,|gently down|the stream.|She rows.',
    ],
    [
      'lines begin with a small letter',
      `${'It rained. '.repeat(5)}\nhi ann\nHe left.\n\n${'It rained. '.repeat(5)}\nhi bob\nShe`,
      `${'It rained. '.repeat(5)}|hi ann|He left.||${'It rained. '.repeat(5)}|hi bob|She rows.`,
    ],
    [
      'titles stand above lines',
      'The Weir\n\nby Ada\n\nOne\n\nHe left.\nIt rained.\nHe slept.\n\nDawn came.\nBoats came.\nShe',
      'The Weir||by Ada||One||He left.|It rained.|He slept.||Dawn came.|Boats came.|She rows.',
    ],
    [
      'a word processor ends lines in its own way',
      'He left.\vIt rained.\fShe',
      'He left.|It rained.|She rows.',
    ],
    ['blank lines surround it', '\n\nHe left.\n\n', '|He left.| rows.'],
  ])('that is plain keeps its empty paragraphs: %s', async (_, source, expected) => {
    // The text already has " rows." and the paste happens in front of it, so the last pasted line
    // joins it: "She" gives "She rows.". If the source ends in a line break, the words stand in a
    // paragraph of their own.
    await open({ value: doc(paragraph(' rows.')) });
    await withEditor(
      ({ view, commands }, words) => commands.setTextSelection(1) && view.pasteText(words),
      source,
    );
    expect(await plainText()).toBe(expected);
  });

  test.each([
    ['pasteHTML', 'Анд&shy;рі&#1080;&#774; їхав.'],
    // The letter "й" often comes from a PDF as two characters.
    ['pasteText', 'Анд\u00adрій їхав.'.normalize('NFD')],
  ] as const)('has the letters that the writer types: %s', async (...pasted) => {
    await open({ value: doc(paragraph()) });
    // The name of the method comes from the row, so the same words go in once as HTML and once as
    // plain text. The soft hyphen must disappear, and the letter made of two characters must
    // become the one that a keyboard gives, because the comparison is exact.
    await withEditor(({ view }, [paste, text]) => view[paste](text), pasted);
    expect(await plainText()).toBe('Андрій їхав.');
  });

  test.each([
    ['a web page', '<meta charset="utf-8"><span style="color: red">never<span>&nbsp;</span></span>'],
    [
      'a word processor',
      '<html><body>\r\n<!--StartFragment--><span lang=EN>never </span><!--EndFragment-->\r\n</body></html>',
    ],
  ])('from within a line of %s does not stick to the next word', async (_, source) => {
    await open({ value: doc(paragraph('He came.')) });
    // Behind "He " in "He came.". The space at the end of the copied words is all that separates
    // them from "came.", so it must not be trimmed as white space at the edge of HTML.
    await withEditor((editor) => editor.commands.setTextSelection(4));
    await paste(source);
    expect(await plainText()).toBe('He never came.');
  });

  test.each([
    ['The End', '<p style="text-align: center;">The End</p>'],
    ['End', '<p>End</p>'],
  ])('has the alignment of a copied line, but not of words within it: %s', async (words, expected) => {
    const line = block('paragraph', { textAlign: 'center' }, text('The End'));
    await open({ value: doc(line, paragraph()) });
    // The selection ends at 8, the end of "The End", and its length is that of the words: it
    // begins at 1 for the whole line and at 5 for "End". Only the complete line brings its
    // alignment along.
    await withEditor(({ commands }, from) => commands.setTextSelection({ from, to: 8 }), 8 - words.length);
    await press('Control+c', 'ArrowDown', 'Control+v');
    expect(await html()).toBe(`<p style="text-align: center;">The End</p>${expected}`);
  });

  test.each([
    ['blockquote', '<blockquote>', '</blockquote>'],
    ['bullet', '<ul><li>', '</li></ul>'],
    ['number', '<ol><li>', '</li></ol>'],
    ['section', '<div data-type="collapsible">', '</div>'],
    ['copied section', '<div data-type="collapsible" data-pm-slice="0 0 []">', '</div>'],
    [
      'blocks of all kinds',
      '<ul><li><blockquote><div data-type="collapsible">',
      '</div></blockquote></li></ul>',
    ],
  ])('can be stored, even with many levels of %s', async (_, start, end) => {
    await open({ value: doc(paragraph()) });
    // Opens 300 levels and puts a paragraph into each before all of them are closed again. Every
    // one of the 300 letters has to survive although the levels cannot.
    await paste(`${`${start}<p>a</p>`.repeat(300)}${end.repeat(300)}`);
    const pasted = await withEditor(({ state }) => JSON.stringify(state.doc.toJSON()));
    expect(pasted.match(/"a"/g)).toHaveLength(300);
    // The same measure for depth that the shared document code provides. Flattening has to go far
    // enough for it, whatever kind of block was nested.
    expect(isTooDeep(JSON.parse(pasted))).toBe(false);
  });
});

describe('lore names', () => {
  // The alias contains quotation marks and a space, so the search for names has to cope with more
  // than plain words.
  const entry = {
    id: 'ann',
    name: 'Ann',
    aliases: ['Nan "the Pilot"'],
    aiVisibility: 'visible' as const,
    updatedAt: '1',
  };
  // Seven tags and a description of two lines, which the card of the entry shortens: it shows five
  // of the tags and puts the lines on one.
  const loreEntries = [
    { ...entry, type: 'character', description: 'Pilot.\nTrusts maps.', tags: [...'abcdefg'] },
  ];
  const highlighted = () =>
    page.$$eval('.lore-match', (matches) => matches.map((match) => match.textContent));

  test('are highlighted only near the screen, also in a pasted book', async () => {
    await open({ value: doc(paragraph('Ann')), loreEntries });
    await paste('<p>Ann rows. </p>'.repeat(1000));
    // The highlights follow the paste with some delay, so the number is polled. It must fall below
    // 300 for 1000 paragraphs, and the next check makes sure that it is not simply zero.
    await expect.poll(async () => (await highlighted()).length).toBeLessThan(300);
    expect(await highlighted()).not.toEqual([]);
  });

  test('are highlighted while the writer types', async () => {
    await open({ value: doc(paragraph('Nan "the Pilot" met Ann')), loreEntries });
    expect(await highlighted()).toEqual(['Nan "the Pilot"', 'Ann']);
    // The typed letter turns "Ann" into "Anna", which is another word, so the highlight goes. It
    // returns when the letter is deleted.
    await type('a');
    expect(await highlighted()).toEqual(['Nan "the Pilot"']);
    await press('Backspace');
    expect(await highlighted()).toEqual(['Nan "the Pilot"', 'Ann']);
    await press('Enter');
    // A name in small letters counts as well, also in a paragraph that was just made.
    await type('ann, ');
    expect(await highlighted()).toEqual(['Nan "the Pilot"', 'Ann', 'ann']);
    await page.evaluate(() => workbench.update({ loreEntries: [] }));
    expect(await highlighted()).toEqual([]);
  });

  test('are highlighted in the visible part of a long scene', async () => {
    await open({ value: doc(...Array.from({ length: 200 }, () => paragraph('Ann'))), loreEntries });
    expect((await highlighted()).length).toBeLessThan(150);
    // Scrolls to both ends of the scene and waits for a highlight there. The highlights have to
    // follow the visible part, whichever end was drawn first.
    for (const end of ['first', 'last']) {
      await page.$eval(`.ProseMirror > p:${end}-child`, (element) => element.scrollIntoView());
      await page.waitForSelector(`.ProseMirror > p:${end}-child .lore-match`);
    }
  });

  test('are highlighted once, also when the blocks around them change', async () => {
    const section = block('collapsible', {}, paragraph('Ann'), paragraph('more'));
    await open({ value: doc(paragraph('Ann'), section, paragraph('end')), loreEntries });
    await withEditor((editor) => {
      // Two changes of the blocks around the names run directly one after the other, before the
      // page can draw. Highlights carried over from the old blocks must not stay beside the new
      // ones, so two names give two matches.
      editor.chain().setTextSelection({ from: 4, to: 23 }).toggleWrap('collapsible').run();
      editor.chain().setTextSelection({ from: 5, to: 24 }).toggleHeading({ level: 1 }).run();
    });
    expect(await highlighted()).toEqual(['Ann', 'Ann']);
  });

  test('are highlighted in text that moves up when a long passage is cut', async () => {
    await open({ value: doc(...Array.from({ length: 300 }, () => paragraph('Ann'))), loreEntries });
    await page.$eval('.ProseMirror > p:first-child', (element) => element.scrollIntoView());
    await page.waitForSelector('.ProseMirror > p:first-child .lore-match');
    // A paragraph with "Ann" takes 5 positions, so this removes the first 200 of 300. What moves
    // up was far below the visible part before and had not been highlighted yet.
    await withEditor((editor) => editor.commands.deleteRange({ from: 0, to: 200 * 5 }));
    await page.waitForSelector('.ProseMirror > p:nth-child(9) .lore-match');
  });

  test('open and close the card of their entry', async () => {
    await open({ value: doc(paragraph('Ann and Ann')), loreEntries });
    const card = () => page.$('[data-testid="lore-match-popover"]');
    await page.click('.lore-match');
    await settle();
    expect(await (await card())!.evaluate((element) => element.textContent)).toBe(
      'AnnPilot. Trusts maps....abcde',
    );
    // Clicks the second name while the card of the first is open. The card must be there
    // afterwards; a second click on the same name then closes it.
    await page.click('.lore-match + .lore-match, .lore-match:last-of-type');
    await settle();
    expect(await card()).not.toBeNull();
    await page.click('.lore-match:last-of-type');
    await settle();
    expect(await card()).toBeNull();
  });

  test('lose their card with the first letter, which stands behind the clicked name', async () => {
    await open({ value: doc(paragraph('Ann rows')), loreEntries });
    const { x, y, width, height } = (await (await page.$('.lore-match'))!.boundingBox())!;
    // Two pixels before the right edge of the name, so that the caret goes behind its last letter.
    // The typed mark then appears as "Ann!".
    await page.mouse.click(x + width - 2, y + height / 2);
    const card = '[data-testid="lore-match-popover"]';
    await page.waitForSelector(card);
    // Shift is pressed by itself first. It writes nothing, so the card has to stay until the mark
    // arrives.
    await page.keyboard.down('Shift');
    expect(await page.$(card)).not.toBeNull();
    await page.keyboard.press('!');
    await page.keyboard.up('Shift');
    expect(await plainText()).toBe('Ann! rows');
    expect(await page.$(card)).toBeNull();
  });
});

describe('typography', () => {
  const on = { aiGeneratedProse: true, typedInput: true, pastedText: true };
  // Builds a new object for each call, so that a test can add its own quote style without changing
  // the settings of the others.
  const settings = (): FancyEditorProps['spellcheckSettings'] => ({
    ...defaultSpellcheckSettings(),
    apostrophePolicy: 'typographic',
    autocorrect: { quotes: on, apostrophes: on },
    dashAutocorrect: on,
  });

  test('follows the settings for typed and pasted text, across marks, but not in beats', async () => {
    await open({
      value: doc(paragraph()),
      spellcheckSettings: settings(),
      enablePasteStyleAutocorrect: true,
    });
    // The quotation opens in plain text and closes behind a word in italics, so the closing mark
    // has to be found across the change of format.
    await type('"It\'s ');
    await press('Control+i');
    await type('ours');
    await press('Control+i');
    await type('" -- ');
    await paste('<p>"No, <em>mine</em>"--he said</p>');
    // The typed hyphens with spaces around them stay as they are, while the pasted ones between
    // two words become a dash.
    expect(await html()).toBe('<p>“It’s <em>ours</em>” -- “No, <em>mine</em>”—he said</p>');
    await press('Control+a');
    await type('"Hers."');
    expect(await html()).toBe('<p>“Hers.”</p>');
    await type(' Then');
    await paste('"Ours."');
    expect(await html()).toBe('<p>“Hers.” Then“Ours.”</p>');

    await open({
      value: doc(paragraph()),
      spellcheckSettings: { ...settings()!, quoteStyle: 'angular' },
      enablePasteStyleAutocorrect: true,
    });
    await paste('<p>"Та <em>наша</em> "Тінь" тут"</p>');
    expect(await html()).toBe('<p>«Та <em>наша</em> „Тінь“ тут»</p>');
    // Leaves a quotation open in the typed text. The pasted words continue it, so their first mark
    // is an inner one and the last closes the outer quotation. The next pasted paragraph starts
    // anew with an outer mark.
    await type(' "Це ');
    await paste('<p>"Тінь", так"</p><p>"Ні"</p>');
    expect(await plainText()).toBe('«Та наша „Тінь“ тут» «Це „Тінь“, так»|«Ні»');

    // Beats are instructions and not prose, so their quotation marks and apostrophes stay
    // straight.
    await open({ value: doc(block('beat', {}, paragraph())), spellcheckSettings: settings() });
    await type('"It\'s');
    expect(await html()).toContain('<p>"It\'s</p>');
  });

  test('holds for marks from dead keys, which are written once', async () => {
    await open({ value: doc(paragraph()), spellcheckSettings: settings() });
    const keyboard = await page.createCDPSession();
    for (const [mark, result] of [
      ['"', '"I'],
      ["'", "'m"],
      ['"', '"'],
    ] as const) {
      // A dead key first shows its mark as an unfinished composition and then replaces it with the
      // final text, here the mark with the next letter. The correction must apply to the final
      // text once, and the mark of the composition must not remain beside it.
      await keyboard.send('Input.imeSetComposition', { text: mark, selectionStart: 1, selectionEnd: 1 });
      await keyboard.send('Input.insertText', { text: result });
    }
    expect(await plainText()).toBe('“I’m”');
  });
});

describe('several editors', () => {
  test('only one editor shows a selection, also while the focus is elsewhere', async () => {
    await open(
      { value: doc(paragraph('first')), sceneId: 'a' },
      { value: doc(paragraph('second')), sceneId: 'b' },
    );
    await press('Control+a');
    // Without the focus the browser does not draw the selection as usual, so the editor marks it
    // with an element of its own, which is what the next line reads.
    await page.evaluate(() => document.querySelector<HTMLElement>('.ProseMirror')!.blur());
    expect(await page.$eval('.selection', (element) => element.textContent)).toBe('first');
    // Focusing the second editor must empty the selection of the first as well as its mark.
    await withEditor((editor) => editor.view.focus(), null, 1);
    expect(await selectedText(0)).toBe('');
    expect(await page.$('.selection')).toBeNull();
  });
});

test('matches of a search follow their text', async () => {
  // Ranges are document positions: 1 to 4 is "one", 5 to 8 is "two". The third range is empty and
  // must not produce an element.
  const searchHighlights = [
    { id: 'one', from: 1, to: 4, isActive: true },
    { id: 'two', from: 5, to: 8, isActive: false },
    { id: 'none', from: 3, to: 3, isActive: false },
  ];
  await open({ value: doc(paragraph('one two')), searchHighlights });
  await press('Home');
  // Four characters in front of the text move both words from their given positions. The
  // highlights have to move along, or they would cover "Now" and part of "one".
  await type('Now ');
  const shown = await page.$$eval('.search-match', (matches) =>
    matches.map((match) => [match.textContent, match.classList.contains('search-match-active')]),
  );
  expect(shown).toEqual([
    ['one', true],
    ['two', false],
  ]);
});

const heading = block('heading', { level: 2 }, text('One'));
test.each([
  ['into a list', heading, block('bulletList', {}, block('listItem', {}, paragraph('two three')))],
  ['into a beat', heading, block('beat', {}, paragraph('two three'))],
  ['out of a section', block('collapsible', {}, heading, paragraph('x')), paragraph('two three')],
])('Enter over a selection from a heading %s leaves the rest in a block of its own', async (_, ...blocks) => {
  await open({ value: doc(...blocks) });
  await withEditor((editor) => {
    const range = { from: 0, to: 0 };
    // Finds the ends by the words, because the nesting differs from row to row. The selection
    // reaches from the start of the heading to the place in front of "three".
    editor.state.doc.descendants((node, position) => {
      if (node.text === 'One') range.from = position;
      if (node.text === 'two three') range.to = position + 'two '.length;
    });
    editor.commands.setTextSelection(range);
  });
  await press('Enter');
  const texts = await withEditor((editor) => {
    const found: string[] = [];
    editor.state.doc.descendants((node) => {
      if (node.isTextblock) found.push(node.textContent);
    });
    return found;
  });
  // The heading is empty, what lay between is gone, and "three" has a block to itself instead of
  // being drawn into the heading.
  expect(texts).toEqual(['', 'three']);
});

test.each([false, true])(
  'the down arrow leads below a beat that ends the scene, folded: %s',
  async (collapsed) => {
    await open({ value: doc(paragraph('first'), block('beat', { collapsed }, paragraph('last'))) });
    await withEditor((editor) => editor.commands.setTextSelection(3));
    // A folded beat has no visible line for the caret, so one stroke passes it. An open one takes
    // a stroke to enter and another to leave.
    const keys = collapsed ? ['ArrowDown'] : ['ArrowDown', 'ArrowDown'];
    // Backspace leads back into the text above, and nothing is stored before the first letter.
    await press(...keys, 'Backspace', ...keys);
    expect(await changes()).toBe(0);
    await type('after');
    expect(await html()).toMatch(/last<\/p><\/div><p>after<\/p>$/);
    expect(problems).toEqual([]);
  },
);

test('Ctrl+Home and Ctrl+End lead to prose above and below beats, where a shortcut begins another beat', async () => {
  const beat = block('beat', {}, paragraph('she swims'));
  await open({ value: doc(beat, paragraph('prose'), beat) });
  await press('Control+End');
  // The scene ends with a beat, so there is no prose below it to begin with. The key has to lead
  // to a place where prose can be typed, and the same goes for the top.
  await type('last');
  await press('Control+Home');
  await type('first');
  // Nested blocks give several bars in a row. They are reduced to one, because the test is about
  // the order of the words and not about the blocks around them.
  expect((await plainText()).replaceAll(/\|+/g, '|')).toBe('first|she swims|prose|she swims|last');
  await open({ value: doc(beat) });
  // The empty place below the beat is enough for the shortcut to begin a beat there, separate from
  // the one above.
  await press('Control+End', 'Control+Shift+B');
  await type('she drowns');
  expect(await html()).toMatch(/she swims<\/p><\/div><div[^>]*class="story-beat"><p>she drowns<\/p><\/div>$/);
  expect(problems).toEqual([]);
});

test.each([
  ['section', block('collapsible', {}, paragraph('one'), paragraph('two'))],
  [
    'list',
    block('bulletList', {}, ...['one', 'two'].map((words) => block('listItem', {}, paragraph(words)))),
  ],
])('the down arrow goes from line to line in a %s that ends the scene', async (_, last) => {
  await open({ value: doc(last) });
  // Goes from "two" up to "one" and down again. The last stroke must reach "two" and not jump out
  // of the container that ends the scene.
  await press('ArrowUp', 'End', 'ArrowDown');
  await type('!');
  expect((await plainText()).replaceAll(/\|+/g, '|')).toBe('|one|two!');
});

test.each([
  ['a section is folded', () => page.click('[aria-expanded=true]'), '|open|!||hidden|below'],
  [
    'the block above is deleted',
    async () => {
      await page.focus('[aria-label="Section options"]');
      await press('Enter');
      await page.waitForSelector('[role=menuitem]:focus');
      await type('del');
      await press('Enter');
      await menuToClose();
    },
    '|hidden|!below',
  ],
])('after %s, the caret is not in the folded one below it', async (_, act, expected) => {
  const folded = block('collapsible', { collapsed: true }, paragraph('hidden'));
  await open({ value: doc(block('collapsible', {}, paragraph('open')), folded, paragraph('below')) });
  // The caret is inside "open", the text of the first section. That place is about to be hidden or
  // deleted, and the nearest text below it lies in a folded section.
  await withEditor((editor) => editor.commands.setTextSelection(3));
  await settle();
  await act();
  // The mark shows the new place. After folding it stands in a paragraph of its own between the
  // sections; after the deletion it stands at the beginning of "below", beyond the folded section.
  await type('!');
  expect(await plainText()).toBe(expected);
});

test.each([
  ['Section options', 'dis', 'one|two!'],
  ['Section options', 'del', '!two'],
  ['Drag block or open options', 'dup', '|one|two!|two'],
])(
  'after “%s” and then “%s…” are chosen by keyboard, the focus is in the text',
  async (menu, item, expected) => {
    await open({ value: doc(block('collapsible', {}, paragraph('one')), paragraph('two')) });
    await page.focus(`[aria-label="${menu}"]`);
    await press('Enter');
    // The menu has taken the focus once an entry of it is focused. Letters typed earlier would not
    // reach the menu.
    await page.waitForSelector('[role=menuitem]:focus');
    await type(item);
    await press('Enter');
    await menuToClose();
    // Reaches the text only if the closing menu has given the focus back. Its place differs:
    // behind "two" if the section is dissolved, and where the section was if it is deleted.
    await type('!');
    expect(await plainText()).toBe(expected);
  },
);

test('the buttons of a section leave the focus in the text', async () => {
  await open({ value: doc(block('collapsible', {}, paragraph('one')), paragraph('two')) });
  // A click on a button usually takes the focus with it. The mark typed next must still appear
  // behind "two", and another one after an entry of the menu was chosen with Enter.
  await page.click('[aria-label="Exclude from AI"]');
  await type('!');
  await page.click('[aria-label="Section options"]');
  await page.waitForSelector('[role=menuitem]:focus');
  await press('Enter');
  await menuToClose();
  await type('!');
  expect(await plainText()).toBe('|one|two!!');
});

test.each([
  ['the card of a name', () => page.click('.lore-match')],
  ['the menu of a slash', () => press('Enter', '/')],
])('Escape closes %s, and nothing else on the page', async (_, show) => {
  const ann = { id: 'ann', name: 'Ann', aliases: [], type: 'character', description: '', tags: [] };
  const loreEntries = [{ ...ann, aiVisibility: 'visible' as const, updatedAt: '1' }];
  await open({ value: doc(paragraph('Ann')), loreEntries });
  // The listener and its list live in the page, and the handle lets the test read the list after
  // the keys have been pressed. It listens at the window in the bubbling phase, so it hears only
  // of keys that nothing has stopped on the way.
  const keys = await page.evaluateHandle(() => {
    const keys: string[] = [];
    window.addEventListener('keydown', ({ key }) => keys.push(key));
    return keys;
  });
  const closing = () => page.$('[data-testid="lore-match-popover"], .slash-command');
  await show();
  await settle();
  expect(await closing()).not.toBeNull();
  await press('Escape', 'Escape');
  await settle();
  expect(await closing()).toBeNull();
  // Two strokes were sent. The first closes the card or the menu and goes no further; the second
  // finds nothing to close and reaches the page, so just one is counted.
  expect((await keys.jsonValue()).filter((key) => key === 'Escape')).toHaveLength(1);
});

test('the button for quotations quotes a list or the whole text, and a second click takes that back', async () => {
  const list = block('bulletList', {}, block('listItem', {}, paragraph('one')));
  await open({ value: doc(paragraph('above'), list) });
  const types = () => withEditor((editor) => editor.state.doc.toString());
  const before = await types();
  const click = async () => {
    await page.waitForSelector('[aria-label="Blockquote"]');
    await page.click('[aria-label="Blockquote"]');
  };
  // Selects one letter in the item, which is enough for the toolbar to appear. The quote must
  // nevertheless go around the entire list.
  await press('Shift+ArrowLeft');
  await click();
  expect(await types()).toBe('doc(paragraph("above"), blockquote(bulletList(listItem(paragraph("one")))))');
  await click();
  expect(await types()).toBe(before);
  await press('Control+a');
  // With the whole text selected, both blocks go into one quote. The second click has to find that
  // quote and remove it without changing the list inside.
  await click();
  expect(await types()).toMatch(/^doc\(blockquote\(/);
  await click();
  expect(await types()).toBe(before);
});

test('transactions are traced while the switch is on', async () => {
  await open({ value: doc(paragraph()) });
  const traced: string[] = [];
  page.on('console', (message) => {
    if (message.text().startsWith('[Editor Trace]')) traced.push(message.text());
  });
  // The command is passed as a name and looked up on the global object of the page.
  const trace = (command: 'toggle' | 'clear' | 'status') =>
    page.evaluate((name) => globalThis.tamberlynEditorTrace![name](), command);
  expect(await trace('status')).toEqual({ enabled: false, source: 'env' });
  await trace('toggle');
  await type('a');
  // Console messages reach the test with a delay, so their number is polled.
  await expect.poll(() => traced.length).toBeGreaterThanOrEqual(2);
  await trace('clear');
  // Forgets the messages that came while tracing was on, so that the list shows just what the next
  // letter causes.
  traced.length = 0;
  await type('b');
  expect(traced).toEqual([]);
});
