import type Sortable from 'sortablejs';
import { texts } from '../../i18n';
import { tellScreenReader } from '../notices/screen-reader';
import { isDragging } from './dragging';
import type { Drop } from './SortableList';

interface KeyboardSorting {
  list: HTMLElement;
  sortable: Sortable;
  handle: string;
  group: string;
  onDrop: (item: HTMLElement, drop: Drop) => void;
}

/** Lets the writer move the items of a list with keys on their handles. Returns a function that stops it. */
export function sortByKeyboard(sorting: KeyboardSorting): () => void {
  const { list, handle } = sorting;
  const onKeyDown = (event: KeyboardEvent) => {
    const pressed = (event.target as Element).closest<HTMLElement>(`.${handle}`);
    const item = itemAround(pressed, list);
    if (!pressed || !item || !isLiftKey(event)) return;
    event.preventDefault();
    liftItem(item, pressed, sorting);
  };
  list.addEventListener('keydown', onKeyDown);
  return () => list.removeEventListener('keydown', onKeyDown);
}

const isLiftKey = ({ key, repeat }: KeyboardEvent) => !repeat && (key === ' ' || key === 'Enter');

/** Lifts an item and handles its keys until it is dropped or put back. */
function liftItem(
  item: HTMLElement,
  pressed: HTMLElement,
  { list, sortable, group, onDrop }: KeyboardSorting,
) {
  const oldIndex = indexOf(item);
  let isMoving = false;
  const mark = (isLifted: boolean) => {
    item.classList.toggle('lifted-item', isLifted);
    pressed.setAttribute('aria-pressed', String(isLifted));
  };
  /** Moves the item with an animation. Moving the element removes the focus from the handle, which gets it back. */
  const move = (change: () => void) => {
    const animated = sortable as Sortable & Animation;
    const hasFocus = item.contains(document.activeElement);
    isMoving = true;
    animated.captureAnimationState();
    change();
    animated.animateAll();
    if (hasFocus) pressed.focus({ preventScroll: true });
    isMoving = false;
    // The item reaches its place only at the end of the animation.
    setTimeout(
      () => item.scrollIntoView({ block: 'nearest', behavior: 'smooth' }),
      sortable.option('animation'),
    );
  };
  const end = () => {
    item.removeEventListener('keydown', onKeyDown);
    item.removeEventListener('focusout', onFocusOut);
    mark(false);
  };
  const putBack = () => {
    end();
    move(() => putAt(item, list, oldIndex));
    isDragging.set(false);
  };
  const drop = () => {
    end();
    const to = item.parentElement!;
    onDrop(item, { from: list, to, oldIndex, newIndex: indexOf(item) });
    isDragging.set(false);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (isLiftKey(event)) drop();
    else if (event.key === 'Escape') {
      putBack();
      sayPlaceOf(item);
    } else if (isArrow(event.key)) {
      const lists = document.querySelectorAll<HTMLElement>(`[data-sortable-group="${group}"]`);
      const target = nearestPlace(item, event.key, [...lists]);
      if (target) move(() => takePlace(item, target, event.key === 'ArrowUp'));
      sayPlaceOf(item);
    } else return;
    event.preventDefault();
    event.stopPropagation();
  };
  const onFocusOut = () => {
    if (!isMoving) putBack();
  };
  item.addEventListener('keydown', onKeyDown);
  item.addEventListener('focusout', onFocusOut);
  mark(true);
  tellScreenReader(texts.translate('system.sorting.lifted'));
  isDragging.set(true);
}

interface Animation {
  captureAnimationState: () => void;
  animateAll: () => void;
}

type Arrow = 'ArrowUp' | 'ArrowDown' | 'ArrowLeft' | 'ArrowRight';
const isArrow = (key: string): key is Arrow => key.startsWith('Arrow');

function sayPlaceOf(item: Element) {
  const list = item.parentElement!;
  const place = { place: indexOf(item) + 1, count: list.childElementCount, list: list.ariaLabel };
  tellScreenReader(texts.translate(`system.sorting.${list.ariaLabel ? 'placeInList' : 'place'}`, place));
}

const indexOf = (item: Element) => [...item.parentElement!.children].indexOf(item);

export function putAt(item: Element, list: Element, index: number) {
  // Inserting an element again at the same place would remove its focus.
  if (list.children[index] === item) return;
  const others = [...list.children].filter((child) => child !== item);
  list.insertBefore(item, others[index] ?? null);
}

function itemAround(element: HTMLElement | null, list: Element): HTMLElement | null {
  if (!element || element.parentElement === list) return element;
  return itemAround(element.parentElement, list);
}

/** Finds the nearest item or empty list in the direction of an arrow key. */
function nearestPlace(item: Element, arrow: Arrow, lists: Element[]): Element | undefined {
  const itemRect = placeOf(item);
  const targets = lists.flatMap((list) => {
    const others = [...list.children].filter((child) => child !== item);
    return others.length > 0 || list === item.parentElement ? others : [list];
  });
  let nearest: Element | undefined;
  let shortest = Number.POSITIVE_INFINITY;
  for (const target of targets) {
    const distance = distanceTo(arrow, itemRect, placeOf(target));
    if (distance < shortest) [nearest, shortest] = [target, distance];
  }
  return nearest;
}

/** The place of an element after its animation. */
function placeOf(element: Element): DOMRect {
  const { x, y, width, height } = element.getBoundingClientRect();
  const { e, f } = new DOMMatrix(getComputedStyle(element).transform);
  return new DOMRect(x - e, y - f, width, height);
}

/**
 * The distance in the direction of an arrow key; infinite for places in other directions. Places straight ahead count as
 * nearer than those to the side. Among equal ones, the best aligned is the nearest.
 */
function distanceTo(arrow: Arrow, from: DOMRect, to: DOMRect): number {
  const forwardDistance = {
    ArrowUp: from.top - to.bottom,
    ArrowDown: to.top - from.bottom,
    ArrowLeft: from.left - to.right,
    ArrowRight: to.left - from.right,
  }[arrow];
  // Rounded positions of neighbours may overlap by a pixel.
  if (forwardDistance < -1) return Number.POSITIVE_INFINITY;
  const isVertical = arrow === 'ArrowUp' || arrow === 'ArrowDown';
  const sideDistance = isVertical
    ? Math.max(0, to.left - from.right, from.left - to.right)
    : Math.max(0, to.top - from.bottom, from.top - to.bottom);
  const offset = isVertical ? to.left - from.left : to.top - from.top;
  return forwardDistance + 2 * sideDistance + Math.abs(offset) / 100;
}

/** Moves an item past a neighbour in its own list, or next to an item of another list. */
function takePlace(item: Element, target: Element, comesFromBelow: boolean) {
  if (target.hasAttribute('data-sortable-group')) return target.append(item);
  const isOwnList = target.parentElement === item.parentElement;
  const liesBehind = isOwnList ? indexOf(target) > indexOf(item) : comesFromBelow;
  if (liesBehind) target.after(item);
  else target.before(item);
}
