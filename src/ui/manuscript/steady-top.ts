import { type RefObject, useEffect } from 'react';
import { findTopViewPosition, holdTop, isAtTop, isTopHeld, type ViewPosition } from './view-position';

/** When the text takes another width, with its window or beside a sidebar, the line at the top stays there. */
export function useSteadyTop(text: RefObject<HTMLElement | null>, hasArrived: boolean) {
  useEffect(() => {
    if (!hasArrived) return;
    const element = text.current!;
    let width = element.clientWidth;
    /** Once the text has another width, nobody can see any more what stood there. */
    let top: ViewPosition | null = null;
    const remember = () => {
      // The end of a scroll may be told late, when the text has its new width already.
      if (element.clientWidth !== width) return;
      // Whoever makes the window narrow and wide again finds the same line, not one that began the narrow ones.
      if (!isTopHeld() && !(top && isAtTop(top))) top = window.scrollY > 0 ? findTopViewPosition() : null;
    };
    const observer = new ResizeObserver(() => {
      if (element.clientWidth === width) return;
      width = element.clientWidth;
      if (top) holdTop(top);
    });
    remember();
    observer.observe(element);
    document.addEventListener('scrollend', remember);
    return () => {
      observer.disconnect();
      document.removeEventListener('scrollend', remember);
    };
  }, [text, hasArrived]);
}
