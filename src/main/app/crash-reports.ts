import { crashReports } from '#shared/channels/index';
import { type CrashReport, writeCrashReport } from '#shared/crash-reports';
import { readSwitch } from '#shared/switches';
import { logger } from '../storage/logging';
import type { Router } from './router';
import { mapStackToSources } from './stack-traces';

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

/** Reports unhandled errors of the program and its pages. Reports never contain the writer's texts. */
export function startCrashReporting(router: Router, release: string): CrashReporter {
  const endpoint = shouldStartCrashReporting() && process.env.TAMBERLYN_CRASH_REPORT_ENDPOINT;
  const send = (report: CrashReport) => {
    if (!endpoint) return;
    fetch(endpoint, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(report),
    }).catch(() => {
      // Without a connection the report is lost. The log has the error too.
    });
  };
  router.onMessage(crashReports.send, (report) => {
    const error = { ...report.error, stack: mapStackToSources(report.error.stack) };
    log.error('Unhandled error in a page.', { error });
    send({ ...report, error });
  });
  return (thrown) =>
    send(writeCrashReport(thrown, { environment: resolveCrashReportEnvironment(), release }));
}
