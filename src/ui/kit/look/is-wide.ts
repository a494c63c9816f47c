import { type RefObject, useEffect, useState } from 'react';

/** The difference between the widths for becoming wide and narrow, in pixels. Without it, the content could flicker. */
const hysteresis = 12;

/** Whether an element has at least this width, in pixels. */
export function useIsWide(element: RefObject<HTMLElement | null>, leastWidth: number): boolean {
  const [isWide, setWide] = useState(true);
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      const width = entry!.borderBoxSize[0]!.inlineSize;
      setWide((wasWide) => (wasWide ? width > leastWidth - hysteresis : width >= leastWidth));
    });
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, [element, leastWidth]);
  return isWide;
}
