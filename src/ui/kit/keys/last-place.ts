import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { useEffect } from 'react';
import { isText } from './writing-place';

/*
 * Remembers where the writer was. Whatever closes, ends or disappears leads them back there through `returnToPlace`, so
 * that their next words go on in the same sentence.
 */

/**
 * The texts that the writer has entered, and the controls that they have used by keyboard. The latest comes first. A
 * control that was only clicked is no place to return to, because a space in the next words would press it.
 */
let places: HTMLElement[] = [];

const remember = (place: HTMLElement) => {
  places = [place, ...places.filter((other) => other !== place && other.isConnected)];
};
globalThis.window?.addEventListener('focusin', ({ target }) => isText(target) && remember(target));
globalThis.window?.addEventListener('keydown', ({ target }) => remember(target as HTMLElement), true);

/** The elements that can take the focus. A dialog hides the page below it, and itself while it closes. */
const usable = ':not(body, :disabled, [aria-hidden="true"] *)';

/** Finds the last of these places that is still there. */
export const lastPlace = (isMeant = (_: HTMLElement) => true) =>
  places.find((place) => place.checkVisibility() && place.matches(usable) && isMeant(place));

/**
 * Leads the writer back to where they were, or else to another element, unless they have gone elsewhere. Pass the part of
 * the page that closes if it is still there. Returns the place of the writer.
 */
export function returnToPlace(closing?: Element | null, otherwise?: HTMLElement | null) {
  const focused = document.activeElement as HTMLElement;
  if (!focused.matches('body, :disabled') && !closing?.contains(focused)) return focused;
  const place = lastPlace((other) => !closing?.contains(other)) ?? otherwise;
  if (place) remember(place);
  const editor = (place as TiptapEditorHTMLElement | undefined)?.editor;
  // An editor puts the caret where it was. The browser alone would put it at the start.
  if (editor) editor.view.focus();
  else place?.focus({ preventScroll: true });
  return place;
}

/** Leads the writer back when the component disappears with the focus. */
export const useReturnToPlace = () => useEffect(() => () => void returnToPlace(), []);
