import { toError } from './errors';

interface CrashReportSettings {
  /** Where reports go. Without it nothing is sent. */
  endpoint: string | undefined;
  environment: string;
  release: string;
}

/** What a report says besides the error. Never the writer's own text. */
export interface CrashDetails {
  tags?: Record<string, string>;
  extras?: Record<string, unknown>;
  contexts?: Record<string, Record<string, unknown>>;
}

let settings: CrashReportSettings | undefined;

export function startCrashReports(given: CrashReportSettings) {
  settings = given;
}

export function reportCrash(reason: unknown, details: CrashDetails) {
  if (!settings?.endpoint) return;
  const { name, message, stack } = toError(reason);
  const { endpoint, environment, release } = settings;
  const report = {
    error: { name, message, stack },
    ...details,
    environment,
    release,
    at: new Date().toISOString(),
  };
  // A lost report is no reason to disturb the writer.
  fetch(endpoint, { method: 'POST', body: JSON.stringify(report), keepalive: true }).catch(() => {});
}
