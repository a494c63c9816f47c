/*
 * Checks the rounding of time spans and the formatting of dates, including input that is not a
 * date.
 */
import { expect, test } from 'vitest';
import { formatDateTime, formatTimeBetween } from './dates';

const reference = '2026-05-02T12:00:00.000Z';
/**
 * A negative argument gives a moment after the reference, as the case with -3 hours needs.
 */
const before = (milliseconds: number) => new Date(Date.parse(reference) - milliseconds);
const hours = 3_600_000;

// 36 hours are 1.5 days and round up to 2; 400 days are about 1.1 years and round down to 1.
test.each([
  ['the same moment', before(0), '0 seconds'],
  ['45 seconds', before(45_000), '45 seconds'],
  ['a day and a half', before(36 * hours), '2 days'],
  ['more than a year', before(400 * 24 * hours), '1 year'],
  ['a time to come', before(-3 * hours), '3 hours'],
  ['no date', 'soon', null],
  ['nothing', undefined, null],
])('the time between two dates is rounded to one unit: %s', (_, value, text) => {
  expect(formatTimeBetween(value, reference)).toBe(text);
});

test('dates are written in the language of the page', () => {
  expect(formatTimeBetween(before(6 * 60_000), reference, 'uk')).toBe('6 хвилин');
  expect(formatDateTime(reference, 'uk')).toMatch(/2 трав. 2026/);
  expect(formatDateTime('soon')).toBeNull();
});
