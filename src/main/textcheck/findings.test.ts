import { expect, it } from 'vitest';
import { findCommaBeforeAndFindings } from './comma-before-and';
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
  expect(words).toEqual({
    teh: { word: 'Teh', normalizedWord: 'teh', suggestions: ['The', 'a', 'b', 'c', 'd'] },
  });
  expect(normalizeWordSuggestions(null)).toEqual({});
});

it.each([
  ['She laughed and he left.', 'laughed and'],
  ['The man sang and she left.', 'sang and'],
  ['Émile and he left.', 'Émile and'],
  ['She shut the door and he left.', 'door and'],
  ['The rain had stopped and Tom left.', 'stopped and'],
  ['She laughed  and he left.', undefined],
  ['Bread and butter is dear.', undefined],
  ['She laughed and Émile left.', undefined],
  ['She laughed, and he left.', undefined],
  ['Tom and Mary left.', undefined],
  ['You and I know that.', undefined],
  ['Mary and I know that.', undefined],
  ['It stood between him and Mary like a wall.', undefined],
  ['She loved the sea and Tom at first sight.', undefined],
  ['The wall got bigger and bigger and Mary swore.', undefined],
  ['When my old mother and I came, it rained.', undefined],
  ['If she came and he left, nobody would know.', undefined],
  ['He knew the boy and Mary were lost.', undefined],
])('finds a missing comma before "and": %s', (text, marked) => {
  const found = findCommaBeforeAndFindings({ locale: 'en-GB', rawText: text, checkedText: text });
  expect(found.map((one) => [one.text, one.replacement])).toEqual(
    marked ? [[marked, marked.replace(' and', ', and')]] : [],
  );
});

it('finds missing commas only in English and if the rule is enabled', () => {
  const text = 'She laughed and he left.';
  const checked = { rawText: text, checkedText: text };
  expect(findCommaBeforeAndFindings({ ...checked, locale: 'uk-UA' })).toEqual([]);
  expect(
    findCommaBeforeAndFindings({ ...checked, locale: 'en-US', disabledRules: ['COMMA_BEFORE_AND'] }),
  ).toEqual([]);
});
