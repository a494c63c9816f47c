import type { ServerResponse } from 'node:http';

/** A question to a played model, whatever service it plays. */
export interface Asked {
  model: string;
  messages: { role: string; content: string }[];
  /** The names of the tools that it may call. */
  tools: string[];
}

export interface Answer {
  reasoning?: string;
  text?: string;
  calls?: { name: string; arguments: object }[];
  /** The service refuses in these words. */
  refusal?: { status: number; message: string };
}

export type Play = (asked: Asked) => Answer;

/**
 * The fault of every answer. After `FIRST_WORDS` it breaks off or becomes an error; or it never comes, is a
 * page for browsers, something that no model would say, or one line without end; or the service lists its models and knows nothing else.
 */
export type Fault = 'cut' | 'error' | 'silent' | 'web page' | 'nonsense' | 'endless line' | 'lists only';

/** Everything may be changed while the servers run. */
export interface Setting {
  play: Play;
  models: string[];
  fault: Fault | null;
  /** Milliseconds between two pieces of text. */
  pace: number;
  /** How much of a text every model can read. */
  contextLength: number;
  /** The abilities that Ollama names for its models. */
  abilities: string[];
}

export const FIRST_WORDS = 'Once';

const ERROR = { type: 'error', message: 'Too much to do.', error: { code: 503, message: 'Too much to do.' } };

/** Ends an answer after its first words, if that is what goes wrong. What was written still arrives. */
export function isSpoilt(response: ServerResponse, fault: Fault | null, written: string): boolean {
  if (!written.includes(FIRST_WORDS)) return false;
  if (fault === 'cut') response.socket?.end();
  if (fault === 'error') {
    const name = written.startsWith('event:') ? 'event: error\n' : '';
    const data = written.includes('data:') ? 'data: ' : '';
    response.end(`${name}${data}${JSON.stringify(ERROR)}\n\n`);
  }
  return fault === 'cut' || fault === 'error';
}

/** Text as a model writes it. */
export const inPieces = (text = '') => text.match(/.{1,4}/gs) ?? [];
