import { type RefObject, useEffect, useState } from 'react';

/** In milliseconds. Who scrolls by reads nothing. */
const longEnough = 600;

/** True while an element stays in view, once the page has had a moment for it: the writer may be reading it. */
export function useReadAtLeisure(place: RefObject<Element | null>): boolean {
  const [isRead, setRead] = useState(false);
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    let moment = 0;
    const stopWaiting = () => {
      clearTimeout(timer);
      cancelIdleCallback(moment);
    };
    const observer = new IntersectionObserver((entries) => {
      stopWaiting();
      if (!entries.at(-1)!.isIntersecting) return setRead(false);
      timer = setTimeout(() => {
        moment = requestIdleCallback(() => setRead(true));
      }, longEnough);
    });
    observer.observe(place.current!);
    return () => {
      stopWaiting();
      observer.disconnect();
    };
  }, [place]);
  return isRead;
}
