import type { ListParams, ListResult } from '../records/common';

/**
 * The messages between a page and the program, in four shapes. Every area declares its members once, with these
 * functions. The bridge object that a page calls and the handler in the program both get their types from that
 * declaration.
 */

/** A request with one answer. `pack` converts the member's arguments to the payload. */
export interface Request<Args extends unknown[] = unknown[], Payload = unknown, Reply = unknown> {
  readonly shape: 'request';
  readonly channel: string;
  readonly pack: (...args: Args) => Payload;
  /** This field only carries a type and is never set. */
  readonly reply?: Reply;
}

/**
 * A request that changes stored data. Its handler is synchronous, so that writes happen in the order of the requests: a
 * page can create a scene and send its text without waiting in between.
 */
export interface Write<Args extends unknown[] = unknown[], Payload = unknown, Reply = unknown>
  extends Request<Args, Payload, Reply> {
  readonly writes: true;
}

/** A message without an answer. */
export interface Message<Payload = unknown> {
  readonly shape: 'message';
  readonly channel: string;
  readonly payload?: Payload;
}

/** An event that the program sends to its windows. */
export interface Push<Payload = unknown> {
  readonly shape: 'push';
  readonly channel: string;
  readonly payload?: Payload;
}

/** A request that is answered in pieces. Each kind of piece has a channel of its own, `family:kind:id`. */
export interface Stream<Payload = unknown, Pieces = unknown, Options = unknown> {
  readonly shape: 'stream';
  readonly channel: string;
  readonly family: string;
  readonly kinds: readonly StreamKind[];
  /** 'call' sends a new id with each request. A function returns an id that the request already has. */
  readonly id: 'call' | ((request: Payload) => string);
  /** These fields only carry types and are never set. */
  readonly pieces?: Pieces;
  readonly options?: Options;
}

export type StreamKind = 'data' | 'thinking' | 'reasoning' | 'tool' | 'usage' | 'complete' | 'error';

type PieceArgument<Piece> = [Piece] extends [undefined] ? [] : [piece: Piece];
type Callbacks<Pieces> = {
  [Kind in keyof Pieces & string as `on${Capitalize<Kind>}`]: (...piece: PieceArgument<Pieces[Kind]>) => void;
};

/** The callbacks of a run in the program. `onComplete` or `onError` comes last. */
export type RunCallbacks<Pieces> = Callbacks<Omit<Pieces, 'error'>> & { onError: (error: unknown) => void };

type RequiredCallback = 'onData' | 'onComplete' | 'onError';

/** The callbacks that a page passes to a stream. Only the most important ones are required. */
export type PageCallbacks<Pieces> = Pick<Callbacks<Pieces>, RequiredCallback & keyof Callbacks<Pieces>> &
  Partial<Callbacks<Pieces>>;

// biome-ignore lint/suspicious/noExplicitAny: a member of any payload; `unknown` would refuse them all
export type Member = Request<any, any, any> | Message<any> | Push<any> | Stream<any, any, any>;
export type Area = Record<string, Member>;

type Draft<M extends Member> = M & { verb?: string };

/** Sets the channel of every member that has none: `prefix:member`, or `prefix:verb`. */
export function area<A extends Area>(prefix: string, members: A): A {
  return Object.fromEntries(
    Object.entries(members).map(([name, member]: [string, Draft<Member>]) => [
      name,
      { ...member, channel: member.channel || `${prefix}:${member.verb ?? name}` },
    ]),
  ) as A;
}

export function request<Reply>(verb?: string): Request<[], undefined, Reply> {
  return packedRequest(() => undefined, verb);
}

export function requestWith<Payload, Reply>(verb?: string): Request<[payload: Payload], Payload, Reply> {
  return packedRequest((payload: Payload) => payload, verb);
}

export function packedRequest<Args extends unknown[], Payload, Reply>(
  pack: (...args: Args) => Payload,
  verb?: string,
): Request<Args, Payload, Reply> {
  return { shape: 'request', channel: '', pack, verb } as Request<Args, Payload, Reply>;
}

export function write<Payload, Reply>(): Write<[payload: Payload], Payload, Reply> {
  return { ...requestWith<Payload, Reply>(), writes: true };
}

/** A request that changes one record by its id. */
export function changeRequest<Change, Reply>(): Request<
  [id: string, data: Change],
  { id: string; data: Change },
  Reply
> {
  return packedRequest((id: string, data: Change) => ({ id, data }));
}

export function message<Payload>(verb?: string): Message<Payload> {
  return { shape: 'message', channel: '', verb } as Message<Payload>;
}

export function push<Payload>(channel: string): Push<Payload> {
  return { shape: 'push', channel };
}

export function stream<Payload, Pieces, Options = undefined>(
  channel: string,
  family: string,
  kinds: readonly (keyof Pieces & StreamKind)[],
  id: Stream<Payload>['id'],
): Stream<Payload, Pieces, Options> {
  return { shape: 'stream', channel, family, kinds, id } as Stream<Payload, Pieces, Options>;
}

/** The channel for one kind of piece of one run. */
export function pieceChannel({ family }: Pick<Stream, 'family'>, kind: StreamKind, id: string): string {
  return `${family}:${kind}:${id}`;
}

/** The name of the callback for a kind of piece, such as `onData` for `data`. */
export const callbackName = (kind: StreamKind) => `on${kind[0]!.toUpperCase()}${kind.slice(1)}`;

/** The function that a page calls for a member. */
type PageMember<M> =
  M extends Request<infer Args, infer _Payload, infer Reply>
    ? (...args: Args) => Promise<Reply>
    : M extends Message<infer Payload>
      ? (payload: Payload) => void
      : M extends Push<infer Payload>
        ? (listener: (payload: Payload) => void) => () => void
        : M extends Stream<infer Payload, infer Pieces, infer Options>
          ? (request: Payload, callbacks: PageCallbacks<Pieces>, options?: Options) => () => void
          : never;

export type PageArea<A> = { [Name in keyof A]: PageMember<A[Name]> };

export type PayloadOf<M> =
  M extends Request<infer _Args, infer Payload, infer _Reply>
    ? Payload
    : M extends Message<infer Payload> | Push<infer Payload>
      ? Payload
      : never;
/** The return type of a member's handler. That of a write is never a promise. */
export type AnswerTo<M> = M extends Write ? ReplyOf<M> : ReplyOf<M> | Promise<ReplyOf<M>>;
export type ReplyOf<M> = M extends Request<infer _Args, infer _Payload, infer Reply> ? Reply : never;

export interface One<Row> {
  data: Row;
}
export interface Done {
  success: boolean;
}

/** The five members of every area that stores records. */
export function records<Row, Create, Patch>() {
  return {
    getList: requestWith<ListParams | undefined, ListResult<Row>>(),
    getOne: requestWith<string, One<Row | null>>(),
    create: write<Create, One<Row>>(),
    update: { ...changeRequest<Patch, One<Row>>(), writes: true as const },
    delete: write<string, One<Row>>(),
  };
}
