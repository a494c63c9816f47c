import type { Editor, TiptapEditorHTMLElement } from '@tiptap/core';
import { Selection } from '@tiptap/pm/state';
import { useLayoutEffect } from 'react';
import { isSelectingByMouse, trustCaret } from '../editor/library-internals';
import { focusText } from '../kit/keys/focus-new-field';
import { clearTrackedCaret, trackEditorCaret } from './caret-registry';
import { headerBottom } from './view-position';

/**
 * Tab leads through every text on the way to a button. The caret stays where the writer was until they do something in
 * another one.
 */
let isTabbing = false;
for (const move of ['keydown', 'pointerdown'] as const) {
  globalThis.window?.addEventListener(
    move,
    (event) => {
      isTabbing = event instanceof KeyboardEvent && event.key === 'Tab';
    },
    { capture: true, passive: true },
  );
}

/** Keeps the writer's caret in a scene's text in sight, tells where it is, and takes it along when the scene moves. */
export function useSceneCaret(sceneId: string, editor: Editor | null) {
  useLayoutEffect(() => {
    if (!editor) return;
    // A text that changes elsewhere moves its caret too.
    const track = () => editor.isFocused && trackEditorCaret(sceneId, editor);
    const enter = () => {
      keepInSight(editor);
      if (!isTabbing) track();
    };
    editor.on('focus', enter);
    editor.on('selectionUpdate', track);
    takeFocusInPlace(editor);
    // A quick writer is there already.
    if (editor.isFocused) enter();
    if (waiting?.sceneId === sceneId) {
      waiting.enter(editor);
      waiting = undefined;
    }
    return () => {
      if (editor.isFocused) comeAlong(sceneId, editor.state.selection.head);
      editor.off('focus', enter);
      editor.off('selectionUpdate', track);
      clearTrackedCaret(sceneId, editor);
    };
  }, [sceneId, editor]);
}

const clearOfBars = 40;
const clearOfBottom = 80;
const clearOfBeat = 12;

/**
 * The caret stays clear of the bars and of the window's last line. Only the window scrolls here, so that there is no
 * need to measure everything around the text at every key.
 */
function keepInSight({ view }: Editor) {
  const barsEnd = headerBottom();
  view.setProps({
    handleScrollToSelection() {
      const isByMouse = isSelectingByMouse(view);
      if (isByMouse && !isDraggedOut()) return true;
      const caret = view.coordsAtPos(view.state.selection.head);
      const top = barsEnd + (isByMouse ? 0 : clearOfBars);
      const bottom = window.innerHeight - (isByMouse ? 0 : clearOfBottom);
      const covered = Math.max(
        caret.bottom - bottom,
        isByMouse ? 0 : bottomOfBeat(view) - window.innerHeight,
      );
      if (caret.top < top) window.scrollBy(0, caret.top - top);
      else if (covered > 0) window.scrollBy(0, Math.min(covered, caret.top - top));
      return true;
    },
  });
}

/** The buttons below a beat's words are there for who writes it. */
function bottomOfBeat(view: Editor['view']): number {
  const { $head } = view.state.selection;
  const isInBeat = $head.depth > 1 && $head.node(1).type.name === 'beat';
  const beat = isInBeat ? view.nodeDOM($head.before(1)) : null;
  return beat instanceof HTMLElement ? beat.getBoundingClientRect().bottom + clearOfBeat : 0;
}

/** Where the mouse is while it marks text. */
let draggedTo: number | null = null;
globalThis.window?.addEventListener(
  'mousemove',
  ({ buttons, clientY }) => {
    draggedTo = buttons ? clientY : null;
  },
  { capture: true, passive: true },
);

/** Text that scrolled away under a press of the mouse would put another word there. */
const isDraggedOut = () =>
  draggedTo !== null && (draggedTo < headerBottom() || draggedTo >= window.innerHeight - 1);

/** A menu or a search that closes gives the focus back: the writer may have gone on reading far from their caret. */
function takeFocusInPlace({ view }: Editor) {
  const { dom } = view;
  let isTaking = false;
  dom.focus = (options) => {
    if (isTaking) return HTMLElement.prototype.focus.call(dom, options);
    isTaking = true;
    view.focus();
    isTaking = false;
  };
  // The library takes a caret at the start for one that has slipped there, and would take the page along to it.
  dom.addEventListener('focus', () => {
    const { selection, doc } = view.state;
    if (selection.eq(Selection.near(doc.resolve(0)))) trustCaret(view);
  });
}

/** Who waits for a scene's text to come to life. */
let waiting: { sceneId: string; enter: (editor: Editor) => void } | undefined;

/** Enters a scene's text, or does so as soon as there is one. Returns what ends the waiting. */
export function enterScene(sceneId: string, enter: (editor: Editor) => void): () => void {
  const text = document.querySelector<TiptapEditorHTMLElement>(
    `#scene-${CSS.escape(sceneId)} .scene-text .ProseMirror`,
  );
  const visit = { sceneId, enter };
  if (text?.editor) enter(text.editor);
  else waiting = visit;
  return () => {
    if (waiting === visit) waiting = undefined;
  };
}

const longestMove = 1000;

/** A scene that comes to another place of the page while the writer is in it takes them along. */
function comeAlong(sceneId: string, position: number) {
  const leftAt = performance.now();
  const enter = (editor: Editor) => {
    const hasMoved = performance.now() - leftAt < longestMove && document.activeElement === document.body;
    if (hasMoved) focusText(editor, position);
  };
  waiting = { sceneId, enter };
}
