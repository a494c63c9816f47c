import { useEffect, useRef } from 'react';
import { useNavigationType } from 'react-router';

/** A menu of the sidebar or of a bar, which both stay, closes when the writer goes to another page. */
export function useMenusOfPage(pathname: string) {
  const shown = useRef(pathname);
  // A page that finds its own place a moment after it has come is still the same one.
  const isSamePage = useNavigationType() === 'REPLACE';
  useEffect(() => {
    if (shown.current === pathname) return;
    shown.current = pathname;
    if (isSamePage) return;
    // As by a click beside it, the last one first.
    const grounds = document.querySelectorAll<HTMLElement>('.MuiPopover-root > .MuiBackdrop-root');
    for (const ground of [...grounds].reverse()) ground.click();
  }, [pathname, isSamePage]);
}
