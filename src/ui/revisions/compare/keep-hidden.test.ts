/*
 * Checks which paragraphs of an older text `keepHidden` hides when the present text has hidden
 * sections. Each row of the table gives the older text, the present one and the expected outline,
 * in which brackets surround the hidden ids.
 */
import { expect, test } from 'vitest';
import type { DocumentNode, EditorDocument } from '#shared/documents/index';
import { keepHidden } from './keep-hidden';

/** Reads paragraphs such as `a: It rained.`, where "a" is the id. */
const read = (line: string): DocumentNode => {
  // Only the first two pieces are used, so a text must not contain a colon followed by a space
  // itself.
  const [id, text] = line.split(': ');
  return { type: 'paragraph', attrs: { id }, content: [{ type: 'text', text }] };
};
/**
 * Every section has the same id. That is how a section that was visible in the older text is
 * recognised as the one hidden now.
 */
const section = (hideFromAi: boolean, ...lines: string[]): DocumentNode => ({
  type: 'collapsible',
  attrs: { id: 'section', title: 'Notes', hideFromAi },
  content: lines.map(read),
});
const hidden = (...lines: string[]) => section(true, ...lines);
const doc = (...blocks: (string | DocumentNode)[]): EditorDocument => ({
  type: 'doc',
  content: blocks.map((block) => (typeof block === 'string' ? read(block) : block)),
});
/** The ids of the paragraphs. Those in a hidden section are in brackets. */
const outline = ({ attrs, content = [] }: DocumentNode): string =>
  content
    .map((block) => (block.type === 'collapsible' ? outline(block) : String(block.attrs?.id)))
    .join(' ')
    .replace(/.*/, (ids) => (attrs?.hideFromAi ? `[${ids}]` : ids));

const [rain, murder, dawn] = ['a: It rained.', 'b: Anna killed the ferryman.', 'c: Dawn came.'];

test.each([
  ['nothing is hidden', [rain, murder], [rain], 'a b'],
  ['a paragraph is hidden', [rain, murder, dawn], [rain, hidden(murder), dawn], 'a [b] c'],
  ['it was rewritten since', [rain, murder], [rain, hidden('b: Nobody knows who did it.')], 'a [b]'],
  ['its neighbour is hidden too', [rain, murder, dawn], [hidden(rain, murder)], '[a b] c'],
  [
    'it was a part of another one',
    ['a: It rained. Anna killed the ferryman.'],
    [rain, hidden('x: Anna killed the ferryman.')],
    '[a]',
  ],
  [
    'it was joined with another one',
    [rain, 'x: He died that same night.'],
    [rain, hidden('b: Anna left. He died that same night. Nobody saw it.')],
    'a [x]',
  ],
  [
    'it has a few words of another one',
    ['x: They saw it for the first time.', 'y: "I don\'t know," Tom said.'],
    [rain, hidden('b: Tom', "c: I don't know.", 'd: She laughs here for the first time.')],
    'x y',
  ],
  [
    'it was hidden already, and the same words were visible too',
    [hidden('b: Anna killed the ferryman.'), 'x: "Anna killed the ferryman," he said.'],
    [hidden('b: Anna killed the ferryman.')],
    '[b] x',
  ],
  [
    'the same words are visible too',
    [rain, 'x: He died that same night.'],
    [rain, hidden('b: He died that same night.'), 'c: He died that same night.'],
    'a x',
  ],
  ['its section was visible', [section(false, murder), dawn], [hidden(murder), dawn], '[b] c'],
  ['the revision hides more', [hidden(rain, murder), dawn], [rain, hidden(murder)], '[a b] c'],
])('a restored revision hides what is hidden now: %s', (_, older, present, expected) => {
  // The result is null only for an older text that is null.
  const restored = keepHidden(doc(...older), doc(...present))!;
  expect(outline(restored)).toBe(expected);
});
