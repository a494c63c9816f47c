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
import { watchReaders } from './watch-readers';

interface RunOptions {
  id: string;
  /** Aborted when a page cancels the request, and when no page shows the answer any more. */
  abortSignal: AbortSignal;
}

interface Served<Request, Pieces> {
  // biome-ignore lint/suspicious/noExplicitAny: the options stay in the page
  stream: Stream<Request, Pieces, any>;
  /** Does the work and calls the callbacks. An error that it throws also ends the run. */
  run: (request: Request, callbacks: RunCallbacks<Pieces>, options: RunOptions) => unknown;
  /** Wraps the callbacks to reduce the number of messages. */
  batch?: (callbacks: RunCallbacks<Pieces>) => RunCallbacks<Pieces>;
  /** The message that cancels a run. It contains the same id as the request. */
  // biome-ignore lint/suspicious/noExplicitAny: `idOf` reads the id from any payload
  abort: Message<any>;
  /** Ends a run that a page has cancelled, if it does not watch the signal. */
  onAbort?: (id: string) => void;
  /** Finds another page that shows the answer. The run goes on as long as there is one. */
  findOtherPage?: (id: string) => Page | undefined;
  /** Ends a run whose answer no page shows any more, if it does not watch the signal. */
  onUnread?: (id: string) => void;
}

interface Run {
  page: Page;
  controller: AbortController;
  stopSending: () => void;
}

/**
 * Serves a streamed request. Each callback of a run is sent to the page that has asked; the last one ends the stream. Other
 * pages that show the answer load its text each time that it is saved.
 */
export function serveStream<Request, Pieces>(router: Router, served: Served<Request, Pieces>): void {
  const { stream, run, batch = (callbacks) => callbacks } = served;
  const running = new Map<string, Run>();
  // The stream of a chat always has the chat's id. Others have a new one for each call, which a reloaded page has lost.
  const reusesIds = stream.id !== 'call';
  const idOf = (message: { callId: string }) => (reusesIds ? stream.id(message as Request) : message.callId);

  router.onMessage(served.abort, (message, page) => {
    const id = idOf(message);
    const aborted = running.get(id);
    // The page may already be listening to its next run with the same id, so this one must send nothing more.
    if (reusesIds && aborted?.page === page) aborted.stopSending();
    aborted?.controller.abort();
    served.onAbort?.(id);
  });
  router.onMessage(stream, (message: { payload: Request; callId: string }, page) => {
    const id = idOf(message);
    // Two runs with the same id would use the same channels. The work of the previous one is ended by `run`.
    const previous = running.get(id);
    if (previous?.page === page) previous.stopSending();

    const controller = new AbortController();
    const stopWatching = watchReaders({
      page,
      outlivesReload: reusesIds,
      findOtherPage: () => served.findOtherPage?.(id),
      onUnread: () => {
        controller.abort();
        served.onUnread?.(id);
      },
    });
    let hasEnded = false;
    const stopSending = () => {
      hasEnded = true;
      stopWatching();
      if (running.get(id) === thisRun) running.delete(id);
    };
    const thisRun: Run = { page, controller, stopSending };
    running.set(id, thisRun);

    const sendPiece = (kind: StreamKind, piece: unknown) => {
      if (hasEnded) return;
      page.send(pieceChannel(stream, kind, id), kind === 'error' ? serializeIpcError(piece) : piece);
      if (kind === 'complete' || kind === 'error') stopSending();
    };
    const callbacks = batch(
      Object.fromEntries(
        stream.kinds.map((kind) => [callbackName(kind), (piece?: unknown) => sendPiece(kind, piece)]),
      ) as unknown as RunCallbacks<Pieces>,
    );
    const request = reusesIds ? (message as Request) : message.payload;
    const begin = async () => run(request, callbacks, { id, abortSignal: controller.signal });
    begin().catch(callbacks.onError);
  });
}
