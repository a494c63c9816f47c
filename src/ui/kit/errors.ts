import { toError } from '#shared/errors';
import { translateFailure } from '../i18n/failures';

/** The message of an error, without the prefix that the bridge adds. */
export function rawMessageOf(reason: unknown): string {
  return toError(reason).message.replace(/^Error invoking remote method '[^']*': (?:\w*Error: )?/, '');
}

export const messageOf = (reason: unknown) => translateFailure(rawMessageOf(reason));
