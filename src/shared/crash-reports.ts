import { toError } from './errors';

/** What a report says besides the error. Never the writer's own text. */
export interface CrashDetails {
  tags?: Record<string, string>;
  extras?: Record<string, unknown>;
  contexts?: Record<string, Record<string, unknown>>;
}

/** The program that something broke in. */
export interface CrashOrigin {
  environment: string;
  release: string;
}

export interface CrashReport extends CrashDetails, CrashOrigin {
  error: { name: string; message: string; stack?: string };
  at: string;
}

export function writeCrashReport(thrown: unknown, origin: CrashOrigin, details?: CrashDetails): CrashReport {
  const { name, message, stack } = toError(thrown);
  return { error: { name, message, stack }, ...details, ...origin, at: new Date().toISOString() };
}
