import type { ListParams, ListResult } from '../records/common';

/**
 * The line between a page and the program, in four shapes. Every area declares its members once, with these
 * functions; the bridge object that a page calls and the handler that the program registers are both typed
 * from that declaration.
 */

/** A question with one answer. `pack` turns the member's arguments into the one payload that crosses. */
export interface Ask<Args extends unknown[] = unknown[], Payload = unknown, Reply = unknown> {
  readonly shape: 'ask';
  readonly channel: string;
  readonly pack: (...args: Args) => Payload;
  /** Only a type: never present at run time. */
  readonly reply?: Reply;
}

/**
 * A question that changes what is stored. All of it is written when its handler returns, so that what a page asks for
 * happens in the order in which it asks: it sends the words of a new scene without waiting for the scene.
 */
export interface Write<Args extends unknown[] = unknown[], Payload = unknown, Reply = unknown>
  extends Ask<Args, Payload, Reply> {
  readonly writes: true;
}

/** A message without an answer. */
export interface Tell<Payload = unknown> {
  readonly shape: 'tell';
  readonly channel: string;
  readonly payload?: Payload;
}

/** Something the program pushes to its windows. */
export interface Push<Payload = unknown> {
  readonly shape: 'push';
  readonly channel: string;
  readonly payload?: Payload;
}

/**
 * A request answered piece by piece. `start` is the message that begins it; each kind of piece has a channel of
 * its own, `family:kind:id`.
 */
export interface Stream<Request = unknown, Pieces = unknown, Options = unknown> {
  readonly shape: 'stream';
  readonly channel: string;
  readonly family: string;
  readonly kinds: readonly StreamKind[];
  /** `call`: an id per call, sent beside the request. A function: the id that the request itself carries. */
  readonly id: 'call' | ((request: Request) => string);
  /** Only types, by the kinds. */
  readonly pieces?: Pieces;
  readonly options?: Options;
}

export type StreamKind = 'data' | 'thinking' | 'reasoning' | 'tool' | 'usage' | 'complete' | 'error';

type Said<Piece> = [Piece] extends [undefined] ? [] : [piece: Piece];
type Told<Pieces> = {
  [Kind in keyof Pieces & string as `on${Capitalize<Kind>}`]: (...piece: Said<Pieces[Kind]>) => void;
};

/** What the program calls as a streamed request goes on; `onComplete` or `onError` comes last. */
export type RunCallbacks<Pieces> = Told<Omit<Pieces, 'error'>> & { onError: (error: unknown) => void };

type Needed = 'onData' | 'onComplete' | 'onError';

/** What a page gives to the request, to hear the same. */
export type PageCallbacks<Pieces> = Pick<Told<Pieces>, Needed & keyof Told<Pieces>> & Partial<Told<Pieces>>;

// biome-ignore lint/suspicious/noExplicitAny: a member of any payload; `unknown` would refuse them all
export type Member = Ask<any, any, any> | Tell<any> | Push<any> | Stream<any, any, any>;
export type Area = Record<string, Member>;

type Draft<M extends Member> = M & { verb?: string };

/** Gives every member without a channel of its own the channel `prefix:member`, or `prefix:verb`. */
export function area<A extends Area>(prefix: string, members: A): A {
  return Object.fromEntries(
    Object.entries(members).map(([name, member]: [string, Draft<Member>]) => [
      name,
      { ...member, channel: member.channel || `${prefix}:${member.verb ?? name}` },
    ]),
  ) as A;
}

export function ask<Reply>(verb?: string): Ask<[], undefined, Reply> {
  return askWith(() => undefined, verb);
}

export function askFor<Payload, Reply>(verb?: string): Ask<[payload: Payload], Payload, Reply> {
  return askWith((payload: Payload) => payload, verb);
}

export function askWith<Args extends unknown[], Payload, Reply>(
  pack: (...args: Args) => Payload,
  verb?: string,
): Ask<Args, Payload, Reply> {
  return { shape: 'ask', channel: '', pack, verb } as Ask<Args, Payload, Reply>;
}

export function write<Payload, Reply>(verb?: string): Write<[payload: Payload], Payload, Reply> {
  return { ...askFor<Payload, Reply>(verb), writes: true };
}

/** A change of one record: the member takes the id and the change, the payload carries both. */
export function askToChange<Change, Reply>(
  verb?: string,
): Ask<[id: string, data: Change], { id: string; data: Change }, Reply> {
  return askWith((id: string, data: Change) => ({ id, data }), verb);
}

export function tell<Payload>(verb?: string): Tell<Payload> {
  return { shape: 'tell', channel: '', verb } as Tell<Payload>;
}

export function push<Payload>(channel: string): Push<Payload> {
  return { shape: 'push', channel };
}

export function stream<Request, Pieces, Options = undefined>(
  channel: string,
  family: string,
  kinds: readonly (keyof Pieces & StreamKind)[],
  id: Stream<Request>['id'],
): Stream<Request, Pieces, Options> {
  return { shape: 'stream', channel, family, kinds, id } as Stream<Request, Pieces, Options>;
}

/** Where one kind of piece of one run arrives. */
export function pieceChannel({ family }: Pick<Stream, 'family'>, kind: StreamKind, id: string): string {
  return `${family}:${kind}:${id}`;
}

/** `onData` for `data`: what a page gives to hear of it, and what a run calls to tell. */
export const callbackName = (kind: StreamKind) => `on${kind[0]!.toUpperCase()}${kind.slice(1)}`;

/** What a page holds for a member. */
export type PageMember<M> =
  M extends Ask<infer Args, infer _Payload, infer Reply>
    ? (...args: Args) => Promise<Reply>
    : M extends Tell<infer Payload>
      ? (payload: Payload) => void
      : M extends Push<infer Payload>
        ? (listener: (payload: Payload) => void) => () => void
        : M extends Stream<infer Request, infer Pieces, infer Options>
          ? (request: Request, callbacks: PageCallbacks<Pieces>, options?: Options) => () => void
          : never;

export type PageArea<A> = { [Name in keyof A]: PageMember<A[Name]> };

export type PayloadOf<M> =
  M extends Ask<infer _Args, infer Payload, infer _Reply>
    ? Payload
    : M extends Tell<infer Payload> | Push<infer Payload>
      ? Payload
      : never;
/** What the handler of a member may return. */
export type AnswerTo<M> = M extends Write ? ReplyOf<M> : ReplyOf<M> | Promise<ReplyOf<M>>;
export type ReplyOf<M> = M extends Ask<infer _Args, infer _Payload, infer Reply> ? Reply : never;

export interface One<Row> {
  data: Row;
}
export interface Done {
  success: boolean;
}

/** The five members of an area that keeps records. */
export function records<Row, Create, Patch>() {
  return {
    getList: askFor<ListParams | undefined, ListResult<Row>>(),
    getOne: askFor<string, One<Row | null>>(),
    create: write<Create, One<Row>>(),
    update: { ...askToChange<Patch, One<Row>>(), writes: true as const },
    delete: write<string, One<Row>>(),
  };
}
