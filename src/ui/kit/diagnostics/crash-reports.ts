import { type CrashDetails, type CrashOrigin, writeCrashReport } from '#shared/crash-reports';
import { bridge } from '../bridge';

let origin: CrashOrigin | undefined;

export function startCrashReports(newOrigin: CrashOrigin) {
  origin = newOrigin;
}

/** Gives a crash report to the program, which sends it if the writer allows that. Pages have no network access. */
export function reportCrash(reason: unknown, details: CrashDetails) {
  if (origin) bridge.crashReports.send(writeCrashReport(reason, origin, details));
}
