import { useState } from 'react';
import { useNotify } from 'react-admin';
import { messageOf } from '../errors';
import {
  type Change,
  newId,
  ordered,
  useChange,
  useCreation,
  withFields,
  withNew,
  without,
} from '../records/pending-changes';

interface KeptListOptions<Row, Fields> {
  /** What the list is read as, by `useWholeList`. */
  name: string;
  list: { data?: Row[]; isPending: boolean; error: Error | null };
  /** The next one, as the writer finds it. */
  begin: (id: string, position: number) => Row;
  /** Where it is kept. */
  store: {
    create: (row: Row) => Promise<unknown>;
    update: (id: string, fields: Fields) => Promise<unknown>;
    delete: (id: string) => Promise<unknown>;
    reorder: (ids: string[]) => Promise<unknown>;
  };
  /** `createError`, `updateError`, `deleteError`, `reorderError` and `reorderSuccess`. */
  text: (name: string) => string;
  /** Where the name of a row is written. */
  nameField: (id: string) => string;
  /** After each change that was stored. */
  onStored?: () => void;
}

const none: never[] = [];

/**
 * A list that the writer keeps in order, with all that can be done to it. Each change is stored at once, and told to
 * the writer when it fails.
 */
export function useKeptList<Row extends { id: string }, Fields extends Partial<Row>>(
  options: KeptListOptions<Row, Fields>,
) {
  const { name, list, begin, store, text, nameField, onStored } = options;
  const changeList = useChange<Row[]>(name);
  const createRow = useCreation<Row[]>(name);
  const notify = useNotify();
  const { data: rows = none as Row[], isPending, error } = list;
  const [latest, setLatest] = useState<string | null>(null);

  const notifyFailure = (failure: string, message = '') =>
    notify((failure === 'deleteError' && message.trim()) || text(failure), { type: 'error' });
  const carryOut = async (show: Change<Row[]>, request: () => Promise<unknown>, failure: string) => {
    try {
      await changeList(show, request);
      onStored?.();
    } catch (error) {
      notifyFailure(failure, messageOf(error));
      throw error;
    }
  };
  const told = () => undefined;
  return {
    rows,
    isPending,
    error,
    newId: latest,
    add() {
      const row = begin(newId(), rows.length);
      const creating = createRow({
        show: withNew(row),
        request: () => store.create(row),
        draw: () => setLatest(row.id),
        field: nameField(row.id),
        onFailure: () => notifyFailure('createError'),
      });
      creating.then(onStored, told);
    },
    update: (id: string, fields: Fields) =>
      carryOut(withFields<Row>(id, fields), () => store.update(id, fields), 'updateError'),
    remove: (id: string) => carryOut(without(id), () => store.delete(id), 'deleteError').catch(told),
    reorder(list: Row[]) {
      const ids = list.map(({ id }) => id);
      if (ids.every((id, index) => id === rows[index]?.id)) return;
      carryOut(ordered(ids), () => store.reorder(ids), 'reorderError').then(
        () => notify(text('reorderSuccess'), { type: 'info', autoHideDuration: 2000 }),
        told,
      );
    },
  };
}
