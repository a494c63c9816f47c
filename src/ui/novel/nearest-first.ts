import { createContext, type RefObject, useContext, useEffect, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

type Work = () => void;

/** Milliseconds that the writer's next key may have to wait. */
const longestSlice = 20;

/** On a busy machine no moment is idle: after so many milliseconds one of the parts has its turn anyway. */
const longestWait = 200;

/**
 * Work that every part of a long page needs once, such as coming to life: what is in view at once, the rest in idle
 * moments, the nearest first.
 */
export class NearestFirst {
  private readonly waiting = new Map<Work, Element>();
  private idle: number | undefined;
  private isWatching = false;

  /** Of all parts, `first` is there from the start. */
  constructor(readonly first?: string) {}

  /** Returns what takes the request back. */
  request(element: Element, work: Work): () => void {
    this.waiting.set(work, element);
    this.schedule();
    return () => {
      this.waiting.delete(work);
    };
  }

  /** Does now what is waiting for parts in view. */
  readonly runInView = () => {
    for (const { work, distance } of this.inOrder()) {
      if (distance > 0) break;
      if (this.waiting.delete(work)) work();
    }
  };

  private schedule() {
    this.idle ??= requestIdleCallback((deadline) => this.runInSlices(deadline), { timeout: longestWait });
    if (this.isWatching) return;
    this.isWatching = true;
    window.addEventListener('scroll', this.runInView, { passive: true });
  }

  private runInSlices(deadline: IdleDeadline) {
    this.idle = undefined;
    const end = performance.now() + Math.min(deadline.timeRemaining(), longestSlice);
    try {
      for (const { work } of this.inOrder()) {
        // One by one, so that the next key waits for no more than one of them.
        if (this.waiting.delete(work)) flushSync(work);
        if (performance.now() >= end) break;
      }
    } finally {
      if (this.waiting.size) this.schedule();
    }
    if (this.waiting.size) return;
    this.isWatching = false;
    window.removeEventListener('scroll', this.runInView);
  }

  private inOrder() {
    return [...this.waiting]
      .map(([work, element]) => ({ work, distance: distanceFromScreen(element) }))
      .sort((one, other) => one.distance - other.distance);
  }
}

/** In pixels. The browser need not look into what is far away itself. */
export function distanceFromScreen(element: Element): number {
  const around = element.parentElement?.closest('.chunk, .act');
  const outside = around ? distanceFromScreen(around) : 0;
  if (outside > window.innerHeight) return outside;
  const { top, bottom } = element.getBoundingClientRect();
  return Math.max(top - window.innerHeight, -bottom, 0);
}

export const NearestFirstContext = createContext(new NearestFirst());

/** False until it is this part's turn to show all it has. */
export function useAwake(
  place: RefObject<Element | null>,
  isReady = true,
  id?: string,
  isWanted = false,
): boolean {
  const queue = useContext(NearestFirstContext);
  const [isAwake, setAwake] = useState(isReady && (isWanted || (id !== undefined && id === queue.first)));
  useLayoutEffect(() => {
    if (!isAwake && isReady && place.current) return queue.request(place.current, () => setAwake(true));
  }, [queue, place, isAwake, isReady]);
  return isAwake;
}

/** Hands a value that all parts share to each of them in its turn. */
export function useInTurn<Value>(place: RefObject<Element | null>, value: Value): Value {
  const queue = useContext(NearestFirstContext);
  const [taken, setTaken] = useState(value);
  useEffect(() => {
    if (taken !== value && place.current) return queue.request(place.current, () => setTaken(() => value));
  }, [queue, place, taken, value]);
  return taken;
}
