import type { TiptapEditorHTMLElement } from '@tiptap/core';

/*
 * Knows where the writer is, and where they were. Whatever closes or ends leads them back there through `returnToPlace`, so
 * that their next words go on in the same sentence. `focus-after-deletion.ts` does it when the focused element disappears.
 */

/** The floaters are a page of their own in a frame, which counts as a text because of their chats. */
const floaters = 'iframe';
const texts = `input:not([type=checkbox], [type=radio]), textarea, [contenteditable="true"], ${floaters}`;

export const isText = (target?: EventTarget | null): target is HTMLElement =>
  target instanceof Element && target.matches(texts);
export const isWriting = () => isText(document.activeElement);

/** Whether the writer is in a dialog or menu above the page. Shortcuts of the page would take the focus from there. */
export const isInDialog = () => Boolean(document.activeElement?.closest('.MuiModal-root'));

/**
 * The texts that the writer has entered, and the controls that they have used by keyboard. The latest comes first. A
 * control that was only clicked is no place to return to, because a space in the next words would press it.
 */
let places: HTMLElement[] = [];
/** The element that the page has focused because the writer's own place had disappeared, until they use it. */
let fallback: HTMLElement | null = null;

/** Whether nothing has the focus, or only what the page has focused by itself. */
export const isFocusLost = () =>
  document.activeElement === fallback || document.activeElement!.matches('body, :disabled');

const remember = (place: HTMLElement) => {
  if (place !== places[0])
    places = [place, ...places.filter((other) => other !== place && other.isConnected)];
};

/** Whether the last key was Tab. What the writer passes on their way is no place to return to. */
let isPassing = false;
/** The target of the last press or key, unless that key may have closed its text. */
let writtenIn: Node | null = null;
/** Whether the writer is busy in a text. If it disappears now, others have deleted it. */
export const isWritingIn = (text: Element) => isText(text) && text.contains(writtenIn);
function noteInput(event: Event) {
  const target = event.target as HTMLElement;
  if (fallback?.contains(target)) fallback = null;
  const { key, ctrlKey, metaKey } = event as Partial<KeyboardEvent>;
  if (key === 'Shift') return;
  isPassing = key === 'Tab';
  // In a text with several lines, Enter only begins the next line.
  const mayClose = key === 'Escape' || (key === 'Enter' && target instanceof HTMLInputElement);
  writtenIn = mayClose || ctrlKey || metaKey ? null : target;
  // A press of the mouse leaves the writer in their text.
  const place = key ? target : document.activeElement;
  if (!isPassing && (key || isText(place))) remember(place as HTMLElement);
}
globalThis.window?.addEventListener('keydown', noteInput, true);
globalThis.window?.addEventListener('mousedown', noteInput, true);
globalThis.window?.addEventListener(
  'focusin',
  ({ target }) => !isPassing && isText(target) && remember(target),
);
// A frame that gets the focus has no event of its own.
globalThis.window?.addEventListener('blur', () => {
  const { activeElement } = document;
  if (isText(activeElement)) remember(activeElement);
});

/** Call it when the writer goes to another page. They are in no text there yet. */
export function forgetPlaces() {
  places = [];
}

/** Leads the writer from the floaters to the page below. */
export function leaveFloaters() {
  const frame = window.frameElement as HTMLElement;
  frame.blur();
  window.parent.dispatchEvent(new Event('tamberlyn:floatersLeft'));
}
globalThis.window?.addEventListener('tamberlyn:floatersLeft', () => {
  places = places.filter((place) => !place.matches(floaters));
  returnToPlace();
});
// The page below returns the focus to the frame, but not to the text in it.
if (globalThis.window?.frameElement) window.addEventListener('focus', () => returnToPlace());

/** The elements that can take the focus. A dialog hides the page below it, and itself while it closes. */
const usable = ':not(body, :disabled, [aria-hidden="true"], [aria-hidden="true"] *)';

/** Finds the last of these places that is still there. */
export const lastPlace = (isMeant = (_: HTMLElement) => true) =>
  places.find((place) => place.checkVisibility() && place.matches(usable) && isMeant(place));

/** Leads the writer back to where they were, or else to another element, unless they have gone elsewhere. */
export function returnToPlace(otherwise?: HTMLElement | null) {
  if (!isFocusLost()) return;
  const place = lastPlace() ?? otherwise;
  if (place) remember(place);
  enterPlace(place);
}

/** Focuses an element. An editor puts the caret where it was; the browser alone would put it at the start. */
export function enterPlace(place?: HTMLElement | null) {
  const { editor }: TiptapEditorHTMLElement = place ?? document.body;
  if (editor) editor.view.focus();
  else place?.focus({ preventScroll: true });
}

/**
 * Focuses an element in place of one that has disappeared. `isFocusLost` still says so, because that one may appear again
 * elsewhere on the page, and gets the focus then.
 */
export function focusFallback(place: HTMLElement | null = null) {
  fallback = place;
  enterPlace(place);
}

/** A text with the caret that it had at some moment. */
export interface Caret {
  field: HTMLElement;
  /** Returns there, unless the text has left the page. */
  enter: () => void;
}

/** The caret of the text that has the focus. */
export function caretInFocus(): Caret | undefined {
  const field = document.activeElement;
  if (!isText(field)) return undefined;
  const selection = getSelection()!;
  // The browser moves a range when the text changes. If the text itself moves, as in a sorted list, only a static one stays.
  const range = selection.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined;
  const carets = range ? [range, new StaticRange(range)] : [];
  const { editor } = field as TiptapEditorHTMLElement;
  const known = editor?.state;
  const enter = () => {
    if (!field.isConnected) return;
    // The browser loses a selection when the editor draws its words again.
    const isSame = editor && editor.state.doc === known!.doc;
    if (isSame && !editor.state.selection.eq(known!.selection))
      editor.view.dispatch(editor.state.tr.setSelection(known!.selection));
    enterPlace(field);
    const caret = carets.find(({ startContainer }) => field.contains(startContainer));
    if (isSame || !caret) return;
    selection.setBaseAndExtent(caret.startContainer, caret.startOffset, caret.endContainer, caret.endOffset);
    // Without this event, the editor of the text would notice the new selection only after the next key.
    document.dispatchEvent(new Event('selectionchange'));
  };
  return { field, enter };
}
