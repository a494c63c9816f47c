/*
 * Connects three kinds of model runs to the router. A start message creates an abort controller
 * under its call id and hands the payload to the generator, whose callbacks are sent back on
 * channels that contain the same id. An abort message finds the controller by that id and triggers
 * its signal. Completion or an error removes the entry and closes the sender.
 */
import { pieceChannel, type Stream, type StreamKind, type Tell } from '#shared/channels/define';
import * as channels from '#shared/channels/index';
import { serializeIpcError } from '#shared/errors';
import { logger } from '../../storage/logging';
import type { Router } from '../router';
import { createSafeWebContentsSender } from './sender';

const log = logger.child('MAIN');

/** What a model run calls as it goes, one of the last two at the end. */
export interface RunCallbacks {
  onData: (chunk: { text: string }) => void;
  /**
   * A bare boolean here, but the page receives it wrapped as `{ isThinking }`.
   */
  onThinking: (isThinking: boolean) => void;
  onReasoning: (chunk: { text: string }) => void;
  onComplete: () => void;
  onError: (error: unknown) => void;
}

type Generate = (
  /** As a page sent it. */
  request: unknown,
  callbacks: RunCallbacks,
  options: { abortSignal: AbortSignal },
) => unknown;

export interface Generations {
  generateProse: Generate;
  generateTextEnhancement: Generate;
  generateDialogueLine: Generate;
}

/** Text that a model writes into the manuscript, piece by piece to the page that asked. */
export function serveGenerations(router: Router, generations: Generations) {
  // The arrow functions below call each generator as a method, so it keeps its `this`.
  const { ai } = channels;
  serve(router, ai.generateProse, ai.abortProse, 'prose generation', (...run) =>
    generations.generateProse(...run),
  );
  serve(router, ai.generateTextEnhancement, ai.abortTextEnhancement, 'text enhancement', (...run) =>
    generations.generateTextEnhancement(...run),
  );
  serve(router, ai.generateDialogueLine, ai.abortDialogueLine, 'dialogue line', (...run) =>
    generations.generateDialogueLine(...run),
  );
}

function serve<Request>(
  router: Router,
  start: Stream<Request>,
  abort: Tell<{ callId: string }>,
  subject: string,
  generate: Generate,
) {
  // Each call of `serve` has its own map, so an abort for one kind of text cannot stop a run of
  // another.
  const running = new Map<string, AbortController>();
  // An id that is unknown or has already ended is ignored, so a late abort does no harm.
  const stop = (callId: string) => {
    running.get(callId)?.abort();
    running.delete(callId);
  };

  router.hear(abort, ({ callId }) => stop(callId));
  router.hear(start, ({ payload, callId }: { payload: unknown; callId: string }, sender) => {
    log.info(`[${callId}] Received ${subject} request. Delegating to orchestrator.`);
    const controller = new AbortController();
    // Registered before the generator starts, because it may end the run synchronously and `end`
    // must then find the entry.
    running.set(callId, controller);
    const context = `${start.channel}:${callId}`;
    const page = createSafeWebContentsSender({ sender, context, onDestroyed: () => stop(callId) });
    const send = (kind: StreamKind, piece?: unknown) => page.send(pieceChannel(start, kind, callId), piece);
    // The last piece must be sent before `cleanup`, after which the sender drops everything.
    const end = (kind: StreamKind, piece?: unknown) => {
      // If a newer run has taken the same id, its controller stays in the map and can still be
      // aborted.
      if (running.get(callId) === controller) running.delete(callId);
      send(kind, piece);
      page.cleanup();
    };
    generate(
      payload,
      {
        onData: (chunk) => send('data', chunk),
        onThinking: (isThinking) => send('thinking', { isThinking }),
        onReasoning: (chunk) => send('reasoning', chunk),
        onComplete: () => end('complete'),
        onError: (error) => end('error', serializeIpcError(error)),
      },
      { abortSignal: controller.signal },
    );
  });
}
