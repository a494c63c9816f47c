import { expect, test } from 'vitest';
import { formatDateTime, formatRelativeTime } from './dates';

const reference = '2026-05-02T12:00:00.000Z';
const before = (milliseconds: number) => new Date(Date.parse(reference) - milliseconds);
const hours = 3_600_000;

test.each([
  ['the same moment', before(0), 'now'],
  ['45 seconds', before(45_000), '45 seconds ago'],
  ['a day and a half', before(36 * hours), 'yesterday'],
  ['more than a year', before(400 * 24 * hours), 'last year'],
  ['a time to come', before(-3 * hours), 'in 3 hours'],
  ['no date', 'soon', null],
  ['nothing', undefined, null],
])('%s is told as writers would', (_, value, told) => {
  expect(formatRelativeTime(value, { referenceDate: reference })).toBe(told);
});

test('a date is written in the language of the page', () => {
  expect(formatDateTime(reference, 'uk')).toMatch(/2 трав. 2026/);
  expect(formatDateTime('soon')).toBeNull();
});
