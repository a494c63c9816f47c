import { Extension } from '@tiptap/core';
import { Plugin, Selection, type Transaction } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { focusFieldWhenReady } from '../kit/keys/focus-new-field';
import { ignoreFocus } from '../kit/keys/keep-focus';
import { isWriting } from '../kit/keys/last-place';
import { draggedBlock, draggedFrom, isCopied } from './drag-between-editors';

type FindCaret = (drop: Transaction, before: Selection) => Selection;

const behindDropped: FindCaret = ({ selection }) => Selection.near(selection.$to, -1);
const whereItWas: FindCaret = ({ doc, mapping }, before) => before.map(doc, mapping);
let findCaret = behindDropped;

/**
 * After a drop the writer goes on where they were. They move along with selected words, and with a block in which they
 * were. The library would select what was dropped, and the next letter would replace it.
 */
export const CaretAfterDrop = Extension.create({
  name: 'caretAfterDrop',

  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        handleDrop(target, event) {
          findCaret = caretFor(target, event);
          return false;
        },
      },
    }),
  ],

  dispatchTransaction({ transaction, next }) {
    if (transaction.getMeta('uiEvent') !== 'drop') return next(transaction);
    const { state } = this.editor;
    const caret = findCaret(transaction, state.selection);
    // A hand that moves during a click drops a block or words where they were. An undo of that would do nothing.
    if (transaction.doc.eq(state.doc))
      next(state.tr.setSelection(Selection.fromJSON(state.doc, caret.toJSON())));
    else next(transaction.setSelection(caret));
  },
});

function caretFor(target: EditorView, event: DragEvent): FindCaret {
  const block = draggedBlock();
  if (!block || !isWriting()) return behindDropped;
  const from = draggedFrom()!;
  const { head } = from.state.selection;
  const isMoved = !isCopied(event, target);
  if (isMoved && from.hasFocus() && head > block.from && head < block.to)
    return ({ selection, doc }) => Selection.near(doc.resolve(selection.from + head - block.from));
  ignoreFocus(target.dom);
  // The title of a section is drawn again at the new place.
  if (isMoved && from.nodeDOM(block.from)!.contains(document.activeElement))
    focusFieldWhenReady(`[data-id="${block.node.attrs.id}"] input`);
  return whereItWas;
}
