import { Extension } from '@tiptap/core';
import type { ResolvedPos } from '@tiptap/pm/model';
import { type EditorState, Plugin, PluginKey, Selection, TextSelection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { caretBetweenBlocks } from '../kit/library-internals';

type Direction = -1 | 1;

/**
 * Keeps the caret out of folded blocks, where typed words would be hidden, and opens a folded block when Backspace or
 * Delete would join the text with the hidden text in it.
 */
export const FoldedBlocks = Extension.create({
  name: 'foldedBlocks',
  priority: 150,

  addKeyboardShortcuts() {
    return {
      // The browser finds the next line itself, but not the place below the last block.
      ArrowDown({ editor: { state, view } }) {
        const { $head, empty } = state.selection;
        if (!empty || !$head.depth || !view.endOfTextblock('down')) return false;
        const next = Selection.findFrom(state.doc.resolve($head.after()), 1);
        const below = next && isHidden(next) && caretBeside(next.$head, 1);
        if (!below || below instanceof TextSelection) return false;
        view.dispatch(state.tr.setSelection(below).scrollIntoView());
        return true;
      },
    };
  },

  addProseMirrorPlugins() {
    return [
      new Plugin({
        key: new PluginKey('foldedBlocks'),
        appendTransaction(_transactions, before, { doc, selection, tr }) {
          if (!isHidden(selection)) return null;
          const comesFromBelow = before.doc === doc && before.selection.head > selection.head;
          return tr.setSelection(caretBeside(selection.$head, comesFromBelow ? -1 : 1));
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

/** Opens the folded blocks around a position, so that the writer sees it. Returns whether there were any. */
export function unfold(view: EditorView, position: number): boolean {
  const { doc, tr } = view.state;
  const resolved = doc.resolve(position);
  for (let depth = 1; depth <= resolved.depth; depth++) {
    if (resolved.node(depth).attrs.collapsed) tr.setNodeAttribute(resolved.before(depth), 'collapsed', false);
  }
  if (tr.docChanged) view.dispatch(tr);
  return tr.docChanged;
}

/** Whether an end of the selected text, or the caret, is in a folded block. */
const isHidden = (selection: Selection): boolean =>
  selection instanceof TextSelection && (foldedDepth(selection.$head) || foldedDepth(selection.$anchor)) > 0;

/** The caret at a position, or above or below the folded block around it. */
function caretBeside(position: ResolvedPos, direction: Direction): Selection {
  const depth = foldedDepth(position);
  if (!depth) return new TextSelection(position);
  const edge = position.doc.resolve(direction < 0 ? position.before(depth) : position.after(depth));
  return caretBetweenBlocks(edge) ?? Selection.near(edge, direction);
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
