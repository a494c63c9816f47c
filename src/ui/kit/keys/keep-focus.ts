import { bars } from '../bars/height-of-bars';
import { buttons } from './clicks';
import { forgetHeldPlace, holdPlace, isInDialog, isText, returnToHeldPlace } from './last-place';

/*
 * A control that is pressed with the mouse takes no focus from a text. The writer's next letters go on there and press
 * nothing, and if they have scrolled away, the first letter takes them back to the caret. There are two exceptions:
 *
 * - A field of one line outside of the story is left, because some are saved or completed then. Only tools keep the focus
 *   in it.
 * - A tab takes the focus from a text in the panel that it replaces.
 */

/** The controls around a text, with the space between them. */
const tools = `${bars}, [role=toolbar], [data-editor-tools]`;
const draggable = '[draggable="true"]';
const select = '[role=combobox]';

/** Whether there is nothing to press or to select. On the page itself, a click beside a text moves the caret. */
const isEmptySpace = (target: Element) =>
  target.matches('.MuiBackdrop-root') ||
  (!target.closest('#main-content') && getComputedStyle(target).userSelect === 'none');

/** Whether a pressed tab replaces the panel that contains the field. */
function replacesPanelOf(field: Element, pressed: Element): boolean {
  const shown = pressed.matches('[role=tab]') && pressed.parentElement!.querySelector('[aria-selected=true]');
  if (!shown || shown === pressed) return false;
  return field.closest(`[id="${shown.getAttribute('aria-controls')}"]`) !== null;
}

export const isInText = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || isText(target));

/** Call it for each press of the mouse, before the page receives it. */
export function keepFocus(event: MouseEvent) {
  // The last press may have had no end, because a menu of the browser opened.
  forgetHeldPlace();
  const { target } = event;
  const field = document.activeElement;
  if (!(target instanceof HTMLElement || target instanceof SVGElement) || !isText(field)) return;
  if (isInText(target)) return;
  const control = target.closest<HTMLElement>(`${draggable}, ${select}, ${buttons}, ${tools}`);
  if (event.button === 1) {
    holdPlace();
    // The wheel presses no control. Elsewhere, the browser may scroll with it.
    if (control) event.preventDefault();
    return;
  }
  const pressed = control ?? (isEmptySpace(target) ? target : null);
  const endsField =
    field.matches('input:not([data-undo-scope], .ProseMirror input)') &&
    (!pressed?.closest(tools) || field.matches('[data-saved-on-blur]'));
  if (!pressed || endsField || replacesPanelOf(field, pressed)) return;
  holdPlace();
  // The browser drags nothing after a press that the page has handled.
  if (!pressed.matches(draggable)) event.preventDefault();
  if (pressed.matches(select)) ignoreFocus(pressed);
}

/**
 * Keeps an element from taking the focus for a moment. The menu of a pressed select would return it there, and a text takes
 * it when a block is dropped there.
 */
export function ignoreFocus(element: HTMLOrSVGElement) {
  element.focus = () => {};
  setTimeout(() => Reflect.deleteProperty(element, 'focus'));
}

/**
 * Returns to the text after the press, because dragging takes the focus or clears the selection. The press may have closed
 * the card with the text.
 */
export function returnFocus() {
  if (isInDialog()) forgetHeldPlace();
  else returnToHeldPlace();
}
