import { toError } from '#shared/errors';
import { cleanLmStudioRawError } from '../../errors/lm-studio';
import {
  ANSWER_TOO_LONG,
  CONNECTION_LOST,
  IncompleteAnswerError,
  loadedWith,
  NOT_A_MODEL_SERVER,
  requestTooLong,
  ServiceError,
  UNKNOWN_FORMAT,
} from '../../errors/service-error';
import { collectErrorProperty } from '../../errors/texts';

const MODEL_MISSING =
  /cannot find a model|no loaded model|already been unloaded|has been unloaded|instance reference/i;

/** The two forms in which LM Studio says that a request has more tokens than the context of the loaded model. */
const CONTEXT_EXCEEDED = /(?:keep the first|n_keep:)\s*(\d+)\D+(\d+)/;

/** Whether the model was unloaded after the request had begun. */
export const isUnloaded = (error: unknown) => /unloaded|instance reference/i.test(toError(error).message);

/**
 * Converts an error of LM Studio's client to the server's own message, without the lists and advice that the client
 * adds.
 */
export function toLmStudioError(error: unknown): unknown {
  const { message } = toError(error);
  const [raw = message] = collectErrorProperty(error, 'lmstudioRawError');
  const [, tokens, contextLength] = CONTEXT_EXCEEDED.exec(raw) ?? [];
  if (tokens && contextLength)
    return new IncompleteAnswerError(`${requestTooLong(tokens)} ${loadedWith(contextLength)}`);
  if (error instanceof ServiceError || /timeout/i.test(message)) return error;
  // Network errors get the same form as in all other clients.
  if (error instanceof Error && 'syscall' in error) return new TypeError('fetch failed', { cause: error });
  if (/unexpected server response/i.test(message)) return new ServiceError(NOT_A_MODEL_SERVER);
  // Another kind of server accepts the socket, but does not understand how the client introduces itself.
  if (/authenticat/i.test(message)) return new ServiceError(UNKNOWN_FORMAT);
  if (/max payload size exceeded/i.test(message)) return new ServiceError(ANSWER_TOO_LONG);
  if (/websocket connection closed/i.test(message)) return new ServiceError(CONNECTION_LOST);
  const [serverMessage = ''] = raw.split(/ - caused by|\n\s*(?:here are your|loaded models|run\s*$)/im);
  const reason = cleanLmStudioRawError(serverMessage);
  if (!reason) return error;
  return new ServiceError(MODEL_MISSING.test(reason) ? `Model not found: ${reason}` : reason, {
    cause: error,
  });
}
