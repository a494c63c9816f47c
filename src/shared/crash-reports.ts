import { toError } from './errors';

/** Details about the situation, which never contain the writer's text. */
export interface CrashDetails {
  tags?: Record<string, string>;
  extras?: Record<string, unknown>;
  contexts?: Record<string, Record<string, unknown>>;
}

/** The program's environment and version. */
export interface CrashOrigin {
  environment: string;
  release: string;
}

export interface CrashReport extends CrashDetails, CrashOrigin {
  error: { name: string; stack: string };
  at: string;
}

/** Builds a report with the error's name and stack. The message is left out, since it may quote the writer's text. */
export function writeCrashReport(thrown: unknown, origin: CrashOrigin, details?: CrashDetails): CrashReport {
  const { name, message, stack = '' } = toError(thrown);
  const stackFrames = stack
    .replace(message, '')
    .split('\n')
    .filter((line) => /^\s+at .*:\d+:\d+\)?$/.test(line));
  return {
    error: { name, stack: stackFrames.join('\n') },
    ...details,
    ...origin,
    at: new Date().toISOString(),
  };
}
