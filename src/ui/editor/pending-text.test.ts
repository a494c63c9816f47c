/*
 * Drives the functions for models' texts with plain `Transform` objects, so that no editor view or
 * plugin takes part except in the last test. A scene is read from Markdown or built from a seed, a
 * model's answer is written into it in growing prefixes, and the writer's or another author's
 * changes are made directly on the same transform. Then the text is taken out again, or the
 * version before it is put back, and the result is compared with the document that would exist
 * without it. Texts are found by their marks, so typed words without a mark count as the writer's.
 * The record that `beginText`, `continueText` or `replaceText` returns has to be handed on to the
 * next call, because it carries what was replaced.
 */
import type { Editor } from '@tiptap/core';
import { Fragment, type Node } from '@tiptap/pm/model';
import { EditorState, type Transaction } from '@tiptap/pm/state';
import { canJoin, canSplit, liftTarget, Transform } from '@tiptap/pm/transform';
import { describe, expect, test } from 'vitest';
import { editorSchemas } from '#shared/documents/editor-schema';
import type { DocumentNode } from '#shared/documents/index';
import { markdownTextToDoc } from '#shared/documents/index';
import { replaceChangedParts } from '#shared/documents/replace-changed-parts';
import { createRandom } from '../../../test/support/seeded-random';
import { withoutOuterBlanks } from '../writing/rewrite/passages';
import {
  beginText,
  changeAround,
  continueText,
  isChanged,
  type PendingText,
  piecesOf,
  readWritten,
  replaceText,
  restoreOriginal,
  takeBack,
  withoutWaiting,
} from './pending-text';
import { closeText, pendingWords } from './pending-text-plugin';
import type { DocumentRange } from './transactions';

/**
 * All documents here share one schema object, since ProseMirror compares node types by identity
 * and cannot mix nodes of two schemas.
 */
const schema = editorSchemas.scene;

/** Gives every block an id, to test that the ids come back too. */
function read(markdown: string): Node {
  // The count starts anew for each document, and a block gets its number before its children: in
  // `- a`, the list is block 1, its item block 2 and the paragraph block 3. Documents of the same
  // structure therefore have the same ids and can be compared as JSON.
  let count = 0;
  const named = (nodes: DocumentNode[]): DocumentNode[] =>
    nodes.map((node) =>
      node.type === 'text'
        ? node
        : { ...node, attrs: { ...node.attrs, id: `block ${++count}` }, content: named(node.content ?? []) },
    );
  return schema.nodeFromJSON({ type: 'doc', content: named(markdownTextToDoc(markdown).content) });
}

/**
 * A prefix of an answer may hold nothing to show yet, and then there is no result. Callers that
 * cut answers into pieces skip such a prefix, the others assert the result with `!`.
 */
const written = (markdown: string, callId = 'call') =>
  readWritten(schema, callId, markdownTextToDoc(markdown).content);

/**
 * Puts ` / ` between text blocks at whatever depth they are, so two paragraphs read as `One. /
 * Two.`. Lists and quotations leave no trace in it; tests that care about structure compare the
 * JSON instead.
 */
const textOf = (doc: Node) => doc.textBetween(0, doc.content.size, ' / ');

/** The range of some words. */
function find(doc: Node, words: string) {
  // Minus one stands for "not found yet", so that the first match in the document wins. The words
  // have to lie within one text node: where a mark begins or ends in the middle of them, they are
  // not found.
  let from = -1;
  doc.descendants((node, position) => {
    const at = node.text?.indexOf(words) ?? -1;
    if (from < 0 && at >= 0) from = position + at;
  });
  // Failing here names the missing words, where a position of -1 would cause an obscure error in a
  // later step.
  if (from < 0) throw new Error(`"${words}" is not in "${textOf(doc)}"`);
  return { from, to: from + words.length };
}

/** Simulates a model that writes in pieces. The last one may be read differently from the one before. */
function write(tr: Transform, place: DocumentRange, answer: string, meanwhile = () => {}): PendingText {
  let text: PendingText | undefined;
  // The four lengths may repeat: `Up.` is written as `U`, `Up`, `Up` and `Up.`, so a continuation
  // that brings nothing new is covered too. The first two lengths can also cut a list sign or
  // heading sign off from its words.
  for (const length of [1, 2, Math.ceil(answer.length / 2), answer.length]) {
    const piece = written(answer.slice(0, length));
    if (!piece) continue;
    // Only the first readable piece uses `place`, whose positions belong to the document before
    // it. Later pieces find the text by its marks, so `meanwhile` may move everything around.
    text = text ? continueText(tr, text, piece) : beginText(tr, place, 'call', piece);
    meanwhile();
  }
  return text!;
}

/**
 * Reaches from the start of the first words to the end of the last ones, which may be in another
 * block. Punctuation behind the last words stays outside the passage.
 */
const passage = (doc: Node, first: string, last = first) => ({
  from: find(doc, first).from,
  to: find(doc, last).to,
});

/**
 * Five blocks at the top level: a heading, a paragraph, a list, a quotation and a paragraph. Some
 * tests rely on this order, for example on the paragraph being child 1.
 */
const scene = read(
  '# The Weir\n\nThe river rose. Nobody slept.\n\n- a boat\n- a rope\n\n> Come!\n\nThen it fell.',
);

/**
 * A position one before the first letter of a block is the border in front of that block. So `The
 * river` starts at 11, and 10 lies between the heading and the paragraph; for `Come`, the border
 * is inside the quotation. The last three places are empty ranges, where a text is inserted and
 * replaces nothing.
 */
const places: Record<string, DocumentRange> = {
  'words of a paragraph': passage(scene, 'Nobody slept'),
  'a whole paragraph': passage(scene, 'The river rose. Nobody slept.'),
  'the rest of one and the beginning of the next': passage(scene, 'Weir', 'The river'),
  'two items of a list': passage(scene, 'boat', 'rope'),
  'the end of a list and what follows': passage(scene, 'rope', 'Come'),
  'the end of a paragraph and half of a list': passage(scene, 'slept', 'boat'),
  'blocks of all kinds': {
    from: find(scene, 'The river').from - 1,
    to: find(scene, 'Then').from - 1,
  },
  'nothing, between two blocks': position(find(scene, 'The river').from - 1),
  'nothing, within a quote': position(find(scene, 'Come').from - 1),
  'nothing, in the middle of a paragraph': position(find(scene, 'Nobody').from),
};
/**
 * This has to be a function declaration, because `places` calls it while the module is still being
 * evaluated. A `const` further down would not be initialised by then.
 */
function position(at: number) {
  return { from: at, to: at };
}

/**
 * One line, several paragraphs, and a paragraph with a list whose bold and italic words split a
 * line into several text nodes. The second answer is also used by its index, and a test splits it
 * behind `spoke`, so it must keep its position and that word.
 */
const answers = [
  'Up.',
  'It rose and rose.\n\nNobody spoke.\n\nThe end.',
  'Take\n\n1. **the** boat\n2. *a* rope',
];

// Ten places with three answers each give 30 combinations for the first two tests; the third uses
// one answer in each place.
describe.each(Object.entries(places))('in place of %s', (_, place) => {
  test.each(answers)('"%s" is written whole, and the scene is as before when it is removed', (answer) => {
    const tr = new Transform(scene);
    const text = write(tr, place, answer);
    // `check` throws if a block has content that the schema does not allow, which comparing words
    // would not reveal.
    tr.doc.check();
    const marked: string[] = [];
    tr.doc.descendants((node) => {
      if (node.marks.some(({ type }) => type.name === 'aiInteraction')) marked.push(node.text!);
    });
    // The marked nodes are joined without separators, so these have to go from the expected words
    // as well. The comparison fails if a word of the answer lacks the mark, and also if a word of
    // the scene has got one.
    expect(marked.join('')).toBe(textOf(written(answer)!).replaceAll(' / ', ''));
    // The JSON contains the ids, so the blocks have to come back as the same blocks, not only with
    // the same words.
    expect(withoutWaiting(tr.doc, [text]).toJSON()).toEqual(scene.toJSON());
  });

  test.each(answers)('an earlier version is as before when "%s" is removed', (answer) => {
    const tr = new Transform(scene);
    const text = write(tr, place, answers[1]!);
    // The writer presses Enter behind `spoke`, which leaves the full stop in a paragraph of its
    // own. The earlier version has to return with this split.
    tr.split(find(tr.doc, 'spoke').to);
    const before = tr.doc;
    const next = writeNext(tr, text, answer);
    // Taking out the new version leads to the scene itself and skips the version before it.
    // `withoutWaiting` returns another document and leaves `tr` alone, so `takeBack` can still
    // start from the new version.
    expect(withoutWaiting(tr.doc, [next]).toJSON()).toEqual(scene.toJSON());
    takeBack(tr, next);
    expect(tr.doc.toJSON()).toEqual(before.toJSON());
  });

  test('changes beside the text stay when it is removed', () => {
    const change = (doc: Node) => {
      const tr = new Transform(doc);
      // Both positions are looked up in the unchanged `doc`, so the later one must be filled
      // first. Inserting behind `The ` first would shift `Then` by four.
      tr.insert(find(doc, 'Then').from, schema.text('And '));
      tr.insert(find(doc, 'The ').to, schema.text('old '));
      return tr.doc;
    };
    const tr = new Transform(scene);
    const text = write(tr, place, answers[1]!);
    // The same changes are made once with the text and once without it. Removing the text from the
    // first has to give the second.
    expect(withoutWaiting(change(tr.doc), [text]).toJSON()).toEqual(change(scene).toJSON());
  });
});

// The passage `Nobody slept` excludes its full stop. That one stays behind the full stop of the
// new text, hence the two dots in `It rained..`.
test.each([
  ['The river rose.', 'It rained. Nobody slept.'],
  ['Nobody slept', 'The river rose. It rained..'],
  ['The river rose. Nobody slept.', 'It rained.'],
])('a rewriting of "%s" goes along with its paragraph when others move that', (words, expected) => {
  const tr = new Transform(scene);
  const text = write(tr, passage(scene, words), 'It rained.');
  const { children } = scene;
  // The same blocks in another order: the paragraph with the passage goes from index 1 to the end.
  // It is the same node with the same id, and this is the document as another author has it,
  // without the model's text.
  const moved = scene.copy(Fragment.from([...children.toSpliced(1, 1), children[1]!]));
  // The change runs while the text is taken out, which is why it can aim at a document without it.
  // The returned map leads from the old record of a text to its new one, and later calls need the
  // new one.
  const changed = changeAround(tr, [text], () => replaceChangedParts(tr, moved));
  expect(tr.doc.lastChild!.textContent).toBe(expected);
  expect(withoutWaiting(tr.doc, [changed.get(text)!]).toJSON()).toEqual(moved.toJSON());
});

test.each([
  ['The river rose.', 'It was late. It rained. Nobody slept.'],
  ['Nobody slept', 'It was late. The river rose. It rained..'],
  ['The river rose. Nobody slept.', 'It was late. It rained.'],
])('a rewriting of "%s" stays when others join its paragraph to the one before', (words, expected) => {
  const doc = read('It was late.\n\nThe river rose. Nobody slept.');
  // The joined paragraph is numbered as block 1, which is the id of the first paragraph in `doc`.
  // So the second paragraph is the one that is gone, as after pressing Backspace before it.
  const joined = read('It was late. The river rose. Nobody slept.');
  const tr = new Transform(doc);
  const text = write(tr, passage(doc, words), 'It rained.');
  const changed = changeAround(tr, [text], () => replaceChangedParts(tr, joined));
  expect(tr.doc.textContent).toBe(expected);
  expect(withoutWaiting(tr.doc, [changed.get(text)!]).toJSON()).toEqual(joined.toJSON());
});

// The numbers are the old indices of the blocks in their new order. The passage covers blocks 2
// and 3. With `[2, 0, 1, 3]` they are no longer neighbours and the text ends; with `[0, 1, 2]`
// block 3 is deleted, and the text goes on with block 2 as its original.
test.each([
  ['ends when others move one of them away', [2, 0, 1, 3], undefined],
  ['goes on when others delete one of them', [0, 1, 2], 'The river rose.'],
])('a rewriting of two paragraphs %s', (_, kept, original) => {
  const doc = read('It was late.\n\nNobody slept.\n\nThe river rose.\n\nThen it fell.');
  const tr = new Transform(doc);
  const text = write(tr, passage(doc, 'The river', 'it fell.'), 'It rained.');
  const next = doc.copy(Fragment.from(kept.map((at) => doc.child(at))));
  const changed = changeAround(tr, [text], () => replaceChangedParts(tr, next)).get(text);
  expect(changed?.original.content.textBetween(0, changed.original.content.size)).toBe(original);
  // A text that has ended has no entry in the map. The document must then be exactly the other
  // author's, without any word or mark of the model.
  expect(changed ? withoutWaiting(tr.doc, [changed]).toJSON() : tr.doc.toJSON()).toEqual(next.toJSON());
});

test('new text stays within the block that holds its place', () => {
  const tr = new Transform(scene);
  write(tr, places['nothing, within a quote']!, 'It rose.\n\nNobody spoke.');
  // If the second paragraph had slipped out of the quotation, the scene would have more than its
  // five blocks.
  expect(tr.doc.childCount).toBe(scene.childCount);
});

test('words that the writer types inside the text stay when it is removed', () => {
  const tr = new Transform(scene);
  const text = write(tr, places['nothing, between two blocks']!, 'It rose.\n\nNobody spoke.');
  // The inserted words get no mark, because the plugin that marks typed words does not run on a
  // plain transform. They count as the writer's, and end up in a block of their own when the text
  // around them is removed.
  tr.insert(find(tr.doc, 'Nobody spoke').to, schema.text(' Not one.'));
  restoreOriginal(tr, text);
  expect(textOf(tr.doc)).toBe(textOf(scene).replace('The river', ' Not one. / The river'));
});

// In a list, Enter splits the line and its item, hence depth 2. The heading's first letter less
// one is the border before the heading, and the position one behind its last letter is the border
// after it, so the two joins merge it with the neighbour on either side.
test.each<[key: string, answer: string, press: (tr: Transform) => void]>([
  ['Enter before its first line', '- new\n- newer', (tr) => tr.split(find(tr.doc, 'new').from, 2)],
  ['Enter behind its last line', '- new\n- newer', (tr) => tr.split(find(tr.doc, 'newer').to, 2)],
  ['Backspace before its first line', '# New', (tr) => tr.join(find(tr.doc, 'New').from - 1)],
  ['Delete behind its last line', '# New', (tr) => tr.join(find(tr.doc, 'New').to + 1)],
])('a writer who has pressed %s gets the passage back as it was', (_, answer, press) => {
  const tr = new Transform(scene);
  const text = write(tr, places['words of a paragraph']!, answer);
  press(tr);
  expect(withoutWaiting(tr.doc, [text]).toJSON()).toEqual(scene.toJSON());
});

test('a text that Backspace has taken out of its quotation gives back its passage', () => {
  const doc = read('> Come!\n\nThen it fell.');
  const tr = new Transform(doc);
  const text = write(tr, passage(doc, 'Come', 'fell.'), 'New.');
  const line = tr.doc.resolve(find(tr.doc, 'New').from).blockRange()!;
  tr.lift(line, liftTarget(line)!);
  // Only words and block borders are compared, because lifting the line has taken it out of the
  // quotation that the passage began in.
  expect(textOf(withoutWaiting(tr.doc, [text]))).toBe(textOf(doc));
});

test('a model continues after words that the writer has changed', () => {
  const tr = new Transform(scene);
  let text = write(tr, places['nothing, between two blocks']!, 'It rose "quickly');
  // Deleting `rose` leaves the blanks on both sides of it, hence the two in the expected words.
  // The next answer still contains `rose`, but it must not return: only what follows the words
  // known so far is added.
  const { from, to } = find(tr.doc, 'rose');
  tr.delete(from, to);
  text = continueText(tr, text, written('It rose "quickly" and fell.\n\nThen')!);
  expect(textOf(tr.doc)).toContain('It  "quickly" and fell. / Then / The river');
  restoreOriginal(tr, text);
  expect(tr.doc.toJSON()).toEqual(scene.toJSON());
});

test('a section that the writer has made of a part stays while the model goes on, and is a change of the text', () => {
  const tr = new Transform(scene);
  const text = beginText(tr, places['a whole paragraph']!, 'call', written('It rose.\n\nNobody sp')!);
  expect(isChanged(tr.doc, text)).toBe(false);
  const line = tr.doc.resolve(find(tr.doc, 'Nobody').from).blockRange()!;
  // The section takes in the second paragraph alone, in the middle of the word `spoke`. The rest
  // of that word has to land inside the section, and in the same marked text node.
  tr.wrap(line, [{ type: schema.nodes.collapsible!, attrs: { hideFromAi: true } }]);
  expect(isChanged(tr.doc, text)).toBe(true);
  continueText(tr, text, written('It rose.\n\nNobody spoke.')!);
  expect(`${tr.doc}`).toContain('collapsible(paragraph(aiInteraction("Nobody spoke.")))');
});

// A section around the whole text, words beside it and a new id leave the text as the model wrote
// it. Everything that alters its words, its formatting or the structure among its lines is a
// change. Without an end, `setBlockType` applies to the block at the start alone.
test.each<[change: string, isChange: boolean, make: (tr: Transform) => void]>([
  ['a section around it', false, (tr) => wrapLines(tr, 'It rose', 'Nobody', 'collapsible')],
  ['a quotation around it', true, (tr) => wrapLines(tr, 'It rose', 'Nobody', 'blockquote')],
  ['a section around a part of it', true, (tr) => wrapLines(tr, 'Nobody', 'Nobody', 'collapsible')],
  ['words beside it', false, (tr) => tr.insert(find(tr.doc, 'spoke.').to, schema.text(' Then'))],
  ['words in it', true, (tr) => tr.insert(find(tr.doc, 'Nobody').to, schema.text(' ever'))],
  [
    'bold words',
    true,
    (tr) => tr.addMark(find(tr.doc, 'It').from, find(tr.doc, 'It').to, schema.mark('bold')),
  ],
  ['a heading', true, (tr) => tr.setBlockType(find(tr.doc, 'It').from, undefined, schema.nodes.heading!)],
  ['another id', false, (tr) => tr.setNodeAttribute(find(tr.doc, 'It').from - 1, 'id', 'other')],
])('%s is a change of the text: %s', (_, isChange, make) => {
  const tr = new Transform(scene);
  const text = write(tr, places['a whole paragraph']!, 'It rose.\n\nNobody spoke.');
  make(tr);
  expect(isChanged(tr.doc, text)).toBe(isChange);
});
function wrapLines(tr: Transform, first: string, last: string, type: string) {
  // The range covers the sibling blocks from the line of the first words to that of the last. With
  // the same words given twice, it is that one line.
  const [$from, $to] = [first, last].map((words) => tr.doc.resolve(find(tr.doc, words).from));
  tr.wrap($from!.blockRange($to)!, [{ type: schema.nodes[type]! }]);
}

test('a text in place of a passage of which the writer has hidden a part is hidden while it grows, and then removed whole', () => {
  const section = { type: schema.nodes.collapsible!, attrs: { hideFromAi: true } };
  const tr = new Transform(scene);
  // The section goes around the paragraph within the quotation, so the hidden part lies deep
  // inside the passage and not at one of its ends.
  tr.wrap(tr.doc.resolve(find(tr.doc, 'Come').from).blockRange()!, [section]);
  const doc = tr.doc;
  const text = write(tr, passage(doc, 'The river', 'Then it fell'), 'It rose.\n\nNobody spoke.');
  // Only the heading and the full stop behind the passage remain readable. No word of the growing
  // text may show, although the writer had hidden just one line of what it replaces.
  expect(visibleWords(tr.doc).join(' ')).toBe('The Weir .');
  expect(withoutWaiting(tr.doc, [text]).toJSON()).toEqual(doc.toJSON());
});

test.each(['New.', 'New.\n\nNewer'])(
  'a section that the writer hides stays hidden when %j is removed',
  (answer) => {
    const section = schema.node('collapsible', null, read('Hemlock it was.').children);
    const tr = new Transform(schema.node('doc', null, [...read('It was late.').children, section]));
    const text = beginText(tr, passage(tr.doc, 'late', 'Hemlock'), 'call', written(answer)!);
    // The section is the last block, so it starts at the size of the content less its own size. It
    // is hidden after the text has come, so its stored original does not know of that.
    tr.setNodeAttribute(tr.doc.content.size - tr.doc.lastChild!.nodeSize, 'hideFromAi', true);
    expect(withoutWaiting(tr.doc, [text]).lastChild!.attrs.hideFromAi).toBe(true);
  },
);

// Each inner list names the first and the last words of one section. In the second row there are
// two: one around the end of the text together with `Four.`, and one around `New.`.
test.each([
  ['the rest of its last block', '> Two three.', 'Two', 'New.', [['three.', 'Four.']]],
  ['the end of the text', 'Two.', 'Two.', '> New.\n>\n> Newer.\n\nNewest.', [['Newest.', 'Four.'], ['New.']]],
])('the writer’s words behind a text stay hidden in a section with %s', (_, line, last, answer, hidden) => {
  const doc = read(`One.\n\n${line}\n\nFour.`);
  const tr = new Transform(doc);
  const text = write(tr, passage(doc, 'One', last), answer);
  for (const words of hidden) {
    const [$first, $last] = [words[0]!, words.at(-1)!].map((each) => tr.doc.resolve(find(tr.doc, each).from));
    const blocks = $first!.blockRange($last, ({ isTextblock }) => !isTextblock)!;
    tr.wrap(blocks, [{ type: schema.nodes.collapsible!, attrs: { hideFromAi: true } }]);
  }
  const restored = withoutWaiting(tr.doc, [text]);
  expect(restored.textContent).toBe(doc.textContent);
  // The writer had put `Four.` into a section along with words of the text. Removing the text must
  // not dissolve that section and make the line readable.
  expect(visibleWords(restored)).not.toContain('Four.');
});

test('a passage comes back hidden if only the end of its rewriting is, even if all of that was hidden while it grew', () => {
  // The section ends with the line of `Nobody` in both uses, and `first` decides how far up it
  // reaches.
  const hide = (tr: Transform, first: string) => {
    const [$first, $last] = [first, 'Nobody'].map((words) => tr.doc.resolve(find(tr.doc, words).from));
    tr.wrap($first!.blockRange($last)!, [{ type: schema.nodes.collapsible!, attrs: { hideFromAi: true } }]);
  };
  const doc = read('It was late.\n\nFog came.\n\nMorning.');
  const tr = new Transform(doc);
  let text = beginText(tr, passage(doc, 'It was', 'came.'), 'call', written('It rose.\n\nNobody sp')!);
  hide(tr, 'It rose');
  text = continueText(tr, text, written('It rose.\n\nNobody spoke.')!);
  const lines = tr.doc
    .resolve(find(tr.doc, 'It rose').from)
    .blockRange(tr.doc.resolve(find(tr.doc, 'Nobody').from))!;
  // Takes both lines out of their section again, so that the next call hides the second one only.
  // One hidden line is enough to hide the whole passage when it returns, which leaves `Morning.`.
  tr.lift(lines, liftTarget(lines)!);
  hide(tr, 'Nobody');
  expect(visibleWords(withoutWaiting(tr.doc, [text]))).toEqual(['Morning.']);
});

test('a model loses no letter of a phrase in bold type that the writer has changed before its end', () => {
  const tr = new Transform(scene);
  // Without their closing stars, the opening ones are read as letters. The begun text has 13
  // characters, but the same words have 11 in the next reading, where the stars have become
  // formatting. Going on from character 13 would lose the `ck` of `quickly`.
  const text = beginText(tr, places['a whole paragraph']!, 'call', written('It **rose qui')!);
  const { from } = find(tr.doc, 'ose');
  tr.insert(from, schema.text('+', tr.doc.nodeAt(from)!.marks));
  continueText(tr, text, written('It **rose quickly** and fell.')!);
  expect(textOf(tr.doc)).toContain('It **r+ose quickly and fell. / ');
});

test('a model that writes in a list goes on with its word after the writer has pressed Enter before it', () => {
  const doc = read('- things\n  - a boat\n- a rope');
  const tr = new Transform(doc);
  let text = beginText(tr, passage(doc, 'things'), 'call', written('- new wo')!);
  // Enter behind `new` makes two items, of which the second begins with the blank before `wo`.
  // That explains the double blank in the expected words, where the unfinished word is completed
  // in the second item.
  tr.split(find(tr.doc, 'new').to, 2);
  for (const answer of ['- new words', '- new words\n- newer'])
    text = continueText(tr, text, written(answer)!);
  expect(textOf(tr.doc)).toBe('new /  words / newer / a boat / a rope');
  expect(withoutWaiting(tr.doc, [text]).toJSON()).toEqual(doc.toJSON());
});

test.each(['> new wo', '> new words'])(
  'the quotation %j in a list item goes on in the line that the writer has changed',
  (begun) => {
    const doc = read('It rose.\n\n- things\n  - a boat');
    const tr = new Transform(doc);
    const text = beginText(tr, passage(doc, 'It rose', 'things'), 'call', written(begun)!);
    const { from } = find(tr.doc, 'new');
    // The typed letter takes over the marks of its neighbour, as it would in the editor. Without
    // them it would belong to the writer and stay when the text is removed, and the last
    // comparison would fail.
    tr.insert(from + 1, schema.text('+', tr.doc.nodeAt(from)!.marks));
    const longer = continueText(tr, text, written('> new words\n\nNewest')!);
    expect(textOf(tr.doc)).toBe('n+ew words / Newest / a boat');
    expect(withoutWaiting(tr.doc, [longer]).toJSON()).toEqual(doc.toJSON());
  },
);

// Each row has the end of the passage, the answers as they grow, and the lines in the end. The
// passage begins with the first item; its nested list or the next item follows the new text and
// must survive.
test.each([
  [
    'things',
    ['- new\n  - newer wo', '- new\n  - newer words\n  - newest\n- last'],
    'n+ew / newer words / newest / last / a boat / a rope',
  ],
  ['things', ['New:\n\n1.', 'New:\n\n1. ', 'New:\n\n1. newer'], 'N+ew: / newer / a boat / a rope'],
  ['boat', ['- new\n  - newer', '- new\n  - newer\n\nLast.'], 'n+ew / newer / Last. / a rope'],
])(
  'a list that replaces another one up to %j goes on as in %j after the writer has changed its first line',
  (last, answers, expected) => {
    const doc = read('- things\n  - a boat\n- a rope');
    const tr = new Transform(doc);
    let text = beginText(tr, passage(doc, 'things', last), 'call', written(answers[0]!)!);
    // Looking for `ew` fits both `new` and `New`, and puts the plus sign behind the first letter.
    const { from } = find(tr.doc, 'ew');
    tr.insert(from, schema.text('+', tr.doc.nodeAt(from)!.marks));
    for (const answer of answers.slice(1)) text = continueText(tr, text, written(answer)!);
    tr.doc.check();
    expect(textOf(tr.doc)).toBe(expected);
    expect(withoutWaiting(tr.doc, [text]).toJSON()).toEqual(doc.toJSON());
  },
);

test.each(Object.entries(places))(
  'a text in place of %s stays when another version of the scene replaces the text around it',
  (_, place) => {
    const tr = new Transform(scene);
    const text = write(tr, place, 'It rose.\n\nNobody spoke.');
    const before = textOf(tr.doc);
    // The position is looked up inside the callback, since the text has been taken out by then and
    // positions in the document with it would be wrong.
    changeAround(tr, [text], () => tr.insert(find(tr.doc, 'Then').from, schema.text('And ')));
    expect(textOf(tr.doc)).toBe(before.replace('Then', 'And Then'));
    expect(textOf(withoutWaiting(tr.doc, [text]))).toBe(textOf(scene).replace('Then', 'And Then'));
  },
);

/** Blocks within blocks, in which every word occurs only once. */
function randomScene({ below, pick }: ReturnType<typeof createRandom>): Node {
  // Goes up with each block and so makes both ids and words unique. A line reads the count before
  // `block` raises it: the first one is `one0 two0` with the id `block 1`.
  let count = 0;
  const block = (type: string, content: DocumentNode[]) => {
    count += 1;
    return { type, attrs: { id: `block ${count}` }, content };
  };
  const line = (type = 'paragraph') => block(type, [{ type: 'text', text: `one${count} two${count}` }]);
  const blocks = (depth: number): DocumentNode[] =>
    Array.from({ length: 1 + below(3) }, () => {
      const type = pick(['paragraph', 'heading', 'bulletList', 'orderedList', 'blockquote', 'collapsible']);
      // Below the fourth level there are only paragraphs, which ends the recursion.
      if (depth > 3 || type === 'paragraph') return line();
      if (type === 'heading') return line(type);
      if (!type.endsWith('List')) return block(type, blocks(depth + 1));
      // An item begins with a line, and has further blocks below it only when the random number is
      // 0.
      const item = () => block('listItem', [line(), ...(below(3) ? [] : blocks(depth + 1))]);
      return block(type, Array.from({ length: 1 + below(3) }, item));
    });
  return schema.nodeFromJSON({ type: 'doc', content: [line(), ...blocks(0), ...blocks(0)] });
}

function placesForText(doc: Node): number[] {
  const places: number[] = [];
  doc.descendants((node, position) => {
    // Steps over the opening of the block, and includes the position behind its last letter. A
    // paragraph at 0 with the nine characters `one0 two0` gives the positions 1 to 10.
    if (node.isTextblock) for (let at = 0; at <= node.content.size; at++) places.push(position + 1 + at);
  });
  return places;
}

/**
 * None of these contains a plus sign, so the ones typed by the simulated writer can be stripped
 * before words are compared.
 */
const randomAnswers = [
  'New.',
  'New.\n\nNewer.',
  'New.\n\nNewer.\n\nNewest.',
  '- new\n- newer',
  '> new\n\nNewer.',
  '# New\n\nNewer.',
  'New:\n\n1. newer\n   - newest',
  '- new\n  - newer\n  - newest\n- last',
  'New:\n\n1. newer\n   - newest\n   - later\n2. last',
  '- new\n\n> newer\n\nNewest.',
];

/** Lets a model rewrite any passage of any scene, while the writer types beside and inside its words. */
function rewriteRandomly(seed: number) {
  // All choices come from this one generator, so a seed that fails can be repeated alone.
  const random = createRandom(seed);
  const { below, pick } = random;
  const tr = new Transform(randomScene(random));
  // The same scene without the model.
  const own = new Transform(tr.doc);
  // The two positions may be equal or in different blocks, and a place for new text can result as
  // well as a passage across lists and quotations.
  const [from, to] = [pick(placesForText(tr.doc)), pick(placesForText(tr.doc))].sort((a, b) => a - b);
  const place = withoutOuterBlanks(tr.doc, { from: from!, to: to! });
  // Follows the passage through what was typed in `own`, where no model writes. Something put in
  // exactly at one of its ends stays outside.
  const passage = () => ({ from: own.mapping.map(place.from), to: own.mapping.map(place.to, -1) });
  const typeInside = () => {
    const piece = pick(piecesOf(tr.doc, 'call'));
    // The first letters can still become the sign of a list or a heading.
    if (piece.to - piece.from < 4) return;
    // Stays strictly between the ends of the piece: for one from 10 to 14, the result is 11, 12 or
    // 13. The letter thus gets the mark of the text. It goes into `tr` alone, because it has to
    // vanish with the text.
    const at = piece.from + 1 + below(piece.to - piece.from - 1);
    tr.insert(at, schema.text('+', tr.doc.resolve(at).marks()));
  };
  const typeBeside = () => {
    const { from, to } = passage();
    const places = placesForText(own.doc).filter((at) => at < from || at > to);
    if (!places.length) return;
    const at = pick(places);
    // Before the passage, positions are the same in both documents. Behind it they differ by as
    // much as the text is longer or shorter than the passage: with sizes of 100 and 130, by 30.
    const behind = at > to ? tr.doc.content.size - own.doc.content.size : 0;
    const isEnter = below(3) === 0;
    // The same change is made in both, so `own` remains the document that removing the text has to
    // produce. Naming the type for the new block keeps `split` from copying the id of the old one.
    for (const [text, position] of [[own, at] as const, [tr, at + behind] as const])
      if (isEnter) text.split(position, 1, [{ type: schema.nodes.paragraph! }]);
      else text.insert(position, schema.text('typed '));
  };
  const answer = pick(randomAnswers);
  const text = write(tr, place, answer, () => (below(3) ? typeBeside() : typeInside()));
  // The text before the passage, the whole answer and the text behind the passage. `textContent`
  // has no separators, so it does not matter how the blocks at the seams were joined.
  const words = [own.doc.cut(0, passage().from), written(answer)!, own.doc.cut(passage().to)];
  const pressKey = () => pressKeyBeside(tr, random);
  return { tr, own, text, pressKey, expected: words.map((part) => part.textContent).join('') };
}

/** Splits or joins blocks at an end of a model's text, as Enter, Backspace and Delete do. */
function pressKeyBeside(tr: Transform, { below, pick }: ReturnType<typeof createRandom>) {
  const pieces = piecesOf(tr.doc, 'call');
  const $end = tr.doc.resolve(pick([pieces[0]!.from, pieces.at(-1)!.to]));
  // In a list, Enter divides the item along with its line.
  const depth = $end.node(-1).type.name === 'listItem' ? 2 : 1;
  const border = pick([$end.before(), $end.after()]);
  // A split that is not possible here falls through to the join, which is limited to borders
  // before a text block. If neither fits, the document stays as it is.
  if (below(2) && canSplit(tr.doc, $end.pos, depth)) tr.split($end.pos, depth);
  else if (canJoin(tr.doc, border) && tr.doc.resolve(border).nodeAfter!.isTextblock) tr.join(border);
}

test('any text in place of any passage leaves all other words, and no trace when it is removed', () => {
  // The environment variable `SEEDS` raises the number of scenes for a longer run. The seed is
  // part of each compared value, so a failure shows which scene to repeat.
  for (let seed = 1; seed <= Number(process.env.SEEDS ?? 100); seed++) {
    const { tr, own, text, pressKey, expected } = rewriteRandomly(seed);
    tr.doc.check();
    expect([seed, tr.doc.textContent.replaceAll('+', '')]).toEqual([seed, expected]);
    expect([seed, withoutWaiting(tr.doc, [text]).toJSON()]).toEqual([seed, own.doc.toJSON()]);
    pressKey();
    // After a split or a join at the edge of the text, the blocks around it may differ from those
    // in `own`, so only the words are compared.
    expect([seed, withoutWaiting(tr.doc, [text]).textContent]).toEqual([seed, own.doc.textContent]);
  }
});

/** Puts another version in the place of a text, in pieces. */
function writeNext(tr: Transform, text: PendingText, answer: string): PendingText {
  // Prefixes that hold nothing to show are dropped, and the first readable one takes the place of
  // the earlier version. The others continue under the id `next`, which keeps the marks of the two
  // versions apart.
  const [first, ...pieces] = [1, 4, answer.length].flatMap(
    (length) => written(answer.slice(0, length), 'next') ?? [],
  );
  return pieces.reduce((next, piece) => continueText(tr, next, piece), replaceText(tr, text, 'next', first!));
}

test('the words of an earlier version come back as the writer has left them when the next one is removed', () => {
  for (let seed = 1; seed <= Number(process.env.SEEDS ?? 100); seed++) {
    const { tr, own, text, pressKey } = rewriteRandomly(seed);
    // Odd seeds also split or join blocks at an edge of the earlier version, which then has to
    // return in that state.
    if (seed % 2) pressKey();
    const { textContent } = tr.doc;
    const next = writeNext(tr, text, createRandom(seed).pick(randomAnswers));
    tr.doc.check();
    // Works on a transform of its own, so that `tr` still holds the new version for `takeBack`.
    const without = new Transform(tr.doc);
    restoreOriginal(without, next);
    expect([seed, without.doc.textContent]).toEqual([seed, own.doc.textContent]);
    // The record of the earlier version has to be the very same object, not an equal copy.
    expect(takeBack(tr, next).earlier).toBe(text);
    tr.doc.check();
    expect([seed, tr.doc.textContent]).toEqual([seed, textContent]);
  }
});

test.each([
  ['before', 'What / One. / Two.'],
  ['behind', 'One. / Two. / What'],
])('words typed %s the first line of new text stay when the version before it returns', (side, expected) => {
  const tr = new Transform(scene);
  const text = write(tr, places['nothing, between two blocks']!, 'One.\n\nTwo.');
  const next = writeNext(tr, text, 'Up.');
  const words = find(tr.doc, 'Up.');
  // The word has no mark, so it belongs to the writer. It has to survive both the growth of the
  // line it was typed in and the return of the two earlier lines, as a line of its own on its side
  // of them.
  tr.insert(side === 'before' ? words.from : words.to, schema.text('What'));
  const longer = continueText(tr, next, written('Up and up.', 'next')!);
  takeBack(tr, longer);
  tr.doc.check();
  expect(textOf(tr.doc)).toContain(`The Weir / ${expected} / The river`);
});

test('what a model adds to an accepted text can be removed whole, wherever the writer has changed that', () => {
  for (let seed = 1; seed <= Number(process.env.SEEDS ?? 100); seed++) {
    const random = createRandom(seed);
    const { below, pick } = random;
    const tr = new Transform(randomScene(random));
    const before = tr.doc;
    const [from, to] = [pick(placesForText(before)), pick(placesForText(before))].sort((a, b) => a - b);
    const answer = pick(randomAnswers);
    const begun = written(answer.slice(0, Math.ceil(answer.length / 2)));
    if (!begun) continue;
    // Accepting is simulated by setting the flag on the record, as `acceptText` does. What the
    // model adds after that is the rest, which waits separately.
    let text: PendingText = {
      ...beginText(tr, withoutOuterBlanks(before, { from: from!, to: to! }), 'call', begun),
      isAccepted: true,
    };
    const last = piecesOf(tr.doc, 'call').at(-1)!;
    // The writer either types a letter in the last piece or deletes its last two. The condition
    // leaves at least one letter, because a piece without letters would have no mark left to
    // continue from.
    if (below(2)) tr.insert(last.from + 1, schema.text('+', tr.doc.resolve(last.from + 1).marks()));
    else if (last.to - last.from > 2) tr.delete(last.to - 2, last.to);
    const accepted = tr.doc;
    for (const length of [answer.length - 2, answer.length]) {
      text = continueText(tr, text, written(answer.slice(0, length))!);
      tr.doc.check();
      // For an accepted text, only the rest is taken out. The result must therefore equal the
      // document at the moment of accepting, with the writer's change, after each addition.
      expect([seed, withoutWaiting(tr.doc, [text]).toJSON()]).toEqual([seed, accepted.toJSON()]);
    }
    // In contrast, this removes the accepted words too and brings back the passage from before the
    // model began.
    restoreOriginal(tr, text);
    expect([seed, tr.doc.toJSON()]).toEqual([seed, before.toJSON()]);
  }
});

/** The words that models may read. */
function visibleWords(doc: Node): string[] {
  const words: string[] = [];
  doc.descendants((node) => {
    if (node.isTextblock) words.push(...node.textContent.split(' '));
    // Returning false keeps `descendants` out of a hidden block, so nothing nested in it is
    // collected.
    return !node.attrs.hideFromAi;
  });
  return words;
}

test('no word of any passage can be read by models after the writer has hidden a part of its rewriting', () => {
  for (let seed = 1; seed <= Number(process.env.SEEDS ?? 100); seed++) {
    const { tr, own, text } = rewriteRandomly(seed);
    // The first and the last word may be half in the passage.
    const replaced = text.original.content.textBetween(0, text.original.size, ' ').split(' ').slice(1, -1);
    const $last = tr.doc.resolve(piecesOf(tr.doc, 'call').at(-1)!.to);
    // Climbs from the end of the text to the nearest container of one of these types. If the text
    // ends in a list, the whole list is wrapped and not a single item.
    const part = $last.blockRange($last, ({ type }) => /^(doc|collapsible|blockquote)$/.test(type.name))!;
    tr.wrap(part, [{ type: schema.nodes.collapsible!, attrs: { hideFromAi: true } }]);
    const changed = tr.doc;
    const restored = withoutWaiting(changed, [text]);
    restored.check();
    expect([seed, restored.textContent]).toEqual([seed, own.doc.textContent]);
    const others = visibleWords(changed);
    // Only words that removing the text has made readable count here. Every word occurs once in a
    // random scene, so a match with the replaced passage means that the passage itself has come
    // into view.
    const visible = visibleWords(restored).filter((word) => !others.includes(word));
    expect([seed, visible.filter((word) => replaced.includes(word))]).toEqual([seed, []]);
    // With a change that does nothing, taking the text out and putting it back must give the same
    // document, including the section around its end.
    changeAround(tr, [text], () => {});
    expect([seed, tr.doc.toJSON()]).toEqual([seed, changed.toJSON()]);
  }
});

test.each([
  ['New.', 'It rose. / - New. / - - and ropes / - - oars'],
  ['New.\n\nNewer.', 'It rose. New. / - Newer. / - - and ropes / - - oars'],
  ['- new\n- newer', 'It rose. / - new / - newer / - - and ropes / - - oars'],
  ['New:\n\n1. newer\n2. newest', 'It rose. New: / - newer / - newest / - - and ropes / - - oars'],
  ['New:\n\n> newer', 'It rose. New: / - newer / - - and ropes / - - oars'],
  ['# New', 'It rose. / - New / - - and ropes / - - oars'],
  ['> new', 'It rose. / - new / - - and ropes / - - oars'],
])('%j in place of the first line of a list item leaves no empty item', (answer, expected) => {
  const doc = read('It rose. Ann took:\n\n- things\n  - a boat and ropes\n  - oars');
  const tr = new Transform(doc);
  write(tr, passage(doc, 'Ann took', 'a boat'), answer);
  const lines: string[] = [];
  tr.doc.descendants((node, position) => {
    // A position before a block has the depth of its container: 0 at the top, 2 in an item and 4
    // in a nested one, since a list and its item count one each. Half of that is the number of
    // dashes.
    const depth = tr.doc.resolve(position).depth / 2;
    // Blanks left at the edges of the passage are evened out. An empty item would still show up as
    // a line of dashes without words.
    if (node.isTextblock) lines.push('- '.repeat(depth) + node.textContent.trim().replace('  ', ' '));
  });
  expect(lines.join(' / ')).toBe(expected);
});

test('20,000 paragraphs of a model can be read after each letter, and accepted at once', () => {
  const lines = Array.from({ length: 20_000 }, (_, index) => `Rain ${index}.`);
  const tr = new Transform(scene);
  beginText(tr, passage(scene, 'Then it fell.'), 'call', written(lines.join('\n\n'))!);
  // A state without plugins knows of no pending texts, so `closeText` removes all marks of models.
  const state = EditorState.create({ doc: tr.doc });
  let accepted = state.doc;
  // `closeText` uses only the state and `dispatch`, so this stub can stand for the view. It keeps
  // the resulting document for the check below.
  const dispatch = ({ doc }: Transaction) => {
    accepted = doc;
  };
  // The clock starts after the text has been written, so only reading its words and accepting it
  // are measured.
  const start = performance.now();
  expect(pendingWords(state, 'call')).toBe(lines.join('\n\n'));
  closeText({ state, view: { dispatch } } as unknown as Editor, 'call');
  const duration = performance.now() - start;
  expect(piecesOf(accepted, 'call')).toEqual([]);
  // A busy machine needs a small part of this. It would take much longer if the time grew with the square of the length.
  expect(duration).toBeLessThan(5000);
});
