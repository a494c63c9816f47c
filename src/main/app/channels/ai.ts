/*
 * Connects requests for generated text to the orchestrator. Prompt previews and token estimates
 * are simple questions with one answer. A scene summary is also a single answer, but it can be
 * stopped by its job id or by its page leaving. Prose, text enhancements and dialogue lines share
 * one helper, which differs between them only in the channels, the logged subject and the
 * generating method.
 */
import type { Message, Stream } from '#shared/channels/define';
import * as channels from '#shared/channels/index';
import type { TextChunk, TextPieces } from '#shared/records/generation';
import type { AiOrchestrator } from '../../prompts/orchestrator';
import { logger } from '../../storage/logging';
import type { Router } from '../router';
import type { Services } from '../services';
import { createStreamBatcher } from '../streams/batcher';
import { serveStream } from '../streams/serve';
import { answerData } from './records';

const log = logger.child('MAIN');

export function registerAi(router: Router, { orchestrator }: Services): void {
  const { ai } = channels;
  answerData(router, ai.previewPrompt, (request) => orchestrator.previewPrompt(request));
  answerData(router, ai.estimateProseTokens, (request) => orchestrator.estimateProseTokens(request));

  const summaries = new Map<string | undefined, AbortController>();
  router.answer(ai.generateSceneSummary, async (request, page) => {
    const controller = new AbortController();
    // Leaving the page aborts the signal that the orchestrator received, just as an abort message
    // does.
    const stopWatching = page.onLeft(() => controller.abort());
    summaries.set(request.jobId, controller);
    try {
      return { data: await orchestrator.generateSceneSummary(request, { abortSignal: controller.signal }) };
    } finally {
      // Runs after success, failure and abort alike. Otherwise the page would keep a listener for
      // a job that has ended.
      stopWatching();
      summaries.delete(request.jobId);
    }
  });
  // An abort that arrives after the summary has ended finds no controller and does nothing.
  router.onMessage(ai.abortSceneSummary, ({ jobId }) => summaries.get(jobId)?.abort());

  const serve = <Request>(
    stream: Stream<Request, TextPieces, unknown>,
    abort: Message<{ callId: string }>,
    subject: string,
    generate: AiOrchestrator['generateProse'],
  ) =>
    serveStream(router, {
      stream,
      abort,
      // A generated text comes without usage reports, tool calls and a result.
      batch: createStreamBatcher<TextChunk, never, never, void>,
      run: (request, callbacks, { id, abortSignal }) => {
        log.info(`[${id}] Received ${subject} request. Delegating to orchestrator.`);
        // The generator reports a bare boolean, but the stream's callback takes an object: `true`
        // becomes `{ isThinking: true }`. The wrapper must follow the spread below, or the
        // original callback would win.
        const onThinking = (isThinking: boolean) => callbacks.onThinking({ isThinking });
        return generate(request, { ...callbacks, onThinking }, { abortSignal });
      },
    });
  serve(ai.generateProse, ai.abortProse, 'prose generation', orchestrator.generateProse);
  serve(
    ai.generateTextEnhancement,
    ai.abortTextEnhancement,
    'text enhancement',
    orchestrator.generateTextEnhancement,
  );
  serve(ai.generateDialogueLine, ai.abortDialogueLine, 'dialogue line', orchestrator.generateDialogueLine);
}
