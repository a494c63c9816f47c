import type { TextCheckLevel } from '#shared/records/textcheck';
import type { TextCheckRunInput, TextCheckRunOutput } from './runner';

/** What the pool asks of a worker. */
export type TextCheckWorkerRequest = { id: number } & (
  | { type: 'warmup'; locale: string; level: TextCheckLevel }
  | { type: 'resetCaches'; targetIndex: number }
  | { type: 'runTextCheck'; input: TextCheckRunInput }
);

/** What a worker answers. */
export type TextCheckWorkerReply =
  | { id: number; ok: true; type: TextCheckWorkerRequest['type']; output?: TextCheckRunOutput }
  | { id: number; ok: false; error: string };

/** A worker says this once, when it can take requests. */
export interface TextCheckWorkerReady {
  ready: true;
}

/** A check that nobody waits for any more. It is no failure and never logged as one. */
export class TextCheckRunCancelledError extends Error {
  override readonly name = 'TextCheckRunCancelledError';

  constructor(message = 'Text check run cancelled') {
    super(message);
  }
}

export function isTextCheckRunCancelledError(error: unknown): boolean {
  return error instanceof Error && error.name === 'TextCheckRunCancelledError';
}
