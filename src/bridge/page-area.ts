import {
  type Area,
  callbackName,
  type Member,
  pieceChannel,
  type Request,
  type Stream,
} from '#shared/channels/define';
import { toRendererError } from '#shared/errors';
import { on, request, send } from './transport';

type Callback = (payload?: unknown) => void;

/** The object with which a page calls an area of the channel map. */
export function pageArea(area: Area): Record<string, unknown> {
  return Object.fromEntries(Object.entries(area).map(([name, member]) => [name, pageMember(member)]));
}

function pageMember(member: Member) {
  switch (member.shape) {
    case 'request':
      return (...args: unknown[]) => request(member.channel, (member as Request).pack(...args));
    case 'message':
      return (payload: unknown) => send(member.channel, payload);
    case 'push':
      return (listener: Callback) => on(member.channel, listener);
    case 'stream':
      return (payload: unknown, callbacks: object, options?: { callId?: string }) =>
        startStream(member, payload, callbacks as Record<string, Callback | undefined>, options?.callId);
  }
}

/**
 * Functions that end the streams whose id is their subject, such as a chat. Two of them with the same id would share
 * their channels, so a new one ends the one before.
 */
const streamEnds = new Map<string, () => void>();

/**
 * Starts a stream. The listeners are added first, so that no piece is missed. The returned function only removes them:
 * the program goes on until it is told to abort.
 */
function startStream(
  stream: Stream,
  payload: unknown,
  callbacks: Record<string, Callback | undefined>,
  callId: string = crypto.randomUUID(),
): () => void {
  const isCall = stream.id === 'call';
  const id = isCall ? callId : (stream.id as (payload: unknown) => string)(payload);
  const endings: (() => void)[] = [];
  const stop = () => {
    for (const end of endings.splice(0)) end();
  };
  if (!isCall) {
    const name = `${stream.family}:${id}`;
    streamEnds.get(name)?.();
    streamEnds.set(name, () => {
      stop();
      callbacks.onError?.(new DOMException('A newer request took its place.', 'AbortError'));
    });
    endings.push(() => streamEnds.delete(name));
  }
  for (const kind of stream.kinds) {
    const onPiece = (piece: unknown) => {
      if (kind === 'complete' || kind === 'error') stop();
      callbacks[callbackName(kind)]?.(kind === 'error' ? toRendererError(piece) : piece);
    };
    endings.push(on(pieceChannel(stream, kind, id), onPiece));
  }
  send(stream.channel, isCall ? { payload, callId } : payload);
  return stop;
}
