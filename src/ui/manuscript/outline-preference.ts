import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useUIState } from '../kit/frame/UIStateProvider';
import { useNovelPreferences } from '../kit/records/novel-preferences';

/**
 * Restores and saves whether a novel shows its outline. Returns true once that is known, before which the page waits.
 */
export function useOutlinePreference(novelId: string | undefined): boolean {
  const { preferences, isLoading, save } = useNovelPreferences(novelId);
  const { isOutlineSidebarOpen, setIsOutlineSidebarOpen } = useUIState();
  const stored = preferences?.outlineSidebarOpen ?? true;
  const [knownFor, setKnownFor] = useState(() =>
    isLoading || stored !== isOutlineSidebarOpen ? undefined : novelId,
  );
  const isKnown = knownFor === novelId;
  /** The value that was last read or sent. */
  const saved = useRef(stored);

  useLayoutEffect(() => {
    if (!novelId || isLoading || isKnown) return;
    saved.current = stored;
    setIsOutlineSidebarOpen(stored);
    setKnownFor(novelId);
  }, [novelId, isLoading, isKnown, stored, setIsOutlineSidebarOpen]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: only what the writer does is saved
  useEffect(() => {
    if (!novelId || !isKnown || isOutlineSidebarOpen === saved.current) return;
    saved.current = isOutlineSidebarOpen;
    save({ outlineSidebarOpen: isOutlineSidebarOpen }).catch((error) =>
      console.warn('Failed to persist outline sidebar preference', error),
    );
  }, [isOutlineSidebarOpen]);
  return isKnown;
}
