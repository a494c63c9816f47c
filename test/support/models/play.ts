import type { ServerResponse } from 'node:http';

/** A request to a simulated model, in the same form for all services. */
export interface Asked {
  model: string;
  messages: { role: string; content: string }[];
  /** The names of the available tools. */
  tools: string[];
}

export interface Answer {
  reasoning?: string;
  text?: string;
  calls?: { name: string; arguments: object }[];
  /** The reason why LM Studio cannot read a tool call that the model has written. */
  unreadableCall?: string;
  /** The reason that LM Studio gives for the end of the answer. */
  stopReason?: string;
  /** The error with which the service refuses the request. */
  refusal?: { status: number; message: string };
}

export type Play = (question: Asked) => Answer;

/**
 * The fault of every answer. 'cut' and 'error' end it after `FIRST_WORDS`, 'silent' sends nothing, 'web page',
 * 'nonsense' and 'endless line' send invalid data, 'lists only' answers only requests for the list of models, and
 * 'moved' forwards them to another address.
 */
export type Fault =
  'cut' | 'error' | 'silent' | 'web page' | 'nonsense' | 'endless line' | 'lists only' | 'moved';

/**
 * The order of messages in which each role is its first letter: one system message, then the writer and the model in
 * turn, with calls of tools and their results in between.
 */
const STRICT_ORDER = /^s?u(?:at+)*(?:au(?:at+)*)*$/;

/** The objection of a chat template that is as strict as any that was published. */
export function objectionTo(messages: Asked['messages'], { hasSystemRole }: Setting): string | undefined {
  const roles = messages.map(({ role }) => role);
  if (!hasSystemRole && roles.includes('system')) return 'System role not supported';
  if (STRICT_ORDER.test(roles.map(([letter]) => letter).join(''))) return undefined;
  return `Conversation roles must alternate user/assistant/user/assistant/... (${roles})`;
}

export function answerTo(question: Asked, setting: Setting): Answer {
  const message = objectionTo(question.messages, setting);
  return message ? { refusal: { status: 400, message } } : setting.play(question);
}

/** The behaviour of the simulated services. It can be changed while they run. */
export interface Setting {
  play: Play;
  models: string[];
  fault: Fault | null;
  /** The time between two pieces of text, in milliseconds. A change counts for running answers too. */
  pace: number;
  /** The context length of all models, in tokens. */
  contextLength: number;
  /** The largest context with which LM Studio can load a model, in tokens. */
  memory: number;
  /** The abilities of the models, as Ollama reports them. */
  abilities: string[];
  /** Whether the chat template of the models knows system messages. */
  hasSystemRole: boolean;
  /**
   * Whether servers of other makers answer in place of OpenAI's and Ollama's. The first keeps no responses to which a
   * request could refer, and sends the reasoning itself, not a summary. The second begins with an empty piece, and writes the
   * parameters of a call as text, null beside them, and no message beside its last numbers.
   */
  isCompatible: boolean;
}

const FIRST_WORDS = 'Once';

const ERROR = { type: 'error', message: 'Too much to do.', error: { code: 503, message: 'Too much to do.' } };

/**
 * Whether an answer has ended early: the client has disconnected, or the fault demands an end after the first words.
 * Text that was already written still arrives.
 */
export function endsEarly(response: ServerResponse, fault: Fault | null, written: string): boolean {
  if (response.destroyed) return true;
  if (!written.includes(FIRST_WORDS)) return false;
  if (fault === 'cut') response.socket?.end();
  if (fault === 'error') {
    const name = written.startsWith('event:') ? 'event: error\n' : '';
    const data = written.includes('data:') ? 'data: ' : '';
    response.end(`${name}${data}${JSON.stringify(ERROR)}\n\n`);
  }
  return fault === 'cut' || fault === 'error';
}

/** Splits a text into small pieces, like a model that streams it. */
export const inPieces = (text = '') => text.match(/.{1,4}/gs) ?? [];
