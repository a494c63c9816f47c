import { ignoreSecondClick } from './clicks';
import { lastPlace, returnToPlace } from './last-place';
import { isText } from './writing-place';

/** The elements that can take the focus. A select has a hidden input for its value, which is left out. */
const stops =
  'a[href], button:not(:disabled), input:not(:disabled, [aria-hidden="true"]), textarea:not(:disabled), [role=menuitem]';

/** The buttons beside an item of a list, which are no neighbours of another item. The arrow keys do not leave them. */
const besideItem = '[data-stop] ~ :not([data-stop])';

/** The events by which the writer moves on. A press may leave the focus in a text, which disappears with its page. */
const moves = ['focusin', 'mousedown'];

/**
 * Keeps the focus near a deleted element. Call it before the deletion, with the button that deletes. The writer goes on
 * where they were. If that was the deleted element, the focus moves to the nearest control after it, or before it. A press
 * of the mouse may have left the focus in a deleted text. Then it goes nowhere, because a space in the next words would
 * press that control.
 */
export function focusAfterDeletion(deleting: Element | null | undefined) {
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

  const observer = new MutationObserver(() => {
    if (deleting.isConnected) return;
    leave();
    if (document.activeElement !== document.body) return;
    if (place?.isConnected) return void returnToPlace();
    for (const box of around.filter(({ isConnected }) => isConnected)) {
      const next = firstWithin(box, after) ?? firstWithin(box, before.toReversed());
      if (next) return next.focus();
    }
  });
  const leave = () => {
    observer.disconnect();
    for (const name of moves) document.removeEventListener(name, leave);
  };
  observer.observe(document.body, { childList: true, subtree: true });
  for (const name of moves) document.addEventListener(name, leave);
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
