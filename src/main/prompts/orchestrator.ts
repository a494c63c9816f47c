import type { z } from 'zod';
import { toError } from '#shared/errors';
import { isJsonObject } from '#shared/json-object';
import {
  DialogueLineRequest,
  type PromptRenderResult,
  ProseGenerationRequest,
  SceneSummaryRequest,
  type SceneSummaryResult,
  TextEnhancementRequest,
} from '#shared/records/ai-requests';
import type { TokenEstimate } from '#shared/records/chat';
import type { LlmMessage } from '#shared/records/generation';
import type { ModelConfig, ReasoningEffort } from '#shared/records/models';
import type { Prompt } from '#shared/records/prompts';
import type { GenerationCallbacks, LlmService } from '../llm/generation';
import { isMissingProviderConfigError } from '../llm/missing-settings';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { ContextDataLoader, type PromptContext } from './context';
import type { PromptsModel } from './prompts';
import { TamberPromptService } from './render';

const log = logger.child('AI_ORCHESTRATOR');

/** Thrown when a prompt includes components that do not exist. */
class PromptComponentNotFoundError extends Error {
  override name = 'PromptComponentNotFoundError';

  constructor(readonly componentNames: string[]) {
    const names = componentNames.map((name) => `"${name}"`).join(', ');
    super(`Prompt component${componentNames.length === 1 ? ` ${names} was` : `s ${names} were`} not found.`);
  }
}

/** The fields that all requests have. */
interface AnyRequest {
  promptId: string;
  inputValues?: Record<string, unknown>;
  model?: ModelConfig | null;
  reasoningEffort?: ReasoningEffort;
}

/** The time limit for a summary. Most are automatic, so that nobody notices when a service never answers. */
const SUMMARY_TIMEOUT_MS = 15 * 60_000;

/** A kind of text that is streamed to the page, such as prose or a rewrite. */
interface StreamedText<Request extends AnyRequest> {
  subject: string;
  /** The end of the error message "Configure a provider and try again before …". */
  action: string;
  request: z.ZodType<Request>;
  find: (request: Request, prompt: Prompt) => PromptContext;
  check?: (prompt: Prompt) => void;
}

interface RunOptions {
  abortSignal?: AbortSignal;
}

/** Runs every request of the manuscript to a model: reads its context, renders the prompt, and streams the answer. */
export class AiOrchestrator {
  private readonly contexts: ContextDataLoader;
  private readonly renderer: TamberPromptService;

  constructor(
    db: Database,
    private readonly prompts: Pick<PromptsModel, 'getOne'>,
    private readonly llm: LlmService,
    /** Stores what the writer has done, before a prompt reads it. */
    private readonly savePages: () => Promise<void>,
  ) {
    this.contexts = new ContextDataLoader(db);
    this.renderer = new TamberPromptService(db);
  }

  readonly generateProse = this.streaming({
    subject: 'prose generation',
    action: 'generating',
    request: ProseGenerationRequest,
    find: (request) => this.contexts.fetchContext(request),
  });

  readonly generateTextEnhancement = this.streaming({
    subject: 'text enhancement',
    action: 'rewriting',
    request: TextEnhancementRequest,
    find: (request, { nsfw }) => this.contexts.fetchTextEnhancementContext(request, nsfw),
  });

  readonly generateDialogueLine = this.streaming({
    subject: 'dialogue line',
    action: 'adding dialogue',
    request: DialogueLineRequest,
    find: (request) => this.contexts.fetchDialogueLineContext(request),
    check: ({ type }) => {
      if (type !== 'dialogue_line') throw new Error('Selected prompt is not a dialogue-line prompt.');
    },
  });

  /** Returns the complete summary, which the page then stores. */
  async generateSceneSummary(
    payload: unknown,
    { abortSignal = new AbortController().signal }: RunOptions = {},
  ): Promise<SceneSummaryResult> {
    log.info('Received scene summary generation request.');
    const request = SceneSummaryRequest.parse(normalizeModelField(payload));
    await this.savePages();
    const context = this.contexts.fetchSceneSummaryContext(request);
    const prompt = this.findPrompt(request);
    const messages = await this.renderOrThrow(prompt, context, request);
    const pieces: string[] = [];
    await new Promise<void>((onComplete, onError) => {
      const callbacks: GenerationCallbacks = {
        onData: ({ text }) => pieces.push(text),
        onReasoning: ({ wasAnswer }) => wasAnswer && pieces.splice(0),
        onComplete,
        onError,
      };
      const signal = AbortSignal.any([AbortSignal.timeout(SUMMARY_TIMEOUT_MS), abortSignal]);
      this.run(messages, prompt, request, callbacks, { abortSignal: signal });
    });
    return { summary: pieces.join('').trim() };
  }

  /** The messages that would be sent, and the problems in them. */
  async previewPrompt(payload: unknown): Promise<PromptRenderResult> {
    await this.savePages();
    const { context, prompt, request } = this.findProse(payload);
    const options = { validate: true };
    const rendered = await this.renderer.render(prompt, context, request.inputValues, options);
    const { messages, missingComponents, warnings } = rendered;
    return { messages, missingComponents, warnings };
  }

  /** Null when the prompt is empty or no model is configured. */
  async estimateProseTokens(payload: unknown): Promise<TokenEstimate | null> {
    const { context, prompt, request } = this.findProse(payload);
    const { messages } = await this.renderer.render(prompt, context, request.inputValues);
    if (!messages.length) return null;
    try {
      const modelSelection = resolveModelSelection(request.model, prompt);
      return await this.llm.estimateTokens({ messages, modelSelection });
    } catch (error) {
      if (isMissingProviderConfigError(error)) return null;
      throw error;
    }
  }

  /** Returns a function that renders and sends a request. Every error goes to the page as a failed generation. */
  private streaming<Request extends AnyRequest>(text: StreamedText<Request>) {
    const { subject, action, request: schema, find, check } = text;
    return async (payload: unknown, callbacks: GenerationCallbacks, options?: RunOptions): Promise<void> => {
      log.info(`Received ${subject} request.`);
      try {
        const request = readRequest(schema, payload, action);
        await this.savePages();
        const prompt = this.findPrompt(request);
        const context = find(request, prompt);
        check?.(prompt);
        const messages = await this.renderOrThrow(prompt, context, request);
        log.trace('Final messages rendered for LLM.', { messages });
        this.run(messages, prompt, request, callbacks, options);
      } catch (error) {
        log.error(`Error during ${subject}:`, error);
        callbacks.onError(toError(error));
      }
    };
  }

  private findProse(payload: unknown) {
    const request = ProseGenerationRequest.parse(normalizeModelField(payload));
    return { request, context: this.contexts.fetchContext(request), prompt: this.findPrompt(request) };
  }

  private findPrompt({ promptId }: AnyRequest): Prompt {
    const prompt = this.prompts.getOne(promptId);
    if (!prompt) throw new Error(`Prompt with ID ${promptId} not found.`);
    return prompt;
  }

  /**
   * Renders the messages; throws when a component is missing, a message fails or all are empty, so that no model gets
   * half a prompt, and no answer to nothing is written into the novel.
   */
  private async renderOrThrow(prompt: Prompt, context: PromptContext, { inputValues }: AnyRequest) {
    const { messages, missingComponents, failure } = await this.renderer.render(prompt, context, inputValues);
    if (missingComponents.length) throw new PromptComponentNotFoundError(missingComponents);
    if (failure) throw failure;
    if (!messages.length) throw new Error(`The prompt "${prompt.name}" has no text for this request.`);
    return messages;
  }

  private run(
    messages: LlmMessage[],
    prompt: Prompt,
    { model, reasoningEffort }: AnyRequest,
    callbacks: GenerationCallbacks,
    options?: RunOptions,
  ): void {
    const selection = resolveModelSelection(model, prompt);
    this.llm
      .generate(messages, callbacks, selection, { ...options, ...(reasoningEffort && { reasoningEffort }) })
      .catch((error) => callbacks.onError(toError(error)));
  }
}

function readRequest<Request>(schema: z.ZodType<Request>, payload: unknown, action: string): Request {
  const { data, error } = schema.safeParse(normalizeModelField(payload));
  if (!error) return data;
  if (!error.issues.some(({ path }) => path[0] === 'model')) throw error;
  throw new Error(`No AI provider is connected. Configure a provider and try again before ${action}.`);
}

/** Removes a `model` that is no object. A page without a chosen model may send any value there. */
function normalizeModelField(payload: unknown): unknown {
  if (!isJsonObject(payload)) return payload;
  const { model, ...request } = payload;
  return isJsonObject(model) ? payload : request;
}

/**
 * The model chosen on the page, or the first complete one of the prompt. Without either, the service takes its default.
 */
function resolveModelSelection(model: ModelConfig | null | undefined, { models = [] }: Prompt) {
  if (model) return model;
  const configured = models.find(({ connectionId, modelId }) => connectionId.trim() && modelId?.trim());
  return configured && { connectionId: configured.connectionId, modelId: configured.modelId!.trim() };
}
