/*
 * Checks both edges and the still middle. At 801, 24 × 1 / 200 rounds up to 1.
 */
import { expect, test } from 'vitest';
import { edgeStep } from './edge-scrolling';

test.each([
  [-100, -36],
  [0, -24],
  [100, -12],
  [200, 0],
  [800, 0],
  [801, 1],
  [900, 12],
  [1000, 24],
])('a card held at %d of 1000 scrolls the page by %d', (y, step) => {
  expect(edgeStep(y, 0, 1000)).toBe(step);
});
