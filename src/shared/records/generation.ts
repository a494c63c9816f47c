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
  messageId?: string;
}

/** What a page gives to a streamed request; the program calls them piece by piece, one of the last two at the end. */
export interface GenerationCallbacks<Result = void> {
  onData: (chunk: TextChunk) => void;
  onThinking?: (state: { isThinking: boolean }) => void;
  onReasoning?: (chunk: TextChunk) => void;
  onTool?: (event: { messageId: string; tool: ToolChunk }) => void;
  onUsage?: (event: { messageId: string; usage: TokenUsage }) => void;
  onComplete: (result: Result) => void;
  onError: (error: Error) => void;
}
