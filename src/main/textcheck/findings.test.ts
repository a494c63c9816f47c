/*
 * Checks that findings and word suggestions of any shape are cleaned, merged and sorted instead of
 * causing an error.
 */
import { expect, it } from 'vitest';
import { normalizeGrammarFindings, normalizeWordSuggestions, toFinding } from './findings';

const finding = (ruleId: string, start: number, end: number, rest = {}) => ({
  ...toFinding('x'.repeat(40), { ruleId, kind: 'grammar', start, end, explanation: '', replacements: [] }),
  ...rest,
});

it('cleans invalid and duplicate findings', () => {
  const kept = normalizeGrammarFindings([
    finding('GERMAN_QUOTES', 10, 12),
    finding('TAMBER_TYPOGRAPHIC_QUOTES', 8, 14),
    finding('B', 2.7, 6, { replacements: ['', ' a ', 'a', ' ', 5] }),
    finding('A', 5, 5),
    { start: 20, end: 22, ruleId: ' ', kind: 'odd' },
    null,
  ]);
  // The range from 5 to 5 is empty and goes. The German finding at 10 to 12 lies within the other
  // quote finding at 8 to 14, so it goes too. The start 2.7 is rounded down to 2.
  expect(kept.map(({ ruleId, start }) => [ruleId, start])).toEqual([
    ['B', 2],
    ['TAMBER_TYPOGRAPHIC_QUOTES', 8],
    ['UNKNOWN_RULE', 20],
  ]);
  expect(kept[0]!.replacements).toEqual(['', 'a']);
  expect(kept[2]).toMatchObject({ kind: 'grammar', prefix: '', replacements: [] });
  expect(normalizeGrammarFindings({})).toEqual([]);
});

it('stores words by their normalized form', () => {
  const words = normalizeWordSuggestions({
    Teh: { word: 'Teh', suggestions: ['The', ' The ', '', 'a', 'b', 'c', 'd', 'e'] },
    teh: { word: 'teh', normalizedWord: 'teh', suggestions: ['The', 'tech'] },
    '—': { word: ' ' },
    broken: 'x',
  });
  // Both keys lead to "teh". The limit of five cuts off "e" in the first entry, and "tech" when
  // the second is merged.
  expect(words).toEqual({
    teh: { word: 'Teh', normalizedWord: 'teh', suggestions: ['The', 'a', 'b', 'c', 'd'] },
  });
  expect(normalizeWordSuggestions(null)).toEqual({});
});
