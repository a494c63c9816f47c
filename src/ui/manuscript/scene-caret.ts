import type { Editor } from '@tiptap/core';
import { useLayoutEffect } from 'react';
import { clearTrackedCaret, trackEditorCaret } from './caret-registry';
import { enterText } from './enter';
import { headerBottom } from './view-position';

/** The writer's caret in a scene's text: always in sight, known to who may write there, and at home wherever the scene goes. */
export function useSceneCaret(sceneId: string, editor: Editor | null) {
  useLayoutEffect(() => {
    if (!editor) return;
    // A text that changes elsewhere moves its caret too.
    const track = () => editor.isFocused && trackEditorCaret(sceneId, editor);
    const enter = () => {
      keepInSight(editor);
      track();
    };
    editor.on('focus', enter);
    editor.on('selectionUpdate', track);
    takeFocusInPlace(editor);
    // A quick writer is there already.
    if (editor.isFocused) enter();
    else goOnAfterMove(sceneId, editor);
    return () => {
      if (editor.isFocused) left = { sceneId, position: editor.state.selection.head, at: performance.now() };
      editor.off('focus', enter);
      editor.off('selectionUpdate', track);
      clearTrackedCaret(sceneId, editor);
    };
  }, [sceneId, editor]);
}

const clearOfBars = 40;
const clearOfBottom = 80;

/**
 * The caret stays clear of the bars and of the window's last line. Only the window scrolls here, so that there is no
 * need to measure everything around the text at every key.
 */
function keepInSight({ view }: Editor) {
  const top = headerBottom() + clearOfBars;
  view.setProps({
    handleScrollToSelection() {
      const caret = view.coordsAtPos(view.state.selection.head);
      const bottom = window.innerHeight - clearOfBottom;
      if (caret.top < top) window.scrollBy(0, caret.top - top);
      else if (caret.bottom > bottom) window.scrollBy(0, caret.bottom - bottom);
      return true;
    },
  });
}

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
}

/** Where the writer was when their text left its place on the page. */
let left: { sceneId: string; position: number; at: number } | undefined;

const longestMove = 1000;

/** A scene that comes to another place of the page while the writer is in it takes them along. */
function goOnAfterMove(sceneId: string, editor: Editor) {
  if (left?.sceneId !== sceneId) return;
  const hasMoved = performance.now() - left.at < longestMove && document.activeElement === document.body;
  if (hasMoved) enterText(editor, left.position);
  left = undefined;
}
