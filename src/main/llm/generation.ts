import type { TokenEstimate } from '#shared/records/chat';
import type { LlmMessage, Refusal, TokenUsage, ToolChunk } from '#shared/records/generation';
import type { ModelConfig, ReasoningEffort } from '#shared/records/models';

/** Runs messages on a model of the writer's connections. */
export interface LlmService {
  /**
   * Ends when the run has ended. Everything that comes of it, a failure too, arrives through the callbacks. Without
   * a selection the first connection that can run decides.
   */
  generate(
    messages: LlmMessage[],
    callbacks: GenerationCallbacks,
    modelSelection?: ModelConfig | null,
    completionOpts?: CompletionOpts,
    options?: GenerateOptions,
  ): Promise<void>;

  /** Null without messages. Fails like a run when there is no model to ask; see `isMissingProviderConfigError`. */
  estimateTokens(request: TokenEstimateRequest): Promise<TokenEstimate | null>;
}

/** What a run tells its caller, in the order in which it happens. The last call is one of the last two. */
export interface GenerationCallbacks {
  onData: (piece: { text: string }) => void;
  onReasoning?: (piece: { text: string }) => void;
  /** True when the model begins to reason, false when its answer begins or the run ends. Never twice the same. */
  onThinking?: (isThinking: boolean) => void;
  onTool?: (event: ToolChunk) => void;
  onUsage?: (usage: TokenUsage) => void;
  onComplete: () => void;
  onError: (error: Error) => void;
}

export interface CompletionOpts {
  /** Null asks for the model's own default; without the field nothing is asked for. */
  reasoningEffort?: ReasoningEffort | null;
  abortSignal?: AbortSignal;
  /** False keeps the run's tools from the model. */
  tools?: boolean;
  toolChoice?: { type: 'none' | 'auto' | 'required' } | { type: 'tool'; name: string };
  /** Looks at each call before it runs, and answers why it must not. */
  toolExecutionValidation?: (call: ToolCallRequest) => Refusal | null | Promise<Refusal | null>;
  structuredOutput?: { name: string; structure: unknown };
  maxTokens?: number;
  temperature?: number;
  top_p?: number;
  top_k?: number;
  /** How much the model is to say. Only OpenAI knows it. */
  verbosity?: 'low' | 'medium' | 'high';
  /** Further fields of a request to OpenAI. They take the place of the program's own. */
  customOpts?: Record<string, unknown> & { reasoning?: object };
}

export interface GenerateOptions {
  /** The tools of this run alone. The first entry serves them; a run without one has no tools. */
  plugins?: ToolProvider[];
  /** The whole answer in one piece, whatever the connection prefers. */
  forceNonStreaming?: boolean;
}

/** Tools as a model sees them, and the one place where its calls arrive. */
export interface ToolProvider {
  getTools(): ToolSchema[] | Promise<ToolSchema[]>;
  /** What it throws is told to the model as the call's result, and the run goes on. */
  execute(context: object, call: ToolCallRequest): Promise<unknown>;
}

export interface ToolCallRequest {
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
  /** The parts of the messages that are also counted by themselves. */
  messageText?: string | null;
  attachmentText?: string | null;
  systemText?: string | null;
  toolText?: string | null;
}
