import { type RefObject, useEffect, useState } from 'react';

/** The time in view after which an element counts as being read, in milliseconds. Scrolling past it is shorter. */
const readingTime = 600;

/** Returns true while an element stays in view, starting when the page is idle. */
export function useIsBeingRead(container: RefObject<Element | null>): boolean {
  const [isRead, setRead] = useState(false);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let idleCallback = 0;
    const stopWaiting = () => {
      clearTimeout(timer);
      cancelIdleCallback(idleCallback);
    };
    const observer = new IntersectionObserver((entries) => {
      stopWaiting();
      if (!entries.at(-1)!.isIntersecting) return setRead(false);
      timer = setTimeout(() => {
        idleCallback = requestIdleCallback(() => setRead(true));
      }, readingTime);
    });
    observer.observe(container.current!);
    return () => {
      stopWaiting();
      observer.disconnect();
    };
  }, [container]);
  return isRead;
}
