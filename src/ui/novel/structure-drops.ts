/*
 * Turns a drop between sortable lists into the ids and orders that a move needs. A list on the
 * page is matched to its parent through an attribute on an element around it, and the orders come
 * from the ids passed in, not from the page. The two converters then rename the general fields for
 * chapters and scenes.
 */
import type { ChapterMove, SceneMove } from '#shared/channels/structure';
import type { Drop } from '../kit/sorting/SortableList';

export interface Parent {
  id: string;
  itemIds: string[];
}

export interface Move {
  itemId: string;
  fromId: string;
  toId: string;
  /** The orders after the drop. */
  fromOrder: string[];
  toOrder: string[];
}

/** Calculates the new orders from the lists before a drop; null if the drop changes nothing. */
export function readDrop(
  { from, to, oldIndex, newIndex }: Drop,
  parents: Parent[],
  attribute: 'data-act-id' | 'data-chapter-id',
): Move | null {
  const parentAt = (list: Element) => {
    const id = list.closest(`[${attribute}]`)?.getAttribute(attribute);
    return parents.find((parent) => parent.id === id);
  };
  const source = parentAt(from);
  const target = parentAt(to);
  const itemId = source?.itemIds[oldIndex];
  // The item is missing if the index is past the end of the list, as when the part was deleted
  // during the drag.
  if (!source || !target || !itemId) return null;
  if (source === target && oldIndex === newIndex) return null;
  const fromOrder = source.itemIds.filter((id) => id !== itemId);
  // The item is taken out first, so that newIndex counts places without it: moving `a` from 0 to 2
  // in a, b, c gives b, c and then b, c, a.
  const toOrder = target.itemIds.filter((id) => id !== itemId);
  toOrder.splice(newIndex, 0, itemId);
  return { itemId, fromId: source.id, toId: target.id, fromOrder, toOrder };
}

export const chapterMove = ({ itemId, fromId, toId, ...orders }: Move): ChapterMove => ({
  chapterId: itemId,
  fromActId: fromId,
  toActId: toId,
  ...orders,
});

export const sceneMove = ({ itemId, fromId, toId, ...orders }: Move): SceneMove => ({
  sceneId: itemId,
  fromChapterId: fromId,
  toChapterId: toId,
  ...orders,
});
