import { toError } from '#shared/errors';
import { BROKEN_OFF, NO_SERVICE, ServiceFault, STRANGE } from '../../errors/fault';
import { cleanLmStudioRawError } from '../../errors/lm-studio';
import { collectErrorProperty } from '../../errors/texts';

const GONE =
  /cannot find a model|no loaded model|already been unloaded|has been unloaded|instance reference/i;

/** The model was there a moment ago. */
export const isUnloaded = (error: unknown) => /unloaded|instance reference/i.test(toError(error).message);

/** What LM Studio itself has said, without the lists and the advice for programmers that its client adds. */
export function lmStudioFault(error: unknown): unknown {
  const { message } = toError(error);
  if (error instanceof ServiceFault || /timeout/i.test(message)) return error;
  // What the network says, in the words in which every other client reports it.
  if (error instanceof Error && 'syscall' in error) return new TypeError('fetch failed', { cause: error });
  if (/unexpected server response/i.test(message)) return new ServiceFault(NO_SERVICE);
  if (/authenticat/i.test(message)) return new ServiceFault(STRANGE);
  if (/websocket connection closed/i.test(message)) return new ServiceFault(BROKEN_OFF);
  const [raw = message] = collectErrorProperty(error, 'lmstudioRawError');
  const [said = ''] = raw.split(/ - caused by|\n\s*(?:here are your|loaded models|run\s*$)/im);
  const words = cleanLmStudioRawError(said);
  if (!words) return error;
  return new ServiceFault(GONE.test(words) ? `Model not found: ${words}` : words, { cause: error });
}
