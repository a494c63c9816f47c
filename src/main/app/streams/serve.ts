import type { Page } from '#host';
import {
  callbackName,
  type Message,
  pieceChannel,
  type RunCallbacks,
  type Stream,
  type StreamKind,
} from '#shared/channels/define';
import { serializeIpcError } from '#shared/errors';
import type { Router } from '../router';
import { createSafeWebContentsSender } from './sender';

interface RunOptions {
  id: string;
  /**
   * Aborted when a page cancels the request. The reason is `NO_READER` when the last page with the answer has closed.
   */
  abortSignal: AbortSignal;
}

/** The abort reason when no page shows the answer any more. */
export const NO_READER = 'No page shows the answer any more.';

interface Served<Request, Pieces> {
  // biome-ignore lint/suspicious/noExplicitAny: what a page gives besides the request does not cross
  stream: Stream<Request, Pieces, any>;
  /** The message that cancels a run. It contains the same id as the request. */
  // biome-ignore lint/suspicious/noExplicitAny: the id is found like that of a request
  abort: Message<any>;
  /** Does the work and calls the callbacks. An error that it throws also ends the run. */
  run: (request: Request, callbacks: RunCallbacks<Pieces>, options: RunOptions) => unknown;
  /** Wraps the callbacks to reduce the number of messages. */
  batch?: (callbacks: RunCallbacks<Pieces>) => RunCallbacks<Pieces>;
  /** Finds another page that shows the answer. The run goes on as long as there is one. */
  findOtherPage?: (id: string) => Page | undefined;
}

interface Run {
  page: Page;
  abort: (reason?: string) => void;
  stopSending: () => void;
}

/** Serves a streamed request. Each callback of a run is sent to the page; the last one ends the stream. */
export function serveStream<Request, Pieces>(router: Router, served: Served<Request, Pieces>): void {
  const { stream, run, batch = (callbacks) => callbacks, findOtherPage = () => undefined } = served;
  const running = new Map<string, Run>();
  const idOf = (message: { callId: string }) =>
    stream.id === 'call' ? message.callId : stream.id(message as Request);

  router.onMessage(served.abort, (message, page) => {
    const id = idOf(message);
    const run = running.get(id);
    // The page may already be listening to its next run with the same id, so this one must send nothing more.
    if (stream.id !== 'call' && run?.page === page) run.stopSending();
    run?.abort();
  });
  router.onMessage(stream, (message: { payload: Request; callId: string }, page) => {
    const id = idOf(message);
    // Two runs with the same id would use the same channels.
    if (running.get(id)?.page === page) running.get(id)!.stopSending();

    const controller = new AbortController();
    const sender = createSafeWebContentsSender({
      sender: page,
      context: `${stream.channel}:${id}`,
      // The id of a call is lost when the page is reloaded.
      outlivesReload: stream.id !== 'call',
      onDestroyed: () => onPageClosed(),
    });
    let hasEnded = false;
    let stopWatchingPage = () => {};
    const onPageClosed = () => {
      stopWatchingPage();
      if (running.get(id) !== thisRun) return;
      const otherPage = findOtherPage(id);
      if (otherPage) stopWatchingPage = otherPage.onGone(onPageClosed);
      else thisRun.abort(NO_READER);
    };
    const stopSending = () => {
      hasEnded = true;
      sender.cleanup();
      stopWatchingPage();
      if (running.get(id) === thisRun) running.delete(id);
    };
    const thisRun: Run = { page, abort: (reason) => controller.abort(reason), stopSending };
    running.set(id, thisRun);

    const sendPiece = (kind: StreamKind, piece: unknown) => {
      if (hasEnded) return;
      sender.send(pieceChannel(stream, kind, id), kind === 'error' ? serializeIpcError(piece) : piece);
      if (kind !== 'complete' && kind !== 'error') return;
      stopSending();
    };
    const callbacks = batch(
      Object.fromEntries(
        stream.kinds.map((kind) => [callbackName(kind), (piece?: unknown) => sendPiece(kind, piece)]),
      ) as unknown as RunCallbacks<Pieces>,
    );
    const request = stream.id === 'call' ? message.payload : (message as Request);
    const options = { id, abortSignal: controller.signal };
    const begin = async () => run(request, callbacks, options);
    begin().catch(callbacks.onError);
  });
}
