import { useEffect, useState } from 'react';
import { useMatch } from 'react-router';
import type { LoreEntryOutline } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { entryInitials } from './entry-initials';

const noEntries: string[] = [];

type Pin = Parameters<typeof bridge.floaterOverlay.setPinnedSource>[0];

/** The novel whose floaters are shown. */
let shownNovelId: string | null = null;
/** Pins set before the floaters are shown. They are sent afterwards. */
let waiting: { novelId: string; pin: Pin }[] = [];

function setPinned(novelId: string, pin: Pin) {
  if (novelId !== shownNovelId) waiting.push({ novelId, pin });
  // The pins on this page change with the event that all windows receive. After a failure they stay as they are.
  else bridge.floaterOverlay.setPinnedSource(pin).catch(() => undefined);
}

/** Sends the waiting pins after the overlay shows the floaters of a novel. Null means that it will show none. */
export function sendWaitingPins(novelId: string | null) {
  shownNovelId = novelId;
  if (!novelId) return;
  const pins = waiting.filter((pin) => pin.novelId === novelId);
  waiting = [];
  for (const { pin } of pins) setPinned(novelId, pin);
}

/**
 * The pinned entries, which float over the manuscript, and the function to pin one. Only the manuscript has floaters.
 */
export function usePinnedEntries() {
  const translate = useTexts();
  const novelId = useMatch('/novels/:novelId/manuscript/*')?.params.novelId;
  const showFloaterPin = novelId !== undefined;
  const [pinnedEntryIds, setPinnedEntryIds] = useState(noEntries);
  useEffect(() => {
    if (!showFloaterPin) return;
    /** Whether the first answer comes too late: an event has brought newer pins, or the list is gone. */
    let isOutdated = false;
    const show = ({ sourceIds }: { sourceIds: string[] }) => {
      isOutdated = true;
      setPinnedEntryIds(sourceIds);
    };
    const unsubscribe = bridge.floaterOverlay.onPinnedSources(show);
    bridge.floaterOverlay.getPinnedSources().then((pinned) => {
      if (!isOutdated) show(pinned);
    });
    return () => {
      isOutdated = true;
      unsubscribe();
      setPinnedEntryIds(noEntries);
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
