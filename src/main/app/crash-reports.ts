import { toError } from '#shared/errors';

interface CrashReportSettings {
  /** Where reports are sent. Without it none leaves the machine. */
  endpoint: string | undefined;
  environment: string;
  release: string;
}

const isOn = (value: string | undefined) =>
  ['1', 'true', 'yes', 'on'].includes(value?.trim().toLowerCase() ?? '');

export function shouldStartCrashReporting({ env } = process): boolean {
  if (env.E2E === '1' || env.NODE_ENV === 'test' || env.VITEST || isOn(env.E2E_TEST_BUILD)) return false;
  return !isOn(env.TAMBERLYN_DISABLE_SENTRY || env.TAMBERLYN_DISABLE_CRASH_REPORTS);
}

export function resolveCrashReportEnvironment({ env } = process): string {
  return env.TAMBERLYN_ENV_MODE || env.NODE_ENV || env.MODE || 'production';
}

export type CrashReporter = (reason: unknown) => void;

/** Reports say what broke in the program, never what the writer wrote. */
export function startCrashReporting({ endpoint, environment, release }: CrashReportSettings): CrashReporter {
  if (!endpoint) return () => {};
  return (reason) => {
    const { name, message, stack } = toError(reason);
    const report = { error: { name, message, stack }, environment, release, at: new Date().toISOString() };
    fetch(endpoint, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(report),
    }).catch(() => {});
  };
}
