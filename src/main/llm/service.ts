/*
 * Runs chat generations and token estimates against the model server that a connection points to.
 * Both resolve a runtime first, meaning connection, model, traits and secrets, and both pass their
 * messages through `send`, which puts them in an accepted order and can repeat a request without
 * its system message. `generate` lets `run` do the work while it watches for a cancellation, a
 * closed connection and a failed callback, then reports one outcome. The outcome also becomes the
 * connection's stored status, unless the run was cancelled or its connection closed.
 */
import { toError } from '#shared/errors';
import { chooseReasoningEffort, resolveReasoningOptions } from '#shared/models/reasoning';
import { addressOf } from '#shared/models/settings';
import type { TokenEstimate } from '#shared/records/chat';
import type { LlmMessage } from '#shared/records/generation';
import type { ModelConfig } from '#shared/records/models';
import { logger } from '../storage/logging';
import type { LlmProvidersModel } from './connections';
import { resolveContextLength } from './context-length';
import { toUserFacingError } from './errors/messages';
import { IncompleteAnswerError, redactSecrets } from './errors/service-error';
import { collectErrorTexts } from './errors/texts';
import type {
  CompletionOpts,
  GenerateOptions,
  GenerationCallbacks,
  LlmService,
  TokenEstimateRequest,
} from './generation';
import { connectionGone } from './missing-settings';
import { alternateRoles, isAboutRoles, NO_SYSTEM_ROLE } from './roles';
import { RunReport } from './run-report';
import { RunTools } from './run-tools';
import { type RuntimeConfig, RuntimeResolver } from './runtime-resolver';
import type { RunOptions } from './services/client';
import { clientFor } from './services/clients';
import { rejectOnAbort } from './services/reject-on-abort';
import type { ModelAvailabilityModel, ModelOverridesModel } from './stored-models';
import { estimateByLength } from './token-estimate';

const log = logger.child('LLM_SERVICE');

/** The time limit for a model to count tokens. After it, they are estimated. */
const COUNT_TIMEOUT_MS = 5000;

const cancelledError = () => new DOMException('Chat generation aborted.', 'AbortError');
/** Whether the run was cancelled. A timeout also aborts the signal, but counts as a failure. */
const isCancelled = (signal?: AbortSignal) => signal?.aborted && signal.reason?.name !== 'TimeoutError';

type Status = 'connected' | 'error';

/** The service for the writer's connections. */
export function createLlmService(
  providersModel: LlmProvidersModel,
  modelOverridesModel: ModelOverridesModel,
  modelAvailabilityModel: ModelAvailabilityModel,
  hasUnsentChanges = () => false,
): LlmService {
  const runtimes = new RuntimeResolver(providersModel, modelOverridesModel, modelAvailabilityModel);
  return new ConnectedLlmService(providersModel, runtimes, hasUnsentChanges);
}

/** Sends messages to the servers and services that the writer has connected. */
class ConnectedLlmService implements LlmService {
  constructor(
    private readonly connections: LlmProvidersModel,
    private readonly runtimes: RuntimeResolver,
    private readonly hasUnsentChanges: () => boolean,
  ) {}

  async generate(
    messages: LlmMessage[],
    callbacks: GenerationCallbacks,
    modelSelection?: ModelConfig | null,
    completionOpts: CompletionOpts = {},
    options: GenerateOptions = {},
  ): Promise<void> {
    const controller = new AbortController();
    const { abortSignal } = completionOpts;
    // Two sources can stop a run: the caller's signal and this controller. They stay separate
    // variables so that the catch block below can tell a cancellation from a closed connection.
    const signal = abortSignal ? AbortSignal.any([abortSignal, controller.signal]) : controller.signal;
    const stopped = rejectOnAbort(signal);
    let runtime: RuntimeConfig;
    try {
      // Resolving takes no signal, so the race is what lets a cancellation end the wait. No report
      // exists yet at this point, so a failure goes straight to `onError`, and no status is
      // stored.
      runtime = await Promise.race([this.runtimes.resolve(modelSelection), stopped]);
    } catch (error) {
      log.warn('No model could be chosen for a generation.', toError(error));
      return callbacks.onError(isCancelled(abortSignal) ? cancelledError() : toError(error));
    }
    // The method is handed over as a plain function, so it needs its `this` bound. Binding the
    // runtime as well leaves just the detected traits for the report to pass.
    const onDetectedTraits = this.runtimes.registerDetectedTraits.bind(this.runtimes, runtime);
    const report = new RunReport(callbacks, runtime.traits, onDetectedTraits, signal);
    // Possible only now, since the connection's id comes from the resolved runtime. The error
    // given to `abort` becomes the signal's reason, which the catch block passes on unchanged.
    const stopWatching = this.connections.closed.subscribe(
      (id) => id === runtime.connection.id && controller.abort(connectionGone()),
    );
    try {
      const answered = this.run(messages, runtime, report, { ...completionOpts, signal }, options);
      // The first promise to settle decides. If an abort or a failed callback wins, `answered`
      // goes on until it notices the signal, and its late rejection is already handled by the
      // race.
      await Promise.race([answered, report.callbackFailed, stopped]);
      report.complete();
      this.storeStatus(runtime, 'connected');
    } catch (error) {
      // The order of these checks matters. A cancellation and a closed connection return before
      // the status is stored, because neither says anything about the server. A timeout passes
      // both checks and is stored as 'error'. An incomplete answer still proves that the service
      // replied, so it counts as 'connected'.
      if (isCancelled(abortSignal)) return report.fail(cancelledError());
      // The abort in the finally block has not happened yet, so here the controller can only have
      // been aborted by the listener for closed connections.
      if (controller.signal.aborted) return report.fail(controller.signal.reason);
      this.storeStatus(runtime, error instanceof IncompleteAnswerError ? 'connected' : 'error');
      report.fail(this.normalizeError(error, runtime));
    } finally {
      stopWatching();
      // After a failed callback, the service may still be writing.
      controller.abort();
    }
  }

  /**
   * Resolves to null for an empty list. Otherwise the model's own count is used where there is
   * one, and an estimate by length where there is none, where counting fails or where it takes too
   * long. A failure to resolve the runtime is not caught here and reaches the caller.
   */
  async estimateTokens(request: TokenEstimateRequest): Promise<TokenEstimate | null> {
    if (request.messages.length === 0) return null;
    const runtime = await this.runtimes.resolve(request.modelSelection);
    const { connection, modelId, traits } = runtime;
    // Basis for the estimate by length, so it should match what would be sent. The tool text is
    // dropped only for a model known to lack tools; with an undefined trait it stays.
    const countedRequest = {
      ...request,
      messages: alternateRoles(request.messages, traits),
      ...(traits.supportsTools === false && { toolText: null }),
    };
    // Only LM Studio counts tokens. The other clients are not loaded for this. It gets no text in which the writer may
    // just have hidden something.
    const hasQuestion = request.messages.some(({ role, content }) => role === 'user' && content.trim());
    const mayCount = connection.providerKey === 'lmstudio' && hasQuestion && !this.hasUnsentChanges();
    const counter = mayCount ? await clientFor('lmstudio') : null;
    // The clock starts after the client has been loaded, so a slow first import does not use up
    // the five seconds.
    const signal = AbortSignal.timeout(COUNT_TIMEOUT_MS);
    // Without a counter this is no promise but an empty value, and the race below settles with it
    // at once. `send` gets the original messages, since it orders them itself and may have to
    // order them anew without a system message.
    const counting =
      counter?.countTokens &&
      this.send(request.messages, runtime, (messages) =>
        counter.countTokens!(runtime, { ...countedRequest, messages }, signal),
      );
    // The handler returns nothing, so a failure, a timeout and a missing count all reach the `??`
    // below as an empty value.
    const counted = await Promise.race([counting, rejectOnAbort(signal)]).catch((error) => {
      log.warn('Failed to estimate tokens with the model; using heuristic.', {
        modelId,
        error: toError(error).message,
      });
    });
    return {
      ...(counted ?? estimateByLength(countedRequest)),
      ...(await resolveContextLength(runtime, this.connections)),
      providerKey: connection.providerKey,
      modelId,
    };
  }

  /**
   * Prepares the options, the client and the tools, then sends. Errors are left to the catch block
   * in `generate`. `abortSignal` is taken out of the options because `signal` already includes it.
   */
  private async run(
    messages: LlmMessage[],
    runtime: RuntimeConfig,
    report: RunReport,
    {
      abortSignal: _,
      tools: wantsTools = true,
      toolExecutionValidation,
      reasoningEffort,
      signal,
      ...opts
    }: CompletionOpts & { signal: AbortSignal },
    { plugins = [], forceNonStreaming }: GenerateOptions,
  ) {
    const { connection, modelId, modelSummary, traits } = runtime;
    const capability = resolveReasoningOptions({ capabilities: modelSummary?.capabilities, traits });
    // Without a requested effort this is null, and the option is left out of the request. That
    // differs from 'off', which is passed on and marks the report.
    const effort = reasoningEffort === undefined ? null : chooseReasoningEffort(capability, reasoningEffort);
    const runOptions: RunOptions = { ...opts, signal, ...(effort && { reasoningEffort: effort }) };
    report.isReasoningOff = effort === 'off';
    const isStreaming = !forceNonStreaming && connection.enableStreaming;
    const origin = { connectionId: connection.id, provider: connection.providerKey, model: modelId };
    // This entry holds counts and settings only. The text of the messages goes to the trace level
    // below.
    log.info('Starting AI generation.', {
      ...origin,
      streaming: isStreaming,
      requestedReasoning: reasoningEffort ?? null,
      resolvedReasoning: effort,
      messageCount: messages.length,
      totalChars: messages.reduce((sum, { content }) => sum + content.length, 0),
    });
    const client = await clientFor(connection.providerKey);
    // Only the first plugin is used. Tools are withheld when the trait is explicitly false; a
    // model whose support is unknown still gets them.
    const [plugin] = wantsTools && traits.supportsTools !== false ? plugins : [];
    const tools = plugin ? await RunTools.open(plugin, report, signal, toolExecutionValidation) : null;
    // Tags in the model's own answers are no quotes: older versions stored its reasoning with them.
    for (const { role, content } of messages) if (role !== 'assistant') report.read(content);
    const generate = (ordered: LlmMessage[]) => {
      log.trace('Outbound LLM messages.', { ...origin, messages: ordered });
      return client.generate({
        messages: ordered,
        runtime,
        opts: runOptions,
        tools,
        isStreaming,
        report,
        storeLoaded: (changes) => this.connections.updateLoadedModel(connection.id, modelId, changes),
      });
    };
    // Once the report has begun, a repeated request would add a second answer to the first, so the
    // original error is thrown instead.
    await this.send(messages, runtime, generate, () => !report.hasBegun);
  }

  /**
   * Sends messages in the order that the model accepts. If it refuses the system message, it gets the request once more
   * without one, and all later ones too.
   */
  private async send<Answer>(
    messages: LlmMessage[],
    runtime: RuntimeConfig,
    request: (ordered: LlmMessage[]) => Promise<Answer>,
    mayRepeat = () => true,
  ): Promise<Answer> {
    const ordered = alternateRoles(messages, runtime.traits);
    try {
      return await request(ordered);
    } catch (error) {
      // A repeat makes sense only if a system message was really sent first and the error is about
      // roles. Other errors pass through unchanged.
      if (ordered[0]!.role !== 'system' || !isAboutRoles(error) || !mayRepeat()) throw error;
      const answer = await request(alternateRoles(messages, NO_SYSTEM_ROLE));
      // Registered only after the second request has succeeded. If that fails too, its error is
      // thrown and nothing is concluded about the model.
      this.runtimes.registerDetectedTraits(runtime, NO_SYSTEM_ROLE);
      return answer;
    }
  }

  /**
   * Logs the failure and returns the error to show to the writer.
   */
  private normalizeError(error: unknown, { connection, modelId, secrets }: RuntimeConfig) {
    const { id, providerKey } = connection;
    const endpoint = addressOf(connection);
    const origin = { providerConnectionId: id, providerKey, modelId, ...(endpoint && { endpoint }) };
    const readable = toUserFacingError({ error, secrets, ...origin });
    log.error('Error during LLM generation.', {
      ...origin,
      kind: readable.kind,
      userFacingMessage: readable.message,
    });
    // A service may quote a key in its error text, so the secrets are removed before anything is
    // logged.
    const texts = collectErrorTexts(error).map((text) => redactSecrets(text, secrets));
    log.trace('What the service has said.', { texts });
    return readable;
  }

  /** Stores the connection's status after a run. */
  private storeStatus(runtime: RuntimeConfig, lastStatus: Status) {
    // Must not throw: `generate` calls this after `complete`, where an exception would report a
    // finished answer as failed.
    try {
      this.connections.storeOutcome(runtime, { lastStatus });
    } catch (error) {
      // The writer may have deleted the connection meanwhile.
      const { id } = runtime.connection;
      log.warn('Failed to persist provider runtime status.', { providerId: id, status: lastStatus, error });
    }
  }
}
