import './sorting.css';
import { Box, type BoxProps } from '@mui/material';
import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import { flushSync } from 'react-dom';
import Sortable, { type Options, type SortableEvent } from 'sortablejs';
import { isDragging } from './dragging';
import { putAt, sortByKeyboard } from './keyboard-sorting';

export interface Drop {
  from: HTMLElement;
  to: HTMLElement;
  oldIndex: number;
  newIndex: number;
}

interface SortableListProps<Item> extends Pick<Options, 'swapThreshold' | 'scroll'> {
  list: readonly Item[];
  /** Called with the new order if it has changed. When an item moves to another list, both lists are called. */
  setList?: (list: Item[]) => void;
  /** Called with the move itself, on the list that the item came from. */
  onDrop?: (drop: Drop) => void;
  onStart?: (event: Event) => void;
  onEnd?: () => void;
  /** The class of the handles; see `DragHandle`. */
  handle: string;
  /** Items can move between lists of the same group. */
  group: string;
  children: ReactNode;
}

type BoxRest = Omit<BoxProps, keyof SortableListProps<unknown>>;

/** The current props of each list on the page. A drop needs those of both lists. */
const contents = new WeakMap<
  Element,
  Pick<SortableListProps<unknown>, 'list' | 'setList' | 'onDrop' | 'handle'>
>();

/**
 * A list whose items can be moved with the mouse or by keys. On an item's handle, Space lifts the item and drops it, the
 * arrow keys move it, and Escape puts it back.
 */
export function SortableList<Item>(props: SortableListProps<Item> & BoxRest) {
  const { list, setList, onDrop, onStart, onEnd, handle, group, swapThreshold, scroll, children, ...box } =
    props;
  const container = useRef<HTMLDivElement>(null);
  const listeners = useRef({ onStart, onEnd });
  useLayoutEffect(() => {
    contents.set(container.current!, { list, setList, onDrop, handle } as never);
    listeners.current = { onStart, onEnd };
  });
  useEffect(() => {
    const element = container.current!;
    let endEscape = () => {};
    const sortable = Sortable.create(element, {
      ...options,
      // `keepFocus` must see the press before the library clears the selection, and `returnFocus` must see its end.
      supportPointer: false,
      dropBubble: true,
      group,
      handle: `.${handle}`,
      ...(swapThreshold !== undefined && { swapThreshold }),
      ...(scroll !== undefined && { scroll }),
      onStart({ originalEvent, item, from, oldIndex }: SortableEvent & { originalEvent?: Event }) {
        isDragging.set(true);
        endEscape = onEscape(() => {
          putAt(item, from, oldIndex!);
          // The library has no function that ends a drag.
          document.dispatchEvent(new MouseEvent('mouseup', { cancelable: true }));
        });
        if (originalEvent) listeners.current.onStart?.(originalEvent);
      },
      onEnd({ item, from, to, oldIndex, newIndex }) {
        endEscape();
        listeners.current.onEnd?.();
        if (oldIndex !== undefined && newIndex !== undefined)
          dropItem(item, { from, to, oldIndex, newIndex });
        isDragging.set(false);
        setTimeout(allowNextClick);
      },
    } as Options);
    const stopKeyboardSorting = sortByKeyboard({ list: element, sortable, handle, group, onDrop: dropItem });
    return () => {
      stopKeyboardSorting();
      endEscape();
      sortable.destroy();
      isDragging.set(false);
    };
  }, [handle, group, swapThreshold, scroll]);
  return (
    <Box ref={container} data-sortable-group={group} {...box}>
      {children}
    </Box>
  );
}

/**
 * The options of the sorting library. With `forceFallback`, the page draws the dragged card itself. It then looks the
 * same on every system and follows the pointer without delay.
 */
const options: Options = {
  animation: 150,
  forceFallback: true,
  fallbackTolerance: 3,
  // A card can be dropped anywhere in another list, not only near its centre.
  invertedSwapThreshold: 1,
  // A long storyboard scrolls quickly enough to move a card from the first act to the last.
  scrollSensitivity: 80,
  scrollSpeed: 20,
  dragClass: 'carried-item',
  ghostClass: 'place-of-carried-item',
};

/** Calls `act` when Escape is pressed, and keeps the key from the rest of the page. Returns a function that stops it. */
function onEscape(act: () => void): () => void {
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopImmediatePropagation();
    act();
  };
  window.addEventListener('keydown', onKeyDown, true);
  return () => window.removeEventListener('keydown', onKeyDown, true);
}

/**
 * Sends the library a click after each drag. It suppresses the click that ends a drag. If the browser sends no such
 * click, the library would suppress the writer's next one instead.
 */
function allowNextClick() {
  const stop = (event: Event) => event.stopImmediatePropagation();
  document.addEventListener('click', stop, true);
  document.dispatchEvent(new MouseEvent('click', { cancelable: true }));
  document.removeEventListener('click', stop, true);
}

/** Moves the element back to where React rendered it, and renders the new order before the browser paints. */
function dropItem(item: HTMLElement, drop: Drop) {
  const { from, to, oldIndex, newIndex } = drop;
  putAt(item, from, oldIndex);
  isDragging.set(false);
  const source = contents.get(from);
  const target = contents.get(to);
  if (!source || !target || (from === to && oldIndex === newIndex)) return;
  const movedItem = source.list[oldIndex];
  const remaining = source.list.toSpliced(oldIndex, 1);
  flushSync(() => {
    source.onDrop?.(drop);
    if (from !== to) source.setList?.(remaining);
    target.setList?.((from === to ? remaining : target.list).toSpliced(newIndex, 0, movedItem));
  });
  // The moved item keeps the focus, so that the next key, such as an undo, applies to it.
  to.children[newIndex]?.querySelector<HTMLElement>(`.${source.handle}`)?.focus({ preventScroll: true });
}
