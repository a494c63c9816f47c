import { Extension } from '@tiptap/core';
import { AllSelection, type EditorState, TextSelection, type Transaction } from '@tiptap/pm/state';

/** Handles Enter where a plain split would break a section, give a text a new id, or lose text. */
export const EnterKey = Extension.create({
  name: 'enterKey',
  priority: 150,

  addKeyboardShortcuts() {
    return {
      Enter: ({ editor }) => {
        const { selection } = editor.state;
        // The whole document is no block that could be split. An empty paragraph takes its place.
        if (selection instanceof AllSelection) return editor.commands.deleteSelection();
        if (!(selection instanceof TextSelection)) return false;
        if (selection.empty) {
          if (isEmptyLineWithin(editor.state)) return editor.commands.splitBlock();
          const transaction = insertBlockAbove(editor.state);
          if (transaction) editor.view.dispatch(transaction.scrollIntoView());
          return !!transaction;
        }
        // The selection is deleted first. The framework's own split fails or loses text when the selection spans
        // different sections or lists.
        if (selection.$from.sameParent(selection.$to)) return false;
        return editor
          .chain()
          .deleteSelection()
          .command(({ commands }) => commands.splitListItem('listItem') || commands.splitBlock())
          .scrollIntoView()
          .run();
      },
    };
  },
});

/**
 * Whether the caret is in an empty line between others in a beat, section or quote, where Enter would split the block.
 */
function isEmptyLineWithin({ selection: { $from } }: EditorState): boolean {
  if ($from.depth < 2 || $from.parent.content.size) return false;
  const around = $from.node(-1);
  return around.type.name !== 'listItem' && $from.indexAfter(-1) < around.childCount;
}

/**
 * Inserts an empty block above when the caret is at the start of a text. A split would give the text a new id, and
 * notes and beats that refer to it would lose it.
 */
function insertBlockAbove({ tr, selection: { $from }, schema }: EditorState): Transaction | undefined {
  const { parent, parentOffset, depth } = $from;
  if (parentOffset > 0 || !parent.content.size) return;
  const { paragraph, listItem } = schema.nodes;
  const attributes = parent.type === paragraph ? { ...parent.attrs, id: null } : null;
  const above = paragraph!.create(attributes);
  const startsItem = $from.node(-1).type === listItem && $from.index(-1) === 0;
  if (startsItem) return tr.insert($from.before(depth - 1), listItem!.create(null, above));
  return tr.insert($from.before(), above);
}
