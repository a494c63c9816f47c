import type { ChatSendRequest } from '#shared/channels/chat';
import type { PageCallbacks } from '#shared/channels/define';
import type {
  ProseGenerationRequest,
  SceneSummaryRequest,
  SceneSummaryResult,
  TextEnhancementRequest,
} from '#shared/records/ai-requests';
import type { AnswerPieces, TextPieces } from '#shared/records/generation';
import type { ModelConfig } from '#shared/records/models';
import { bridge } from '../kit/bridge';
import type { AiJobEnd, AiJobInput, AiJobRunContext, AiJobSource } from './job';
import { enqueueAiJob, findChatReplyJob } from './queue';

/** Callbacks for a streamed answer. When the request is cancelled, only `onCancel` is called. */
type AiStreamCallbacks<Pieces> = PageCallbacks<Pieces> & { onCancel?: () => void };

export interface AiJobStartOptions<Payload> {
  payload: Payload;
  source: AiJobSource;
  /** The model whose connection decides in which lane the job waits. */
  modelSelectionForQueue?: ModelConfig | null;
  providerLabel?: string | null;
  modelLabel?: string | null;
}

interface StreamOptions<Payload, Pieces> extends AiJobStartOptions<Payload> {
  callbacks: AiStreamCallbacks<Pieces>;
}

interface AiJobHandle {
  jobId: string;
  /** Stops all callbacks. The job itself goes on. */
  cleanup: () => void;
}

const labelsOf = ({
  source,
  modelSelectionForQueue,
  providerLabel,
  modelLabel,
}: AiJobStartOptions<unknown>) => ({
  source,
  providerConnectionId: modelSelectionForQueue?.connectionId ?? null,
  providerLabel,
  modelLabel,
});

type Callbacks = PageCallbacks<TextPieces> | PageCallbacks<AnswerPieces>;

/** Runs a streamed request to its end. The job's status changes before the caller gets the piece. */
function runStream<StreamCallbacks extends Callbacks>(
  { signal, report }: AiJobRunContext,
  callbacks: StreamCallbacks,
  start: (callbacks: StreamCallbacks) => () => void,
  abort: () => void,
): Promise<Parameters<StreamCallbacks['onComplete']>[0]> {
  return new Promise((resolve, reject) => {
    // Texts and chat replies have different pieces, which are only passed on here. `never` fits the callbacks of both.
    type Piece = never;
    const stop = start({
      ...callbacks,
      onData(piece: Piece) {
        report('streaming');
        callbacks.onData(piece);
      },
      onThinking(piece: { isThinking: boolean }) {
        report(piece.isThinking ? 'thinking' : 'streaming');
        callbacks.onThinking?.(piece);
      },
      onReasoning(piece: Piece) {
        report('thinking');
        callbacks.onReasoning?.(piece);
      },
      onComplete: resolve,
      onError: reject,
    });
    signal.addEventListener('abort', () => {
      stop();
      abort();
      reject(signal.reason);
    });
  });
}

/** Wraps callbacks so that they can be turned off. */
function detachable<Callbacks extends object>(callbacks: Callbacks) {
  let isDetached = false;
  const detachableCallbacks = Object.fromEntries(
    Object.entries(callbacks).map(([name, callback]) => [
      name,
      (...pieces: unknown[]) => !isDetached && callback(...pieces),
    ]),
  ) as Callbacks;
  const detach = () => {
    isDetached = true;
  };
  return { callbacks: detachableCallbacks, detach };
}

type EndCallbacks = Pick<AiStreamCallbacks<TextPieces>, 'onComplete' | 'onError' | 'onCancel'>;

const toEndHandler =
  ({ onComplete, onError, onCancel }: EndCallbacks) =>
  ({ status, error }: AiJobEnd) => {
    if (status === 'completed') onComplete();
    else if (error) onError(error);
    else onCancel?.();
  };

interface TextOptions<Payload> extends StreamOptions<Payload, TextPieces> {
  /** The id of the job and of its request. By default it is generated. */
  callId?: string;
}

function startTextJob<Payload>(
  type: AiJobInput['type'],
  ask: (payload: Payload, callbacks: PageCallbacks<TextPieces>, options: { callId: string }) => () => void,
  abort: (call: { callId: string }) => void,
  options: TextOptions<Payload>,
): AiJobHandle {
  const { callId = crypto.randomUUID(), payload } = options;
  const { callbacks, detach } = detachable(options.callbacks);
  const jobId = enqueueAiJob({
    ...labelsOf(options),
    id: callId,
    type,
    run(context) {
      const start = (streamCallbacks: PageCallbacks<TextPieces>) => ask(payload, streamCallbacks, { callId });
      return runStream(context, callbacks, start, () => abort({ callId }));
    },
    onEnd: toEndHandler(callbacks),
  });
  return { jobId, cleanup: detach };
}

export const startSceneBeatJob = (options: TextOptions<ProseGenerationRequest>) =>
  startTextJob('scene_beat_generation', bridge.ai.generateProse, bridge.ai.abortProse, options);

/** Rewrites a passage of a scene, a note or a lore entry. It is read when the job starts, as the writer may change it. */
export const startSceneRewriteJob = (options: TextOptions<() => TextEnhancementRequest>) =>
  startTextJob(
    'scene_rewrite_generation',
    (readRequest, ...streaming) => bridge.ai.generateTextEnhancement(readRequest(), ...streaming),
    bridge.ai.abortTextEnhancement,
    options,
  );

/** Queues the summary of a scene. Returns null when the job was cancelled. */
export function runSceneSummaryJob(
  options: AiJobStartOptions<SceneSummaryRequest>,
): Promise<{ data: SceneSummaryResult } | null> {
  const payload = { jobId: crypto.randomUUID(), ...options.payload };
  return new Promise((resolve, reject) => {
    let answer: { data: SceneSummaryResult } | null = null;
    enqueueAiJob({
      ...labelsOf(options),
      type: 'scene_summary_generation',
      async run({ signal }) {
        signal.addEventListener('abort', () => bridge.ai.abortSceneSummary(payload));
        answer = await bridge.ai.generateSceneSummary(payload);
      },
      onEnd: ({ error }) => (error ? reject(error) : resolve(answer)),
    });
  });
}

interface ChatOptions extends StreamOptions<ChatSendRequest, AnswerPieces> {
  callbacks: AiStreamCallbacks<AnswerPieces> & {
    /** Called before each request, the first one and every retry. */
    onRequest?: (request: ChatSendRequest) => void;
  };
  /** Awaited when the job starts, before the request is sent. */
  waitForReady?: () => Promise<unknown> | undefined;
}

export function startChatReplyJob(options: ChatOptions): AiJobHandle {
  const { payload } = options;
  const { conversationId } = payload;
  const { callbacks, detach } = detachable(options.callbacks);
  const start = (request: ChatSendRequest): string => {
    let result: AnswerPieces['complete'];
    callbacks.onRequest?.(request);
    return enqueueAiJob({
      ...labelsOf(options),
      type: 'chat_reply_generation',
      async run(context) {
        await options.waitForReady?.();
        context.signal.throwIfAborted();
        result = await runStream(
          context,
          callbacks,
          (streamCallbacks: PageCallbacks<AnswerPieces>) => bridge.chat.sendMessage(request, streamCallbacks),
          () => bridge.chat.abort({ conversationId }),
        );
      },
      onEnd: toEndHandler({ ...callbacks, onComplete: () => callbacks.onComplete(result) }),
      // The other jobs have no `retry`, because nothing waits for their answers after they have failed.
      async retry() {
        // The list still offers to retry the failed reply while its retry is waiting or running.
        if (findChatReplyJob(conversationId)) return null;
        // A new answer cannot be prepared when the writer has deleted the former one.
        const retryRequest = await buildRetryRequest(payload).catch(() => null);
        return retryRequest && start(retryRequest);
      },
    });
  };
  return { jobId: start(payload), cleanup: detach };
}

/**
 * Builds the request for a retry, or returns null when the question is no longer the last one. If it has an answer by now,
 * even a partial one, the program decides where the next one begins. That one uses the model and prompt of the chat.
 */
async function buildRetryRequest(request: ChatSendRequest): Promise<ChatSendRequest | null> {
  const { conversationId, branchId } = request;
  let answerId = request.sourceAssistantMessageId;
  const { data: messages } = await bridge.chat.listMessages({ conversationId, branchId });
  // The branch of a new answer that has failed is gone.
  if (messages.length > 0 || !answerId) {
    const question = messages.findLast(({ role }) => role === 'user');
    // A failed request has not returned the id of its question, so the text identifies it.
    if (question?.content !== request.text.trim()) return null;
    const last = messages.at(-1)!;
    // The program finds the unanswered question and does not store it twice.
    if (last === question) return request;
    answerId = last.id;
  }
  const [{ data: plan }, { data: chat }] = await Promise.all([
    bridge.chat.prepareAssistantRegeneration({ messageId: answerId }),
    bridge.chat.getConversation({ conversationId }),
  ]);
  const { branch, text, sourceAssistantMessageId, sourceUserMessageId } = plan;
  const { providerConnectionId: connectionId, modelId, promptId } = chat ?? {};
  return {
    ...request,
    branchId: branch.id,
    text,
    sourceAssistantMessageId,
    sourceUserMessageId,
    ...(connectionId && modelId && { modelConfig: { connectionId, modelId } }),
    ...(promptId && { promptId }),
  };
}
