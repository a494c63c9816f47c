import { type CrashDetails, type CrashOrigin, writeCrashReport } from '#shared/crash-reports';
import { bridge } from '../bridge';

let origin: CrashOrigin | undefined;

/** Sets the version that the reports name. Without it, as in unit tests, nothing is reported. */
export function startCrashReports(newOrigin: CrashOrigin) {
  origin = newOrigin;
}

/** Reports an unhandled error of the page. The program sends the report, since pages have no access to the network. */
export function reportCrash(thrown: unknown, details: CrashDetails) {
  if (origin) bridge.crashReports.send(writeCrashReport(thrown, origin, details));
}
