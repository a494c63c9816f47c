/**
 * Turns dates, or strings that may hold one, into localized text. Both formatters pass their input
 * through one parser and return null when it yields no date, so callers choose the fallback. Time
 * spans are given in a single rounded unit, picked from a table ordered from longest to shortest.
 */
type Dated = string | Date | null | undefined;

function toDate(value: Dated): Date | null {
  // An unreadable string still makes a Date object, whose time is NaN, so both checks are needed.
  const date = value ? new Date(value) : null;
  return date && !Number.isNaN(date.getTime()) ? date : null;
}

/** Formats a date as in "May 2, 2026, 2:03 PM". */
export function formatDateTime(value: Dated, locale = 'en'): string | null {
  const date = toDate(value);
  return date && new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeStyle: 'short' }).format(date);
}

const HOUR = 3_600_000;
const units = [
  ['year', 365 * 24 * HOUR],
  ['month', 730 * HOUR],
  ['day', 24 * HOUR],
  ['hour', HOUR],
  ['minute', 60_000],
  ['second', 1000],
] as const;

/** Formats the time between two dates as in "3 months". Their order does not matter. */
export function formatTimeBetween(one: Dated, other: Dated, locale = 'en'): string | null {
  const [date, reference] = [toDate(one), toDate(other)];
  if (!date || !reference) return null;
  const distance = Math.abs(date.getTime() - reference.getTime());
  // The first unit that fits wins: 45 days is less than a year, so it is counted in months of 730
  // hours and gives 1. Below one second nothing fits, and the last unit is used.
  const [unit, length] = units.find(([, length]) => length <= distance) ?? units.at(-1)!;
  return new Intl.NumberFormat(locale, { style: 'unit', unit, unitDisplay: 'long' }).format(
    Math.round(distance / length),
  );
}
