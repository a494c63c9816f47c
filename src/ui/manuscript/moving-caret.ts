import type { Editor } from '@tiptap/core';
import { useLayoutEffect } from 'react';
import { enterText } from './enter';

/** Where the writer was when their text left its place on the page. */
let left: { sceneId: string; position: number; at: number } | undefined;

const longestMove = 1000;

/** A scene that comes to another place of the page while the writer is in it takes them along. */
export function useMovingCaret(sceneId: string, editor: Editor | null) {
  useLayoutEffect(() => {
    if (!editor) return;
    if (left?.sceneId === sceneId) {
      const hasMoved = performance.now() - left.at < longestMove && document.activeElement === document.body;
      if (hasMoved) enterText(editor, left.position);
      left = undefined;
    }
    return () => {
      if (editor.isFocused) left = { sceneId, position: editor.state.selection.head, at: performance.now() };
    };
  }, [sceneId, editor]);
}
