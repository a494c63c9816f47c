import { Activity, type ReactNode, useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { createPath, UNSAFE_LocationContext as LocationContext } from 'react-router';
import { isPageOfNovel } from './areas';
import { drawnAhead, forgetAhead, isAt, onDrawnAhead, type Place } from './drawn-ahead';

/** The pages of the open novel, or of one that is drawn ahead: nothing in them runs before the writer sees them. */
export function NovelPages({ children }: { children: ReactNode }) {
  const here = useContext(LocationContext);
  const isOpen = isPageOfNovel(here.location.pathname);
  const ahead = useSyncExternalStore(onDrawnAhead, drawnAhead);
  /** Where the open novel was entered, and the same place as its pages know it. */
  const [entry, setEntry] = useState<{ here: Place; known: Place } | null>(null);
  if (isOpen !== Boolean(entry)) {
    const isDrawn = ahead && isAt(ahead, createPath(here.location));
    setEntry(isOpen ? { here, known: isDrawn ? ahead : here } : null);
  }
  useEffect(() => {
    if (isOpen) forgetAhead();
  }, [isOpen]);

  // As long as it is the same object, nobody who looks at the location has to render.
  const place = entry?.here === here ? entry.known : isOpen ? here : ahead;
  if (!place) return null;
  return (
    <Activity key={(entry?.known ?? place).location.key} mode={isOpen ? 'visible' : 'hidden'}>
      <LocationContext value={place}>{children}</LocationContext>
    </Activity>
  );
}
