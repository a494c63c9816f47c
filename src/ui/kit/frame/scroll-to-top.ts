import { useLayoutEffect } from 'react';

/** Scrolls to the top when a screen opens. Otherwise it would keep the scroll position of the previous screen. */
export function useScrollToTop(screen?: string) {
  // biome-ignore lint/correctness/useExhaustiveDependencies: another screen begins anew
  useLayoutEffect(() => {
    window.scrollTo(0, 0);
  }, [screen]);
}

/** Keeps focused elements out from under the bar when the page scrolls to them. */
export const belowTheBar = { '& *': { scrollMarginTop: '90px' } };
