import type { TiptapEditorHTMLElement } from '@tiptap/core';

/*
 * Knows where the writer is, and where they were. Whatever closes or ends leads them back there through `returnToPlace`, so
 * that their next words go on in the same sentence. `focus-after-deletion.ts` does it when the focused element disappears.
 */

const texts = 'input:not([type=checkbox], [type=radio]), textarea, [contenteditable="true"]';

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
/** The place to which the page has led the writer by itself, until they do something there. */
let refuge: HTMLElement | null = null;

/** Whether the writer is nowhere, or only where the page has led them when their place had disappeared. */
export const isFocusLost = () =>
  document.activeElement === refuge || document.activeElement!.matches('body, :disabled');

const remember = (place: HTMLElement) => {
  if (place !== places[0])
    places = [place, ...places.filter((other) => other !== place && other.isConnected)];
};
function noteInput({ type, target }: Event) {
  if (refuge?.contains(target as Node)) refuge = null;
  if (type === 'keydown') remember(target as HTMLElement);
}
globalThis.window?.addEventListener('keydown', noteInput, true);
globalThis.window?.addEventListener('mousedown', noteInput, true);
globalThis.window?.addEventListener('focusin', ({ target }) => isText(target) && remember(target));

/** Call it when the writer goes to another page. They are in no text there yet. */
export function forgetPlaces() {
  places = [];
}

/** The elements that can take the focus. A dialog hides the page below it, and itself while it closes. */
const usable = ':not(body, :disabled, [aria-hidden="true"] *)';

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

/** Leads the writer on by itself. What they were in may still appear again elsewhere, and gets the focus then. */
export function takeRefuge(place: HTMLElement | null = null) {
  refuge = place;
  enterPlace(place);
}

/** A text with the caret that it had at some moment. */
export interface WritingPlace {
  field: HTMLElement;
  enter: () => void;
}

/** Where the writer is while something else has the focus for a moment: a pressed control, or a text for earlier keys. */
let held: { place: WritingPlace | undefined } | undefined;

export function holdPlace() {
  held ??= { place: focusedText() };
}

export function forgetHeldPlace() {
  held = undefined;
}

export function returnToHeldPlace() {
  const place = held?.place;
  held = undefined;
  if (place?.field.isConnected) place.enter();
}

/** The text in which the writer is, with their caret. */
export const writingPlace = () => (held ? held.place : focusedText());

function focusedText(): WritingPlace | undefined {
  const field = document.activeElement;
  if (!isText(field)) return undefined;
  const selection = getSelection()!;
  // The browser moves a range when the text changes.
  const caret = selection.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined;
  const { editor } = field as TiptapEditorHTMLElement;
  const known = editor?.state;
  const enter = () => {
    // The browser loses a selection when the editor draws its words again.
    const isSame = editor && editor.state.doc === known!.doc;
    if (isSame && !editor.state.selection.eq(known!.selection))
      editor.view.dispatch(editor.state.tr.setSelection(known!.selection));
    enterPlace(field);
    if (isSame || !caret || !field.contains(caret.startContainer)) return;
    selection.removeAllRanges();
    selection.addRange(caret);
    // Without this event, the editor of the text would notice the new selection only after the next key.
    document.dispatchEvent(new Event('selectionchange'));
  };
  return { field, enter };
}
