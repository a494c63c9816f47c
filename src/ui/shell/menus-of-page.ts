import { useEffect, useRef } from 'react';

/** A menu of the sidebar or of a bar, which both stay, closes when the writer goes to another page. */
export function useMenusOfPage(pathname: string) {
  const shown = useRef(pathname);
  useEffect(() => {
    if (shown.current === pathname) return;
    shown.current = pathname;
    // As by a click beside it, the last one first.
    const grounds = document.querySelectorAll<HTMLElement>('.MuiPopover-root > .MuiBackdrop-root');
    for (const ground of [...grounds].reverse()) ground.click();
  }, [pathname]);
}
