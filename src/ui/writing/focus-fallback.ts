import { useLayoutEffect, useRef } from 'react';

/** Moves the focus to the first enabled button when the focused one disappears or is disabled. */
export function useFocusFallback(shown: unknown) {
  const container = useRef<HTMLDivElement>(null);
  const hadFocus = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the buttons change with `shown`
  useLayoutEffect(() => {
    if (!hadFocus.current || container.current?.querySelector(':focus:not(:disabled)')) return;
    container.current?.querySelector<HTMLElement>('button:not(:disabled)')?.focus();
  }, [shown]);
  return {
    ref: container,
    onFocus: () => {
      hadFocus.current = true;
    },
    // React sends no blur event when it removes the focused element, so the flag stays true in that case.
    onBlur: () => {
      hadFocus.current = false;
    },
  };
}
