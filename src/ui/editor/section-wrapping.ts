import type { Editor } from '@tiptap/core';
import { NodeRange, type NodeType } from '@tiptap/pm/model';
import { type EditorState, TextSelection } from '@tiptap/pm/state';
import { findWrapping, liftTarget } from '@tiptap/pm/transform';
import { flushSync } from 'react-dom';

/** Wraps the selected blocks in a section and focuses its name. Inside a section, takes the blocks out instead. */
export function toggleSection(editor: Editor) {
  const section = editor.schema.nodes.collapsible!;
  if (!unwrap(editor, section)) wrap(editor, section);
}

function unwrap({ state, view }: Editor, section: NodeType): boolean {
  const { $from, $to } = state.selection;
  const range = $from.blockRange($to, (around) => around.type === section);
  const target = range && liftTarget(range);
  if (!range || target === null) return false;
  view.dispatch(state.tr.lift(range, target));
  view.focus();
  return true;
}

function wrap({ state, view }: Editor, section: NodeType) {
  const found = wrappingOf(state, section);
  if (!found) return;
  const { range, wrapping } = found;
  const { tr } = state;
  tr.wrap(range, wrapping);
  // The selection is cleared, because the next letters are the name of the section.
  tr.setSelection(TextSelection.near(tr.doc.resolve(range.start + 1)));
  view.dispatch(tr.scrollIntoView());
  // React draws the section at once, so that the next key already goes to its name.
  queueMicrotask(() => {
    flushSync(() => {});
    const element = view.nodeDOM(range.start);
    const name = element instanceof HTMLElement ? element.querySelector('input') : null;
    name?.focus();
    name?.select();
  });
}

/** The smallest blocks around the selection that can be wrapped in a section. A list is wrapped as a whole. */
function wrappingOf({ selection: { $from, $to } }: EditorState, section: NodeType) {
  for (let depth = $from.sharedDepth($to.pos); depth >= 0; depth--) {
    const isTextOrItem = $from.node(depth).isTextblock || $from.node(depth).type.name === 'listItem';
    const range = new NodeRange($from, $to, depth);
    const wrapping = isTextOrItem ? null : findWrapping(range, section);
    if (wrapping) return { range, wrapping };
  }
}
