import { isTooDeep } from '#shared/documents/index';
import { toError } from '#shared/errors';
import { GOING_IN_CIRCLES, IncompleteAnswerError, parseJson, TOO_MANY_CALLS } from './errors/service-error';
import type { CompletionOpts, ToolProvider, ToolSchema } from './generation';
import { MAX_ANSWER_LENGTH, type RunReport } from './run-report';

/** How often a reply may make the same call with the same result, while nothing new happens in between. */
const MAX_SAME_RESULTS = 5;
/**
 * The same for calls whose results differ, and for those that differ only in a number, such as the ones that create sixty
 * chapters.
 */
const MAX_SIMILAR_CALLS = 100;
/**
 * The limit for all calls of a reply. A model may put the same scene into new words for ever, and local servers shorten the
 * conversation as often as it gets too long.
 */
const MAX_CALLS = 1000;

type Validation = NonNullable<CompletionOpts['toolExecutionValidation']>;

/** A tool call as the model wrote it. Many servers pass its parameters on as a text of JSON. */
export interface ToolCall {
  id: string;
  name: string;
  parameters: unknown;
}

interface ToolResult {
  text: string;
  isError: boolean;
}

/** Counts how often something comes again while nothing new comes in between. */
class Repetitions {
  private readonly seen = new Map<string, { known: number; times: number }>();

  add(name: string): number {
    const before = this.seen.get(name);
    const times = before?.known === this.seen.size ? before.times + 1 : 1;
    this.seen.set(name, { known: this.seen.size + (before ? 0 : 1), times });
    return times;
  }
}

/** The tools of one run. Calls run one after the other, and each is reported. */
export class RunTools {
  private count = 0;
  private readonly calls = new Repetitions();
  private readonly results = new Repetitions();

  private constructor(
    readonly schemas: ToolSchema[],
    private readonly provider: ToolProvider,
    private readonly report: RunReport,
    private readonly signal: AbortSignal,
    private readonly validate?: Validation,
  ) {}

  /** Null when the provider has no tools. */
  static async open(
    provider: ToolProvider,
    report: RunReport,
    signal: AbortSignal,
    validate?: Validation,
  ): Promise<RunTools | null> {
    const schemas = await provider.getTools();
    return schemas.length > 0 ? new RunTools(schemas, provider, report, signal, validate) : null;
  }

  /**
   * Runs a call and returns the text for the model, which is the reason when it failed. Throws when the run was
   * cancelled.
   */
  async call(call: ToolCall): Promise<ToolResult> {
    this.signal.throwIfAborted();
    const { id, name, parameters: written } = call;
    const parameters = typeof written === 'string' ? parseJson(written || '{}') : written;
    if (parameters === undefined) return this.fail(call, 'The arguments are no valid JSON.');
    if (isTooDeep(parameters))
      return this.fail({ id, name, parameters: null }, 'The parameters are nested too deeply.');
    // The length limit of an answer counts only parameters that are streamed.
    if (JSON.stringify(parameters ?? null).length > MAX_ANSWER_LENGTH)
      return this.fail({ id, name, parameters: null }, 'The parameters are too long.');
    const reason = await this.validate?.({ tool: name, parameters });
    if (reason) {
      this.report.tool({ type: 'tool_abort', name, params: parameters, reason });
      return this.answer({ id, name, parameters }, `Error: ${asText(reason.extra?.reason ?? reason)}`, true);
    }
    const event = { type: 'tool', id, name } as const;
    this.report.tool({
      ...event,
      state: 'running',
      call: { params: parameters, result: null },
      done: false,
    });
    let result: unknown;
    try {
      result = await this.provider.execute({}, { tool: name, parameters });
    } catch (error) {
      return this.fail({ id, name, parameters }, toError(error).message);
    }
    this.report.tool({ ...event, state: 'completed', call: { params: parameters, result }, done: true });
    return this.answer({ id, name, parameters }, asText(result));
  }

  /** Reports a failed call, and returns the reason for the model. */
  fail(call: ToolCall, reason: string): ToolResult {
    const { id, name, parameters: params } = call;
    const shown = { params, result: null };
    this.report.tool({ type: 'tool', id, name, state: 'error', status: reason, call: shown, done: true });
    return this.answer(call, `Error: ${reason}`, true);
  }

  /** Returns a result to the model, unless its calls get nowhere. Then the run ends. */
  private answer({ name, parameters }: ToolCall, text: string, isError = false): ToolResult {
    const call = JSON.stringify([name, parameters]);
    const isEndless =
      this.calls.add(call.replace(/\d+/g, '0')) > MAX_SIMILAR_CALLS ||
      this.results.add(call + text) > MAX_SAME_RESULTS;
    if (isEndless) this.report.end(new IncompleteAnswerError(GOING_IN_CIRCLES));
    if (++this.count > MAX_CALLS) this.report.end(new IncompleteAnswerError(TOO_MANY_CALLS));
    this.report.read(text);
    return { text, isError };
  }
}

function asText(result: unknown): string {
  return typeof result === 'string' ? result : (JSON.stringify(result) ?? '');
}
