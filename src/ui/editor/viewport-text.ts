import { type EditorState, PluginKey, type PluginView, type Transaction } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { binarySearch } from './binary-search';
import { pluginExtension } from './plugin-extension';
import { type DocumentRange, markPassiveUiSync, readCaret } from './transactions';

const viewportTextKey = new PluginKey<DocumentRange>('viewportText');

/**
 * Tracks the part of an editor's text that is on the screen or within a screen's height of it. Only this part is
 * highlighted, because every highlight slows down each key, and a manuscript has a hundred scenes.
 */
export const ViewportText = pluginExtension<DocumentRange>(
  'viewportText',
  () => ({
    key: viewportTextKey,
    state: {
      init: () => ({ from: 0, to: 0 }),
      apply(transaction, near) {
        const reported: DocumentRange | undefined = transaction.getMeta(viewportTextKey);
        if (reported || !transaction.docChanged) return reported ?? near;
        const { mapping } = transaction;
        return { from: mapping.map(near.from, -1), to: mapping.map(near.to, 1) };
      },
    },
    view: watchViewport,
  }),
  // This plugin comes first, because those that mark the text read its state in the same transaction.
  { priority: 1000 },
);

/** The range of text near the screen. It is the whole text in an editor without the plugin. */
export const viewportTextRange = (state: EditorState): DocumentRange =>
  viewportTextKey.getState(state) ?? { from: 0, to: state.doc.content.size };

export const isViewportChange = (transaction: Transaction) =>
  transaction.getMeta(viewportTextKey) !== undefined;

interface WatchedEditor {
  view: EditorView;
  isOnScreen: boolean;
}

const watchedEditors = new Map<Element, WatchedEditor>();
let observer: IntersectionObserver | undefined;
let isFrameRequested = false;

function refreshSoon() {
  if (isFrameRequested) return;
  isFrameRequested = true;
  requestAnimationFrame(() => {
    isFrameRequested = false;
    for (const watched of watchedEditors.values()) if (watched.isOnScreen) refresh(watched);
  });
}

let isTimerRunning = false;

/** Cutting text or folding a section brings up text from below without a scroll event. */
function refreshAfterTyping() {
  if (isTimerRunning) return;
  isTimerRunning = true;
  setTimeout(() => {
    isTimerRunning = false;
    refreshSoon();
  }, 200);
}

function observe(entries: IntersectionObserverEntry[]) {
  for (const { target, isIntersecting, boundingClientRect } of entries) {
    // The browser gives no height to text that it skips. That text is not observed until it comes nearer.
    if (!boundingClientRect.height) observer?.unobserve(target);
    const watched = watchedEditors.get(target);
    if (!watched) continue;
    watched.isOnScreen = isIntersecting;
    if (isIntersecting) refresh(watched);
  }
}

function startWatching() {
  observer = new IntersectionObserver(observe);
  for (const cause of ['scroll', 'resize']) {
    window.addEventListener(cause, refreshSoon, { capture: true, passive: true });
  }
  document.addEventListener('contentvisibilityautostatechange', ({ target }) => {
    for (const element of watchedEditors.keys())
      if ((target as Element).contains(element)) observer?.observe(element);
  });
}

function watchViewport(view: EditorView): PluginView {
  if (!observer) startWatching();
  watchedEditors.set(view.dom, { view, isOnScreen: false });
  observer?.observe(view.dom);
  return {
    update({ state }, previous) {
      if (state.doc !== previous.doc) refreshAfterTyping();
    },
    destroy() {
      observer?.unobserve(view.dom);
      watchedEditors.delete(view.dom);
    },
  };
}

/** Updates the range. It is larger than needed, so that a little scrolling changes nothing. */
function refresh({ view }: WatchedEditor) {
  if (!view.dom.offsetHeight) return;
  const needed = blocksWithin(view, window.innerHeight / 4);
  const nearRange = blocksWithin(view, window.innerHeight);
  const { from, to } = viewportTextRange(view.state);
  // A book that was pasted into the range has made it far too long.
  const isFarTooMuch = to - from > 4 * (nearRange.to - nearRange.from);
  if (needed.from >= from && needed.to <= to && !isFarTooMuch) return;
  readCaret(view);
  view.dispatch(markPassiveUiSync(view.state.tr.setMeta(viewportTextKey, nearRange)));
}

function blocksWithin({ dom, state: { doc } }: EditorView, margin: number): DocumentRange {
  const { children } = dom;
  const first = binarySearch(children, (block) => block.getBoundingClientRect().bottom >= -margin);
  const after = binarySearch(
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
