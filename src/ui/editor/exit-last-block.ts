import { Extension } from '@tiptap/core';
import { type EditorState, TextSelection, type Transaction } from '@tiptap/pm/state';

/**
 * Adds a paragraph below a beat, section or list that ends the document when the writer presses the down arrow. So no
 * empty paragraph has to be stored there.
 */
export const ExitLastBlock = Extension.create({
  name: 'exitLastBlock',

  addKeyboardShortcuts() {
    return {
      ArrowDown: ({ editor: { state, view } }) => {
        const { selection, doc } = state;
        const isAtEnd = selection.empty && selection.$to.parentOffset === selection.$to.parent.content.size;
        const isInLastBlock = doc.resolve(doc.content.size).nodeBefore === selection.$to.node(1);
        if (!isAtEnd || !isInLastBlock || selection.$to.depth < 2 || !view.endOfTextblock('down'))
          return false;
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
