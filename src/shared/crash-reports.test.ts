/*
 * Sends one error with a misleading message through the report builder and checks what is left of
 * it.
 */
import { expect, test } from 'vitest';
import { writeCrashReport } from './crash-reports';

test('a report has the place in the code but no word of the message, even if that looks like a stack trace', () => {
  // The middle line starts with "at" and ends in ":15:30", so it passes the filter for stack
  // frames. Only taking the message out of the stack beforehand keeps it away.
  const error = new TypeError('She waited\n    at the old mill (that night) at 10:15:30\nfor him.');
  const report = writeCrashReport(error, { environment: 'production', release: '1' });
  expect(report.error.name).toBe('TypeError');
  expect(report.error.stack).toMatch(/^\s+at .*crash-reports\.test\.ts:\d+:\d+/);
  expect(JSON.stringify(report)).not.toMatch(/waited|mill|for him/);
});
