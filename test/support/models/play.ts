import type { ServerResponse } from 'node:http';

/** What a played model is asked, whatever service it plays. */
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

/** What goes wrong with every answer: it breaks off after `FIRST_WORDS`, it never comes, or it is a page for browsers. */
export type Fault = 'cut' | 'silent' | 'web page';

/** Everything may be changed while the servers run. */
export interface Setting {
  play: Play;
  models: string[];
  fault: Fault | null;
  /** Milliseconds between two pieces of text. */
  pace: number;
  /** How much of a text every model can read. */
  contextLength: number;
}

export const FIRST_WORDS = 'Once';

/** What was written still arrives. */
export const breakOff = (response: ServerResponse) => response.socket?.end();

/** Text as a model writes it. */
export const inPieces = (text = '') => text.match(/.{1,4}/gs) ?? [];
