import { type FocusEvent, useLayoutEffect, useRef } from 'react';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';

/** A card that an undo puts into another list is drawn anew there. The next key is still for that card. */
export function useStayingFocus(cards: unknown) {
  const held = useRef<PlaceInCard | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: cards are drawn anew when these change
  useLayoutEffect(() => {
    const { element, card, part } = held.current ?? {};
    // Leaving a summary saves it: the cards are drawn anew before the focus has reached the next place.
    if (!card || element?.isConnected || document.activeElement !== document.body) return;
    // A card that was deleted keeps no key from what comes next.
    if (document.querySelector(card)) focusFieldWhenReady(`${card} > header ${part}`);
  }, [cards]);
  return {
    onFocus({ target }: FocusEvent) {
      held.current = placeInCardAround(target);
    },
    // React tells of no blur when it takes the element away itself.
    onBlur() {
      held.current = null;
    },
  };
}

interface PlaceInCard {
  element: Element;
  card: string;
  part: string;
}

/** How the title or the handle of the smallest card around an element is found again. */
function placeInCardAround(element: Element): PlaceInCard | null {
  for (const kind of ['scene', 'chapter', 'act']) {
    const id = element.closest(`.${kind}-card`)?.getAttribute(`data-${kind}-id`);
    const part = element.matches('.card-title') ? '.card-title' : `.${kind}-drag-handle`;
    if (id) return { element, card: `.${kind}-card[data-${kind}-id="${id}"]`, part };
  }
  return null;
}
