import { ignoreSecondClick } from './clicks';
import { isUsingMouse } from './input';
import { isKeyAwaited, isReplaying } from './key-queue';
import {
  focusFallback,
  forgetPlaces,
  isFocusLost,
  isText,
  isWritingIn,
  lastPlace,
  leaveFloaters,
} from './last-place';
import { followField } from './moved-field';

/** The elements that can take the focus. A select has a hidden input for its value, which is left out. */
const stops =
  'a[href], button:not(:disabled), input:not(:disabled, [aria-hidden="true"]), textarea:not(:disabled), [role=menuitem]';

/** The buttons beside an item of a list, which are no neighbours of another item. The arrow keys do not leave them. */
const besideItem = '[data-stop] ~ :not([data-stop])';

/** Finds the control that gets the focus after a deleted one, unless the writer was elsewhere before. */
const successors = new WeakMap<EventTarget, () => HTMLElement | undefined>();

// The focused element has disappeared, for whatever reason. If it has only moved, the writer goes on in it, or else where
// they were before. A field may also disappear because the writer presses a control with the mouse, which is no place for
// their next letters.
globalThis.window?.addEventListener('focusout', ({ target, relatedTarget }) => {
  const isLeft = relatedTarget && (isText(relatedTarget) || !isUsingMouse());
  if (isLeft || !(target instanceof Element)) return;
  const card = target.closest<HTMLElement>('[role=dialog]');
  const follow = followField(target);
  // A click that has waited behind typed letters closes their text itself.
  const isDeletedByOthers = isWritingIn(target) && !isReplaying();
  // The page may be about to focus what comes next.
  queueMicrotask(() => {
    if (target.checkVisibility() || !isFocusLost() || follow() || isKeyAwaited()) return;
    const successor = successors.get(target)?.();
    if (successor) focusFallback(successor);
    else if (card?.isConnected) focusFallback(placeIn(card, target));
    else if (window.frameElement) leaveFloaters();
    // The rest of the writer's sentence belongs to no other text.
    else if (isDeletedByOthers) forgetPlaces();
    else focusFallback(lastPlace());
  });
});

/**
 * The place in an open card after a control has disappeared. After a text it is the card itself, so that its keys go on
 * working, but the next words change no other field, such as its name.
 */
const placeIn = (card: HTMLElement, left: Element) =>
  (!isText(left) && lastPlace((place) => card.contains(place))) || card.closest<HTMLElement>('[tabindex]');

/**
 * Keeps the focus near a deleted element. Call it before the deletion, with the button that deletes. The writer goes on
 * where they were. If that was the deleted element, the focus moves to the nearest control after it, or before it. From a
 * deleted text it does not, because a space in the next words would press that control.
 */
export function focusAfterDeletion(deleting = document.activeElement) {
  // The next row moves under the pointer. A double click would delete that one too.
  ignoreSecondClick();
  if (!deleting || deleting === document.body || isText(deleting)) return;
  const place = lastPlace();
  const around: Element[] = [];
  for (let box = deleting.parentElement; box; box = box.parentElement) around.push(box);
  const isItem = deleting.matches('[data-stop]');
  const stopElements = [...document.querySelectorAll<HTMLElement>(stops)].filter(
    (element) => !(isItem && element.matches(besideItem)),
  );
  const isAfter = (element: Node) =>
    Boolean(deleting.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING);
  const [before, after] = [stopElements.filter((element) => !isAfter(element)), stopElements.filter(isAfter)];
  successors.set(deleting, () => {
    if (place !== deleting && place?.isConnected) return;
    for (const box of around.filter(({ isConnected }) => isConnected)) {
      const next = firstWithin(box, after) ?? firstWithin(box, before.toReversed());
      if (next) return next;
    }
  });
}

function firstWithin(box: Element, elements: HTMLElement[]): HTMLElement | undefined {
  for (const element of elements) {
    const { stop } = element.dataset;
    // A list may have replaced the elements of its items.
    const now =
      stop && !element.isConnected
        ? box.querySelector<HTMLElement>(`[data-stop="${CSS.escape(stop)}"]`)
        : element;
    if (now && box.contains(now) && now.checkVisibility()) return now;
  }
}
