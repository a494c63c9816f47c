import { toError } from '#shared/errors';
import { translateFailure } from '../i18n/failures';

/** What the program says of a failure, without the line that carried it. */
export function wordsOf(reason: unknown): string {
  return toError(reason).message.replace(/^Error invoking remote method '[^']*': (?:\w*Error: )?/, '');
}

/** What the writer is told. */
export const messageOf = (reason: unknown) => translateFailure(wordsOf(reason));
