import { type RefObject, useEffect } from 'react';
import { findTopViewPosition, holdTop, isAtTop, isTopHeld, type ViewPosition } from './view-position';

/** Keeps the line at the top of the window in place when the width of the text changes. */
export function useKeptTopLine(text: RefObject<HTMLElement | null>, hasArrived: boolean) {
  useEffect(() => {
    if (!hasArrived) return;
    const element = text.current!;
    let width = element.clientWidth;
    /** The line at the top. It is remembered, because it cannot be found after the width has changed. */
    let top: ViewPosition | null = null;
    const remember = () => {
      // A scroll event may arrive late, when the text already has its new width.
      if (element.clientWidth !== width) return;
      // The same line is kept while the writer makes the window narrow and wide again.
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
