import { type CrashDetails, type CrashOrigin, writeCrashReport } from '#shared/crash-reports';
import { bridge } from '../bridge';

let origin: CrashOrigin | undefined;

export function startCrashReports(given: CrashOrigin) {
  origin = given;
}

/** The program sends it on, if it may: a page itself reaches nobody. */
export function reportCrash(reason: unknown, details: CrashDetails) {
  if (origin) bridge.crashReports?.send(writeCrashReport(reason, origin, details));
}
