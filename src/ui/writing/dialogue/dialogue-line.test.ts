/*
 * Checks how a model's answer becomes one line of dialogue, where that line goes for a given
 * caret, and which text around it is read. Places are ProseMirror positions, in which a paragraph
 * takes up its text length plus two.
 */
import { expect, test } from 'vitest';
import { editorSchemas } from '#shared/documents/editor-schema';
import { paragraph } from '../../../../test/support/small-novel';
import { resolveNovelSpellcheckSettings } from '../../textcheck/spellcheck-settings';
import { finalizeDialogueLine, placeOfLine, textAroundCaret } from './dialogue-line';

const settings = { ...resolveNovelSpellcheckSettings(null), quoteStyle: 'angular' as const };

// Leading blank lines yield an empty first paragraph, which is skipped. An answer of mere
// whitespace gives an empty string, not undefined.
test.each([
  ['\n\n"Come  in,"\nhe said.\n\nShe came.', '«Come in,» he said.'],
  [' \n ', ''],
])('%j is the line %j', (answer, line) => expect(finalizeDialogueLine(answer, settings)).toBe(line));

const hidden = { type: 'collapsible', attrs: { hideFromAi: true }, content: paragraph('Secret.').content };
const doc = editorSchemas.scene.nodeFromJSON({
  type: 'doc',
  content: [hidden, ...paragraph('One two').content!, { type: 'paragraph' }],
});
/**
 * "One two" runs from `start + 1` to `start + 8`, and the empty paragraph spans `start + 9` to
 * `start + 11`.
 */
const start = doc.child(0).nodeSize;

// Carets 2 and 12 are the two ends of the beat's ten letters, and `below` is 14.
test('a line is placed below a beat, not in its instructions, also when it is written again', () => {
  const beat = { type: 'beat', content: paragraph('She wakes.').content };
  const doc = editorSchemas.scene.nodeFromJSON({ type: 'doc', content: [beat, beat] });
  const below = doc.child(0).nodeSize;
  for (const caret of [2, 5, 12, below]) expect(placeOfLine(doc, caret)).toEqual({ from: below, to: below });
});

test('a line is placed between paragraphs, and the text around it excludes hidden sections', () => {
  const place = (caret: number) => Object.values(placeOfLine(doc, caret)).slice(0, 2);
  expect(place(start + 1)).toEqual([start, start]);
  expect(place(start + 5)).toEqual([start + 5, start + 5]);
  expect(place(start + 8)).toEqual([start + 9, start + 9]);
  expect(place(start + 10)).toEqual([start + 9, start + 11]);
  expect(textAroundCaret(doc, start + 5)).toEqual({ textBeforeCursor: 'One', textAfterCursor: 'two' });
});
