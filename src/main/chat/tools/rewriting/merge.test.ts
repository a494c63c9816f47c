/*
 * Checks `mergeTexts` against one known text and two versions of it: `written` by the model and
 * `present` as the writer has left it. A case names how the two changes meet and gives the text
 * that has to come out.
 */
import { expect, test } from 'vitest';
import { mergeTexts } from './merge';

const known = 'Ann ran home.\n\nIt rained.\n\nNobody came.';

// Where both add at the same place, nothing stood there before, so `ownWords` puts the writer's
// words first: ` Then he did.` comes before the model's ` So far.`
test.each<[what: string, written: string, present: string, merged: string]>([
  [
    'what the writer has added, changed and deleted meanwhile is no change of the model',
    'Bea ran home.\n\nIt rained.\n\nNobody came.',
    'Ann ran home.\n\nA dog barked.\n\nIt snowed.',
    'Bea ran home.\n\nA dog barked.\n\nIt snowed.',
  ],
  [
    'both change one paragraph',
    'Bea ran home.\n\nIt rained.\n\nNobody came.',
    'Ann ran home, and in. She sat down.\n\nIt rained.\n\nNobody came.',
    'Bea ran home, and in. She sat down.\n\nIt rained.\n\nNobody came.',
  ],
  [
    'both change the same word',
    'Bea ran home.\n\nIt rained.\n\nNobody came.',
    'Cyd ran home.\n\nIt rained.\n\nNobody came.',
    'Cyd ran home.\n\nIt rained.\n\nNobody came.',
  ],
  [
    'one goes on behind the words that the other has changed',
    'Ann ran home.\n\nIt rained.\n\nNobody came. Then Bea did.',
    'Ann ran home, fast!\n\nIt rained.\n\nNobody came…',
    'Ann ran home, fast!\n\nIt rained.\n\nNobody came… Then Bea did.',
  ],
  ['both go on at the end', `${known} So far.`, `${known} Then he did.`, `${known} Then he did. So far.`],
  [
    'the model takes out what the writer has left',
    'Ann ran home.\n\nNobody came.',
    known,
    'Ann ran home.\n\nNobody came.',
  ],
])('%s', (_, written, present, merged) => {
  expect(mergeTexts(known, written, present)).toBe(merged);
});
