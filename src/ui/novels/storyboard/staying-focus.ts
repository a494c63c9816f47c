import { type FocusEvent, useEffect, useRef } from 'react';
import { enterWhenThere } from '../../manuscript/enter';

/** A card that an undo puts into another list is drawn anew there. The next key is still for that card. */
export function useStayingFocus(cards: unknown) {
  const held = useRef<string | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: cards are drawn anew when these change
  useEffect(() => {
    const picture = requestAnimationFrame(() => {
      if (held.current && document.activeElement === document.body) enterWhenThere(held.current);
    });
    return () => cancelAnimationFrame(picture);
  }, [cards]);
  return {
    onFocus({ target }: FocusEvent) {
      held.current = handleOfCardAround(target);
    },
    // React tells of no blur when it takes the element away itself.
    onBlur() {
      held.current = null;
    },
  };
}

/** The handle by which the smallest card around an element is found again. */
function handleOfCardAround(element: Element): string | null {
  for (const kind of ['scene', 'chapter', 'act']) {
    const id = element.closest(`.${kind}-card`)?.getAttribute(`data-${kind}-id`);
    if (id) return `.${kind}-card[data-${kind}-id="${id}"] .${kind}-drag-handle`;
  }
  return null;
}
