import { useEffect, useRef } from 'react';
import { useNavigationType } from 'react-router';

/** Closes open menus when the writer goes to another page. The sidebar and the bars stay, and with them their menus. */
export function useCloseMenusOnNavigation(pathname: string) {
  const shownPath = useRef(pathname);
  // A page may replace its own address shortly after it opens. That is no change of page.
  const isSamePage = useNavigationType() === 'REPLACE';
  useEffect(() => {
    if (shownPath.current === pathname) return;
    shownPath.current = pathname;
    if (isSamePage) return;
    // A click on its backdrop closes a menu. The last one is on top and closes first.
    const backdrops = document.querySelectorAll<HTMLElement>('.MuiPopover-root > .MuiBackdrop-root');
    for (const backdrop of [...backdrops].reverse()) backdrop.click();
  }, [pathname, isSamePage]);
}
