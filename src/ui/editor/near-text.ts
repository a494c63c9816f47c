import { Extension } from '@tiptap/core';
import { type EditorState, Plugin, PluginKey, type PluginView, type Transaction } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { firstIndex } from './first-index';
import { type DocumentRange, markPassiveUiSync, readCaret } from './transactions';

const nearTextKey = new PluginKey<DocumentRange>('nearText');

/**
 * Knows which of an editor's text is on the screen or within a screen's height of it. What only colours the text
 * needs no more: every mark that is drawn costs a little at every key, and a manuscript has a hundred scenes.
 */
export const NearText = Extension.create({
  name: 'nearText',
  // The plugins that mark the text ask for it while the same transaction is applied.
  priority: 1000,

  addProseMirrorPlugins: () => [
    new Plugin<DocumentRange>({
      key: nearTextKey,
      state: {
        init: () => ({ from: 0, to: 0 }),
        apply(transaction, near) {
          const told: DocumentRange | undefined = transaction.getMeta(nearTextKey);
          if (told || !transaction.docChanged) return told ?? near;
          const { mapping } = transaction;
          return { from: mapping.map(near.from, -1), to: mapping.map(near.to, 1) };
        },
      },
      view: followNearText,
    }),
  ],
});

/** All of the text in an editor that is too small to ask. */
export const nearTextOf = (state: EditorState): DocumentRange =>
  nearTextKey.getState(state) ?? { from: 0, to: state.doc.content.size };

export const isNearTextNews = (transaction: Transaction) => transaction.getMeta(nearTextKey) !== undefined;

interface Follower {
  view: EditorView;
  isOnScreen: boolean;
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

function followNearText(view: EditorView): PluginView {
  if (!observer) startWatching();
  followers.set(view.dom, { view, isOnScreen: false });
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
function refresh({ view }: Follower) {
  if (!view.dom.offsetHeight) return;
  const needed = blocksWithin(view, window.innerHeight / 4);
  const near = blocksWithin(view, window.innerHeight);
  const { from, to } = nearTextOf(view.state);
  // A book that was pasted there has become part of it.
  const isFarTooMuch = to - from > 4 * (near.to - near.from);
  if (needed.from >= from && needed.to <= to && !isFarTooMuch) return;
  readCaret(view);
  view.dispatch(markPassiveUiSync(view.state.tr.setMeta(nearTextKey, near)));
}

function blocksWithin({ dom, state: { doc } }: EditorView, margin: number): DocumentRange {
  const { children } = dom;
  const first = firstIndex(children, (block) => block.getBoundingClientRect().bottom >= -margin);
  const after = firstIndex(
    children,
    (block) => block.getBoundingClientRect().top > window.innerHeight + margin,
  );
  const range = { from: 0, to: 0 };
  doc.forEach((block, position, index) => {
    if (index === first) range.from = position;
    if (index < after) range.to = position + block.nodeSize;
  });
  return range;
}
