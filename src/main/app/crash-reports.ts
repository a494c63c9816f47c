import { programVersion } from '#host';
import { crashReports } from '#shared/channels/index';
import { type CrashReport, writeCrashReport } from '#shared/crash-reports';
import { readSwitch } from '#shared/switches';
import { logger } from '../storage/logging';
import type { Router } from './router';
import { mapStackToSources } from './stack-traces';

const log = logger.child('MAIN');
const { env } = process;

/** The address for the reports. Test runs have none, nor does a program whose reports are switched off. */
function findEndpoint() {
  const isTest = env.E2E === '1' || env.NODE_ENV === 'test' || env.VITEST || readSwitch(env.E2E_TEST_BUILD);
  const isSwitchedOff = readSwitch(env.TAMBERLYN_DISABLE_SENTRY || env.TAMBERLYN_DISABLE_CRASH_REPORTS);
  return isTest || isSwitchedOff ? undefined : env.TAMBERLYN_CRASH_REPORT_ENDPOINT;
}

/** Sends a report to the makers of the program. Without a connection it is lost, but the log has the error too. */
function send(report: CrashReport) {
  const endpoint = findEndpoint();
  if (!endpoint) return;
  const headers = { 'Content-Type': 'application/json' };
  fetch(endpoint, { method: 'POST', headers, body: JSON.stringify(report) }).catch(() => {});
}

/** Reports an unhandled error of the program. */
export function reportCrash(thrown: unknown) {
  const environment = env.TAMBERLYN_ENV_MODE || env.NODE_ENV || env.MODE || 'production';
  send(writeCrashReport(thrown, { environment, release: programVersion() }));
}

/** Logs and sends the reports of the pages, which have no access to the network. */
export function servePageCrashes(router: Router) {
  router.onMessage(crashReports.send, (report) => {
    const error = { ...report.error, stack: mapStackToSources(report.error.stack) };
    log.error('Unhandled error in a page.', { error });
    send({ ...report, error });
  });
}
