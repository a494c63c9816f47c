import { Activity, type ReactNode, useContext, useEffect, useRef, useState } from 'react';
import { createPath, UNSAFE_LocationContext as LocationContext } from 'react-router';
import { dropPrerenderedPage, isAt, type Place, prerenderedPage } from '../kit/frame/prerendered-page';
import { useStore } from '../kit/store';
import { isPageOfNovel } from './areas';

/**
 * The pages of the open novel, or of the one that is rendered ahead. Effects of a hidden page run only when it opens.
 */
export function NovelPages({ children }: { children: ReactNode }) {
  const here = useContext(LocationContext);
  const isOpen = isPageOfNovel(here.location.pathname);
  const prerendered = useStore(prerenderedPage);
  /** The place at which the novel was opened, and the equal object that the pages have rendered with. */
  const [entry, setEntry] = useState<{ opened: Place; rendered: Place } | null>(null);
  if (isOpen !== Boolean(entry)) {
    const isPrerendered = prerendered && isAt(prerendered, createPath(here.location));
    setEntry(isOpen ? { opened: here, rendered: isPrerendered ? prerendered : here } : null);
  }
  useEffect(() => {
    if (isOpen) dropPrerenderedPage();
  }, [isOpen]);

  // The same object as before spares the pages another render.
  const place = entry?.opened === here ? entry.rendered : isOpen ? here : prerendered;
  const stage = useLayoutAhead();
  return (
    <div ref={stage} style={{ display: 'contents' }}>
      {place && (
        // The key stays the same while the novel is open, so that its pages are not created again.
        <Activity key={(entry?.rendered ?? place).location.key} mode={isOpen ? 'visible' : 'hidden'}>
          <LocationContext value={place}>{children}</LocationContext>
        </Activity>
      )}
    </div>
  );
}

/**
 * Has the browser lay out a page while it is hidden. The first layout takes long, because it loads fonts and images.
 */
function useLayoutAhead() {
  const stage = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const observer = new MutationObserver(() => requestIdleCallback(() => forceLayout(stage.current)));
    observer.observe(stage.current!, { childList: true });
    return () => observer.disconnect();
  }, []);
  return stage;
}

function forceLayout(stage: HTMLElement | null) {
  const page = stage?.firstElementChild as HTMLElement | null | undefined;
  if (page?.style.display !== 'none') return;
  const { cssText } = page.style;
  page.style.cssText = 'position: fixed; inset: 0; visibility: hidden';
  page.getBoundingClientRect();
  page.style.cssText = cssText;
}
