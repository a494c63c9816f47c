import { Activity, type ReactNode, useContext, useEffect, useMemo, useRef } from 'react';
import { createPath, UNSAFE_LocationContext as LocationContext } from 'react-router';
import { prerenderedPage } from '../kit/frame/prerendered-page';
import { useStore } from '../kit/store';
import { isPageOfNovel } from './areas';

/**
 * The pages of the open novel, or of the one that is rendered ahead. Effects of a hidden page run only when it opens.
 */
export function NovelPages({ children }: { children: ReactNode }) {
  const here = useContext(LocationContext);
  const isOpen = isPageOfNovel(here.location.pathname);
  const prerendered = useStore(prerenderedPage);
  // The page that was rendered ahead keeps its location object. A new one, even an equal one, would render it all again.
  const opened = useMemo(() => {
    const ahead = prerenderedPage.read();
    const isAhead =
      ahead?.navigationType === here.navigationType &&
      ahead.location.state === here.location.state &&
      createPath(ahead.location) === createPath(here.location);
    return isAhead ? ahead : here;
  }, [here]);
  const shown = isOpen ? opened : prerendered;
  const stage = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const observer = new MutationObserver(() => layOutHidden(stage.current!.firstElementChild));
    observer.observe(stage.current!, { childList: true });
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={stage} style={{ display: 'contents' }}>
      {shown && (
        <Activity mode={isOpen ? 'visible' : 'hidden'}>
          <LocationContext value={shown}>{children}</LocationContext>
        </Activity>
      )}
    </div>
  );
}

/** Lays out a hidden page once. The browser then has its fonts ready, and shows the page 10 ms sooner when it opens. */
function layOutHidden(page: Element | null) {
  if (!(page instanceof HTMLElement) || page.style.display !== 'none') return;
  const { cssText } = page.style;
  page.style.cssText = 'position: fixed; visibility: hidden';
  page.getBoundingClientRect();
  page.style.cssText = cssText;
}
