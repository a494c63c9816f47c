import { Extension } from '@tiptap/core';
import { type EditorState, TextSelection, type Transaction } from '@tiptap/pm/state';

/** Enter where splitting the block at the caret would do harm. */
export const EnterKey = Extension.create({
  name: 'enterKey',
  priority: 150,

  addKeyboardShortcuts() {
    return {
      Enter: ({ editor }) => {
        const { selection } = editor.state;
        if (!(selection instanceof TextSelection)) return false;
        if (selection.empty) {
          if (isEmptyLineWithin(editor.state)) return editor.commands.splitBlock();
          const above = emptyBlockAbove(editor.state);
          if (above) editor.view.dispatch(above.scrollIntoView());
          return !!above;
        }
        // In one go the framework would fail, or lose text, wherever the blocks stand in different sections or lists.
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

/** Between the lines of a beat, a section or a quote: there the framework would break the block in two. */
function isEmptyLineWithin({ selection: { $from } }: EditorState): boolean {
  if ($from.depth < 2 || $from.parent.content.size) return false;
  const around = $from.node(-1);
  return around.type.name !== 'listItem' && $from.indexAfter(-1) < around.childCount;
}

/** In front of a text the text itself only moves down: it stays the block that notes and beats refer to. */
function emptyBlockAbove({ tr, selection: { $from }, schema }: EditorState): Transaction | undefined {
  const { parent, parentOffset, depth } = $from;
  if (parentOffset > 0 || !parent.content.size) return;
  const { paragraph, listItem } = schema.nodes;
  const attributes = parent.type === paragraph ? { ...parent.attrs, id: null } : null;
  const above = paragraph!.create(attributes);
  const startsItem = $from.node(-1).type === listItem && $from.index(-1) === 0;
  if (startsItem) return tr.insert($from.before(depth - 1), listItem!.create(null, above));
  return tr.insert($from.before(), above);
}
