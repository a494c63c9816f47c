import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';
import type { StructureMode } from '#shared/records/novels';
import { findViewPosition, holdTop, isAtTop, isTopHeld, type ViewPosition } from './view-position';

/** Keeps the line at the top of the window in place when the text gets another width or structure. */
export function useKeptTopLine(
  text: RefObject<HTMLElement | null>,
  hasArrived: boolean,
  mode: StructureMode | undefined,
) {
  /** The line at the top. It is remembered, because it cannot be found after the text has changed. */
  const top = useRef<ViewPosition | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another structure mode renders the whole novel again
  useLayoutEffect(() => {
    if (top.current) holdTop(top.current);
  }, [mode]);
  useEffect(() => {
    if (!hasArrived) return;
    const element = text.current!;
    let width = element.clientWidth;
    const remember = () => {
      // A scroll event may arrive late, when the text already has its new width.
      if (element.clientWidth !== width || isTopHeld()) return;
      // The same line is kept while the writer makes the window narrow and wide again.
      if (top.current && isAtTop(top.current)) return;
      top.current = window.scrollY > 0 ? findViewPosition({ withHeadings: false }) : null;
    };
    const observer = new ResizeObserver(() => {
      if (element.clientWidth === width) return;
      width = element.clientWidth;
      if (top.current) holdTop(top.current);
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
