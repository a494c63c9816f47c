import { useEffect, useRef, useState } from 'react';
import type { FloaterSettings } from '#shared/records/preferences';
import { bridge } from '../kit/bridge';
import { takePins } from '../lore/pinned-entries';
import { headerBottom } from '../manuscript/view-position';
import { useIsDialogOpen } from './open-dialogs';

const off = { enabled: false, suspended: false, safeTop: 0, novelId: null, floaterSettings: null };

/** Tells the overlay whose floaters to show, and how much of the window to leave free; turns it off on leaving. */
export function FloaterOverlaySync({ novelId }: { novelId: string }) {
  const settings = useStoredFloaters(novelId);
  const suspended = useIsDialogOpen();
  const isKnown = settings !== undefined;
  const push = useRef(() => {});
  push.current = () => {
    bridge.floaterOverlay.updateState(
      isKnown
        ? { enabled: true, suspended, safeTop: headerBottom(), novelId, floaterSettings: settings }
        : off,
    );
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is pushed has changed
  useEffect(() => push.current(), [novelId, settings, suspended]);
  useEffect(() => {
    if (!isKnown) return;
    takePins(novelId);
    return () => takePins(null);
  }, [novelId, isKnown]);
  useEffect(() => {
    const observer = new ResizeObserver(() => push.current());
    for (const bar of document.querySelectorAll('[data-note-dialog-safe], [data-tamberlyn-context-bar]'))
      observer.observe(bar);
    const onResize = () => push.current();
    window.addEventListener('resize', onResize);
    return () => {
      observer.disconnect();
      window.removeEventListener('resize', onResize);
      bridge.floaterOverlay.updateState(off);
    };
  }, []);
  return null;
}

/** As they were when the novel was opened: from then on the overlay keeps them. Undefined until they were read. */
function useStoredFloaters(novelId: string): FloaterSettings | null | undefined {
  const [read, setRead] = useState<{ novelId: string; settings: FloaterSettings | null }>();
  useEffect(() => {
    let isCurrent = true;
    bridge.novelPreferences
      .get(novelId)
      .then(({ data }) => data?.floaterSettings ?? null)
      .catch((error) => {
        console.warn('Failed to load floater preferences', error);
        return null;
      })
      .then((settings) => isCurrent && setRead({ novelId, settings }));
    return () => {
      isCurrent = false;
    };
  }, [novelId]);
  return read?.novelId === novelId ? read.settings : undefined;
}
