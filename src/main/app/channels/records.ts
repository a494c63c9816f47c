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

/** What an area does besides the call: before a creation, and after a change, before its reply is sent. */
interface Besides<Create> {
  prepare?(input: Create): Create;
  updated?(id: string): void;
}

/** Registers the five members of an area that keeps records over the service that keeps them. */
export function answerRecords<Row, Create, Patch>(
  router: Router,
  area: RecordArea<Row, Create, Patch>,
  service: RecordService<Row, Create, Patch>,
  { prepare = (input) => input, updated }: Besides<Create> = {},
): void {
  router.answer(area.getList, (params) => service.list(params));
  router.answer(area.getOne, async (id) => ({ data: (await service.getOne(id)) ?? null }));
  router.answer(area.create, async (input) => ({ data: await service.create(prepare(input)) }));
  router.answer(area.update, async ({ id, data: patch }) => {
    const data = await service.update(id, patch);
    updated?.(id);
    return { data };
  });
  router.answer(area.delete, async (id) => ({ data: await service.remove(id) }));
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
