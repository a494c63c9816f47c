import { type RefObject, useEffect, useLayoutEffect, useState } from 'react';

const nearCallbacks = new WeakMap<Element, () => void>();
/** One observer for all beats, since a novel may have hundreds of them. */
let observer: IntersectionObserver | undefined;

function onIntersection(entries: IntersectionObserverEntry[]) {
  for (const { target, isIntersecting } of entries) {
    if (!isIntersecting) continue;
    observer?.unobserve(target);
    nearCallbacks.get(target)?.();
  }
}

/** True from the first time that the element is on the screen, or half a screen from it. */
export function useNearScreen(container: RefObject<Element | null>): boolean {
  const [isNear, setNear] = useState(false);
  useLayoutEffect(() => {
    const element = container.current;
    if (!element || isNear) return;
    observer ??= new IntersectionObserver(onIntersection, { rootMargin: '50%' });
    nearCallbacks.set(element, () => setNear(true));
    observer.observe(element);
    return () => observer?.unobserve(element);
  }, [container, isNear]);
  return isNear;
}

/** Whether the element is on the screen at this moment. */
export function useOnScreen(container: RefObject<Element | null>): boolean {
  const [isOnScreen, setOnScreen] = useState(false);
  useEffect(() => {
    if (!container.current) return;
    const screenObserver = new IntersectionObserver((entries) => setOnScreen(entries.at(-1)!.isIntersecting));
    screenObserver.observe(container.current);
    return () => screenObserver.disconnect();
  }, [container]);
  return isOnScreen;
}
