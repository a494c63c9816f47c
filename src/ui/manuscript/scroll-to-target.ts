import { useLayoutEffect, useState } from 'react';
import { useLocation } from 'react-router';
import { distanceFromScreen } from '../novel/distance-from-screen';
import { chaptersOf, type NovelStructure, scenesOf } from '../novel/novel-structure';
import { savedPosition } from './remembered-place';
import { scrollToViewPosition, showAtOnce, type ViewPosition } from './view-position';

/** The position in the manuscript that an address names; null for its beginning. */
export function targetOf({ pathname, search }: { pathname: string; search: string }): ViewPosition | null {
  // For example /novels/NOVEL/manuscript/chapter/CHAPTER/SCENE, or /novels/NOVEL/manuscript/scene/SCENE.
  const [, , novelId = '', , view, id, idWithin] = pathname.split('/');
  const isPart = view === 'act' || view === 'chapter';
  const query = new URLSearchParams(search);
  const sceneId = query.get('sceneId') ?? (isPart ? idWithin : id) ?? null;
  const nodeId = query.get('nodeId');
  if (nodeId) return savedPosition(novelId, nodeId) ?? { entryType: 'node', entryId: nodeId, sceneId };
  if (sceneId) return { entryType: 'node', entryId: '', sceneId };
  return isPart && id ? { entryType: view, entryId: id } : null;
}

/** The scene of a position. For an act or chapter it is the first scene, for a deleted part there is none. */
export function sceneAt(
  structure: Pick<NovelStructure, 'acts'>,
  target: ViewPosition | null,
): string | undefined {
  if (!target) return;
  if (target.entryType === 'node') return scenesOf(structure).find(({ id }) => id === target.sceneId)?.id;
  const chapters =
    target.entryType === 'act'
      ? structure.acts.find(({ id }) => id === target.entryId)?.chapters
      : chaptersOf(structure).filter(({ id }) => id === target.entryId);
  return chapters?.flatMap(({ scenes }) => scenes)[0]?.id;
}

const MAX_ATTEMPTS = 200;
/** The events by which the writer takes over the scrolling. */
const ownMoves = ['wheel', 'pointerdown', 'keydown', 'touchstart'] as const;

/**
 * Scrolls to a position after each navigation, and stays there while the editors around it are created. Returns true
 * when that is finished.
 */
export function useScrollToTarget(target: ViewPosition | null, isReady: boolean): boolean {
  const { key } = useLocation();
  const [arrivedBy, setArrivedBy] = useState<string | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each navigation is followed once
  useLayoutEffect(() => {
    if (isReady && arrivedBy !== key) return scrollToTarget(target, () => setArrivedBy(key));
  }, [key, isReady]);
  return arrivedBy === key;
}

/** Scrolls to a position until it no longer moves or the writer scrolls. Returns a function that stops it. */
function scrollToTarget(target: ViewPosition | null, onArrive: () => void): () => void {
  let attempts = 0;
  let frame = 0;
  let isSeen = false;
  const arrive = () => {
    cancelAnimationFrame(frame);
    for (const move of ownMoves) window.removeEventListener(move, stopOnInput, true);
    onArrive();
  };
  // A key or a click before the position is on the page does not stop the scrolling.
  const stopOnInput = () => {
    if (isSeen || goTo(target)) arrive();
  };
  const attempt = () => {
    const before = window.scrollY;
    const isFound = goTo(target);
    const isThere = isFound && Math.abs(window.scrollY - before) < 1;
    isSeen ||= isFound;
    attempts += 1;
    // Editors that were just created may still move the text in the next frames.
    if (isThere && attempts > 2) return arrive();
    if (attempts >= MAX_ATTEMPTS) {
      console.warn('Failed to scroll to nodeId after attempts', target);
      return arrive();
    }
    frame = requestAnimationFrame(attempt);
  };
  for (const move of ownMoves) window.addEventListener(move, stopOnInput, true);
  attempt();
  return arrive;
}

/**
 * Scrolls to a position. Returns true when all visible scenes have their editors. Creating an editor changes the height
 * of its scene.
 */
function goTo(target: ViewPosition | null): boolean {
  if (!target) window.scrollTo(0, 0);
  const isFound = !target || scrollToViewPosition(target);
  if (!isFound) return false;
  // An act, whose headings have no estimated height, may be in view without its first scene.
  inView('.act, .scene').forEach(showAtOnce);
  return inView('.scene').every((scene) => scene.querySelector('.ProseMirror') !== null);
}

const inView = (parts: string) =>
  [...document.querySelectorAll(parts)].filter((part) => distanceFromScreen(part) === 0);
