/*
 * Pins down the search rules on plain strings, without a database: where a query occurs, how well
 * a text matches it and how excerpts are cut. The tables list input and expected result side by
 * side, and small helpers reduce the results to short strings or arrays. Offsets count UTF-16
 * units of the original text, which matters in the cases with emoji and special letters.
 */
import { describe, expect, test } from 'vitest';
import { findTextOccurrences } from '#shared/text-occurrences';
import { analyzeSearchMatch, buildSearchSnippets } from './matching';

describe('occurrences', () => {
  // Gives each place as "offset:found text", so a case checks both the position and that the
  // original spelling is returned.
  const find = (text: string, query: string, options = {}) =>
    findTextOccurrences(text, { query, caseSensitive: false, wholeWord: false, ...options }).map(
      ({ from, text }) => `${from}:${text}`,
    );
  const wholeWord = { wholeWord: true };

  // Several rows guard offsets and borders. "aaaa" holds "aa" twice, as places do not overlap. "İ"
  // grows when lowercased, yet the offset 3 must still point into the original. "𝐀" takes two
  // units and counts as a letter, so only the "cat" at 12 stands alone. An apostrophe inside a
  // word is no border, but one around a word is.
  test.each<[string, string, object, string[]]>([
    ['Cat cat CAT', ' cat ', {}, ['0:Cat', '4:cat', '8:CAT']],
    ['Cat cat CAT', 'cat', { caseSensitive: true }, ['4:cat']],
    ['aaaa', 'aa', {}, ['0:aa', '2:aa']],
    ['concatenate cat', 'cat', wholeWord, ['12:cat']],
    ['cat_1 cat-like', 'cat', wholeWord, ['6:cat']],
    ['aaa a', 'aa', wholeWord, []],
    ['𝐀cat cat𝐀 cat', 'cat', wholeWord, ['12:cat']],
    ['red door', 'red  door', {}, []],
    ['text', ' ', {}, []],
    ['у\u00a0Києві', 'У Києві', {}, ['0:у\u00a0Києві']],
    ['a half\u2011light', 'half-light', wholeWord, ['2:half\u2011light']],
    ['O’Brien', "o'brien", wholeWord, ['0:O’Brien']],
    ['“Row!” he said', '"row!"', {}, ['0:“Row!”']],
    ['He said "Row!"', '«row', {}, ['8:"Row']],
    ["Мар'яна, Мар’яна, 'Яна'", 'яна', wholeWord, ['19:Яна']],
    ["Лук'ян має лук", 'лук', wholeWord, ['11:лук']],
    ['İİ İstanbul', 'istanbul', {}, ['3:İstanbul']],
  ])('%j searched for %j with %o', (text, query, options, found) => {
    expect(find(text, query, options)).toEqual(found);
  });
});

describe('how well a text matches', () => {
  // The bucket comes first, then the matched texts in the order of the text.
  const analyze = (text: string, query: string, mode: Parameters<typeof analyzeSearchMatch>[1]['mode']) => {
    const { matchBucket, matches } = analyzeSearchMatch(text, { query, mode, caseSensitive: false });
    return [matchBucket, ...matches.map((match) => match.text)];
  };
  // "quick" is word 1 and "fox" is word 22. Their distance of 21 exceeds the default window of 8,
  // so the bucket falls from 3 to 2.
  const apart = `quick ${'very '.repeat(20)}fox`;

  // The doubled space in "A Quick  fox" breaks the phrase but not the nearness, hence 3 rather
  // than 4.
  test.each<[string, string, Parameters<typeof analyze>[2], unknown[]]>([
    ['the quick brown fox', 'quick fox', 'all_words', [3, 'quick', 'fox']],
    [apart, 'quick fox', 'all_words', [2, 'quick', 'fox']],
    ['the quick one', 'quick fox', 'all_words', [0]],
    ['the quick one', 'quick fox', 'any_word', [1, 'quick']],
    ['A Quick  fox', 'quick fox', 'any_word', [3, 'Quick', 'fox']],
    ['quick foxes', 'Quick fox', 'exact_phrase', [4, 'quick fox']],
    ['quick fox', 'quick fox', 'any_word', [4, 'quick', 'fox']],
    ['store of the co-op', 'co-op store', 'any_word', [3, 'store', 'co-op']],
    ['store of the co-op', 'co-op store', 'all_words', [3, 'store', 'co-op']],
    ['Jo-Ann met O’Brien', "o'brien jo-ann", 'all_words', [3, 'Jo-Ann', 'O’Brien']],
    ['Їх було п’ять', "п'ять", 'all_words', [4, 'п’ять']],
    ['text', '  ', 'any_word', [0]],
  ])('%j for %j as %s', (text, query, mode, expected) =>
    expect(analyze(text, query, mode)).toEqual(expected),
  );
});

describe('excerpts', () => {
  // ONE starts at 40, TWO at 53, SIX at 256 and TEN at 359, so only the first two are close enough
  // to share an excerpt.
  const text = `${'a'.repeat(40)}ONE${'b'.repeat(10)}TWO${'c'.repeat(200)}SIX${'d'.repeat(100)}TEN`;
  // Cuts the marks out of the excerpt itself, which fails if the ranges are not shifted along with
  // the text.
  const marked = (...words: string[]) =>
    buildSearchSnippets(
      text,
      words.map((word) => ({ from: text.indexOf(word), to: text.indexOf(word) + 3 })),
    ).map(({ text, highlightRanges }) => ({
      text,
      marks: highlightRanges.map(({ from, to }) => text.slice(from, to)),
    }));

  test('contain all matches within them and mark where they are cut', () => {
    const [one, two, six, ...more] = marked('ONE', 'TWO', 'SIX', 'TEN');
    // The excerpt runs from 40 - 32 = 8 to 43 + 32 = 75. TWO ends at 56, which leaves 19 letters
    // after it.
    expect(one).toEqual({
      text: `…${'a'.repeat(32)}ONE${'b'.repeat(10)}TWO${'c'.repeat(19)}…`,
      marks: ['ONE', 'TWO'],
    });
    // TWO still gets its own excerpt, because its window differs from that of ONE. With SIX the
    // limit of three is reached, and TEN gets none.
    expect(two!.marks).toEqual(['ONE', 'TWO']);
    expect(six!.marks).toEqual(['SIX']);
    expect(more).toEqual([]);
    expect(marked('TEN')[0]!.text).toBe(`…${'d'.repeat(32)}TEN`);
  });

  test('never split a character', () => {
    // Both cuts, at 1 and 68, would fall inside an emoji. Each moves forward, to 2 and 69: the
    // first emoji is left out and the last is kept whole. The ellipsis adds one and the start
    // takes two, so 33 becomes 32.
    const text = `😀${'a'.repeat(31)}ONE${'b'.repeat(31)}😀`;
    expect(buildSearchSnippets(text, [{ from: 33, to: 36 }])).toEqual([
      { text: `…${text.slice(2)}`, highlightRanges: [{ from: 32, to: 35 }] },
    ]);
  });

  test('a short text is one excerpt, however often it matches', () => {
    expect(
      buildSearchSnippets('cat cat', [
        { from: 0, to: 3 },
        { from: 4, to: 7 },
      ]),
    ).toEqual([
      {
        text: 'cat cat',
        highlightRanges: [
          { from: 0, to: 3 },
          { from: 4, to: 7 },
        ],
      },
    ]);
  });
});
