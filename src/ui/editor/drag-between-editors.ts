import { Extension } from '@tiptap/core';
import { closeHistory, isHistoryTransaction, redo, undo } from '@tiptap/pm/history';
import type { Node, Slice } from '@tiptap/pm/model';
import type { Selection } from '@tiptap/pm/state';
import { Plugin, PluginKey } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';

/** The editor in which the current drag began. */
let source: EditorView | null = null;

export function startDragFrom(view: EditorView) {
  source = view;
}

/** Text that was dragged from one editor to another, and both documents before and after. */
interface Move {
  text: Slice;
  from: EditorView;
  sourceBefore: Node;
  sourceAfter: Node;
  to: EditorView;
  targetBefore: Node;
  targetAfter: Node;
}
let lastMove: Move | null = null;

/** The position from which text was last dragged away, updated with every change. */
const departureKey = new PluginKey<number>('departure');

/**
 * Dragging text into another editor moves it there. With Ctrl or Alt it is copied. Each editor has its own undo
 * history, so an undo in one editor also undoes the other half of the move.
 */
export const DragBetweenEditors = Extension.create({
  name: 'dragBetweenEditors',

  addProseMirrorPlugins() {
    const { editor } = this;
    return [
      new Plugin<number>({
        key: departureKey,
        state: {
          init: () => 0,
          apply: (tr, place) => tr.getMeta(departureKey) ?? tr.mapping.map(place),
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
            const { node } = from.dragging as { node?: Selection };
            const dragged = node ?? from.state.selection;
            target.dispatch(closeHistory(target.state.tr));
            const before = target.state.doc;
            // The microtask runs after the drop, when the target has either taken the text or refused it.
            queueMicrotask(() => {
              if (target.state.doc !== before) removeFromSource(from, dragged, target, before);
            });
            return false;
          },
        },
      }),
    ];
  },
});

function removeFromSource(from: EditorView, dragged: Selection, to: EditorView, targetBefore: Node) {
  const sourceBefore = from.state.doc;
  const tr = closeHistory(from.state.tr).setMeta(departureKey, dragged.from);
  dragged.replace(tr);
  from.dispatch(tr);
  lastMove = {
    text: dragged.content(),
    from,
    sourceBefore,
    sourceAfter: from.state.doc,
    to,
    targetBefore,
    targetAfter: to.state.doc,
  };
}

function syncHistory(view: EditorView) {
  const move = lastMove;
  if (!move || move.from.isDestroyed || move.to.isDestroyed) return;
  const { from, to } = move;
  const shows = ({ state }: EditorView, document: Node) => state.doc.eq(document);
  if (view === to && shows(to, move.targetBefore)) {
    if (shows(from, move.sourceAfter)) undo(from.state, from.dispatch);
    else if (!shows(from, move.sourceBefore)) putBack(move);
  } else if (view === to && shows(to, move.targetAfter) && shows(from, move.sourceBefore))
    redo(from.state, from.dispatch);
  else if (view === from && shows(from, move.sourceBefore) && shows(to, move.targetAfter))
    undo(to.state, to.dispatch);
  else if (view === from && shows(from, move.sourceAfter) && shows(to, move.targetBefore))
    redo(to.state, to.dispatch);
}

/** Puts the text back when the first editor was changed after the move and cannot simply undo it. */
function putBack({ from, text }: Move) {
  lastMove = null;
  const place = departureKey.getState(from.state)!;
  from.dispatch(from.state.tr.replaceRange(place, place, text));
}
