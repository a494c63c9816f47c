import { toError } from './errors';

/** Where it happened, in the program's own words. */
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
  error: { name: string; stack: string };
  at: string;
}

/** The kind of an error and its place in the code. Its message may quote what the writer wrote, and stays here. */
export function writeCrashReport(thrown: unknown, origin: CrashOrigin, details?: CrashDetails): CrashReport {
  const { name, message, stack = '' } = toError(thrown);
  const places = stack
    .replace(message, () => '')
    .split('\n')
    .filter((line) => /^\s+at .*:\d+:\d+\)?$/.test(line));
  return { error: { name, stack: places.join('\n') }, ...details, ...origin, at: new Date().toISOString() };
}
