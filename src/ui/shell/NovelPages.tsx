import {
  Activity,
  type ReactNode,
  useContext,
  useEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { createPath, UNSAFE_LocationContext as LocationContext } from 'react-router';
import {
  dropPrerenderedPage,
  isAt,
  onPrerenderChange,
  type Place,
  prerenderedPage,
} from '../kit/frame/prerendered-page';
import { isPageOfNovel } from './areas';

/** The pages of the open novel, or of one that is drawn ahead: nothing in them runs before the writer sees them. */
export function NovelPages({ children }: { children: ReactNode }) {
  const here = useContext(LocationContext);
  const isOpen = isPageOfNovel(here.location.pathname);
  const ahead = useSyncExternalStore(onPrerenderChange, prerenderedPage);
  /** Where the open novel was entered, and the same place as its pages know it. */
  const [entry, setEntry] = useState<{ here: Place; known: Place } | null>(null);
  if (isOpen !== Boolean(entry)) {
    const isDrawn = ahead && isAt(ahead, createPath(here.location));
    setEntry(isOpen ? { here, known: isDrawn ? ahead : here } : null);
  }
  useEffect(() => {
    if (isOpen) dropPrerenderedPage();
  }, [isOpen]);

  // As long as it is the same object, nobody who looks at the location has to render.
  const place = entry?.here === here ? entry.known : isOpen ? here : ahead;
  const stage = useRehearsal();
  return (
    <div ref={stage} style={{ display: 'contents' }}>
      {place && (
        <Activity key={(entry?.known ?? place).location.key} mode={isOpen ? 'visible' : 'hidden'}>
          <LocationContext value={place}>{children}</LocationContext>
        </Activity>
      )}
    </div>
  );
}

/** A page takes longest for its fonts and pictures when the browser lays it out for the first time. Out of sight nobody waits. */
function useRehearsal() {
  const stage = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const observer = new MutationObserver(() => requestIdleCallback(() => rehearse(stage.current)));
    observer.observe(stage.current!, { childList: true });
    return () => observer.disconnect();
  }, []);
  return stage;
}

function rehearse(stage: HTMLElement | null) {
  const page = stage?.firstElementChild as HTMLElement | null | undefined;
  if (page?.style.display !== 'none') return;
  const { cssText } = page.style;
  page.style.cssText = 'position: fixed; inset: 0; visibility: hidden';
  page.getBoundingClientRect();
  page.style.cssText = cssText;
}
