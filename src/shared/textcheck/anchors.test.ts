/*
 * Checks the text kept around a finding, and how this context decides which findings stay ignored.
 */
import { expect, test } from 'vitest';
import { buildFindingAnchor, withoutIgnored } from './anchors';

test('an anchor has thirty characters on each side, without split characters or repeated spaces', () => {
  // The thirty characters are counted before spaces are collapsed: 24 letters and the six
  // characters up to WORD become a prefix of 26.
  const text = `${'a'.repeat(40)}\n\n  b WORD c \t${'d'.repeat(40)}`;
  const start = text.indexOf('WORD');
  expect(buildFindingAnchor(text, start, start + 4)).toEqual({
    prefix: `${'a'.repeat(24)} b`,
    suffix: `c ${'d'.repeat(26)}`,
  });
  // The smile takes two code units, and both cuts would split it. Each moves forward by one, which
  // drops the smile before the word and keeps the one after it.
  const smile = '😀';
  const smiling = `${smile}${'a'.repeat(29)}WORD${'d'.repeat(29)}${smile}`;
  expect(buildFindingAnchor(smiling, 31, 35)).toEqual({
    prefix: 'a'.repeat(29),
    suffix: `${'d'.repeat(29)}${smile}`,
  });
  expect(buildFindingAnchor('word', -1, -5)).toEqual({ prefix: '', suffix: 'word' });
});

test('an ignored finding in a refrain is ignored in every verse, but not in other places', () => {
  const place = { ruleId: 'IT_IS', prefix: 'O river,', suffix: 'to the sea.' };
  const refrain = [1, 2, 3].map((verse) => ({ ...place, text: 'flow', verse }));
  const otherPlace = { ...place, text: 'flow', suffix: 'on.', verse: 4 };
  expect(withoutIgnored([...refrain, otherPlace], [{ ...place, matchedText: 'flow' }])).toEqual([otherPlace]);
});
