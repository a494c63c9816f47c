import type Sortable from 'sortablejs';
import { texts } from '../../i18n';
import { say } from '../notices/screen-reader';
import { setCarrying } from './dragging';
import type { Drop } from './SortableList';

interface Table {
  list: HTMLElement;
  sortable: Sortable;
  /** The class of the handles. */
  handle: string;
  group: string;
  putDown: (item: HTMLElement, drop: Drop) => void;
}

/** Lets the handles of a list carry their items with keys. Returns what ends it. */
export function carryByKeyboard(table: Table): () => void {
  const { list, handle } = table;
  const onKeyDown = (event: KeyboardEvent) => {
    const pressed = (event.target as Element).closest<HTMLElement>(`.${handle}`);
    const item = itemAround(pressed, list);
    if (!pressed || !item || !isLiftKey(event)) return;
    event.preventDefault();
    carry(item, pressed, table);
  };
  list.addEventListener('keydown', onKeyDown);
  return () => list.removeEventListener('keydown', onKeyDown);
}

const isLiftKey = ({ key, repeat }: KeyboardEvent) => !repeat && (key === ' ' || key === 'Enter');

/** From the moment an item is lifted until it is put down or put back. */
function carry(item: HTMLElement, pressed: HTMLElement, { list, sortable, group, putDown }: Table) {
  const oldIndex = indexOf(item);
  let isMoving = false;
  const mark = (isLifted: boolean) => {
    item.classList.toggle('lifted-item', isLifted);
    pressed.setAttribute('aria-pressed', String(isLifted));
  };
  /** The neighbours glide aside, and the next key reaches the handle again. */
  const move = (change: () => void) => {
    const animated = sortable as Sortable & Animation;
    const hasFocus = item.contains(document.activeElement);
    isMoving = true;
    animated.captureAnimationState();
    change();
    animated.animateAll();
    if (hasFocus) pressed.focus({ preventScroll: true });
    isMoving = false;
    // It is still on its way there.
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
    setCarrying(false);
  };
  const drop = (timeStamp: number) => {
    end();
    const to = item.parentElement!;
    putDown(item, { from: list, to, oldIndex, newIndex: indexOf(item), timeStamp });
    setCarrying(false);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (isLiftKey(event)) drop(event.timeStamp);
    else if (event.key === 'Escape') {
      putBack();
      sayPlaceOf(item);
    } else if (isArrow(event.key)) {
      const lists = document.querySelectorAll<HTMLElement>(`[data-sortable-group="${group}"]`);
      const place = nearestPlace(item, event.key, [...lists]);
      if (place) move(() => takePlace(item, place, event.key === 'ArrowUp'));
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
  say(texts.translate('system.sorting.lifted'));
  setCarrying(true);
}

/** Members of a sortable list that its types leave out. */
interface Animation {
  captureAnimationState: () => void;
  animateAll: () => void;
}

type Arrow = 'ArrowUp' | 'ArrowDown' | 'ArrowLeft' | 'ArrowRight';
const isArrow = (key: string): key is Arrow => key.startsWith('Arrow');

function sayPlaceOf(item: Element) {
  const list = item.parentElement!;
  const place = { place: indexOf(item) + 1, count: list.childElementCount, list: list.ariaLabel };
  say(texts.translate(`system.sorting.${list.ariaLabel ? 'placeInList' : 'place'}`, place));
}

const indexOf = (item: Element) => [...item.parentElement!.children].indexOf(item);

export function putAt(item: Element, list: Element, index: number) {
  // It would lose the focus.
  if (list.children[index] === item) return;
  const others = [...list.children].filter((child) => child !== item);
  list.insertBefore(item, others[index] ?? null);
}

function itemAround(element: HTMLElement | null, list: Element): HTMLElement | null {
  if (!element || element.parentElement === list) return element;
  return itemAround(element.parentElement, list);
}

/** The item, or the empty list, that one sees next in a direction. */
function nearestPlace(item: Element, arrow: Arrow, lists: Element[]): Element | undefined {
  const here = placeOf(item);
  const places = lists.flatMap((list) => {
    const others = [...list.children].filter((child) => child !== item);
    return others.length > 0 || list === item.parentElement ? others : [list];
  });
  let nearest: Element | undefined;
  let shortest = Number.POSITIVE_INFINITY;
  for (const place of places) {
    const distance = distanceTo(arrow, here, placeOf(place));
    if (distance < shortest) [nearest, shortest] = [place, distance];
  }
  return nearest;
}

/** Where an element belongs, also while it is still gliding there. */
function placeOf(element: Element): DOMRect {
  const { x, y, width, height } = element.getBoundingClientRect();
  const { e, f } = new DOMMatrix(getComputedStyle(element).transform);
  return new DOMRect(x - e, y - f, width, height);
}

/** Infinite for what does not lie in that direction. */
function distanceTo(arrow: Arrow, here: DOMRect, there: DOMRect): number {
  const ahead = {
    ArrowUp: here.top - there.bottom,
    ArrowDown: there.top - here.bottom,
    ArrowLeft: here.left - there.right,
    ArrowRight: there.left - here.right,
  }[arrow];
  if (ahead < -1) return Number.POSITIVE_INFINITY;
  const isVertical = arrow === 'ArrowUp' || arrow === 'ArrowDown';
  const aside = isVertical
    ? Math.max(0, there.left - here.right, here.left - there.right)
    : Math.max(0, there.top - here.bottom, here.top - there.bottom);
  const askew = isVertical ? there.left - here.left : there.top - here.top;
  return ahead + 2 * aside + Math.abs(askew) / 100;
}

/** In its own list an item changes places with a neighbour; into another it comes from above, or from below. */
function takePlace(item: Element, place: Element, comesFromBelow: boolean) {
  if (place.hasAttribute('data-sortable-group')) return place.append(item);
  const isOwnList = place.parentElement === item.parentElement;
  const liesBehind = isOwnList ? indexOf(place) > indexOf(item) : comesFromBelow;
  if (liesBehind) place.after(item);
  else place.before(item);
}
