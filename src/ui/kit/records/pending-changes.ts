import { MutationObserver, type QueryClient, useMutationState, useQueryClient } from '@tanstack/react-query';
import { useCallback } from 'react';
import { isGone } from '#shared/errors';
import { messageOf } from '../errors';
import { drawAtOnce } from '../keys/draw-at-once';
import { enterDrawn } from '../keys/focus-new-field';
import { EditSaver } from '../saving/autosave';
import { useSavingRegister } from '../saving/SavingStatusProvider';
import type { SavingRegister } from '../saving/saving-register';
import { untilRead } from './refreshers';
import { areNewRecordsDue, newRecordsStored, noteNewRecord, refusedRecords } from './unstored-records';

/** The records that a page reads together, such as `['notes', novelId]`. */
type Records = readonly [name: string, of?: string | null];

/** What a change makes of records that were read without it. Such as know of it already stay as they are. */
export type Change<Read> = (read: Read) => Read;

const keyOf = ([name, of]: Records) => ['changes', name, ...(of === undefined ? [] : [of])];

/**
 * Asks the program for a change that stands on the page meanwhile, wherever `useChanges` looks, and until what is read
 * has it too. One that is refused goes by itself.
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
    onSuccess: () => untilRead(client, records[0]),
    gcTime: 0,
  });
  const forget = () => sending.reset();
  sending.mutate(show).then(forget, forget);
  return answer;
}

/** The same for a component, for all but what is new: `const changeNotes = useChange<Note[]>('notes', novelId)`. */
export function useChange<Read>(...[name, of]: Records) {
  const client = useQueryClient();
  const { registerSaveHandler } = useSavingRegister();
  return useCallback(
    <Answer>(show: Change<Read>, request: () => Promise<Answer>) =>
      change(client, [name, of], show, async () => {
        const answer = request();
        // An undo is about what was asked for before it. What failed has been told, and keeps nobody.
        const answered = answer.catch(() => undefined);
        answered.then(registerSaveHandler(`change-${newId()}`, () => answered));
        try {
          return await answer;
        } catch (error) {
          if (!isGone(error) || !areNewRecordsDue()) throw error;
          // It may be about one that was refused and is tried again.
          await newRecordsStored();
          return request();
        }
      }),
    [client, name, of, registerSaveHandler],
  );
}

interface Creation<Read, Answer> {
  /** `withNew(row)`, or where else it stands. */
  show: Change<Read>;
  request: () => Promise<Answer>;
  /** Whatever else changes on the page with it. */
  draw?: () => void;
  /** The field of what is new that takes the writer's next key. */
  field?: string;
  onFailure: (message: string) => void;
}

/**
 * For what is new: it stands on the page when this returns, and the writer in it. Should the program refuse it, it stays
 * with all that is typed there, and is sent again until it is stored.
 */
export function useCreation<Read>(...[name, of]: Records) {
  const client = useQueryClient();
  const register = useSavingRegister();
  return useCallback(
    <Answer>({ show, request, draw, field, onFailure }: Creation<Read, Answer>): Promise<Answer> => {
      const creating = drawAtOnce(() => {
        draw?.();
        return change(client, [name, of], show, () => untilStored(register, request, onFailure));
      });
      noteNewRecord(creating);
      if (field) enterDrawn(field);
      return creating;
    },
    [client, name, of, register],
  );
}

/** Fails only when there is no place for it any more: a new scene waits for a new chapter that was refused. */
function untilStored<Answer>(
  register: SavingRegister,
  request: () => Promise<Answer>,
  onFailure: (message: string) => void,
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const statusKey = `new-${newId()}`;
    const save = async () => {
      try {
        resolve(await request());
        refusedRecords.delete(statusKey);
      } catch (error) {
        if (!isGone(error)) refusedRecords.add(statusKey);
        if (refusedRecords.size) throw error;
        onFailure(messageOf(error));
        reject(error);
      }
    };
    const onSettled = (): void => leave();
    const saver = new EditSaver<boolean>(register, { statusKey, stored: false, save, onFailure, onSettled });
    const leave = saver.attach();
    saver.change(true);
    saver.saveNow();
  });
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
