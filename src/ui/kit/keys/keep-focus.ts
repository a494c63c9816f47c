import { bars } from '../bars/height-of-bars';
import { buttons } from './clicks';
import { type Caret, caretInFocus, isInDialog, isText } from './last-place';

/*
 * A control that is pressed with the mouse takes no focus from a text. The writer's next letters go on there and press
 * nothing, and if they have scrolled away, the first letter takes them back to the caret. Only a field of one line outside
 * of the story is left, except for tools, because some of these fields are saved or completed then.
 */

/** The controls around a text, with the space between them. */
const tools = `${bars}, [role=toolbar], [data-editor-tools]`;
/** The fields that may be saved or completed when the writer leaves them. Those of a search are not. */
const endingFields = 'input:not([data-undo-scope], .ProseMirror input, [type=search], [role=search] input)';
const draggable = '[draggable="true"]';
const select = '[role=combobox]';
/** The page behind an open menu. */
const backdrop = '.MuiBackdrop-root';

/** The pages on which a click beside a text moves the caret. In the window of a chat it stays in the question. */
const page = '#main-content:not(:has([data-chat]))';

/** Whether there is nothing to press or to select. */
const isEmptySpace = (target: Element) =>
  target.matches(backdrop) || (!target.closest(page) && getComputedStyle(target).userSelect === 'none');

export const isInText = (target: EventTarget | null) =>
  target instanceof HTMLElement && (target.isContentEditable || isText(target));

/** The writer's caret while they press a control. */
let caretAtPress: Caret | undefined;

/** Call it for each press of the mouse, before the page receives it. Returns whether the writer stays in their text. */
export function keepFocus(event: MouseEvent): boolean {
  // The last press may have had no end, because a menu of the browser opened.
  caretAtPress = undefined;
  const { target } = event;
  const field = document.activeElement;
  if (!(target instanceof HTMLElement || target instanceof SVGElement) || isInText(target)) return false;
  if (!isText(field)) {
    // The focused item disappears with its menu, and that leads the writer back to where they were.
    if (target.matches(backdrop)) event.preventDefault();
    return false;
  }
  const control = target.closest<HTMLElement>(`${draggable}, ${select}, ${buttons}, ${tools}`);
  if (event.button === 1) {
    caretAtPress = caretInFocus();
    // The wheel presses no control. Elsewhere, the browser may scroll with it.
    if (control) event.preventDefault();
    return true;
  }
  const pressed = control ?? (isEmptySpace(target) ? target : null);
  const endsField =
    field.matches(endingFields) && (!pressed?.closest(tools) || field.matches('[data-saved-on-blur]'));
  if (!pressed || endsField) return false;
  caretAtPress = caretInFocus();
  // The browser drags nothing after a press that the page has handled.
  if (!pressed.matches(draggable)) event.preventDefault();
  if (pressed.matches(select)) ignoreFocus(pressed);
  return true;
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
  if (!isInDialog()) caretAtPress?.enter();
  caretAtPress = undefined;
}

/** Call it when the program has moved the caret. The writer may be pressing a control, and stays at the new place. */
export function forgetCaretAtPress() {
  caretAtPress = undefined;
}
