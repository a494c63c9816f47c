import { type ReactNode, useEffect, useState } from 'react';
import type { SearchIndexStatus } from '#shared/records/search';
import { bridge } from '../kit/bridge';
import { messageOf } from '../kit/errors';
import { part } from '../kit/frame/lazy-parts';

const booting: SearchIndexStatus = {
  phase: 'booting',
  progress: null,
  error: null,
  updatedAt: new Date().toISOString(),
};

const GateCard = part(() => import('./GateCard'), 'GateCard');

/** Shows the pages only when the program is ready to answer requests for the story. */
export function SearchIndexGate({ children }: { children: ReactNode }) {
  const { status, isRetrying, retry } = useStartUpStatus();
  useClosingBeforeReady(status.phase !== 'ready');
  const isLate = useIsLate();
  if (status.phase === 'ready') return children;
  if (status === booting && !isLate) return null;
  return <GateCard status={status} isRetrying={isRetrying} onRetry={retry} />;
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

function useStartUpStatus() {
  const [status, setStatus] = useState(booting);
  const [isRetrying, setIsRetrying] = useState(false);

  useEffect(() => {
    const { searchIndex } = bridge;
    const take = (next: SearchIndexStatus) => {
      // The program stays ready. A late answer to `getStatus` must not close the gate again.
      setStatus((current) => (current.phase === 'ready' ? current : next));
      if (next.phase !== 'failed') setIsRetrying(false);
    };
    searchIndex
      .getStatus()
      .then(take, (reason) => take({ ...booting, phase: 'failed', error: messageOf(reason) }));
    return searchIndex.onStatus(take);
  }, []);

  const retry = () => {
    setIsRetrying(true);
    bridge.searchIndex.retryStartupRebuild().catch(() => setIsRetrying(false));
  };
  return { status, isRetrying, retry };
}

/** Lets the window close at once before the program is ready, since nothing can be unsaved yet. */
function useClosingBeforeReady(isWaiting: boolean) {
  useEffect(() => {
    if (!isWaiting) return;
    return bridge.windowControls.onCloseRequest(() => bridge.windowControls.confirmClose());
  }, [isWaiting]);
}
