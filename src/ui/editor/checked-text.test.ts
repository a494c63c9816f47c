/*
 * Builds documents with the editor's own schema, reads them as text for the writing checks, and
 * compares the words at a found offset with those at the returned document range.
 */
import { getSchema } from '@tiptap/core';
import { expect, test } from 'vitest';
import { type DocumentNode, docToPlainText, type EditorDocument } from '#shared/documents/index';
import { placeInDocument, readFormattedText, readLines } from './checked-text';
import { buildEditorExtensions } from './extensions';

const schema = getSchema(buildEditorExtensions({}));
const text = (words: string, ...marks: string[]): DocumentNode => ({
  type: 'text',
  text: words,
  marks: marks.map((type) => ({ type })),
});
const block = (type: string, ...content: DocumentNode[]): DocumentNode => ({ type, content });
const paragraph = (...content: DocumentNode[]) => block('paragraph', ...content);

/**
 * The empty paragraph and the two spaces in front give four characters that trimming cuts off, so
 * every piece must move back by four.
 */
const chapter: EditorDocument = {
  type: 'doc',
  content: [
    paragraph(),
    paragraph(text('  🌧️ It ra'), text('ined', 'bold'), { type: 'hardBreak' }, text('all night.')),
    paragraph(),
    block('beat', paragraph(text('She waits.'))),
    block('bulletList', block('listItem', paragraph(text('One')), paragraph(text('two')))),
    block('blockquote', paragraph(text('A letter'))),
    paragraph(text('The end. ')),
  ],
};

test('formatted text reads as in the program, and every word is found in the document', () => {
  const doc = schema.nodeFromJSON(chapter);
  const checked = readFormattedText(doc);
  expect(checked.text).toBe(docToPlainText(chapter));
  // "rained" runs from plain into bold text and "ined\nall" across a hard break, so their ranges
  // start and end in different pieces.
  for (const word of ['🌧️', 'rained', 'ined\nall', 'She waits', 'One', 'two', 'letter', 'end.']) {
    const start = checked.text.indexOf(word);
    const { from, to } = placeInDocument(checked, start, start + word.length)!;
    expect(doc.textBetween(from, to, '|', '\n')).toBe(word);
  }
  // Two characters from here touch no piece; five reach "She" in the beat, where the range then
  // begins.
  const gap = checked.text.indexOf('\n\n');
  expect(placeInDocument(checked, gap, gap + 2)).toBeUndefined();
  expect(placeInDocument(checked, gap, gap + 5)).toMatchObject({ from: expect.any(Number) });
});

test('the lines of a plain text keep their places', () => {
  const doc = schema.nodeFromJSON({
    type: 'doc',
    content: [paragraph(text('One')), paragraph(), paragraph(text('  teh end'))],
  });
  const checked = readLines(doc);
  expect(checked.text).toBe('One\n\n  teh end');
  // The empty line adds only its break, so the third line starts at 5 and "teh" at 7, which is 10
  // in the document.
  const start = checked.text.indexOf('teh');
  const { from, to } = placeInDocument(checked, start, start + 3)!;
  expect(doc.textBetween(from, to)).toBe('teh');
});
