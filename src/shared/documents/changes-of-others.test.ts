/*
 * Checks the merge of two texts that go on from the same known one. Each case is written as
 * paragraphs with "|" between them and runs twice, once with the paragraphs directly in the
 * document and once inside a section. The merge changes the writer's text in place through a
 * transform, so the result is read from there, while the returned value tells whether all changes
 * of the other author found a place.
 */
import { type Node, Schema } from '@tiptap/pm/model';
import { Transform } from '@tiptap/pm/transform';
import { expect, test } from 'vitest';
import { bringChanges } from './changes-of-others';

/**
 * No node has an id attribute here, so the merge can tell blocks apart only by their type and
 * words, as with texts that no editor has given ids yet.
 */
const schema = new Schema({
  nodes: {
    doc: { content: '(paragraph | section)+' },
    paragraph: { content: 'text*' },
    section: { content: 'paragraph+' },
    text: {},
  },
});
/**
 * An empty part becomes a paragraph without children, because the schema refuses empty text nodes.
 */
const paragraphsOf = (blocks: string) =>
  blocks.split('|').map((text) => schema.node('paragraph', null, text ? [schema.text(text)] : []));
/**
 * Even an empty string gives one empty paragraph, which the document needs as it must have at
 * least one block.
 */
const documentOf = (blocks: string) => schema.node('doc', null, paragraphsOf(blocks));
/**
 * The empty paragraphs around the section move it away from both ends of the document, so places
 * are counted at another depth and offset.
 */
const sectionOf = (blocks: string) =>
  schema.node('doc', null, [
    schema.node('paragraph'),
    schema.node('section', null, paragraphsOf(blocks)),
    schema.node('paragraph'),
  ]);
/**
 * The reverse of `paragraphsOf`, for a document as well as for a section.
 */
const textOf = (holder: Node) => holder.children.map(({ textContent }) => textContent).join('|');

// `isWhole` is false when a change of the other author had to be dropped. In "the same word", both
// have changed the first "Ann", so the writer's "Anna" stays. The second was changed only by the
// other one and becomes "Bea", which gives "Anna ran|Bea" and false.
test.each<[what: string, known: string, typed: string, incoming: string, together: string, isWhole: boolean]>(
  [
    ['another paragraph', 'Ann|ran|off', 'Ann|ran|off, late', 'Bea|ran|off', 'Bea|ran|off, late', true],
    ['both sides of the writer', 'Ann|ran|Ann', 'Ann|ran far|Ann', 'Bea|ran|Bea', 'Bea|ran far|Bea', true],
    [
      'a new paragraph behind a changed one',
      'Ann|ran',
      'Ann|It rained.|ran',
      'Bea|ran',
      'Bea|It rained.|ran',
      true,
    ],
    [
      'new paragraphs of both',
      'Ann|ran',
      'Ann|It rained.|ran',
      'Ann|ran|End',
      'Ann|It rained.|ran|End',
      true,
    ],
    ['what the writer has taken out before', 'a|b|Ann|ran', 'Ann|ran', 'a|b|Bea|ran', 'Bea|ran', true],
    ['paragraphs that were taken out', 'a|b|c|d', 'a|b|c|d, e', 'a|d', 'a|d, e', true],
    [
      'another word of the same paragraph',
      'Ann ran.|Ann',
      'Ann ran. She fell.|Ann',
      'Bea ran.|Bea',
      'Bea ran. She fell.|Bea',
      true,
    ],
    ['the word where the writer goes on', 'To Ann', 'To Ann, who', 'To Bea', 'To Bea, who', true],
    [
      'the word before which the writer types',
      'So did Ann',
      'So did Tom and Ann',
      'So did Bea',
      'So did Tom and Bea',
      true,
    ],
    [
      'a word behind the writer’s',
      'Ann ran to Tom.',
      'Ann has run to Tom.',
      'Ann ran to Bo.',
      'Ann has run to Bo.',
      true,
    ],
    ['a paragraph between two that have gone', 'a|b|c', 'a', 'a|b|Ann|c', 'a|Ann', true],
    [
      'a sentence behind one that has gone',
      'Ann ran. She fell.',
      'Ann ran.',
      'Ann ran. She fell. Bo too.',
      'Ann ran. Bo too.',
      true,
    ],
    ['no end of a sentence that has gone', 'Ann ran. Bo', 'Ann ran.', 'Ann ran. Bo fell', 'Ann ran.', false],
    ['a text that both have begun', '', 'Ann ran.', 'It rained.', 'Ann ran.|It rained.', true],
    ['nothing that the writer has written too', 'Ann|Bo', 'Ann|ran|Bea', 'Ann|ran|Bea', 'Ann|ran|Bea', true],
    ['the same word', 'Ann ran|Ann', 'Anna ran|Ann', 'Bea ran|Bea', 'Anna ran|Bea', false],
    ['one that the writer has taken out', 'a|Ann|b', 'a|b', 'a|Bea|b', 'a|b', false],
    [
      'no half of a way that a sentence has gone',
      'Ann ran.|She fell.',
      'Ann ran.|She got up.',
      'Bea.|Ann ran. She fell.',
      'Ann ran.|She got up.',
      false,
    ],
    ['nothing where one has taken out what the other left', '|Ann', '', 'Ann', '', true],
  ],
)('beside the writer’s words comes %s', (_, known, typed, incoming, together, isWhole) => {
  const text = new Transform(documentOf(typed));
  expect(bringChanges(text, documentOf(known), documentOf(incoming))).toBe(isWhole);
  // Throws if the merged document breaks the schema, which a comparison of the words alone would
  // not show.
  text.doc.check();
  expect(textOf(text.doc)).toBe(together);

  const section = new Transform(sectionOf(typed));
  expect(bringChanges(section, sectionOf(known), sectionOf(incoming))).toBe(isWhole);
  section.doc.check();
  // Child 1 is the section, behind the first empty paragraph.
  expect(textOf(section.doc.child(1))).toBe(together);
});
