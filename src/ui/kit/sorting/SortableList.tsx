import './sorting.css';
import { Box, type BoxProps } from '@mui/material';
import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react';
import Sortable, { type Options, type SortableEvent } from 'sortablejs';
import { drawAtOnce } from '../keys/draw-at-once';
import { setCarrying } from './dragging';
import { carryByKeyboard, putAt } from './keyboard-sorting';

/** An item that was put down: from where, and where it lies now. */
export interface Drop {
  from: HTMLElement;
  to: HTMLElement;
  oldIndex: number;
  newIndex: number;
  timeStamp: number;
}

interface SortableListProps<Item> extends Pick<Options, 'swapThreshold' | 'scroll'> {
  list: readonly Item[];
  /** Shows the new order. Called only when it differs, and for both lists when an item goes from one to another. */
  setList?: (list: Item[]) => void;
  /** The same for who wants to know where an item went. */
  onDrop?: (drop: Drop) => void;
  onStart?: (event: Event) => void;
  onEnd?: () => void;
  /** The class of the part of an item by which it is moved; see `DragHandle`. */
  handle: string;
  /** Items go from one list to another of the same name. */
  group: string;
  /** One element for each item, and nothing else. */
  children: ReactNode;
}

type BoxRest = Omit<BoxProps, keyof SortableListProps<unknown>>;

/** What lies in each list of the page at this moment. */
const contents = new WeakMap<
  Element,
  Pick<SortableListProps<unknown>, 'list' | 'setList' | 'onDrop' | 'handle'>
>();

/**
 * A list whose items the writer moves: with the mouse, or with the keys of the item's handle. Space lifts the item and
 * puts it down, the arrows carry it, Escape puts it back.
 */
export function SortableList<Item>(props: SortableListProps<Item> & BoxRest) {
  const { list, setList, onDrop, onStart, onEnd, handle, group, swapThreshold, scroll, children, ...box } =
    props;
  const place = useRef<HTMLDivElement>(null);
  const listeners = useRef({ onStart, onEnd });
  useLayoutEffect(() => {
    contents.set(place.current!, { list, setList, onDrop, handle } as never);
    listeners.current = { onStart, onEnd };
  });
  useEffect(() => {
    const element = place.current!;
    let endEscape = () => {};
    const sortable = Sortable.create(element, {
      ...look,
      group,
      handle: `.${handle}`,
      ...(swapThreshold !== undefined && { swapThreshold }),
      ...(scroll !== undefined && { scroll }),
      onStart({ originalEvent, item, from, oldIndex }: SortableEvent & { originalEvent?: Event }) {
        setCarrying(true);
        endEscape = onEscape(() => {
          putAt(item, from, oldIndex!);
          // The library has no other word for the end of a drag.
          document.dispatchEvent(new PointerEvent('pointerup', { cancelable: true }));
        });
        if (originalEvent) listeners.current.onStart?.(originalEvent);
      },
      onEnd({ item, from, to, oldIndex, newIndex, timeStamp }) {
        endEscape();
        listeners.current.onEnd?.();
        if (oldIndex !== undefined && newIndex !== undefined)
          putDown(item, { from, to, oldIndex, newIndex, timeStamp });
        setCarrying(false);
        setTimeout(takeClickOfDrop);
      },
    } as Options);
    const letGo = carryByKeyboard({ list: element, sortable, handle, group, putDown });
    return () => {
      letGo();
      endEscape();
      sortable.destroy();
      setCarrying(false);
    };
  }, [handle, group, swapThreshold, scroll]);
  return (
    <Box ref={place} data-sortable-group={group} {...box}>
      {children}
    </Box>
  );
}

/** The page draws the card under the pointer itself, so that it looks the same everywhere and follows at once. */
const look: Options = {
  animation: 150,
  forceFallback: true,
  fallbackTolerance: 3,
  // A card finds room in another list wherever the pointer enters it.
  invertedSwapThreshold: 1,
  // The way from the first act to the last may be long.
  scrollSensitivity: 80,
  scrollSpeed: 20,
  dragClass: 'carried-item',
  ghostClass: 'place-of-carried-item',
};

/** Nobody else on the page hears of the key. Returns what ends the listening. */
function onEscape(act: () => void): () => void {
  const hear = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopImmediatePropagation();
    act();
  };
  window.addEventListener('keydown', hear, true);
  return () => window.removeEventListener('keydown', hear, true);
}

/**
 * The library keeps the click that ends a drag from the page. When the browser sends none, it would keep the writer's
 * next one: it gets a click of its own, which nobody else hears.
 */
function takeClickOfDrop() {
  const keep = (event: Event) => event.stopImmediatePropagation();
  document.addEventListener('click', keep, true);
  document.dispatchEvent(new MouseEvent('click', { cancelable: true }));
  document.removeEventListener('click', keep, true);
}

/** The element goes back to where the page drew it; the new order is then drawn before anybody sees the old one. */
function putDown(item: HTMLElement, drop: Drop) {
  const { from, to, oldIndex, newIndex } = drop;
  putAt(item, from, oldIndex);
  setCarrying(false);
  const source = contents.get(from);
  const target = contents.get(to);
  if (!source || !target || (from === to && oldIndex === newIndex)) return;
  const carried = source.list[oldIndex];
  const left = source.list.toSpliced(oldIndex, 1);
  drawAtOnce(() => {
    source.onDrop?.(drop);
    if (from !== to) source.setList?.(left);
    target.setList?.((from === to ? left : target.list).toSpliced(newIndex, 0, carried));
  });
  // The next key is for the item just moved, an undo first of all.
  to.children[newIndex]?.querySelector<HTMLElement>(`.${source.handle}`)?.focus({ preventScroll: true });
}
