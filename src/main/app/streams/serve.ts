import type { Page } from '#host';
import {
  callbackName,
  pieceChannel,
  type RunCallbacks,
  type Stream,
  type StreamKind,
  type Tell,
} from '#shared/channels/define';
import { serializeIpcError } from '#shared/errors';
import type { Router } from '../router';
import { createSafeWebContentsSender } from './sender';

interface RunOptions {
  id: string;
  /** Aborted when the page asks for it, and with `UNHEARD` when it goes away. */
  abortSignal: AbortSignal;
}

/** Why a run ends that nobody has stopped. */
export const UNHEARD = 'No page hears it any more.';

interface Served<Request, Pieces> {
  // biome-ignore lint/suspicious/noExplicitAny: what a page gives besides the request does not cross
  stream: Stream<Request, Pieces, any>;
  /** Names the run to end as its request does. */
  // biome-ignore lint/suspicious/noExplicitAny: the id is found like that of a request
  abort: Tell<any>;
  /** Calls back as it goes. What it throws, or rejects with, ends the run too. */
  run: (request: Request, callbacks: RunCallbacks<Pieces>, options: RunOptions) => unknown;
  /** Stands before the callbacks and gathers what comes too often. */
  pace?: (callbacks: RunCallbacks<Pieces>) => RunCallbacks<Pieces>;
  /** The page for which a run goes on without the one that asked. */
  heirOf?: (id: string) => Page | undefined;
}

interface Run {
  page: Page;
  abort: (reason?: string) => void;
  fallSilent: () => void;
}

/** Serves a streamed request: each callback of a run is a piece for the page that asked, and the last one its end. */
export function serveStream<Request, Pieces>(router: Router, served: Served<Request, Pieces>): void {
  const { stream, run, pace = (callbacks) => callbacks, heirOf = () => undefined } = served;
  const running = new Map<string, Run>();
  const idOf = (message: { callId: string }) =>
    stream.id === 'call' ? message.callId : stream.id(message as Request);

  router.hear(served.abort, (message, page) => {
    const id = idOf(message);
    const run = running.get(id);
    // Who ends their own run may listen to the next of that name already.
    if (stream.id !== 'call' && run?.page === page) run.fallSilent();
    run?.abort();
  });
  router.hear(stream, (message: { payload: Request; callId: string }, page) => {
    const id = idOf(message);
    // Both would speak on the same channels.
    if (running.get(id)?.page === page) running.get(id)!.fallSilent();

    const controller = new AbortController();
    const sender = createSafeWebContentsSender({
      sender: page,
      context: `${stream.channel}:${id}`,
      // Nobody knows the id of a call any more.
      outlivesReload: stream.id !== 'call',
      onDestroyed: () => leave(),
    });
    let isOver = false;
    let stopFollowing = () => {};
    const leave = () => {
      stopFollowing();
      if (running.get(id) !== own) return;
      const heir = heirOf(id);
      if (heir) stopFollowing = heir.onGone(leave);
      else own.abort(UNHEARD);
    };
    const fallSilent = () => {
      isOver = true;
      sender.cleanup();
      stopFollowing();
      if (running.get(id) === own) running.delete(id);
    };
    const own: Run = { page, abort: (reason) => controller.abort(reason), fallSilent };
    running.set(id, own);

    const say = (kind: StreamKind, piece: unknown) => {
      if (isOver) return;
      sender.send(pieceChannel(stream, kind, id), kind === 'error' ? serializeIpcError(piece) : piece);
      if (kind !== 'complete' && kind !== 'error') return;
      fallSilent();
    };
    const callbacks = pace(
      Object.fromEntries(
        stream.kinds.map((kind) => [callbackName(kind), (piece?: unknown) => say(kind, piece)]),
      ) as unknown as RunCallbacks<Pieces>,
    );
    const request = stream.id === 'call' ? message.payload : (message as Request);
    const options = { id, abortSignal: controller.signal };
    const begin = async () => run(request, callbacks, options);
    begin().catch(callbacks.onError);
  });
}
