import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useCallback } from 'react';
import { flushSync } from 'react-dom';
import { isGone } from '#shared/errors';
import { Signal } from '#shared/signal';
import { messageOf } from '../errors';
import { ignoreSecondClick } from '../keys/clicks';
import { focusField } from '../keys/focus-new-field';
import { EditSaver } from '../saving/autosave';
import { useSavingRegister } from '../saving/SavingStatusProvider';
import type { SavingRegister } from '../saving/saving-register';
import { Store, useStore } from '../store';
import { storyLists, untilReadAgain } from './refreshers';
import {
  addUnstoredRecord,
  hasUnstoredRecords,
  refusedRecords,
  unstoredRecordsSettled,
} from './unstored-records';

/** The name of a list of records, and the novel or other owner it belongs to, such as `['notes', novelId]`. */
type Records = readonly [name: string, of?: string | null];

/**
 * Applies a change to records as the program last returned them. It must not apply twice if they already contain it.
 */
export type Change<Read> = (read: Read) => Read;

interface PendingChange {
  /** The owner of the changed records. Without one, the change concerns the records of every owner. */
  of?: string | null;
  show: Change<unknown>;
  ended: Promise<void>;
}

/** The changes that the page shows before it has read them from the program, by the name of their records. */
const pendingChanges = new Map<string, Store<readonly PendingChange[]>>();

function pendingOf(name: string) {
  const pending = pendingChanges.get(name) ?? new Store<readonly PendingChange[]>([]);
  pendingChanges.set(name, pending);
  return pending;
}

/** Sent before this page changes the story. Chats and preferences are no part of it. */
export const beforeChange = new Signal();

export interface ChangeOptions {
  /** True for the words of an editor, which itself adds its steps to those that the undo key takes back. */
  hasOwnSteps?: boolean;
}

/**
 * Sends a change to the program. Until the page has read the changed records, everything that uses `useChanges` shows
 * them with the change. If the program refuses it, it disappears from the page.
 */
export function change<Read, Answer>(
  client: QueryClient,
  [name, of]: Records,
  show: Change<Read>,
  request: () => Promise<Answer>,
  { hasOwnSteps = false }: ChangeOptions = {},
): Promise<Answer> {
  // The request is sent before anything renders. The program answers in order, so later reads contain the change.
  if (storyLists.includes(name) && !hasOwnSteps) beforeChange.emit();
  const answer = request();
  const pending = pendingOf(name);
  const earlier = pending.read();
  const end = () => pending.set(pending.read().filter((other) => other !== pendingChange));
  const ended = answer
    // This change is shown until all earlier ones have ended. Alone, they would show what it has replaced.
    .then(() => Promise.all([untilReadAgain(client, name), ...earlier.map((other) => other.ended)]))
    .then(end, end);
  const pendingChange: PendingChange = { of, show: show as Change<unknown>, ended };
  pending.set([...earlier, pendingChange]);
  return answer;
}

/**
 * The `change` function for a component: `const changeNotes = useChange<Note[]>('notes', novelId)`. For new records,
 * use `useCreation`.
 */
export function useChange<Read>(...[name, of]: Records) {
  const client = useQueryClient();
  return useCallback(
    <Answer>(show: Change<Read>, request: () => Promise<Answer>, options?: ChangeOptions) => {
      const send = () =>
        request().catch(async (error) => {
          if (!isGone(error) || !hasUnstoredRecords()) throw error;
          // The record may be new and not stored yet. The change is sent again after it.
          await unstoredRecordsSettled();
          return request();
        });
      return change(client, [name, of], show, send, options);
    },
    [client, name, of],
  );
}

/**
 * The `change` function for deletions. The record leaves the page before the program is asked, so that its editors have
 * sent their last words, which an undo restores. It is asked before the next key, which may be that undo.
 */
export function useDeletion<Read>(...[name, of]: Records) {
  const changeRecords = useChange<Read>(name, of);
  const { saveNow } = useSavingRegister();
  return useCallback(
    <Answer>(show: Change<Read>, request: () => Promise<Answer>) =>
      flushSync(() =>
        changeRecords(show, async () => {
          // Continues as soon as `flushSync` has returned, and before the next key.
          await undefined;
          saveNow();
          return request();
        }),
      ),
    [changeRecords, saveNow],
  );
}

interface Creation<Read> {
  /** Adds the new record to the records of the page, usually `withNew(row)`. */
  show: Change<Read>;
  request: () => Promise<unknown>;
  /** Changes other state of the page in the same render. */
  draw?: () => void;
  /** The selector of the field in the new record that gets the focus. */
  field?: string;
  onStored?: () => void;
  onFailure: (message: string) => void;
}

/**
 * Creates a record. The page shows it, with the focus in its field, before the function returns. If the program refuses
 * it, it stays on the page with everything that is typed there, and is sent again until it is stored.
 */
export function useCreation<Read>(...[name, of]: Records) {
  const client = useQueryClient();
  const register = useSavingRegister();
  return useCallback(
    ({ show, request, draw, field, onStored, onFailure }: Creation<Read>) => {
      const creating = flushSync(() => {
        draw?.();
        return change(client, [name, of], show, () => sendUntilStored(register, request, onFailure));
      });
      addUnstoredRecord(creating);
      // `onFailure` has told the writer about a failure.
      creating.then(onStored, () => undefined);
      ignoreSecondClick();
      if (field) focusField(field);
    },
    [client, name, of, register],
  );
}

/**
 * Sends a new record until it is stored. A scene may belong to a chapter that was refused, and then waits for it. It
 * fails only if its chapter was deleted.
 */
function sendUntilStored(
  register: SavingRegister,
  request: () => Promise<unknown>,
  onFailure: (message: string) => void,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const statusKey = `new-${newId()}`;
    const save = async () => {
      try {
        await request();
        resolve();
        refusedRecords.delete(statusKey);
      } catch (error) {
        const isChapterMissing = isGone(error);
        if (isChapterMissing) refusedRecords.delete(statusKey);
        else refusedRecords.add(statusKey);
        // The saver tries again after an error. A missing chapter may still come if it is one of the refused records.
        if (!isChapterMissing || refusedRecords.size) throw error;
        onFailure(messageOf(error));
        reject(error);
      }
    };
    const saver = new EditSaver<boolean>(register, { statusKey, stored: false, save, onFailure });
    const detach = saver.attach();
    saver.change(true);
    // No open field holds this change. The saver sends it until it is saved, as it does after a field has closed.
    detach();
  });
}

function applyChanges<Read>(changes: readonly PendingChange[], read: Read, of?: string | null): Read {
  const ofOwner = changes.filter((change) => of === undefined || change.of === undefined || change.of === of);
  return ofOwner.reduce((shown, { show }) => show(shown) as Read, read);
}

/** Returns a function that applies all pending changes to the records of a query. Use it as the query's `select`. */
export function useChanges<Read>(...[name, of]: Records): Change<Read> {
  const changes = useStore(pendingOf(name));
  return useCallback((read) => applyChanges(changes, read, of), [changes, of]);
}

/** Applies the pending changes once, outside of a component. */
export const shownOf = <Read>([name, of]: Records, read: Read): Read =>
  applyChanges(pendingOf(name).read(), read, of);

/** `useChanges` for the query of a single record, which is null after its deletion. */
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

/** The fields that every new record needs. */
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
  <Kind extends Row>(removedId: string): Change<Kind[]> =>
  (rows) =>
    rows.filter(({ id }) => id !== removedId);

export const ordered =
  <Kind extends Row>(order: string[]): Change<Kind[]> =>
  (rows) => [
    ...order.flatMap((id) => rows.find((row) => row.id === id) ?? []),
    ...rows.filter(({ id }) => !order.includes(id)),
  ];
