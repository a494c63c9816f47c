import type { Node } from '@tiptap/pm/model';
import { Transform } from '@tiptap/pm/transform';
import { describe, expect, test } from 'vitest';
import { editorSchemas } from '#shared/documents/editor-schema';
import type { DocumentNode } from '#shared/documents/index';
import { addMarkToNodes, markdownTextToDoc } from '#shared/documents/index';
import {
  beginText,
  changeAround,
  continueText,
  type PendingPlace,
  type PendingText,
  placeOfPassage,
  restoreOriginal,
  withoutPending,
} from './pending-text';

const schema = editorSchemas.scene;

/** Gives every block an id, to test that the ids come back too. */
function read(markdown: string): Node {
  let count = 0;
  const named = (nodes: DocumentNode[]): DocumentNode[] =>
    nodes.map((node) =>
      node.type === 'text'
        ? node
        : { ...node, attrs: { ...node.attrs, id: `block ${++count}` }, content: named(node.content ?? []) },
    );
  return schema.nodeFromJSON({ type: 'doc', content: named(markdownTextToDoc(markdown).content) });
}

const written = (markdown: string) =>
  schema.nodeFromJSON({
    type: 'doc',
    content: addMarkToNodes(markdownTextToDoc(markdown).content, {
      type: 'aiInteraction',
      attrs: { callId: 'call' },
    }),
  });

const textOf = (doc: Node) => doc.textBetween(0, doc.content.size, ' / ');

/** The range of some words. */
function find(doc: Node, words: string) {
  let from = -1;
  doc.descendants((node, position) => {
    const at = node.text?.indexOf(words) ?? -1;
    if (from < 0 && at >= 0) from = position + at;
  });
  if (from < 0) throw new Error(`"${words}" is not in "${textOf(doc)}"`);
  return { from, to: from + words.length };
}

/** Simulates a model that writes in three pieces. The last one may be read differently from the one before. */
function write(tr: Transform, place: PendingPlace, answer: string): PendingText {
  const pieces = [answer.slice(0, 2), answer.slice(0, Math.ceil(answer.length / 2)), answer];
  const [first, ...others] = pieces.map(written);
  let text = beginText(tr, place, { callId: 'call', written: first! });
  for (const next of others) text = continueText(tr, text, next);
  return text;
}

const passage = (doc: Node, first: string, last = first) =>
  placeOfPassage(doc, { from: find(doc, first).from, to: find(doc, last).to });

const scene = read(
  '# The Weir\n\nThe river rose. Nobody slept.\n\n- a boat\n- a rope\n\n> Come!\n\nThen it fell.',
);

const places: Record<string, PendingPlace> = {
  'words of a paragraph': passage(scene, 'Nobody slept'),
  'a whole paragraph': passage(scene, 'The river rose. Nobody slept.'),
  'the rest of one and the beginning of the next': passage(scene, 'Weir', 'The river'),
  'two items of a list': passage(scene, 'boat', 'rope'),
  'the end of a list and what follows': passage(scene, 'rope', 'Come'),
  'the end of a paragraph and half of a list': passage(scene, 'slept', 'boat'),
  'blocks of all kinds': {
    from: find(scene, 'The river').from - 1,
    to: find(scene, 'Then').from - 1,
    isInline: false,
  },
  'nothing, between two blocks': { ...position(find(scene, 'The river').from - 1), isInline: false },
  'nothing, in the middle of a paragraph': { ...position(find(scene, 'Nobody').from), isInline: false },
};
function position(at: number) {
  return { from: at, to: at };
}

const answers = [
  'Up.',
  'It rose and rose.\n\nNobody spoke.\n\nThe end.',
  'Take\n\n1. **the** boat\n2. *a* rope',
];

describe.each(Object.entries(places))('in place of %s', (_, place) => {
  test.each(answers)('"%s" is written whole, and the scene is as before when it is removed', (answer) => {
    const tr = new Transform(scene);
    const text = write(tr, place, answer);
    tr.doc.check();
    const marked: string[] = [];
    tr.doc.descendants((node) => {
      if (node.marks.some(({ type }) => type.name === 'aiInteraction')) marked.push(node.text!);
    });
    expect(marked.join('')).toBe(textOf(written(answer)).replaceAll(' / ', ''));
    expect(withoutPending(tr.doc, [text]).toJSON()).toEqual(scene.toJSON());
  });

  test('changes beside the text stay when it is removed', () => {
    const change = (doc: Node) => {
      const tr = new Transform(doc);
      tr.insert(find(doc, 'Then').from, schema.text('And '));
      tr.insert(find(doc, 'The ').to, schema.text('old '));
      return tr.doc;
    };
    const tr = new Transform(scene);
    const text = write(tr, place, answers[1]!);
    expect(withoutPending(change(tr.doc), [text]).toJSON()).toEqual(change(scene).toJSON());
  });
});

test('words that the writer types inside the text stay when it is removed', () => {
  const tr = new Transform(scene);
  const text = write(tr, places['nothing, between two blocks']!, 'It rose.\n\nNobody spoke.');
  tr.insert(find(tr.doc, 'Nobody spoke').to, schema.text(' Not one.'));
  restoreOriginal(tr, text);
  expect(textOf(tr.doc)).toBe(textOf(scene).replace('The river', ' Not one. / The river'));
});

test('a model continues after words that the writer has changed', () => {
  const tr = new Transform(scene);
  let text = write(tr, places['nothing, between two blocks']!, 'It rose "quickly');
  const { from, to } = find(tr.doc, 'rose');
  tr.delete(from, to);
  text = continueText(tr, text, written('It rose "quickly" and fell.\n\nThen'));
  expect(textOf(tr.doc)).toContain('It  "quickly" and fell. / Then / The river');
  restoreOriginal(tr, text);
  expect(tr.doc.toJSON()).toEqual(scene.toJSON());
});

test.each(Object.entries(places))(
  'a text in place of %s stays when another version of the scene replaces the text around it',
  (_, place) => {
    const tr = new Transform(scene);
    const text = write(tr, place, 'It rose.\n\nNobody spoke.');
    const before = textOf(tr.doc);
    changeAround(tr, [text], () => tr.insert(find(tr.doc, 'Then').from, schema.text('And ')));
    expect(textOf(tr.doc)).toBe(before.replace('Then', 'And Then'));
    expect(textOf(withoutPending(tr.doc, [text]))).toBe(textOf(scene).replace('Then', 'And Then'));
  },
);
