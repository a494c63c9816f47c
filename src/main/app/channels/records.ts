import type { One, Request, Write } from '#shared/channels/define';
import type { ListParams, ListResult } from '#shared/records/common';
import type { Router } from '../router';

interface RecordArea<Row, Create, Patch> {
  getList: Request<[ListParams | undefined], ListParams | undefined, ListResult<Row>>;
  getOne: Request<[string], string, One<Row | null>>;
  create: Write<[Create], Create, One<Row>>;
  update: Write<[string, Patch], { id: string; data: Patch }, One<Row>>;
  delete: Write<[string], string, One<Row>>;
}

interface RecordService<Row, Create, Patch> {
  list(params?: ListParams): ListResult<Row>;
  getOne(id: string): Row | null | undefined;
  create(data: Create): Row;
  update(id: string, data: Patch): Row;
  remove(id: string): Row;
}

interface AreaHooks<Create> {
  /** Completes the input of a creation. */
  prepare?(input: Create): Create;
  onUpdated?(id: string): void;
  /** Work that follows a change or a deletion. The reply waits for it. */
  replyAfter?(): Promise<unknown>;
}

/** Serves the five standard channels of an area with the methods of its service. */
export function answerRecords<Row, Create, Patch>(
  router: Router,
  area: RecordArea<Row, Create, Patch>,
  service: RecordService<Row, Create, Patch>,
  { prepare = (input) => input, onUpdated, replyAfter }: AreaHooks<Create> = {},
): void {
  router.answer(area.getList, (params) => service.list(params));
  answerData(router, area.getOne, (id) => service.getOne(id) ?? null);
  answerData(router, area.create, (input) => service.create(prepare(input)));
  const update = ({ id, data: patch }: { id: string; data: Patch }) => {
    const data = service.update(id, patch);
    onUpdated?.(id);
    return { data };
  };
  router.answer(area.update, update, replyAfter);
  router.answer(area.delete, (id) => ({ data: service.remove(id) }), replyAfter);
}

/**
 * Serves a channel whose reply is the result of `operation`, wrapped as `{ data }`. There are two signatures, because
 * the operation of a `Write` must return no promise.
 */
export function answerData<Payload, Result>(
  router: Router,
  // biome-ignore lint/suspicious/noExplicitAny: the page's arguments do not matter on this side
  member: Write<any, Payload, One<Result>>,
  operation: (payload: Payload) => Result,
): void;
export function answerData<Payload, Result>(
  router: Router,
  // biome-ignore lint/suspicious/noExplicitAny: the page's arguments do not matter on this side
  member: Request<any, Payload, One<Result>> & { writes?: never },
  operation: (payload: Payload) => Result | Promise<Result>,
): void;
export function answerData(
  router: Router,
  member: Request<never, unknown, One<unknown>>,
  operation: (payload: unknown) => unknown,
): void {
  router.answer(member, async (payload) => ({ data: await operation(payload) }));
}
