import { type FocusEvent, useLayoutEffect, useRef } from 'react';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { isFocusLost } from '../../kit/keys/last-place';

/** Returns the focus to a card that an undo has moved to another list, where it gets a new element. */
export function useFocusOfMovedCard(cards: unknown) {
  const focusedPlace = useRef<PlaceInCard | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: cards are drawn anew when these change
  useLayoutEffect(() => {
    const { element, card, part } = focusedPlace.current ?? {};
    // Leaving a summary saves it, which renders the cards while the focus is still on its way to the next element.
    if (!card || element?.isConnected || !isFocusLost()) return;
    // The card may have been deleted. Keys must not wait for it then.
    if (document.querySelector(card)) focusFieldWhenReady(`${card} > header ${part}`);
  }, [cards]);
  return {
    onFocus({ target }: FocusEvent) {
      focusedPlace.current = placeInCardAround(target);
    },
    // React sends no blur event when it removes the focused element, so the card of a moved element is still known.
    onBlur() {
      focusedPlace.current = null;
    },
  };
}

interface PlaceInCard {
  element: Element;
  card: string;
  part: string;
}

/** The selectors of the smallest card around an element, and of its title or handle. */
function placeInCardAround(element: Element): PlaceInCard | null {
  for (const kind of ['scene', 'chapter', 'act']) {
    const id = element.closest(`.${kind}-card`)?.getAttribute(`data-${kind}-id`);
    const part = element.matches('.card-title') ? '.card-title' : `.${kind}-drag-handle`;
    if (id) return { element, card: `.${kind}-card[data-${kind}-id="${id}"]`, part };
  }
  return null;
}
