import type { TokenEstimate } from '#shared/records/chat';
import type { LlmMessage } from '#shared/records/generation';
import type { ProviderConnection, ProviderModel, ReasoningEffort } from '#shared/records/models';
import type { ConnectionSecrets } from '../connecting/secrets';
import type { CompletionOpts, TokenEstimateRequest } from '../generation';
import type { RunReport } from '../report';
import type { RunTools } from '../run-tools';
import type { RuntimeConfig } from '../runtime';

/** How the program speaks to one kind of service. Each client loads the library that it needs with its first use. */
export interface ModelClient {
  /** Ends when the service has said that its answer is finished, and fails in every other case. */
  generate(run: Run): Promise<void>;
  /** Counts with the model's own tokenizer. Nothing when that would mean to load the model. */
  countTokens?(
    runtime: RuntimeConfig,
    request: TokenEstimateRequest,
    signal: AbortSignal,
  ): Promise<TokenEstimate | undefined>;
  /** The models that can hold a conversation, in any order. */
  listModels(access: Access, signal: AbortSignal): Promise<ListedModel[]>;
}

/** What it takes to reach a service. */
export interface Access {
  connection: ProviderConnection;
  secrets: ConnectionSecrets;
}

/** What a service tells of a model. The program finds out the rest. */
export interface ListedModel extends Omit<ProviderModel, 'traits' | 'traitsDetectedAt'> {
  /** Other names that may tell what kind of model it is. */
  alsoKnownAs?: string[];
}

export interface Run {
  messages: LlmMessage[];
  runtime: RuntimeConfig;
  opts: RunOptions;
  tools: RunTools | null;
  isStreaming: boolean;
  report: RunReport;
}

export interface RunOptions
  extends Omit<CompletionOpts, 'abortSignal' | 'tools' | 'toolExecutionValidation' | 'reasoningEffort'> {
  /** One that the model offers; without it nothing is asked for. */
  reasoningEffort?: ReasoningEffort;
  signal: AbortSignal;
}
