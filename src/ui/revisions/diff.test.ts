/*
 * Checks the comparison of texts by paragraphs and by words. Both columns are written as short
 * strings in which marks stand for tones, so an expected result can be read at a glance. Further
 * tests cover the lists of changed words and the length limit.
 */
import { expect, test } from 'vitest';
import { DEFAULT_DIFF_MAX_TOKENS, diffParagraphs, diffWords, type ParagraphDiffResult } from './diff';

/** Formats a column: [removed text], {added text}, and a star after the id of a changed paragraph. */
const show = (column: ParagraphDiffResult['left']) =>
  column.map(({ id, parts, changed }) => {
    const text = parts.map((part) => {
      if (part.tone === 'added') return `{${part.text}}`;
      return part.tone ? `[${part.text}]` : part.text;
    });
    return `${id}${changed ? '*' : ''} ${text.join('')}`;
  });
/**
 * A blank line is what separates paragraphs for the comparison; a single line break stays inside
 * one.
 */
const text = (...paragraphs: string[]) => paragraphs.join('\n\n');

// The ids run through both columns in the order of creation, left before right. In the third case
// "Two" is paired with "Two changed" (p-2 and p-3), "Four" has no counterpart and takes only p-4,
// and "Three" continues with p-5 and p-6. Each pair or leftover counts as one edited section,
// hence 2.
test.each<[string, string, string, string[], string[], number]>([
  ['nothing with nothing', '', ' \n\n ', [], [], 0],
  ['nothing with a text', '', 'New text', [], ['p-0* {New text}'], 1],
  [
    'paragraphs that stayed, changed and came',
    text('One', 'Two', 'Three'),
    text('One', 'Two changed', 'Four', 'Three'),
    ['p-0 One', 'p-2* Two', 'p-5 Three'],
    ['p-1 One', 'p-3* Two{ changed}', 'p-4* {Four}', 'p-6 Three'],
    2,
  ],
  [
    'two paragraphs with another one',
    text('Alpha', 'Beta'),
    'Gamma',
    ['p-0* [Alpha]', 'p-2* [Beta]'],
    ['p-1* {Gamma}'],
    2,
  ],
  ['words that changed places', 'a b', 'b a', ['p-0* [a ]b'], ['p-1* b{ a}'], 1],
  ['lines of one paragraph', 'a\nb', 'a\nc', ['p-0* a\n[b]'], ['p-1* a\n{c}'], 1],
  ['blanks around a paragraph', ' One ', 'One', ['p-0 One'], ['p-1 One'], 0],
])('compares %s', (_, before, after, left, right, sectionsEdited) => {
  const result = diffParagraphs(before, after);
  expect([show(result.left), show(result.right)]).toEqual([left, right]);
  expect(result.stats.sectionsEdited).toBe(sectionsEdited);
});

test('removed words are listed one by one', () => {
  const { stats } = diffParagraphs(text('Alpha', 'Beta'), '');
  expect(stats.removedText).toEqual(['Alpha', 'Beta']);
  expect(diffWords('The cat sat on the mat', 'The dog sat on the rug')).toMatchObject({
    addedText: ['dog', 'rug'],
    removedText: ['cat', 'mat'],
  });
});

test('a very long paragraph is replaced as a whole', () => {
  // This makes 400 words and 400 blanks, exactly the limit of 800 tokens. The first comparison
  // stays at 800 and goes word by word; the added "b" makes 801, so the whole text is replaced.
  const long = 'a '.repeat(DEFAULT_DIFF_MAX_TOKENS / 2);
  expect(diffWords(long, `${long.slice(2)}b `).removedText).toEqual(['a']);
  expect(diffWords(long, `${long}b`).removedText).toEqual([long]);
});
