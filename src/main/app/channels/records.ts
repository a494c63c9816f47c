import type { Ask, One } from '#shared/channels/define';
import type { ListParams, ListResult } from '#shared/records/common';
import type { Router } from '../router';

type Eventually<T> = T | Promise<T>;

interface RecordArea<Row, Create, Patch> {
  getList: Ask<[ListParams | undefined], ListParams | undefined, ListResult<Row>>;
  getOne: Ask<[string], string, One<Row | null>>;
  create: Ask<[Create], Create, One<Row>>;
  update: Ask<[string, Patch], { id: string; data: Patch }, One<Row>>;
  delete: Ask<[string], string, One<Row>>;
}

interface RecordService<Row, Create, Patch> {
  list(params?: ListParams): Eventually<ListResult<Row>>;
  getOne(id: string): Eventually<Row | null | undefined>;
  create(data: Create): Eventually<Row>;
  update(id: string, data: Patch): Eventually<Row>;
  remove(id: string): Eventually<Row>;
}

/** What an area does besides the call: before a creation, and after a write, before its reply is sent. */
export interface Besides<Row, Create> {
  prepare?(input: Create): Create;
  created?(row: Row): Eventually<unknown>;
  updated?(row: Row, id: string): Eventually<unknown>;
  deleted?(row: Row, id: string): Eventually<unknown>;
}

/** Registers the five members of an area that keeps records over the service that keeps them. */
export function answerRecords<Row, Create, Patch>(
  router: Router,
  area: RecordArea<Row, Create, Patch>,
  service: RecordService<Row, Create, Patch>,
  besides: Besides<Row, Create> = {},
): void {
  const { prepare = (input: Create) => input } = besides;
  router.answer(area.getList, (params) => service.list(params));
  router.answer(area.getOne, async (id) => ({ data: (await service.getOne(id)) ?? null }));
  router.answer(area.create, async (input) => {
    const data = await service.create(prepare(input));
    await besides.created?.(data);
    return { data };
  });
  router.answer(area.update, async ({ id, data: patch }) => {
    const data = await service.update(id, patch);
    await besides.updated?.(data, id);
    return { data };
  });
  router.answer(area.delete, async (id) => {
    const data = await service.remove(id);
    await besides.deleted?.(data, id);
    return { data };
  });
}

/** A member whose reply is the operation's result as `data`. */
export function answerData<Payload, Result>(
  router: Router,
  // biome-ignore lint/suspicious/noExplicitAny: the page's arguments do not matter on this side
  member: Ask<any, Payload, One<Result>>,
  operation: (payload: Payload) => Eventually<Result>,
): void {
  router.answer(member, async (payload) => ({ data: await operation(payload) }));
}
