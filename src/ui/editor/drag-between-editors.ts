import { closeHistory, isHistoryTransaction, redo, undo } from '@tiptap/pm/history';
import type { Node, Slice } from '@tiptap/pm/model';
import type { Command, Selection } from '@tiptap/pm/state';
import { PluginKey } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { withoutMarks } from './pending-text-plugin';
import { pluginExtension } from './plugin-extension';

/** The editor in which the current drag began. */
let source: EditorView | null = null;

export function startDragFrom(view: EditorView) {
  source = view;
}

/**
 * One of the two editors of a move, with its document before and after, and the commands that lead from one to the
 * other.
 */
interface Side {
  view: EditorView;
  before: Node;
  after: Node;
  takeBack: Command;
  repeat: Command;
}

/** The last text that was dragged from one editor to another. */
let lastMove: { text: Slice; from: Side; to: Side } | null = null;

/** The position from which text was last dragged away, updated with every change. */
const originKey = new PluginKey<number>('dragOrigin');

/**
 * Dragging text into another editor moves it there. With Ctrl or Alt it is copied. Each editor has its own undo
 * history, so an undo in one editor also undoes the other half of the move.
 */
export const DragBetweenEditors = pluginExtension<number>('dragBetweenEditors', (editor) => ({
  key: originKey,
  state: {
    init: () => 0,
    apply: (tr, position) => tr.getMeta(originKey) ?? tr.mapping.map(position),
  },
  appendTransaction(transactions) {
    if (lastMove && transactions.some(isHistoryTransaction))
      queueMicrotask(() => !editor.isDestroyed && syncHistory(editor.view));
    return null;
  },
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
        if (target.state.doc !== before) removeFromSource(from, dragged, target, before);
      });
      return false;
    },
  },
}));

function removeFromSource(from: EditorView, dragged: Selection, to: EditorView, targetBefore: Node) {
  const sourceBefore = from.state.doc;
  const tr = closeHistory(from.state.tr).setMeta(originKey, dragged.from);
  dragged.replace(tr);
  from.dispatch(tr);
  const commands = { takeBack: undo, repeat: redo };
  lastMove = {
    text: dragged.content(),
    from: { view: from, before: sourceBefore, after: from.state.doc, ...commands },
    to: { view: to, before: targetBefore, after: to.state.doc, ...commands },
  };
}

/** Repeats an undo or redo of one half of the last move in the other editor. */
function syncHistory(view: EditorView) {
  if (!lastMove || lastMove.from.view.isDestroyed || lastMove.to.view.isDestroyed) return;
  const { text, from, to } = lastMove;
  const [own, other] = view === to.view ? [to, from] : [from, to];
  // Marks are left out, because a model's text in the document may have been accepted since.
  const shows = (side: Side, document: Node) => withoutMarks(side.view.state.doc).eq(withoutMarks(document));
  const { state, dispatch } = other.view;
  if (shows(own, own.before) && shows(other, other.after)) other.takeBack(state, dispatch);
  else if (shows(own, own.after) && shows(other, other.before)) other.repeat(state, dispatch);
  else if (own === to && shows(to, to.before) && !shows(from, from.before)) {
    // The first editor was changed after the move and cannot simply undo it. The text returns in a new step, whose undo
    // repeats the move.
    const position = originKey.getState(state)!;
    dispatch(closeHistory(state.tr).replaceRange(position, position, text));
    const returned = { before: from.view.state.doc, after: state.doc, takeBack: redo, repeat: undo };
    lastMove = { text, from: { view: from.view, ...returned }, to };
  }
}
