import { onOneLine } from './texts';

const LONGEST = 400;

/** Why there is no answer, in words that the writer may read: mostly the service's own. */
export class ServiceFault extends Error {
  override name = 'ServiceFault';

  constructor(words: string, options?: ErrorOptions) {
    const line = onOneLine(words);
    super(line.length > LONGEST ? `${line.slice(0, LONGEST)}…` : line, options);
  }
}

/** What the clients find out by themselves, in the same words for every service. */
export const NO_SERVICE = 'A web page answers there, and no model. Check the address.';
export const BROKEN_OFF = 'The connection broke off before the answer was complete.';
export const STRANGE = 'The answer has a form that no such service uses. Check the address.';
export const TOO_LONG = 'The answer is longer than that of any model. Check the address.';
/** An answer that has no end. One that has no beginning either was none. */
export const endless = (hasBegun: boolean) => new ServiceFault(hasBegun ? BROKEN_OFF : STRANGE);
export const CUT_OFF = 'The answer was cut off at the limit of the model.';

/** Its words are all that there is to say: they tell what to do, and there is nothing else to check. */
export class ExplainedFault extends ServiceFault {}

/** The service works, and has cut off its answer or withheld it. */
export class UnfinishedAnswer extends ExplainedFault {}

/** What the libraries say of a stream that is none. */
const NO_ANSWER = /incomplete json segment|without sending any chunks/i;

/** An error answer as the services' libraries report it, in the words of the service; other errors as they are. */
export function faultOf(error: unknown): unknown {
  const { status, error: body, message } = (error ?? {}) as Record<string, unknown>;
  if (NO_ANSWER.test(String(message))) return new ServiceFault(STRANGE);
  if (status === undefined && !body) return error;
  return new ServiceFault(errorTextOf(body ?? message) ?? `HTTP ${status}`);
}

/** What an answer says that is an error, in whatever form the service gives it. */
export function errorTextOf(answer: unknown): string | undefined {
  if (typeof answer === 'string') {
    const text = answer.trim();
    // Some libraries put the status before it.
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

/** A text without the key that opened the service, and without the half of it that some services quote. */
export function withoutKeys(text: string, keys: (string | undefined)[]): string {
  // A server of the writer's own often gets a word like "none" for a key: inside other words it is not the key.
  const sought = (key: string) => (/^\w{1,7}$/.test(key) ? new RegExp(`\\b${key}\\b`, 'g') : key);
  const whole = keys.reduce<string>((rest, key) => (key ? rest.replaceAll(sought(key), '•••') : rest), text);
  return whole.replace(/[\w-]*\*{2,}[\w*-]*/g, '•••');
}
