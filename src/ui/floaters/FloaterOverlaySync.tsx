import { useQuery } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import type { FloaterSettings } from '#shared/records/preferences';
import { heightOfBars } from '../kit/bars/height-of-bars';
import { bridge } from '../kit/bridge';
import { useWindowListeners } from '../kit/window-events';
import { sendWaitingPins } from '../lore/pinned-entries';
import { useIsDialogOpen } from './use-is-dialog-open';

const off = { enabled: false, suspended: false, safeTop: 0, novelId: null, floaterSettings: null };

/** Sends the novel, its floaters and the free area of the window to the overlay. Turns the overlay off on unmount. */
export function FloaterOverlaySync({ novelId }: { novelId: string }) {
  const settings = useStoredFloaters(novelId);
  const suspended = useIsDialogOpen();
  const isKnown = settings !== undefined;
  const sendState = useRef(() => {});
  sendState.current = () => {
    bridge.floaterOverlay.updateState(
      isKnown
        ? { enabled: true, suspended, safeTop: heightOfBars(), novelId, floaterSettings: settings }
        : off,
    );
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: `sendState` reads these values
  useEffect(() => sendState.current(), [novelId, settings, suspended]);
  useEffect(() => {
    if (!isKnown) return;
    sendWaitingPins(novelId);
    return () => sendWaitingPins(null);
  }, [novelId, isKnown]);
  useEffect(() => {
    // The floaters stay below these bars, whose height may change.
    const observer = new ResizeObserver(() => sendState.current());
    for (const bar of document.querySelectorAll('[data-note-dialog-safe], [data-tamberlyn-context-bar]'))
      observer.observe(bar);
    return () => {
      observer.disconnect();
      bridge.floaterOverlay.updateState(off);
    };
  }, []);
  useWindowListeners({ resize: () => sendState.current() });
  return null;
}

/**
 * The floaters as stored when the novel was opened. Later changes are saved by the overlay. Undefined while they load,
 * and if that fails: the overlay stays off then, because it would replace the stored floaters.
 */
function useStoredFloaters(novelId: string): FloaterSettings | null | undefined {
  const { data } = useQuery({
    queryKey: ['floaters', novelId],
    queryFn: async () => (await bridge.novelPreferences.get(novelId)).data?.floaterSettings ?? null,
    staleTime: 'static',
    gcTime: 0,
  });
  return data;
}
