import { MutationObserver, type QueryClient, useMutationState, useQueryClient } from '@tanstack/react-query';
import { useCallback } from 'react';
import { readAgain } from './refreshers';

/** The records that a page reads together, such as `['notes', novelId]`. */
type Records = readonly [name: string, of?: string | null];

/** What a change makes of records that were read without it. Such as know of it already stay as they are. */
export type Change<Read> = (read: Read) => Read;

const keyOf = (records: Records) => ['changes', ...records];

/**
 * Asks the program for a change that stands on the page meanwhile, wherever `useChanges` looks, and until what is read
 * has it too. One that is refused goes by itself. What the writer enters with their next key comes by `drawAtOnce`.
 */
export function change<Read, Answer>(
  client: QueryClient,
  records: Records,
  show: Change<Read>,
  request: () => Promise<Answer>,
): Promise<Answer> {
  // Before anything is drawn: the program answers in the order in which it is asked, and what is read next has the change.
  const answer = request();
  const sending = new MutationObserver<Answer, Error, Change<Read>>(client, {
    mutationKey: keyOf(records),
    mutationFn: () => answer,
    onSuccess: () => readAgain(client, { queryKey: [records[0]] }),
    gcTime: 0,
  });
  const forget = () => sending.reset();
  sending.mutate(show).then(forget, forget);
  return answer;
}

/** The same for a component: `const changeNotes = useChange<Note[]>('notes', novelId)`. */
export function useChange<Read>(...[name, of]: Records) {
  const client = useQueryClient();
  return useCallback(
    <Answer>(show: Change<Read>, request: () => Promise<Answer>) =>
      change(client, of === undefined ? [name] : [name, of], show, request),
    [client, name, of],
  );
}

/** What the page shows of the records that it has read: for the `select` of their query. */
export function useChanges<Read>(...records: Records): Change<Read> {
  const changes = useMutationState({
    filters: { mutationKey: keyOf(records), status: 'pending' },
    select: ({ state }) => state.variables as Change<Read>,
  });
  return useCallback((read) => changes.reduce((shown, show) => show(shown), read), [changes]);
}

/** The same at this moment, for what asks only now and then. */
export function shownOf<Read>(client: QueryClient, records: Records, read: Read): Read {
  const pending = client.getMutationCache().findAll({ mutationKey: keyOf(records), status: 'pending' });
  return pending.reduce((shown, { state }) => (state.variables as Change<Read>)(shown), read);
}

/** The same for the query of one record, which is null when it is gone. */
export function useChangesOfOne<Kind extends Row>(name: string, id: string | null) {
  const show = useChanges<Kind[]>(name);
  return useCallback(
    (row: Kind | null) => show(row ? [row] : []).find((shown) => shown.id === id) ?? null,
    [show, id],
  );
}

interface Row {
  id: string;
}

export const newId = (): string => crypto.randomUUID();

/** What the page gives to a record that it makes. */
export function newRow() {
  const now = new Date().toISOString();
  return { id: newId(), state: 'active', createdAt: now, updatedAt: now };
}

export const withNew =
  <Kind extends Row>(row: Kind): Change<Kind[]> =>
  (rows) =>
    rows.some(({ id }) => id === row.id) ? rows : [...rows, row];

export const withFields =
  <Kind extends Row>(id: string, fields: Partial<Kind>): Change<Kind[]> =>
  (rows) =>
    rows.map((row) => (row.id === id ? { ...row, ...fields } : row));

export const without =
  <Kind extends Row>(gone: string): Change<Kind[]> =>
  (rows) =>
    rows.filter(({ id }) => id !== gone);

export const ordered =
  <Kind extends Row>(order: string[]): Change<Kind[]> =>
  (rows) => [
    ...order.flatMap((id) => rows.find((row) => row.id === id) ?? []),
    ...rows.filter(({ id }) => !order.includes(id)),
  ];
