import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useUIState } from '../kit/frame/UIStateProvider';
import { useNovelPreferences } from '../kit/records/novel-preferences';

/** Each novel remembers whether its outline is shown. True once that is known, so that the page never jumps. */
export function useOutlinePreference(novelId: string | undefined): boolean {
  const { preferences, isLoading, save } = useNovelPreferences(novelId);
  const { isOutlineSidebarOpen, setIsOutlineSidebarOpen } = useUIState();
  const stored = preferences?.outlineSidebarOpen ?? true;
  const [knownFor, setKnownFor] = useState(() =>
    isLoading || stored !== isOutlineSidebarOpen ? undefined : novelId,
  );
  const isKnown = knownFor === novelId;
  /** As the program has it, or is about to. */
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
