import { useState } from 'react';
import { useNotify, useRefresh } from 'react-admin';
import { enterNew } from '../enter';
import { messageOf } from '../errors';
import { usePendingWork } from '../pending-work';

interface KeptListOptions<Row, Change> {
  statusKey: string;
  /** As the program answers it. */
  list: { data?: Row[]; isPending: boolean; error: Error | null };
  /** Where it is kept. */
  store: {
    add: (position: number) => Promise<{ data: Row }>;
    update: (id: string, change: Change) => Promise<unknown>;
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

interface Lists<Row> {
  shown: Row[];
  stored: Row[];
  /** In which the writer has just put them: a list that was asked for before that may still come. */
  order: string[] | null;
}

const inOrder = <Row extends { id: string }>(rows: Row[], order: string[]) => [
  ...order.flatMap((id) => rows.find((row) => row.id === id) ?? []),
  ...rows.filter(({ id }) => !order.includes(id)),
];

/**
 * A list that the writer keeps in order, with all that can be done to it. Each change is stored at once, and told to
 * the writer when it fails.
 */
export function useKeptList<Row extends { id: string }, Change>(options: KeptListOptions<Row, Change>) {
  const { statusKey, list, store, text, nameField, onStored } = options;
  const notify = useNotify();
  const refresh = useRefresh();
  const track = usePendingWork(statusKey);
  const { data = none as Row[], isPending, error } = list;
  const [{ shown, stored, order }, setLists] = useState<Lists<Row>>({
    shown: data,
    stored: data,
    order: null,
  });
  if (stored !== data) setLists({ shown: order ? inOrder(data, order) : data, stored: data, order });
  const [newId, setNewId] = useState<string | null>(null);
  const tell = (failure: string) => notify(failure, { type: 'error' });
  const settle = () => {
    refresh();
    onStored?.();
  };

  const create = async () => {
    try {
      const { data: added } = await track(store.add(shown.length));
      setNewId(added.id);
      settle();
      return added;
    } catch {
      tell(text('createError'));
      return null;
    }
  };
  const add = () => enterNew(create(), nameField);

  const update = async (id: string, change: Change) => {
    try {
      await track(store.update(id, change));
      settle();
    } catch (failure) {
      tell(text('updateError'));
      throw failure;
    }
  };

  const remove = async (id: string) => {
    try {
      await track(store.delete(id));
      settle();
    } catch (failure) {
      tell(messageOf(failure).trim() || text('deleteError'));
    }
  };

  const reorder = async (ordered: Row[]) => {
    const ids = ordered.map(({ id }) => id);
    if (ids.every((id, index) => id === shown[index]?.id)) return;
    setLists({ shown: ordered, stored, order: ids });
    const end = (isStored: boolean) =>
      setLists((lists) => {
        // The writer may have put them into yet another order.
        if (lists.order !== ids) return lists;
        return { ...lists, shown: isStored ? lists.shown : lists.stored, order: null };
      });
    try {
      await track(store.reorder(ids));
      notify(text('reorderSuccess'), { type: 'info', autoHideDuration: 2000 });
      settle();
      end(true);
    } catch {
      settle();
      end(false);
      tell(text('reorderError'));
    }
  };

  return { rows: shown, isPending, error, newId, add, update, remove, reorder };
}
