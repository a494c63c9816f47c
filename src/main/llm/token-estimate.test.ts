/*
 * Checks that estimates count UTF-8 bytes, not letters, and round up to whole tokens.
 */
import { expect, test } from 'vitest';
import { estimateByLength } from './token-estimate';

test.each([
  ['', 0],
  ['rain', 1],
  ['rains', 2],
  ['дощі', 2],
])('“%s” is estimated to have %i tokens', (messageText, messageTokens) => {
  expect(estimateByLength({ messages: [], messageText })).toMatchObject({ messageTokens });
});
