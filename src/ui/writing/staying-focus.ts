import { useLayoutEffect, useRef } from 'react';

/** Who pressed a button by key that makes way for others, or is of no use now, stands on the first that is. */
export function useStayingFocus(shown: unknown) {
  const place = useRef<HTMLDivElement>(null);
  const isHeld = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the buttons are others when this changes
  useLayoutEffect(() => {
    if (!isHeld.current || place.current?.querySelector(':focus:not(:disabled)')) return;
    place.current?.querySelector<HTMLElement>('button:not(:disabled)')?.focus();
  }, [shown]);
  return {
    ref: place,
    onFocus: () => {
      isHeld.current = true;
    },
    // React tells of no blur when it takes the element away itself.
    onBlur: () => {
      isHeld.current = false;
    },
  };
}
