import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { digest } from '#shared/digest';
import type { ProseGenerationRequest } from '#shared/records/ai-requests';
import type { TokenEstimate } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import { readStored } from '../../kit/frame/stored-state';
import { connectionsFingerprint } from '../../models/model-options';
import { useLatestNovel } from '../../novel/NovelEditorProvider';
import type { Beat } from './use-beat';

const ESTIMATE_DELAY_MS = 500;

interface KnownEstimate {
  /** A digest of everything that the estimate depends on. */
  key: string;
  /** Null when there is no model to ask, or when the estimate has failed. */
  estimate: TokenEstimate | null;
}

const STORAGE_PREFIX = 'tamberlyn:beat:context-estimate:';

function storeEstimate(beatId: string, known: KnownEstimate) {
  try {
    localStorage.setItem(STORAGE_PREFIX + beatId, JSON.stringify(known));
  } catch (error) {
    console.warn('Failed to persist beat context estimate cache:', error);
    // The estimates of thousands of beats have filled the storage, which also holds settings and unsent messages.
    for (const key of Object.keys(localStorage))
      if (key.startsWith(STORAGE_PREFIX)) localStorage.removeItem(key);
  }
}

let lastEstimate: Promise<unknown> = Promise.resolve();

/** Requests one estimate after the other, because the program renders a whole prompt for each. */
function queueEstimate(request: ProseGenerationRequest, signal: AbortSignal) {
  const estimate = lastEstimate.then(async () =>
    signal.aborted ? null : (await bridge.ai.estimateProseTokens(request)).data,
  );
  lastEstimate = estimate.catch(() => undefined);
  return estimate;
}

/** Estimates the length of the prompt for a beat on the screen. The last known estimate is shown in the meantime. */
export function useContextEstimate(beat: Beat, text: string, isOnScreen: boolean) {
  const { beatId, request, scene, model } = beat;
  const { texts } = useLatestNovel();
  const textDate = useSyncExternalStore(texts.subscribe, () => request && texts.dateOf(request.sceneId));
  const [known, setKnown] = useState(() =>
    readStored<KnownEstimate | null>('localStorage', STORAGE_PREFIX + beatId, null),
  );
  const [isEstimating, setEstimating] = useState(false);
  const { summary, subtitle, pov, manuallyAddedLoreEntryIds } = scene ?? {};
  const story = [textDate, summary, subtitle, pov, manuallyAddedLoreEntryIds];
  const { enabledConnections, isKnown: areModelsKnown } = model;
  const models = useMemo(() => connectionsFingerprint(enabledConnections), [enabledConnections]);
  const about = [text, request, story, models];
  const key = text && request && areModelsKnown ? digest(JSON.stringify(about)) : null;
  const latest = useRef(request);
  latest.current = request;
  useEffect(() => {
    // An estimate that was under way may have been cancelled.
    if (!key || !isOnScreen || key === known?.key) return setEstimating(false);
    const controller = new AbortController();
    const { signal } = controller;
    const timer = setTimeout(async () => {
      setEstimating(true);
      // An estimate is only a hint. If it fails, the beat shows none.
      const estimate = await queueEstimate(latest.current!, signal).catch(() => null);
      if (signal.aborted) return;
      const answer = { key, estimate };
      setEstimating(false);
      setKnown(answer);
      if (estimate) storeEstimate(beatId, answer);
    }, ESTIMATE_DELAY_MS);
    return () => {
      clearTimeout(timer);
      controller.abort();
    };
  }, [key, known?.key, isOnScreen, beatId]);
  return { estimate: known?.estimate ?? null, isEstimating };
}
