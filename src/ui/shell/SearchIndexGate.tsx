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
  count: 0,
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
    let isListening = true;
    // The answer to `getStatus` may be older than a status event that arrived before it.
    const take = (next: SearchIndexStatus) => {
      if (!isListening) return;
      setStatus((current) => (isNewer(next, current) ? next : current));
      if (next.phase !== 'failed') setIsRetrying(false);
    };
    const unsubscribe = searchIndex.onStatus(take);
    searchIndex.getStatus().then(take, (reason) => {
      if (!isListening) return;
      const failed = { ...booting, phase: 'failed' as const, error: messageOf(reason) };
      setStatus((current) => (current === booting ? failed : current));
    });
    return () => {
      isListening = false;
      unsubscribe();
    };
  }, []);

  const retry = () => {
    setIsRetrying(true);
    bridge.searchIndex.retryStartupRebuild().catch(() => setIsRetrying(false));
  };
  return { status, isRetrying, retry };
}

function isNewer(next: SearchIndexStatus, current: SearchIndexStatus) {
  if (current === booting) return true;
  return current.phase !== 'ready' && next.count >= current.count;
}

/** Lets the window close at once before the program is ready, since nothing can be unsaved yet. */
function useClosingBeforeReady(isWaiting: boolean) {
  useEffect(() => {
    if (!isWaiting) return;
    return bridge.windowControls.onCloseRequest(() => bridge.windowControls.confirmClose());
  }, [isWaiting]);
}
