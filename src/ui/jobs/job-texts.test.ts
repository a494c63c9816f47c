/*
 * Checks that durations are rounded down, lose their leading zero units and stop at 0 seconds.
 */
import { expect, test } from 'vitest';
import { formatJobElapsed } from './job-texts';

test.each([
  [999, '0s', '0 с'],
  [61_000, '1m 1s', '1 хв 1 с'],
  [3_600_000, '1h 0m 0s', '1 год 0 хв 0 с'],
  [3_723_000, '1h 2m 3s', '1 год 2 хв 3 с'],
  [-50, '0s', '0 с'],
])('%d ms last %s', (milliseconds, en, uk) => {
  // `Intl` may put a no-break space before a unit.
  const plain = (locale: string) => formatJobElapsed(milliseconds, locale).replaceAll(' ', ' ');
  expect([plain('en'), plain('uk')]).toEqual([en, uk]);
});
