/*
 * Checks which environment variables switch crash reports off and which environment a report
 * names, by stubbing the variables before each call.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { crashReportEnvironment, isCrashReportingEnabled } from './run-flags';

// Vitest sets variables for its own run. Left in place, VITEST alone would make each case that
// expects true fail.
beforeEach(() => {
  for (const name of ['E2E', 'NODE_ENV', 'VITEST', 'MODE']) vi.stubEnv(name, '');
});
afterEach(() => vi.unstubAllEnvs());

test.each([
  [{}, true],
  [{ TAMBERLYN_DISABLE_SENTRY: ' YES ' }, false],
  [{ TAMBERLYN_DISABLE_SENTRY: '0', VITE_DISABLE_CRASH_REPORTS: '1' }, true],
  [{ VITE_DISABLE_CRASH_REPORTS: '1' }, false],
  [{ E2E: '1' }, false],
  [{ E2E: 'true' }, true],
  [{ VITE_E2E_TEST_BUILD: 'on' }, false],
])('with %j crash reports are sent: %s', (environment, isSent) => {
  // The flags are read at the time of the call, so stubs made after the import still count.
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(name, value);
  expect(isCrashReportingEnabled()).toBe(isSent);
});

test('a crash report names the mode of the run, or else production', () => {
  expect(crashReportEnvironment()).toBe('production');
  vi.stubEnv('TAMBERLYN_ENV_MODE', 'staging');
  expect(crashReportEnvironment()).toBe('staging');
});
