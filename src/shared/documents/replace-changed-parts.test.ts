/*
 * Changes a small text into another one and compares the result with the wanted text. Equal
 * documents do not show how little was replaced, so one test also maps a position through the
 * steps.
 */
import { Transform } from '@tiptap/pm/transform';
import { expect, test } from 'vitest';
import { editorSchemas } from './editor-schema';
import { replaceChangedParts } from './replace-changed-parts';

/**
 * The id comes from the index, so lines at the same index count as the same line in two documents.
 */
const document = (...lines: string[]) =>
  editorSchemas.plain.nodeFromJSON({
    type: 'doc',
    content: lines.map((text, id) => ({
      type: 'paragraph',
      attrs: { id: `line ${id}` },
      content: [{ type: 'text', text }],
    })),
  });

test('a position between changed words stays in its paragraph', () => {
  const before = document('Ann woke.', 'It rained on Ann all night', 'Ann slept.');
  const after = document('Beatrice woke.', 'It rained on Beatrice all night', 'Beatrice slept.');
  const change = new Transform(before);
  replaceChangedParts(change, after);
  expect(change.doc.eq(after)).toBe(true);
  const endOfSecond = ({ children: [first, second] }: typeof before) =>
    first!.nodeSize + second!.nodeSize - 1;
  // Position 38 must become 48, as both lines grow by five characters. A single step from the
  // first name to the last would carry it into the third paragraph.
  expect(change.mapping.map(endOfSecond(before))).toBe(endOfSecond(after));
});

test('words in a section can return in a list', () => {
  const line = document('It rained.').toJSON().content;
  const read = (...content: object[]) => editorSchemas.plain.nodeFromJSON({ type: 'doc', content });
  const before = read({ type: 'collapsible', content: [{ type: 'collapsible', content: line }] });
  // The line stands twice here, in a list item and by itself, though the old text has it once.
  const after = read({ type: 'bulletList', content: [{ type: 'listItem', content: line }] }, ...line);
  const change = new Transform(before);
  replaceChangedParts(change, after);
  expect(change.doc.eq(after)).toBe(true);
});
