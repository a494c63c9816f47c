import { toError } from '#shared/errors';

/** What the writer is told: the program's own sentence, without the line that carried it. */
export function messageOf(reason: unknown): string {
  return toError(reason).message.replace(/^Error invoking remote method '[^']*': (?:\w*Error: )?/, '');
}
