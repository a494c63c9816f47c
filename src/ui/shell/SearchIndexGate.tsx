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

/** No page asks for story data before the program has said that it is ready. */
export function SearchIndexGate({ children }: { children: ReactNode }) {
  const { status, isRetrying, retry } = useStartUpStatus();
  useClosingBeforeReady(status.phase !== 'ready');
  const isLate = useIsLate();
  if (status.phase === 'ready') return children;
  if (status === booting && !isLate) return null;
  return <GateCard status={status} isRetrying={isRetrying} onRetry={retry} />;
}

/** An ordinary start is over before the writer would want to know about it. */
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
    if (!searchIndex) return;
    let isListening = true;
    // An answer and a pushed status can overtake each other: the newer one counts.
    const take = (next: SearchIndexStatus) => {
      if (!isListening) return;
      setStatus((held) => (isNewer(next, held) ? next : held));
      if (next.phase !== 'failed') setIsRetrying(false);
    };
    const unsubscribe = searchIndex.onStatus(take);
    searchIndex.getStatus().then(take, (reason) => {
      if (!isListening) return;
      const failed = { ...booting, phase: 'failed' as const, error: messageOf(reason) };
      setStatus((held) => (held === booting ? failed : held));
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

function isNewer(next: SearchIndexStatus, held: SearchIndexStatus) {
  if (held === booting) return true;
  return held.phase !== 'ready' && next.count >= held.count;
}

/** Nothing can be unsaved yet: a window that is to close may do so at once. */
function useClosingBeforeReady(isWaiting: boolean) {
  useEffect(() => {
    if (!isWaiting) return;
    return bridge.windowControls?.onCloseRequest(() => bridge.windowControls.confirmClose());
  }, [isWaiting]);
}
