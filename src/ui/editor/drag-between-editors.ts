import { closeHistory } from '@tiptap/pm/history';
import type { Selection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { completesMove } from '../kit/undo/text-steps';
import { pluginExtension } from './plugin-extension';

/** The editor in which the current drag began. */
let source: EditorView | null = null;

export function startDragFrom(view: EditorView) {
  source = view;
}

/** Whether text of an editor is being dragged or dropped. */
export const isDragging = () => Boolean(source?.dragging);

/**
 * Dragging text into another editor moves it there. With Ctrl or Alt it is copied. Each editor has its own undo
 * history, but both halves of the move are one step of the writer.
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
      target.dispatch(closeHistory(target.state.tr));
      const before = target.state.doc;
      // The microtask runs after the drop, when the target has either taken the text or refused it.
      queueMicrotask(() => {
        if (target.state.doc === before) return;
        const removal = closeHistory(from.state.tr).setMeta(completesMove, true);
        dragged.replace(removal);
        from.dispatch(removal);
      });
      return false;
    },
  },
}));
