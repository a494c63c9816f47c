import type { PluginView } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import type { DocumentRange } from './transactions';

/**
 * Tells an editor which of its text is on the screen or within a screen's height of it. What only colours the text
 * needs no more: every mark that is drawn costs a little at every key, and a manuscript has a hundred scenes.
 */
interface Follower {
  view: EditorView;
  isOnScreen: boolean;
  /** What it was told last, as it stands after the changes since then. */
  known: () => DocumentRange;
  tell: (range: DocumentRange) => void;
}

const followers = new Map<Element, Follower>();
let observer: IntersectionObserver | undefined;
let isRefreshing = false;

function refreshSoon() {
  if (isRefreshing) return;
  isRefreshing = true;
  requestAnimationFrame(() => {
    isRefreshing = false;
    for (const follower of followers.values()) if (follower.isOnScreen) refresh(follower);
  });
}

let isRefreshDue = false;

/** A cut or a folded section brings up text from below without any scrolling. */
function refreshAfterTyping() {
  if (isRefreshDue) return;
  isRefreshDue = true;
  setTimeout(() => {
    isRefreshDue = false;
    refreshSoon();
  }, 200);
}

function observe(entries: IntersectionObserverEntry[]) {
  for (const { target, isIntersecting, boundingClientRect } of entries) {
    // Text that the browser passes over altogether is left alone too, until it comes nearer.
    if (!boundingClientRect.height) observer?.unobserve(target);
    const follower = followers.get(target);
    if (!follower) continue;
    follower.isOnScreen = isIntersecting;
    if (isIntersecting) refresh(follower);
  }
}

function startWatching() {
  observer = new IntersectionObserver(observe);
  for (const cause of ['scroll', 'resize']) {
    window.addEventListener(cause, refreshSoon, { capture: true, passive: true });
  }
  document.addEventListener('contentvisibilityautostatechange', ({ target }) => {
    for (const element of followers.keys())
      if ((target as Element).contains(element)) observer?.observe(element);
  });
}

export function followNearText(
  view: EditorView,
  { known, tell }: Pick<Follower, 'known' | 'tell'>,
): PluginView {
  if (!observer) startWatching();
  followers.set(view.dom, { view, isOnScreen: false, known, tell });
  observer?.observe(view.dom);
  return {
    update({ state }, previous) {
      if (state.doc !== previous.doc) refreshAfterTyping();
    },
    destroy() {
      observer?.unobserve(view.dom);
      followers.delete(view.dom);
    },
  };
}

/** Tells a wider range than is needed at once, so that a little scrolling changes nothing. */
function refresh({ view, known, tell }: Follower) {
  if (!view.dom.offsetHeight) return;
  const needed = blocksWithin(view, window.innerHeight / 4);
  const { from, to } = known();
  if (needed.from < from || needed.to > to) tell(blocksWithin(view, window.innerHeight));
}

function blocksWithin({ dom, state: { doc } }: EditorView, margin: number): DocumentRange {
  const { children } = dom;
  const first = firstBlock(children, (block) => block.bottom >= -margin);
  const after = firstBlock(children, (block) => block.top > window.innerHeight + margin);
  const range = { from: 0, to: 0 };
  doc.forEach((block, position, index) => {
    if (index === first) range.from = position;
    if (index < after) range.to = position + block.nodeSize;
  });
  return range;
}

/** Blocks stand below one another, so halving finds the first for which it holds. */
function firstBlock(blocks: HTMLCollection, holds: (block: DOMRect) => boolean): number {
  let low = 0;
  let high = blocks.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (holds(blocks[middle]!.getBoundingClientRect())) high = middle;
    else low = middle + 1;
  }
  return low;
}
