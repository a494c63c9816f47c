import { createContext, type RefObject, useContext, useEffect, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';

type Work = () => void;

/** The longest time for which one slice of work may delay the writer's next key, in milliseconds. */
const longestSlice = 20;

/** The time after which a slice of work runs even if the page is never idle, in milliseconds. */
const longestWait = 200;

/**
 * A queue of work that every part of a long page needs, such as creating an editor. Parts in view come first. All
 * others follow while the page is idle, the nearest to the screen first.
 */
export class NearestFirst {
  private readonly waiting = new Map<Work, Element>();
  private idle: number | undefined;
  private isWatching = false;

  /** `first` is the id of the part that is complete from the start. */
  constructor(readonly first?: string) {}

  /** Adds work for an element. Returns a function that removes it. */
  request(element: Element, work: Work): () => void {
    this.waiting.set(work, element);
    this.schedule();
    return () => {
      this.waiting.delete(work);
    };
  }

  /** Runs the waiting work of all parts in view now. */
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
        // Each part is rendered separately, so that the next key waits for one of them at most.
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

/** The distance from the screen, in pixels. For an element in a distant part, only that part is measured. */
export function distanceFromScreen(element: Element): number {
  const around = element.parentElement?.closest('.chunk, .act');
  const outside = around ? distanceFromScreen(around) : 0;
  if (outside > window.innerHeight) return outside;
  const { top, bottom } = element.getBoundingClientRect();
  return Math.max(top - window.innerHeight, -bottom, 0);
}

export const NearestFirstContext = createContext(new NearestFirst());

/** Returns true when it is the turn of this part to render completely. */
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

/** Returns a value that all parts share. When it changes, each part gets the new value in its turn. */
export function useInTurn<Value>(place: RefObject<Element | null>, value: Value): Value {
  const queue = useContext(NearestFirstContext);
  const [taken, setTaken] = useState(value);
  useEffect(() => {
    if (taken !== value && place.current) return queue.request(place.current, () => setTaken(() => value));
  }, [queue, place, taken, value]);
  return taken;
}
