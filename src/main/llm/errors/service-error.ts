import type { ConnectionSecrets } from '../connecting/secrets';
import { onOneLine, walk } from './texts';

const MAX_LENGTH = 400;

/** An error that the writer may read. Its text mostly comes from the service itself. */
export class ServiceError extends Error {
  override name = 'ServiceError';

  constructor(message: string, options?: ErrorOptions) {
    const line = onOneLine(message);
    super(line.length > MAX_LENGTH ? `${line.slice(0, MAX_LENGTH)}…` : line, options);
  }
}

/** Messages for faults that the clients detect themselves. */
export const NOT_A_MODEL_SERVER = 'A web page answers there, and no model. Check the address.';
export const forwardsTo = (address: string) =>
  `The address forwards to ${address}. If that is the server of your models, enter it instead.`;
export const CONNECTION_LOST = 'The connection broke off before the answer was complete.';
export const UNKNOWN_FORMAT = 'The answer has a form that no such service uses. Check the address.';
export const ANSWER_TOO_LONG = 'The answer is longer than that of any model. Check the address.';
const INVALID_CERTIFICATE = 'The certificate of the server is not valid:';
export const NOTHING_WRITTEN = 'The model has written nothing. Try again, or choose another model.';
export const GOING_IN_CIRCLES =
  'The model made the same calls again and again, so its reply was ended. What it has changed stands, and one undo takes it back.';
export const TOO_MANY_CALLS =
  'The model has called tools a thousand times, so its reply was ended. What it has changed stands. Retry goes on from there.';
export const ANSWER_TRUNCATED = 'The answer was cut off at the limit of the model.';
export const requestTooLong = (tokens: string) => `The request has ${tokens} tokens, which is too many.`;
export const loadedWith = (contextLength: string | number) =>
  `LM Studio has loaded the model with a context length of ${contextLength}. Load it there again with a larger one.`;

/** The error for a stream that ended early. Without any event it was no answer of a model at all. */
export const incompleteStream = (hasBegun: boolean) =>
  new ServiceError(hasBegun ? CONNECTION_LOST : UNKNOWN_FORMAT);

/** An error whose message is complete: the general advice "check the provider" is not added. */
export class SelfExplanatoryError extends ServiceError {}

/** The service works, but it cut off or withheld the answer. */
export class IncompleteAnswerError extends SelfExplanatoryError {}

/** Errors of the services' libraries when the response is no valid stream. */
const INVALID_STREAM = /incomplete json segment|without sending any chunks/i;

type Coded = { code?: unknown } | null | undefined;
/** The codes with which Node refuses the certificate of a server. */
const CERTIFICATE = /(?:^|_)CERT(?:_|$)|_LEAF_SIGNATURE$/;

/** Converts an error of a service's library to the service's own message. Other errors stay as they are. */
export function toServiceError(error: unknown): unknown {
  const refused = [...walk(error)].find((value) => CERTIFICATE.test(String((value as Coded)?.code)));
  if (refused) return new SelfExplanatoryError(`${INVALID_CERTIFICATE} ${(refused as Error).message}`);
  const { status, error: body, message } = (error ?? {}) as Record<string, unknown>;
  if (INVALID_STREAM.test(String(message))) return new ServiceError(UNKNOWN_FORMAT);
  if (status === undefined && !body) return error;
  return new ServiceError(errorTextOf(body ?? message) ?? `HTTP ${status}`);
}

/** The message in an error response, whatever its format. */
export function errorTextOf(answer: unknown): string | undefined {
  if (typeof answer === 'string') {
    const text = answer.trim();
    // A web page is no message. Some libraries put the HTTP status before the body.
    if (/^(?:\d{3}\s+)?</.test(text)) return undefined;
    const parsed = parseJson(text) ?? parseJson(text.replace(/^[^{]*/, ''));
    return parsed === undefined ? text || undefined : errorTextOf(parsed);
  }
  if (typeof answer !== 'object' || answer === null) return undefined;
  const { message, error } = answer as { message?: unknown; error?: unknown };
  return typeof message === 'string' && message ? message : errorTextOf(error);
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** Replaces secrets in a text, and the partly masked keys that some services quote. */
export function redactSecrets(text: string, { apiKey, credentials, query }: ConnectionSecrets): string {
  // A short value in an address, such as a version, is no key.
  const inAddress = [...new URLSearchParams(query).values()].filter(({ length }) => length > 7);
  const keys = [apiKey, credentials, query, ...inAddress];
  // Local servers often have a word like "none" as key. It is replaced only where it is a whole word.
  const patternFor = (key: string) => (/^\w{1,7}$/.test(key) ? new RegExp(`\\b${key}\\b`, 'g') : key);
  const withoutKeys = keys.reduce<string>(
    (rest, key) => (key ? rest.replaceAll(patternFor(key), '•••') : rest),
    text,
  );
  return withoutKeys.replace(/[\w-]*\*{2,}[\w*-]*/g, '•••');
}
