import { Extension } from '@tiptap/core';
import type { ResolvedPos } from '@tiptap/pm/model';
import { type EditorState, Plugin, PluginKey, Selection, TextSelection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';

type Direction = -1 | 1;

/**
 * Keeps the caret out of folded blocks, where typed words would be hidden, and opens a folded block when Backspace or
 * Delete would join the text with the hidden text in it.
 */
export const FoldedBlocks = Extension.create({
  name: 'foldedBlocks',
  priority: 150,

  addProseMirrorPlugins() {
    return [
      new Plugin({
        key: new PluginKey('foldedBlocks'),
        appendTransaction(_transactions, _before, state) {
          if (!isSelectionHidden(state)) return null;
          const { $head } = state.selection;
          const visible = visibleCaret($head, 1) ?? visibleCaret($head, -1);
          return visible && state.tr.setSelection(visible);
        },
        props: {
          // The modifier keys do not matter: with any of them, these keys join blocks.
          handleKeyDown(view, { key }) {
            if (key !== 'Backspace' && key !== 'Delete') return false;
            const position = foldedBeside(view.state, key === 'Delete' ? 1 : -1);
            if (position === undefined) return false;
            view.dispatch(view.state.tr.setNodeAttribute(position, 'collapsed', false));
            return true;
          },
        },
      }),
    ];
  },
});

/** The depth of the outermost folded block around a position; 0 if the position is visible. */
function foldedDepth(position: ResolvedPos): number {
  for (let depth = 1; depth <= position.depth; depth++)
    if (position.node(depth).attrs.collapsed) return depth;
  return 0;
}

/** Opens the folded blocks around a position, so that the writer sees it. */
export function unfold(view: EditorView, position: number) {
  const { doc, tr } = view.state;
  const resolved = doc.resolve(position);
  for (let depth = 1; depth <= resolved.depth; depth++) {
    if (resolved.node(depth).attrs.collapsed) tr.setNodeAttribute(resolved.before(depth), 'collapsed', false);
  }
  if (tr.docChanged) view.dispatch(tr);
}

/** Whether an end of the selected text, or the caret, is in a folded block. */
export const isSelectionHidden = ({ selection }: EditorState): boolean =>
  selection instanceof TextSelection && (foldedDepth(selection.$head) || foldedDepth(selection.$anchor)) > 0;

/** The nearest caret position outside of folded blocks in one direction. */
function visibleCaret(position: ResolvedPos, direction: Direction): Selection | null {
  const depth = foldedDepth(position);
  if (!depth) return new TextSelection(position);
  const edge = direction < 0 ? position.before(depth) : position.after(depth);
  const next = Selection.findFrom(position.doc.resolve(edge), direction, true);
  return next && visibleCaret(next.$head, direction);
}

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
