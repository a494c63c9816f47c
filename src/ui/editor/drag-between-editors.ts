import { Extension } from '@tiptap/core';
import { closeHistory, isHistoryTransaction, redo, undo } from '@tiptap/pm/history';
import type { Node, Slice } from '@tiptap/pm/model';
import type { Selection } from '@tiptap/pm/state';
import { Plugin, PluginKey } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';

/** The editor from which the page's current drag comes. */
let source: EditorView | null = null;

export function startDragFrom(view: EditorView) {
  source = view;
}

/** Text went from one editor into another: both documents before and after. */
interface Move {
  text: Slice;
  from: EditorView;
  held: Node;
  left: Node;
  to: EditorView;
  empty: Node;
  filled: Node;
}
let lastMove: Move | null = null;

/** Where text left the editor last; it goes along with all that is written around it. */
const departure = new PluginKey<number>('departure');

/**
 * Text that is dragged into another editor moves there, as it does within one. With Ctrl or Alt it is copied. Each
 * editor has a history of its own: an undo of one half of the move takes the other half along.
 */
export const DragBetweenEditors = Extension.create({
  name: 'dragBetweenEditors',

  addProseMirrorPlugins() {
    const { editor } = this;
    return [
      new Plugin<number>({
        key: departure,
        state: {
          init: () => 0,
          apply: (tr, place) => tr.getMeta(departure) ?? tr.mapping.map(place),
        },
        appendTransaction(transactions) {
          if (lastMove && transactions.some(isHistoryTransaction))
            queueMicrotask(() => !editor.isDestroyed && followHistory(editor.view));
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
            // By then the text has arrived, or was refused.
            queueMicrotask(() => {
              if (target.state.doc !== before) takeAway(from, dragged, target, before);
            });
            return false;
          },
        },
      }),
    ];
  },
});

function takeAway(from: EditorView, dragged: Selection, to: EditorView, empty: Node) {
  const held = from.state.doc;
  const tr = closeHistory(from.state.tr).setMeta(departure, dragged.from);
  dragged.replace(tr);
  from.dispatch(tr);
  lastMove = { text: dragged.content(), from, held, left: from.state.doc, to, empty, filled: to.state.doc };
}

function followHistory(view: EditorView) {
  const move = lastMove;
  if (!move || move.from.isDestroyed || move.to.isDestroyed) return;
  const { from, to } = move;
  const shows = ({ state }: EditorView, document: Node) => state.doc.eq(document);
  if (view === to && shows(to, move.empty)) {
    if (shows(from, move.left)) undo(from.state, from.dispatch);
    else if (!shows(from, move.held)) putBack(move);
  } else if (view === to && shows(to, move.filled) && shows(from, move.held)) redo(from.state, from.dispatch);
  else if (view === from && shows(from, move.held) && shows(to, move.filled)) undo(to.state, to.dispatch);
  else if (view === from && shows(from, move.left) && shows(to, move.empty)) redo(to.state, to.dispatch);
}

/** Something else has been written there since. */
function putBack({ from, text }: Move) {
  lastMove = null;
  const place = departure.getState(from.state)!;
  from.dispatch(from.state.tr.replaceRange(place, place, text));
}
