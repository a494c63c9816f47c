import type { ChatToolInvocationStatus } from './chat';

/** One turn of what a model is given to read. */
export interface LlmMessage {
  role: 'system' | 'user' | 'assistant';
  content: string;
}

/** What is known so far of a run's size. */
export interface TokenUsage {
  promptTokens?: number;
  predictedTokens?: number;
  totalTokens?: number;
  contextLength?: number;
  tokensPerSecond?: number;
  stopReason?: string;
}

/** How the call of one tool goes on. */
export type ToolChunk =
  | {
      type: 'tool';
      id: string;
      name: string;
      state: ChatToolInvocationStatus;
      /** What to show of it: what it does, or why it failed. */
      status?: string;
      /** Absent while the model still writes the call. */
      call?: { params: unknown; result: unknown };
      done: boolean;
    }
  | {
      /** The call was refused before it ran. */
      type: 'tool_abort';
      name: string;
      params: unknown;
      reason?: Refusal;
    };

/** Why a tool must not be called. */
export interface Refusal {
  extra?: { reason?: unknown };
}

/** One piece of text as a model writes it. */
export interface TextChunk {
  text: string;
}

/** What a page hears of a model that writes into the manuscript. */
export interface TextPieces {
  data: TextChunk;
  thinking: { isThinking: boolean };
  reasoning: TextChunk;
  complete: undefined;
  error: Error;
}

type OfMessage = { messageId: string };

/** What a page hears of an answer in a chat. */
export interface AnswerPieces {
  data: TextChunk & OfMessage;
  thinking: { isThinking: boolean };
  reasoning: TextChunk & OfMessage;
  tool: { tool: ToolChunk } & OfMessage;
  usage: { usage: TokenUsage } & OfMessage;
  complete: OfMessage;
  error: Error;
}
