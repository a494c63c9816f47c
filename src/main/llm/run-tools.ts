import { isTooDeep } from '#shared/documents/index';
import { toError } from '#shared/errors';
import { providerDefinitions } from '#shared/models/providers';
import type { ProviderKey } from '#shared/records/models';
import { SelfExplanatoryError } from './errors/service-error';
import type { CompletionOpts, ToolProvider, ToolSchema } from './generation';
import { MAX_ANSWER_LENGTH, type RunReport } from './run-report';

/**
 * The most requests of one reply. A model that still calls tools then would hardly end by itself. The chains of OpenAI have
 * no limit.
 */
const MAX_ROUNDS: Record<ProviderKey, number> = {
  ollama: 8,
  lmstudio: 50,
  anthropic: 50,
  gemini: 50,
  openai: Number.POSITIVE_INFINITY,
};

type Validation = NonNullable<CompletionOpts['toolExecutionValidation']>;

/** A tool call as the model wrote it. */
export interface ToolCall {
  id: string;
  name: string;
  parameters: unknown;
}

/** The tools of one run. Calls run one after the other, and each is reported. */
export class RunTools {
  private rounds = 1;

  private constructor(
    private readonly service: ProviderKey,
    readonly schemas: ToolSchema[],
    private readonly provider: ToolProvider,
    private readonly report: RunReport,
    private readonly signal: AbortSignal,
    private readonly validate?: Validation,
  ) {}

  /** Null when the provider has no tools. */
  static async open(
    service: ProviderKey,
    provider: ToolProvider,
    report: RunReport,
    signal: AbortSignal,
    validate?: Validation,
  ): Promise<RunTools | null> {
    const schemas = await provider.getTools();
    return schemas.length > 0 ? new RunTools(service, schemas, provider, report, signal, validate) : null;
  }

  /** Called before each further request of a reply. Ends the run when there were too many. */
  beginRound() {
    const limit = MAX_ROUNDS[this.service];
    if (++this.rounds <= limit) return;
    const { displayName } = providerDefinitions[this.service];
    this.report.end(
      new SelfExplanatoryError(
        `${displayName} exceeded the maximum number of tool-calling turns: one reply has ${limit} rounds. What it has changed stands, and one undo takes it back.`,
      ),
    );
  }

  /**
   * Runs a call and returns the text for the model, which is the reason when it failed. Throws when the run was
   * cancelled.
   */
  async call({ id, name, parameters }: ToolCall): Promise<{ text: string; isError: boolean }> {
    this.signal.throwIfAborted();
    if (isTooDeep(parameters))
      return this.fail({ id, name, parameters: null }, 'The parameters are nested too deeply.');
    // The length limit of an answer counts only parameters that are streamed.
    if (JSON.stringify(parameters ?? null).length > MAX_ANSWER_LENGTH)
      return this.fail({ id, name, parameters: null }, 'The parameters are too long.');
    const reason = await this.validate?.({ tool: name, parameters });
    if (reason) {
      this.report.tool({ type: 'tool_abort', name, params: parameters, reason });
      return { text: `Error: ${asText(reason.extra?.reason ?? reason)}`, isError: true };
    }
    const event = { type: 'tool', id, name } as const;
    this.report.tool({
      ...event,
      state: 'running',
      call: { params: parameters, result: null },
      done: false,
    });
    try {
      const result = await this.provider.execute({}, { tool: name, parameters });
      this.report.tool({ ...event, state: 'completed', call: { params: parameters, result }, done: true });
      return { text: asText(result), isError: false };
    } catch (error) {
      return this.fail({ id, name, parameters }, toError(error).message);
    }
  }

  /** Reports a failed call, and returns the reason for the model. */
  fail({ id, name, parameters: params }: ToolCall, reason: string) {
    const call = { params, result: null };
    this.report.tool({ type: 'tool', id, name, state: 'error', status: reason, call, done: true });
    return { text: `Error: ${reason}`, isError: true };
  }
}

function asText(result: unknown): string {
  return typeof result === 'string' ? result : (JSON.stringify(result) ?? '');
}
