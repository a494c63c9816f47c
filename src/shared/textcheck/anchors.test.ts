import { expect, test } from 'vitest';
import { buildFindingAnchor } from './anchors';

test('an anchor holds thirty characters on either side, with every gap as one space', () => {
  const text = `${'a'.repeat(40)}\n\n  b WORD c \t${'d'.repeat(40)}`;
  const start = text.indexOf('WORD');
  expect(buildFindingAnchor(text, start, start + 4)).toEqual({
    prefix: `${'a'.repeat(24)} b`,
    suffix: `c ${'d'.repeat(26)}`,
  });
  expect(buildFindingAnchor('word', -1, -5)).toEqual({ prefix: '', suffix: 'word' });
});
