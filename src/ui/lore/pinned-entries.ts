import { useEffect, useState } from 'react';
import { useTranslate } from 'react-admin';
import { useMatch } from 'react-router';
import type { LoreEntryOutline } from '#shared/records/lore';
import { bridge } from '../kit/bridge';
import { entryInitials } from './entry-initials';

const nobody: string[] = [];

type Pin = Parameters<typeof bridge.floaterOverlay.setPinnedSource>[0];

/** The novel whose floaters show. */
let shownNovelId: string | null = null;
/** Until they do, nothing can be pinned: what the writer has pinned by then follows. */
let waiting: { novelId: string; pin: Pin }[] = [];

function setPinned(novelId: string, pin: Pin) {
  if (novelId !== shownNovelId) waiting.push({ novelId, pin });
  // The card changes when every window is told.
  else bridge.floaterOverlay?.setPinnedSource(pin).catch(() => undefined);
}

/** Called once the overlay has been told to show the floaters of this novel, and with null before it shows none. */
export function takePins(novelId: string | null) {
  shownNovelId = novelId;
  if (!novelId) return;
  const pins = waiting.filter((wanted) => wanted.novelId === novelId);
  waiting = [];
  for (const { pin } of pins) setPinned(novelId, pin);
}

/** Which entries float over the manuscript, and what lets another one float. Elsewhere none can. */
export function usePinnedEntries() {
  const translate = useTranslate();
  const novelId = useMatch('/novels/:novelId/manuscript/*')?.params.novelId;
  const showFloaterPin = novelId !== undefined;
  const [pinnedEntryIds, setPinnedEntryIds] = useState(nobody);
  useEffect(() => {
    if (!showFloaterPin) return;
    let isLate = false;
    const show = ({ sourceIds }: { sourceIds: string[] }) => {
      isLate = true;
      setPinnedEntryIds(sourceIds);
    };
    const unsubscribe = bridge.floaterOverlay?.onPinnedSources(show);
    bridge.floaterOverlay?.getPinnedSources().then((pinned) => {
      if (!isLate) show(pinned);
    });
    return () => {
      isLate = true;
      unsubscribe?.();
      setPinnedEntryIds(nobody);
    };
  }, [showFloaterPin]);
  const onPinEntry = ({ id, name }: LoreEntryOutline) => {
    const unnamed = translate('lore.entryDetail.unnamedEntry');
    if (!novelId) return;
    setPinned(novelId, {
      sourceId: id,
      initials: entryInitials(name, unnamed),
      label: name?.trim() || unnamed,
      pinned: !pinnedEntryIds.includes(id),
    });
  };
  return { showFloaterPin, pinnedEntryIds, onPinEntry };
}
