import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { closeHistory, undo } from '@tiptap/pm/history';
import type { EditorState, Selection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { announce } from '../kit/window-events';
import { documentJson, forgetHistory } from './editor-value';
import { acceptedDocument } from './pending-text-plugin';
import { pluginExtension } from './plugin-extension';

/** The editor in which the current drag began. */
let source: EditorView | null = null;

export function startDragFrom(view: EditorView) {
  source = view;
}

/** Whether text of an editor is being dragged or dropped. */
export const isDragging = () => Boolean(source?.dragging);

const editorOf = ({ dom }: EditorView) => (dom as TiptapEditorHTMLElement).editor!;
const textOf = (state: EditorState) => documentJson(acceptedDocument(state));

/**
 * Dragging text into another editor moves it there. With Ctrl or Alt it is copied. Both halves of the move are one undo
 * step of the story, also when one of the editors has closed.
 */
export const DragBetweenEditors = pluginExtension('dragBetweenEditors', () => ({
  props: {
    handleDOMEvents: { dragstart: startDragFrom },
    handleDrop(target, event) {
      const from = source;
      source = null;
      if (!from?.dragging || from === target || event.ctrlKey || event.altKey) return false;
      // For a dragged block, the editor library keeps its selection in `node`.
      const { node: draggedBlock } = from.dragging as { node?: Selection };
      const dragged = draggedBlock ?? from.state.selection;
      const [giving, taking] = [editorOf(from), editorOf(target)];
      // Words typed in the target become a step of the story first, because its editor forgets its own steps.
      taking.emit('keepStep', { editor: taking });
      const before = target.state;
      // The microtask runs after the drop, when the target has either taken the text or refused it.
      queueMicrotask(() => {
        if (target.state.doc === before.doc) return;
        forgetHistory(taking);
        const removal = closeHistory(from.state.tr);
        dragged.replace(removal);
        from.dispatch(removal);
        // The prose of a dragged beat stays where it was, and is accepted in a microtask too.
        queueMicrotask(() => {
          const textsBefore = new Map([[taking, textOf(before)]]);
          undo(from.state, (back) => textsBefore.set(giving, textOf(from.state.apply(back))));
          forgetHistory(giving);
          announce('tamberlyn:textsChangedTogether', { undoGroupId: crypto.randomUUID(), textsBefore });
        });
      });
      return false;
    },
  },
}));
