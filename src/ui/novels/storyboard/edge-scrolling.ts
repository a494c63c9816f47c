import { useCallback, useEffect, useRef, useState } from 'react';
import { useWindowListeners } from '../../kit/window-events';

/** The height of the areas at both edges in which the page scrolls, in pixels. */
const edge = 200;
/** The distance per frame at the very edge, in pixels. */
const fullStep = 24;

/** The distance to scroll per frame while a card is held at height `y`. */
export function edgeStep(y: number, top: number, bottom: number): number {
  if (y < top + edge) return -Math.ceil((fullStep * (top + edge - y)) / edge);
  if (y > bottom - edge) return Math.ceil((fullStep * (y - (bottom - edge))) / edge);
  return 0;
}

/** Scrolls the page while a card is dragged near an edge of the window. */
export function useEdgeScrolling() {
  const [isDragging, setDragging] = useState(false);
  const [isAtEdge, setAtEdge] = useState(false);
  const pointer = useRef(0);
  useEffect(() => {
    if (!isDragging) return;
    const page = document.scrollingElement!;
    const scroll = () => {
      const step = edgeStep(pointer.current, 0, window.innerHeight);
      setAtEdge(step !== 0);
      if (step !== 0) page.scrollTop += step;
      frame = requestAnimationFrame(scroll);
    };
    let frame = requestAnimationFrame(scroll);
    return () => {
      cancelAnimationFrame(frame);
      setAtEdge(false);
    };
  }, [isDragging]);

  const follow = ({ clientY }: PointerEvent) => {
    pointer.current = clientY;
  };
  useWindowListeners({ pointermove: follow }, { isOn: isDragging, capture: true });

  const onStart = useCallback((event: Event) => {
    const { clientY } = 'touches' in event ? (event as TouchEvent).touches[0]! : (event as PointerEvent);
    pointer.current = clientY;
    setDragging(true);
  }, []);
  const onEnd = useCallback(() => setDragging(false), []);
  return { isDragging, isAtEdge, onStart, onEnd };
}
