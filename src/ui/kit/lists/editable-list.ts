import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useNotify } from 'react-admin';
import { isGone } from '#shared/errors';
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
import { readAgain } from '../records/refreshers';

interface EditableListOptions<Row, Fields, Read> {
  /** The name of the list for `useWholeList`. */
  name: string;
  /** Applies a change to the records that contain the rows, if the rows are no list of their own. */
  within?: (change: Change<Row[]>) => Change<Read>;
  list: { data?: Row[]; isPending: boolean; error: Error | null };
  /** Creates a new row as the page shows it. */
  begin: (id: string, position: number) => Row;
  store: {
    create: (row: Row) => Promise<unknown>;
    update: (id: string, fields: Fields) => Promise<unknown>;
    delete: (id: string) => Promise<unknown>;
    reorder: (ids: string[]) => Promise<unknown>;
  };
  /** Translates `createError`, `updateError`, `deleteError`, `reorderError` and `reorderSuccess`. */
  text: (name: string) => string;
  /** The selector of the name field of a row. */
  nameField: (id: string) => string;
}

const none: never[] = [];

/**
 * A list whose rows the writer can add, edit, delete and sort. Each change is stored at once. If that fails, a message
 * tells the writer.
 */
export function useEditableList<
  Row extends { id: string; position: number },
  Fields extends Partial<Row>,
  Read = Row[],
>(options: EditableListOptions<Row, Fields, Read>) {
  const { name, list, begin, store, text, nameField } = options;
  const { within = (change) => change as unknown as Change<Read> } = options;
  const changeList = useChange<Read>(name);
  const createRow = useCreation<Read>(name);
  const client = useQueryClient();
  const notify = useNotify();
  const { data: rows = none as Row[], isPending, error } = list;
  const [addedId, setAddedId] = useState<string | null>(null);

  // The program tells why it refuses a deletion, for example that of a language with novels.
  const notifyFailure = (failure: string, message = '') =>
    notify((failure === 'deleteError' && message.trim()) || text(failure), { type: 'error' });
  const storeChange = async (show: Change<Row[]>, request: () => Promise<unknown>, failure: string) => {
    try {
      await changeList(within(show), request);
    } catch (error) {
      notifyFailure(failure, messageOf(error));
      // The row was deleted elsewhere. As long as it is shown, its unsaved name would keep the writer on the page.
      if (isGone(error)) await readAgain(client, { queryKey: [name] });
      throw error;
    }
  };
  const alreadyReported = () => undefined;
  return {
    rows,
    isPending,
    error,
    /** The row that was added last. */
    newId: addedId,
    add() {
      const row = begin(newId(), Math.max(-1, ...rows.map(({ position }) => position)) + 1);
      createRow({
        show: within(withNew(row)),
        request: () => store.create(row),
        draw: () => setAddedId(row.id),
        field: nameField(row.id),
        onFailure: () => notifyFailure('createError'),
      });
    },
    update: (id: string, fields: Fields) =>
      storeChange(withFields<Row>(id, fields), () => store.update(id, fields), 'updateError'),
    remove: (id: string) =>
      storeChange(without(id), () => store.delete(id), 'deleteError').catch(alreadyReported),
    reorder(list: Row[]) {
      const ids = list.map(({ id }) => id);
      if (ids.every((id, index) => id === rows[index]?.id)) return;
      storeChange(ordered(ids), () => store.reorder(ids), 'reorderError').then(
        () => notify(text('reorderSuccess'), { type: 'info', autoHideDuration: 2000 }),
        alreadyReported,
      );
    },
  };
}
