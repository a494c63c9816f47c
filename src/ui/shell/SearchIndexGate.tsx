import { type ReactNode, useEffect, useState, useSyncExternalStore } from 'react';
import type { SearchIndexStatus } from '#shared/records/search';
import { Signal } from '#shared/signal';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { part } from '../kit/frame/lazy-parts';

const booting: SearchIndexStatus = {
  phase: 'booting',
  progress: null,
  error: null,
  updatedAt: new Date().toISOString(),
};

/** The status is followed from now on, so that the first render does not wait for it. */
let latestStatus = booting;
const statusChanged = new Signal();
const setStatus = (status: SearchIndexStatus) => {
  // The program stays ready. A late answer to `getStatus` must not close the gate again.
  if (latestStatus.phase === 'ready') return;
  latestStatus = status;
  statusChanged.emit();
};
bridge.searchIndex.onStatus(setStatus);
bridge.searchIndex
  .getStatus()
  .then(setStatus, (reason) => setStatus({ ...booting, phase: 'failed', error: messageOf(reason) }));

const GateCard = part(() => import('./GateCard'), 'GateCard');

/** Shows the pages only when the program is ready to answer requests for the story. */
export function SearchIndexGate({ children }: { children: ReactNode }) {
  const status = useSyncExternalStore(statusChanged.subscribe, () => latestStatus);
  /** The failed status after which the writer has tried again. */
  const [retried, setRetried] = useState<SearchIndexStatus | null>(null);
  useClosingBeforeReady(status.phase !== 'ready');
  const isLate = useIsLate();
  if (status.phase === 'ready') return children;
  if (status === booting && !isLate) return null;
  const retry = () => {
    setRetried(status);
    bridge.searchIndex.retryStartupRebuild().catch(() => setRetried(null));
  };
  return <GateCard status={status} isRetrying={retried === status} onRetry={retry} />;
}

/** Returns true when the start takes longer than usual. A quick start needs no message. */
function useIsLate() {
  const [isLate, setIsLate] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsLate(true), 400);
    return () => clearTimeout(timer);
  }, []);
  return isLate;
}

/** Lets the window close at once before the program is ready, since nothing can be unsaved yet. */
function useClosingBeforeReady(isWaiting: boolean) {
  useEffect(() => {
    if (!isWaiting) return;
    return bridge.windowControls.onCloseRequest(() => bridge.windowControls.confirmClose());
  }, [isWaiting]);
}
