import type { Editor } from '@tiptap/core';
import { Selection } from '@tiptap/pm/state';
import { useLayoutEffect } from 'react';
import { clearTrackedCaret, trackEditorCaret } from '../editor/tracked-caret';
import { heightOfBars } from '../kit/bars/height-of-bars';
import { isTabbing } from '../kit/keys/input';
import { isFocusLost } from '../kit/keys/last-place';
import { focusText } from '../kit/keys/text-caret';
import { isSelectingByMouse, trustCaret } from '../kit/library-internals';
import { release } from '../novel/keep-in-place';
import { editorOf } from './text-line';

/** Keeps the caret of a scene visible, tracks it, and keeps the focus when the scene moves to another place. */
export function useSceneCaret(sceneId: string, editor: Editor | null) {
  useLayoutEffect(() => {
    if (!editor) return;
    // An editor's caret also moves when its text is changed elsewhere. Only an editor that the writer has entered counts.
    const track = () => editor.isFocused && !isFocusLost() && trackEditorCaret(sceneId, editor);
    const enter = () => {
      keepInSight(editor);
      // Tab may lead through this scene to a button. The AI still writes where the caret was before.
      if (!isTabbing()) track();
    };
    editor.on('focus', enter);
    editor.on('selectionUpdate', track);
    focusWithoutScrolling(editor);
    // The writer may have focused the text before this effect runs.
    if (editor.isFocused) enter();
    if (waiting?.sceneId === sceneId) {
      waiting.enter(editor);
      waiting = undefined;
    }
    return () => {
      if (editor.isFocused) followScene(sceneId, editor.state.selection.head);
      editor.off('focus', enter);
      editor.off('selectionUpdate', track);
      clearTrackedCaret(sceneId, editor);
    };
  }, [sceneId, editor]);
}

/** The free room around the caret and its beat, in pixels. */
const clearOfBars = 40;
const clearOfBottom = 80;
const clearOfBeat = 12;

/**
 * Keeps the caret between the bars and the last line of the window. Only the window scrolls here. The editor's own
 * function would measure all elements around the text at every key.
 */
function keepInSight({ view }: Editor) {
  const barsEnd = heightOfBars();
  view.setProps({
    handleScrollToSelection() {
      const isByMouse = isSelectingByMouse(view);
      if (isByMouse && !isDraggedOut()) return true;
      const caret = view.coordsAtPos(view.state.selection.head);
      const top = barsEnd + (isByMouse ? 0 : clearOfBars);
      const bottom = isByMouse ? caret.bottom : Math.max(caret.bottom + clearOfBottom, bottomOfBeat(view));
      const coveredHeight = bottom - window.innerHeight;
      // The distance is negative when the bars hide the caret. The buttons of a beat that is higher than the window must not
      // push it there.
      const distance = Math.min(Math.max(coveredHeight, 0), caret.top - top);
      if (!distance) return true;
      // The page may be keeping another place in sight, to which it would return.
      release();
      window.scrollBy(0, distance);
      return true;
    },
  });
}

/** The lower edge of the beat with the caret. The buttons below its text must stay visible while the writer types. */
function bottomOfBeat(view: Editor['view']): number {
  const { $head } = view.state.selection;
  const isInBeat = $head.depth > 1 && $head.node(1).type.name === 'beat';
  const beat = isInBeat ? view.nodeDOM($head.before(1)) : null;
  return beat instanceof HTMLElement ? beat.getBoundingClientRect().bottom + clearOfBeat : 0;
}

/** The height of the pointer while the mouse selects text. */
let draggedTo: number | null = null;
globalThis.window?.addEventListener(
  'mousemove',
  ({ buttons, clientY }) => {
    draggedTo = buttons ? clientY : null;
  },
  { capture: true, passive: true },
);

/** Whether the pointer has left the visible text. Scrolling earlier would select other words than those under it. */
const isDraggedOut = () =>
  draggedTo !== null && (draggedTo < heightOfBars() || draggedTo >= window.innerHeight - 1);

/** Keeps the page from scrolling to the caret when a closing menu or search returns the focus to the text. */
function focusWithoutScrolling({ view }: Editor) {
  const { dom } = view;
  let isFocusing = false;
  dom.focus = (options) => {
    if (isFocusing) return HTMLElement.prototype.focus.call(dom, options);
    // `view.focus` calls this function again.
    isFocusing = true;
    view.focus();
    isFocusing = false;
  };
  // With a caret at the start, the editor library would assume a lost selection and scroll there.
  dom.addEventListener('focus', () => {
    const { selection, doc } = view.state;
    if (selection.eq(Selection.near(doc.resolve(0)))) trustCaret(view);
  });
}

/** The function that waits for the editor of a scene. */
let waiting: { sceneId: string; enter: (editor: Editor) => void } | undefined;

/** Whether the writer's caret belongs in a scene as soon as its editor has been created. */
export const isSceneAwaited = (sceneId: string) => waiting?.sceneId === sceneId;

/** Calls `enter` with the editor of a scene, now or when it has been created. Returns a function that stops waiting. */
export function enterScene(sceneId: string, enter: (editor: Editor) => void): () => void {
  const editor = editorOf(sceneId);
  const awaitedScene = { sceneId, enter };
  if (editor) enter(editor);
  else waiting = awaitedScene;
  return () => {
    if (waiting === awaitedScene) waiting = undefined;
  };
}

/** The longest time until a moved scene has its new editor, in milliseconds. */
const longestMove = 1000;

/** Returns the focus to a scene that was moved to another place on the page while the writer was in it. */
function followScene(sceneId: string, position: number) {
  const leftAt = performance.now();
  const enter = (editor: Editor) => {
    const hasMoved = performance.now() - leftAt < longestMove && isFocusLost();
    if (hasMoved) focusText(editor, position);
  };
  waiting = { sceneId, enter };
}
