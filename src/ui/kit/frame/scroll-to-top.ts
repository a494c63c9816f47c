import { useLayoutEffect } from 'react';

/** The window is scrolled, not the screen in it: where the last screen was left, the next one would begin. */
export function useScrollToTop(screen?: string) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another screen begins anew
  useLayoutEffect(() => {
    window.scrollTo(0, 0);
  }, [screen]);
}

/** What takes the focus comes out from under the bar, when the page scrolls up to it. */
export const belowTheBar = { '& *': { scrollMarginTop: '90px' } };
