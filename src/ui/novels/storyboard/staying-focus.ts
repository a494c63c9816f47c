import { type FocusEvent, useLayoutEffect, useRef } from 'react';
import { keepEarlyKeys } from '../../kit/early-keys';
import { enterWhenThere } from '../../kit/enter';

/** A card that an undo puts into another list is drawn anew there. The next key is still for that card. */
export function useStayingFocus(cards: unknown) {
  const held = useRef<string | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: cards are drawn anew when these change
  useLayoutEffect(() => {
    const place = held.current;
    if (!place || document.activeElement !== document.body) return;
    keepEarlyKeys();
    const picture = requestAnimationFrame(() => enterWhenThere(place));
    return () => cancelAnimationFrame(picture);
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

/** How the title or the handle of the smallest card around an element is found again. */
function placeInCardAround(element: Element): string | null {
  for (const kind of ['scene', 'chapter', 'act']) {
    const id = element.closest(`.${kind}-card`)?.getAttribute(`data-${kind}-id`);
    const part = element.matches('.card-title') ? '.card-title' : `.${kind}-drag-handle`;
    if (id) return `.${kind}-card[data-${kind}-id="${id}"] > header ${part}`;
  }
  return null;
}
