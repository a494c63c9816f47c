import { Extension } from '@tiptap/core';
import { type EditorState, Selection, TextSelection, type Transaction } from '@tiptap/pm/state';

/**
 * Adds a paragraph below a beat, section or list that ends the document when the writer presses the down arrow. So no
 * empty paragraph has to be stored there.
 */
export const ExitLastBlock = Extension.create({
  name: 'exitLastBlock',

  addKeyboardShortcuts() {
    return {
      ArrowDown: ({ editor: { state, view } }) => {
        const { doc, selection } = state;
        const { $to, empty } = selection;
        const endOfText = Selection.findFrom(doc.resolve(doc.content.size), -1, true)?.to;
        if (!empty || $to.pos !== endOfText || $to.depth < 2 || $to.node(1) !== doc.lastChild) return false;
        view.dispatch(paragraphBelow(state));
        return true;
      },
    };
  },
});

function paragraphBelow({ tr, schema }: EditorState): Transaction {
  const end = tr.doc.content.size;
  tr.insert(end, schema.node('paragraph'));
  return tr.setSelection(TextSelection.create(tr.doc, end + 1)).scrollIntoView();
}
