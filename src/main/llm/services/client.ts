import type { TokenEstimate } from '#shared/records/chat';
import type { LlmMessage } from '#shared/records/generation';
import type { ProviderConnection, ProviderModel, ReasoningEffort } from '#shared/records/models';
import type { ConnectionSecrets } from '../connecting/secrets';
import type { CompletionOpts, TokenEstimateRequest } from '../generation';
import type { RunReport } from '../run-report';
import type { RunTools } from '../run-tools';
import type { RuntimeConfig } from '../runtime-resolver';

/** The client for one kind of service. */
export interface ModelClient {
  /** Resolves when the service has marked its answer as finished, and throws in every other case. */
  generate(run: Run): Promise<void>;
  /** Counts tokens with the model's own tokenizer; undefined when the model would have to be loaded for it. */
  countTokens?(
    runtime: RuntimeConfig,
    request: TokenEstimateRequest,
    signal: AbortSignal,
  ): Promise<TokenEstimate | undefined>;
  /** The models that can chat, in any order. */
  listModels(access: Access, signal: AbortSignal): Promise<ListedModel[]>;
}

/** A connection with its decrypted secrets. */
export interface Access {
  connection: ProviderConnection;
  secrets: ConnectionSecrets;
  /** The settings as they were stored when the connection was read. They tell whether it has changed since. */
  sealed: Record<string, string>;
}

/** A model as the service lists it. Its traits are added later. */
export interface ListedModel extends Omit<ProviderModel, 'traits' | 'traitsDetectedAt'> {
  /** Further names from which the kind of model can be recognized. */
  alsoKnownAs?: string[];
}

export interface Run {
  messages: LlmMessage[];
  runtime: RuntimeConfig;
  opts: RunOptions;
  tools: RunTools | null;
  isStreaming: boolean;
  report: RunReport;
  /** Stores how the service has loaded the model. */
  storeLoaded: (changes: Partial<ProviderModel>) => void;
}

export interface RunOptions
  extends Omit<CompletionOpts, 'abortSignal' | 'tools' | 'toolExecutionValidation' | 'reasoningEffort'> {
  /** An effort that the model supports. When missing, the request names none. */
  reasoningEffort?: ReasoningEffort;
  signal: AbortSignal;
}
