import { createContext, type RefObject, useContext, useEffect, useLayoutEffect, useState } from 'react';
import { flushSync } from 'react-dom';
import type { Store } from '../kit/store';
import { distanceFromScreen } from './distance-from-screen';

type Work = () => void;

/** The longest time for which one slice of work may delay the writer's next key, in milliseconds. */
const longestSlice = 20;

/** The time after which a slice of work runs even if the page is never idle, in milliseconds. */
const longestWait = 200;

/**
 * A queue of work that every part of a long page needs, such as creating an editor. Parts in view come first. All
 * others follow while the page is idle, the nearest to the screen first.
 */
export class RenderQueue {
  private readonly queuedWork = new Map<Work, Element>();
  private idleId: number | undefined;
  private isWatching = false;

  /** `first` is the id of the part that is rendered at once. */
  constructor(readonly first?: string) {}

  /** Adds work for an element. Returns a function that removes it. */
  request(element: Element, work: Work): () => void {
    this.queuedWork.set(work, element);
    this.schedule();
    return () => {
      this.queuedWork.delete(work);
    };
  }

  /** Runs the waiting work of all parts in view now. */
  readonly runInView = () => {
    for (const { work, distance } of this.inOrder()) {
      if (distance > 0) break;
      if (this.queuedWork.delete(work)) work();
    }
  };

  /** Runs the waiting work of one part now, however far it is from the screen. */
  readonly runFor = (part: Element | null) => {
    for (const [work, element] of [...this.queuedWork])
      if (element === part && this.queuedWork.delete(work)) flushSync(work);
  };

  private schedule() {
    this.idleId ??= requestIdleCallback((deadline) => this.runInSlices(deadline), { timeout: longestWait });
    if (this.isWatching) return;
    this.isWatching = true;
    window.addEventListener('scroll', this.runInView, { passive: true });
  }

  private runInSlices(deadline: IdleDeadline) {
    this.idleId = undefined;
    const end = performance.now() + Math.min(deadline.timeRemaining(), longestSlice);
    try {
      for (const { work } of this.inOrder()) {
        // Each part is rendered separately, so that the next key waits for one of them at most.
        if (this.queuedWork.delete(work)) flushSync(work);
        if (performance.now() >= end) break;
      }
    } finally {
      if (this.queuedWork.size) this.schedule();
    }
    if (this.queuedWork.size) return;
    this.isWatching = false;
    window.removeEventListener('scroll', this.runInView);
  }

  private inOrder() {
    return [...this.queuedWork]
      .map(([work, element]) => ({ work, distance: distanceFromScreen(element) }))
      .sort((one, other) => one.distance - other.distance);
  }
}

export const RenderQueueContext = createContext(new RenderQueue());

interface QueuedPart {
  id?: string;
  /** False while the part has no data yet. It does not wait in the queue then. */
  isReady?: boolean;
  /** Skips the queue. */
  isUrgent?: boolean;
}

/** Whether this part of the page may render its whole content. */
export function useQueuedRender(
  container: RefObject<Element | null>,
  { id, isReady = true, isUrgent = false }: QueuedPart = {},
): boolean {
  const queue = useContext(RenderQueueContext);
  const [isRendered, setRendered] = useState(
    isReady && (isUrgent || (id !== undefined && id === queue.first)),
  );
  useLayoutEffect(() => {
    if (!isRendered && isReady && container.current)
      return queue.request(container.current, () => setRendered(true));
  }, [queue, container, isRendered, isReady]);
  return isRendered;
}

/** Like `useDeferredValue`, but the parts of the page get a new value one after another, the nearest to the screen first. */
export function useQueuedValue<Value>(container: RefObject<Element | null>, value: Value): Value {
  const queue = useContext(RenderQueueContext);
  const [rendered, setRendered] = useState(value);
  useEffect(() => {
    if (rendered !== value && container.current)
      return queue.request(container.current, () => setRendered(() => value));
  }, [queue, container, rendered, value]);
  return rendered;
}

/** Like `useQueuedValue`, for a value that is the same in all parts of the page. */
export function useQueuedSource<Value>(container: RefObject<Element | null>, source: Store<Value>): Value {
  const queue = useContext(RenderQueueContext);
  const [rendered, setRendered] = useState(source.read);
  useEffect(() => {
    let cancel = () => {};
    const request = () => {
      cancel();
      if (source.read() !== rendered && container.current)
        cancel = queue.request(container.current, () => setRendered(source.read));
    };
    // The value may have changed between the render and this effect.
    request();
    const unsubscribe = source.subscribe(request);
    return () => {
      unsubscribe();
      cancel();
    };
  }, [queue, container, source, rendered]);
  return rendered;
}
