import { Extension } from '@tiptap/core';
import { type EditorState, Selection } from '@tiptap/pm/state';

type Direction = -1 | 1;

/** Opens a folded block when Backspace or Delete would join the text with the hidden text in it. */
export const UnfoldOnDelete = Extension.create({
  name: 'unfoldOnDelete',
  priority: 150,

  addKeyboardShortcuts() {
    const unfold = (direction: Direction) => () => {
      const { state, view } = this.editor;
      const position = foldedBeside(state, direction);
      if (position !== undefined) view.dispatch(state.tr.setNodeAttribute(position, 'collapsed', false));
      return position !== undefined;
    };
    return { Backspace: unfold(-1), Delete: unfold(1) };
  },
});

/** The position of the folded block that contains the next text, when the caret is at the edge of its own text. */
function foldedBeside({ doc, selection }: EditorState, direction: Direction): number | undefined {
  const { $from, empty } = selection;
  const edge = direction < 0 ? 0 : $from.parent.content.size;
  if (!empty || !$from.depth || $from.parentOffset !== edge) return;
  const outside = direction < 0 ? $from.before() : $from.after();
  const next = Selection.findFrom(doc.resolve(outside), direction)?.$from;
  if (!next) return;
  for (let depth = $from.sharedDepth(next.pos) + 1; depth <= next.depth; depth++) {
    if (next.node(depth).attrs.collapsed) return next.before(depth);
  }
}
