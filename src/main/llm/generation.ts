import type { TokenEstimate } from '#shared/records/chat';
import type { LlmMessage, ReasoningChunk, Refusal, TokenUsage, ToolChunk } from '#shared/records/generation';
import type { ModelConfig, ReasoningEffort } from '#shared/records/models';

/** Sends messages to a model of the writer's connections. */
export interface LlmService {
  /**
   * Resolves when the run has ended. Its results and errors arrive through the callbacks. Without a selection the first
   * usable connection is taken.
   */
  generate(
    messages: LlmMessage[],
    callbacks: GenerationCallbacks,
    modelSelection?: ModelConfig | null,
    completionOpts?: CompletionOpts,
    options?: GenerateOptions,
  ): Promise<void>;

  /** Null without messages. Throws when no model is configured; see `isMissingProviderConfigError`. */
  estimateTokens(request: TokenEstimateRequest): Promise<TokenEstimate | null>;
}

/**
 * The events of a run. The last call is `onComplete` or `onError`. Only the result of a tool that was running when the
 * run was cancelled may follow.
 */
export interface GenerationCallbacks {
  onData: (piece: { text: string }) => void;
  onReasoning?: (piece: ReasoningChunk) => void;
  /**
   * True when reasoning begins, false when the answer begins or the run ends. Never called twice with the same value.
   */
  onThinking?: (isThinking: boolean) => void;
  onTool?: (event: ToolChunk) => void;
  onUsage?: (usage: TokenUsage) => void;
  onComplete: () => void;
  onError: (error: Error) => void;
}

export interface CompletionOpts {
  /** Null asks for the model's default effort. When the field is missing, the request names none. */
  reasoningEffort?: ReasoningEffort | null;
  abortSignal?: AbortSignal;
  /** False runs without tools. */
  tools?: boolean;
  toolChoice?: { type: 'none' | 'auto' | 'required' } | { type: 'tool'; name: string };
  /** Checks each tool call before it runs, and returns the reason to refuse it. */
  toolExecutionValidation?: (call: ToolCallRequest) => Refusal | null | Promise<Refusal | null>;
  structuredOutput?: { name: string; structure: unknown };
  maxTokens?: number;
  temperature?: number;
  top_p?: number;
  top_k?: number;
  /** The length of the answer. Only OpenAI supports it. */
  verbosity?: 'low' | 'medium' | 'high';
  /** Further fields of a request to OpenAI, which replace the program's own. */
  customOpts?: Record<string, unknown> & { reasoning?: object };
}

export interface GenerateOptions {
  /** The tools of this run. Only the first provider is used. */
  plugins?: ToolProvider[];
  /** Returns the answer in one piece, even if the connection streams. */
  forceNonStreaming?: boolean;
}

/** Describes the tools to the model and runs its calls. */
export interface ToolProvider {
  getTools(): ToolSchema[] | Promise<ToolSchema[]>;
  /** Errors go to the model as the result of the call, and the run goes on. */
  execute(context: object, call: ToolCallRequest): Promise<unknown>;
}

interface ToolCallRequest {
  tool: string;
  parameters: unknown;
}

export interface ToolSchema {
  type: 'function';
  function: { name: string; description?: string; parameters?: Record<string, unknown> };
}

export interface TokenEstimateRequest {
  messages: LlmMessage[];
  modelSelection?: ModelConfig | null;
  /** Parts of the messages that are also counted separately. */
  messageText?: string | null;
  attachmentText?: string | null;
  systemText?: string | null;
  toolText?: string | null;
}
