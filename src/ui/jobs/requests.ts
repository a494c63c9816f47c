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
import { enqueueAiJob } from './queue';

/** What the caller hears of a request. A cancelled one ends without another word. */
type AiStreamCallbacks<Pieces> = PageCallbacks<Pieces> & { onCancel?: () => void };

export interface AiJobStartOptions<Payload> {
  payload: Payload;
  source: AiJobSource;
  /** The connection of this model decides where the job waits. */
  modelSelectionForQueue?: ModelConfig | null;
  providerLabel?: string | null;
  modelLabel?: string | null;
}

interface StreamOptions<Payload, Pieces> extends AiJobStartOptions<Payload> {
  callbacks: AiStreamCallbacks<Pieces>;
}

export interface AiJobHandle {
  jobId: string;
  /** The caller wants to hear no more. The job goes on to its end. */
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

/** Hears one streamed answer to its end. The job knows of every piece before the caller does. */
function hear<Told extends Callbacks>(
  { signal, report }: AiJobRunContext,
  callbacks: Told,
  start: (callbacks: Told) => () => void,
  abort: () => void,
): Promise<Parameters<Told['onComplete']>[0]> {
  return new Promise((resolve, reject) => {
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

/** A caller that can be left: after that it hears nothing. */
function leavable<Callbacks extends object>(callbacks: Callbacks) {
  let isLeft = false;
  const quiet = Object.fromEntries(
    Object.entries(callbacks).map(([name, callback]) => [
      name,
      (...pieces: unknown[]) => !isLeft && callback(...pieces),
    ]),
  ) as Callbacks;
  const leave = () => {
    isLeft = true;
  };
  return { callbacks: quiet, leave };
}

type Ending = Pick<AiStreamCallbacks<TextPieces>, 'onComplete' | 'onError' | 'onCancel'>;

const endingFor =
  ({ onComplete, onError, onCancel }: Ending) =>
  ({ status, error }: AiJobEnd) => {
    if (status === 'completed') onComplete();
    else if (error) onError(error);
    else onCancel?.();
  };

interface TextOptions<Payload> extends StreamOptions<Payload, TextPieces> {
  /** Of the job and of its call; a new one unless given. */
  callId?: string;
  /** Done when the job's turn has come, before the model is asked. */
  waitForReady?: () => Promise<unknown>;
}

/** Prose or a rewritten passage. */
function startTextJob<Payload>(
  type: AiJobInput['type'],
  ask: (payload: Payload, callbacks: PageCallbacks<TextPieces>, options: { callId: string }) => () => void,
  abort: (call: { callId: string }) => void,
  options: TextOptions<Payload>,
): AiJobHandle {
  const { callId = crypto.randomUUID(), payload, waitForReady } = options;
  const { callbacks, leave } = leavable(options.callbacks);
  const jobId = enqueueAiJob({
    ...labelsOf(options),
    id: callId,
    type,
    async run(context) {
      await waitForReady?.();
      context.signal.throwIfAborted();
      const start = (told: PageCallbacks<TextPieces>) => ask(payload, told, { callId });
      await hear(context, callbacks, start, () => abort({ callId }));
    },
    onEnd: endingFor(callbacks),
  });
  return { jobId, cleanup: leave };
}

export const startSceneBeatJob = (options: TextOptions<ProseGenerationRequest>) =>
  startTextJob('scene_beat_generation', bridge.ai.generateProse, bridge.ai.abortProse, options);

/** Also for notes and lore. */
export const startSceneRewriteJob = (options: TextOptions<TextEnhancementRequest>) =>
  startTextJob(
    'scene_rewrite_generation',
    bridge.ai.generateTextEnhancement,
    bridge.ai.abortTextEnhancement,
    options,
  );

/**
 * Writes one summary at a time on each connection. Whoever waits for it is told also when the job was cancelled; a
 * running one can't be.
 */
export function runSceneSummaryJob(
  options: AiJobStartOptions<SceneSummaryRequest>,
): Promise<{ data: SceneSummaryResult }> {
  return new Promise((resolve, reject) => {
    let answer: { data: SceneSummaryResult };
    enqueueAiJob({
      ...labelsOf(options),
      type: 'scene_summary_generation',
      allowCancelWhileRunning: false,
      async run() {
        answer = await bridge.ai.generateSceneSummary(options.payload);
      },
      onEnd({ status, error }) {
        if (status === 'completed') resolve(answer);
        else reject(error ?? new DOMException('The summary was cancelled.', 'AbortError'));
      },
    });
  });
}

interface ChatOptions extends StreamOptions<ChatSendRequest, AnswerPieces> {
  callbacks: AiStreamCallbacks<AnswerPieces> & {
    /** Comes first, and again with every retry. */
    onRequest?: (request: ChatSendRequest) => void;
  };
}

export function startChatReplyJob(options: ChatOptions): AiJobHandle {
  const { payload } = options;
  const { conversationId } = payload;
  const { callbacks, leave } = leavable(options.callbacks);
  const start = (request: ChatSendRequest): string => {
    let ended: AnswerPieces['complete'];
    callbacks.onRequest?.(request);
    return enqueueAiJob({
      ...labelsOf(options),
      type: 'chat_reply_generation',
      async run(context) {
        ended = await hear(
          context,
          callbacks,
          (told: PageCallbacks<AnswerPieces>) => bridge.chat.sendMessage(request, told),
          () => bridge.chat.abort({ conversationId }),
        );
      },
      onEnd: endingFor({ ...callbacks, onComplete: () => callbacks.onComplete(ended) }),
      async retry() {
        const again = await requestAgain(payload);
        return again && start(again);
      },
    });
  };
  return { jobId: start(payload), cleanup: leave };
}

/**
 * Null when the writer has deleted the question. An answer that was written anew goes to a new branch each time, with
 * what the chat has chosen since.
 */
async function requestAgain(request: ChatSendRequest): Promise<ChatSendRequest | null> {
  const { conversationId, branchId, sourceAssistantMessageId } = request;
  if (!sourceAssistantMessageId) {
    const { data: said } = await bridge.chat.listMessages({ conversationId, branchId });
    const asked = said.findLast(({ role }) => role === 'user');
    return asked?.content === request.text.trim() ? { ...request, isRetry: true } : null;
  }
  const [{ data: plan }, { data: chat }] = await Promise.all([
    bridge.chat.prepareAssistantRegeneration({ messageId: sourceAssistantMessageId }),
    bridge.chat.getConversation({ conversationId }),
  ]);
  const { branch, text, sourceUserMessageId } = plan;
  const { providerConnectionId: connectionId, modelId, promptId } = chat ?? {};
  return {
    ...request,
    branchId: branch.id,
    text,
    sourceAssistantMessageId: plan.sourceAssistantMessageId,
    sourceUserMessageId,
    ...(connectionId && modelId && { modelConfig: { connectionId, modelId } }),
    ...(promptId && { promptId }),
  };
}
