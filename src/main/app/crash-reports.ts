import { crashReports } from '#shared/channels/index';
import { type CrashReport, writeCrashReport } from '#shared/crash-reports';
import { readSwitch } from '#shared/switches';
import { logger } from '../storage/logging';
import { readableStack } from './page-stacks';
import type { Router } from './router';

const log = logger.child('MAIN');

function shouldStartCrashReporting({ env } = process): boolean {
  if (env.E2E === '1' || env.NODE_ENV === 'test' || env.VITEST || readSwitch(env.E2E_TEST_BUILD))
    return false;
  return !readSwitch(env.TAMBERLYN_DISABLE_SENTRY || env.TAMBERLYN_DISABLE_CRASH_REPORTS);
}

function resolveCrashReportEnvironment({ env } = process): string {
  return env.TAMBERLYN_ENV_MODE || env.NODE_ENV || env.MODE || 'production';
}

export type CrashReporter = (thrown: unknown) => void;

/** Reports of the program and of its pages say what broke, never what the writer wrote. */
export function startCrashReporting(router: Router, release: string): CrashReporter {
  const endpoint = shouldStartCrashReporting() && process.env.TAMBERLYN_CRASH_REPORT_ENDPOINT;
  const send = (report: CrashReport) => {
    if (!endpoint) return;
    fetch(endpoint, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(report),
    }).catch(() => {});
  };
  router.hear(crashReports.send, (report) => {
    const error = { ...report.error, stack: readableStack(report.error.stack) };
    log.error('Unhandled error in a page.', { error });
    send({ ...report, error });
  });
  return (thrown) =>
    send(writeCrashReport(thrown, { environment: resolveCrashReportEnvironment(), release }));
}
