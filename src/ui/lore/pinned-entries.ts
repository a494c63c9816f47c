import { useEffect, useState } from 'react';
import { useTranslate } from 'react-admin';
import { useMatch } from 'react-router';
import type { LoreEntryOutline } from '#shared/records/lore';
import { bridge } from '../kit/bridge';
import { entryInitials } from './entry-initials';

const nobody: string[] = [];

/** Which entries float over the manuscript, and what lets another one float. Elsewhere none can. */
export function usePinnedEntries() {
  const translate = useTranslate();
  const isWriting = useMatch('/novels/:novelId/manuscript/*') !== null;
  const showFloaterPin = isWriting;
  const [pinnedEntryIds, setPinned] = useState(nobody);
  useEffect(() => {
    if (!showFloaterPin) return;
    let isLate = false;
    const show = ({ sourceIds }: { sourceIds: string[] }) => {
      isLate = true;
      setPinned(sourceIds);
    };
    const unsubscribe = bridge.floaterOverlay?.onPinnedSources(show);
    bridge.floaterOverlay?.getPinnedSources().then((pinned) => {
      if (!isLate) show(pinned);
    });
    return () => {
      isLate = true;
      unsubscribe?.();
      setPinned(nobody);
    };
  }, [showFloaterPin]);
  const onPinEntry = ({ id, name }: LoreEntryOutline) => {
    const unnamed = translate('lore.entryDetail.unnamedEntry');
    const pin = {
      sourceId: id,
      initials: entryInitials(name, unnamed),
      label: name?.trim() || unnamed,
      pinned: !pinnedEntryIds.includes(id),
    };
    // The card changes when every window is told.
    bridge.floaterOverlay?.setPinnedSource(pin).catch(() => undefined);
  };
  return { showFloaterPin, pinnedEntryIds, onPinEntry };
}
