import { useLayoutEffect, useMemo, useState } from 'react';
import { useLocation } from 'react-router';
import { distanceFromScreen } from '../novel/nearest-first';
import { chaptersOf, type NovelStructure, scenesOf } from '../novel/novel-structure';
import { savedLine } from './remembered-place';
import { scrollToViewPosition, type ViewPosition } from './view-position';

/** The place in the manuscript that an address names; null for its beginning. */
export function targetOf({ pathname, search }: { pathname: string; search: string }): ViewPosition | null {
  const [, , novelId = '', , view, id, idWithin] = pathname.split('/');
  const isPart = view === 'act' || view === 'chapter';
  const query = new URLSearchParams(search);
  const sceneId = query.get('sceneId') ?? (isPart ? idWithin : id) ?? null;
  const nodeId = query.get('nodeId');
  if (nodeId) return { entryType: 'node', entryId: nodeId, sceneId, ...savedLine(novelId, nodeId) };
  if (sceneId) return { entryType: 'node', entryId: '', sceneId };
  return isPart && id ? { entryType: view, entryId: id } : null;
}

/** The scene in which a place lies, or with which it begins; none when the place is gone. */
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

const lastAttempt = 200;
/** The writer goes their own way. */
const ownMoves = ['wheel', 'pointerdown', 'keydown', 'touchstart'] as const;

/**
 * Goes where the page's address leads, and stays there while the text around comes to life. True once the writer has
 * arrived, and what is on screen is theirs.
 */
export function useArrival(): boolean {
  const { pathname, search, key } = useLocation();
  const target = useMemo(() => targetOf({ pathname, search }), [pathname, search]);
  const [arrivedBy, setArrivedBy] = useState<string | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each navigation is followed once
  useLayoutEffect(() => approach(target, () => setArrivedBy(key)), [key]);
  return arrivedBy === key;
}

/** Goes to a place until it stands still, or the writer goes their own way. Returns what ends that at once. */
export function approach(target: ViewPosition | null, onArrive: () => void): () => void {
  let attempts = 0;
  let frame = 0;
  let isSeen = false;
  const arrive = () => {
    cancelAnimationFrame(frame);
    for (const move of ownMoves) window.removeEventListener(move, depart, true);
    onArrive();
  };
  // Before the place is on the page, a key or a click is no wish to be elsewhere.
  const depart = () => {
    if (isSeen || goTo(target)) arrive();
  };
  const goOn = () => {
    const before = window.scrollY;
    const isFound = goTo(target);
    const isThere = isFound && Math.abs(window.scrollY - before) < 1;
    isSeen ||= isFound;
    attempts += 1;
    if (isThere && attempts > 2) return arrive();
    if (attempts >= lastAttempt) {
      console.warn('Failed to scroll to nodeId after attempts', target);
      return arrive();
    }
    frame = requestAnimationFrame(goOn);
  };
  for (const move of ownMoves) window.addEventListener(move, depart, true);
  goOn();
  return arrive;
}

/** Whether the place is on the page and what is in view there awake: a scene that comes to life takes another height. */
function goTo(target: ViewPosition | null): boolean {
  if (!target) window.scrollTo(0, 0);
  const isFound = !target || scrollToViewPosition(target);
  const scenes = isFound ? scenesInView() : [];
  scenes.forEach(showAtOnce);
  return isFound && scenes.every((scene) => scene.querySelector('.ProseMirror') !== null);
}

/** By itself the browser looks into an act in one picture, into its chapters in the next, and then into the scenes. */
function showAtOnce(scene: Element) {
  for (
    let part = scene.closest<HTMLElement>('.scene');
    part;
    part = part.parentElement!.closest('.stretch, .act')
  ) {
    if (part.style.contentVisibility) continue;
    part.style.contentVisibility = 'visible';
    // As the browser tells when it looks into a part by itself: its outline, checks and marks wait for that.
    part.dispatchEvent(
      new ContentVisibilityAutoStateChangeEvent('contentvisibilityautostatechange', {
        skipped: false,
        bubbles: true,
      }),
    );
  }
}

const scenesInView = () =>
  [...document.querySelectorAll('.scene')].filter((scene) => distanceFromScreen(scene) === 0);
