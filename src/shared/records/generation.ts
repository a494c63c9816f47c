import type { ChatToolInvocationStatus } from './chat';

/** One message of a conversation with a model. */
export interface LlmMessage {
  role: 'system' | 'user' | 'assistant';
  content: string;
}

/** The size of a run, as far as it is known. */
export interface TokenUsage {
  promptTokens?: number;
  predictedTokens?: number;
  totalTokens?: number;
  contextLength?: number;
  tokensPerSecond?: number;
  stopReason?: string;
  /** True when the prompt was longer than the model's context, so that the service has left out a part of it. */
  isPromptCut?: boolean;
}

/** The progress of a tool call. */
export type ToolChunk =
  | {
      type: 'tool';
      id: string;
      name: string;
      state: ChatToolInvocationStatus;
      /** The text to show: the current action, or the error. */
      status?: string;
      /** The call's data, which are missing while the model is still writing it. */
      call?: { params: unknown; result: unknown };
      done: boolean;
    }
  | {
      /** A call that was refused before it ran. */
      type: 'tool_abort';
      name: string;
      params: unknown;
      reason?: Refusal;
    };

/** The reason for refusing a tool call. */
export interface Refusal {
  extra?: { reason?: unknown };
}

/** A piece of streamed text. */
export interface TextChunk {
  text: string;
}

export interface ReasoningChunk extends TextChunk {
  /** True when the answer ends in this text, which was only then recognized as reasoning. It leaves the answer. */
  wasAnswer?: boolean;
}

/** The pieces of a stream that writes into the manuscript. */
export interface TextPieces {
  data: TextChunk;
  thinking: { isThinking: boolean };
  reasoning: ReasoningChunk;
  complete: undefined;
  error: Error;
}

type OfMessage = { messageId: string };

/** The pieces of an answer in a chat. */
export interface AnswerPieces {
  data: TextChunk & OfMessage;
  thinking: { isThinking: boolean };
  reasoning: ReasoningChunk & OfMessage;
  tool: { tool: ToolChunk } & OfMessage;
  usage: { usage: TokenUsage } & OfMessage;
  complete: OfMessage;
  error: Error;
}
