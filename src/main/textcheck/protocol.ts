import type { TextCheckLevel } from '#shared/records/textcheck';
import type { TextCheckRunInput, TextCheckRunOutput } from './runner';

/** The work that a worker can do. */
export type TextCheckWork =
  | { type: 'warmup'; locale: string; level: TextCheckLevel }
  | { type: 'resetCaches'; targetIndex: number }
  | { type: 'runTextCheck'; input: TextCheckRunInput };

/** A request from the pool to a worker. */
export type TextCheckWorkerRequest = { id: number } & TextCheckWork;

/** The reply of a worker. */
export type TextCheckWorkerReply =
  | { id: number; ok: true; type: TextCheckWorkerRequest['type']; output?: TextCheckRunOutput }
  | { id: number; ok: false; error: string };

/** Sent once by a worker when it can take requests. */
export interface TextCheckWorkerReady {
  ready: true;
}

/** Thrown when a check is cancelled because the program ends. It must not be logged as a failure. */
export class TextCheckRunCancelledError extends Error {
  override readonly name = 'TextCheckRunCancelledError';

  constructor(message = 'Text check run cancelled') {
    super(message);
  }
}

export function isTextCheckRunCancelledError(error: unknown): boolean {
  return error instanceof Error && error.name === 'TextCheckRunCancelledError';
}
