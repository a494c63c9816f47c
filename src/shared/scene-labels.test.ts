import { expect, test } from 'vitest';
import { positionToNumber } from './scene-labels';

test.each([
  [0, undefined, 1],
  [1, undefined, 1],
  [2.9, undefined, 2],
  [-3, undefined, 1],
  [null, 4, 5],
  [null, undefined, 1],
])('position %s at index %s is number %d', (position, index, number) => {
  expect(positionToNumber(position, index)).toBe(number);
});
