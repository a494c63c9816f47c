import type { Command, Editor } from '@tiptap/core';
import { NodeRange, type NodeType } from '@tiptap/pm/model';
import { AllSelection, Selection, TextSelection, type Transaction } from '@tiptap/pm/state';
import { findWrapping, liftTarget } from '@tiptap/pm/transform';
import { flushSync } from 'react-dom';
import { takingTextOut } from './hidden-sections';

/** Wraps the selected blocks in a quotation. Inside a quotation, takes the blocks out instead. */
export const toggleQuote: Command = ({ tr, state: { schema } }) => {
  const quote = schema.nodes.blockquote!;
  return unwrap(tr, quote) || wrap(tr, quote) !== undefined;
};

/** Wraps the selected blocks in a section and focuses its name. Inside a section, takes the blocks out instead. */
export function toggleSection({ state: { tr, schema }, view }: Editor) {
  const section = schema.nodes.collapsible!;
  if (unwrap(tr, section)) return view.dispatch(takingTextOut(tr));
  const start = wrap(tr, section);
  if (start === undefined) return;
  // The selection is cleared, because the next letters are the name of the section.
  tr.setSelection(TextSelection.near(tr.doc.resolve(start + 1)));
  view.dispatch(tr.scrollIntoView());
  // React draws the section at once, so that the next key already goes to its name.
  queueMicrotask(() => {
    flushSync(() => {});
    const element = view.nodeDOM(start);
    const name = element instanceof HTMLElement ? element.querySelector('input') : null;
    name?.focus();
    name?.select();
  });
}

function unwrap(tr: Transaction, around: NodeType): boolean {
  const { doc, selection } = tr;
  // A selection of the whole text ends outside of all blocks.
  const isWhole = selection instanceof AllSelection;
  const { $from } = isWhole ? Selection.atStart(doc) : selection;
  const { $to } = isWhole ? Selection.atEnd(doc) : selection;
  const range = $from.blockRange($to, ({ type }) => type === around);
  const target = range && liftTarget(range);
  if (!range || target === null) return false;
  tr.lift(range, target);
  return true;
}

/**
 * Wraps the smallest blocks around the selection that can be wrapped. A list is wrapped as a whole. Returns the position
 * of the new block.
 */
function wrap(tr: Transaction, around: NodeType): number | undefined {
  const { $from, $to } = tr.selection;
  for (let depth = $from.sharedDepth($to.pos); depth >= 0; depth--) {
    const isTextOrItem = $from.node(depth).isTextblock || $from.node(depth).type.name === 'listItem';
    const range = new NodeRange($from, $to, depth);
    const wrapping = isTextOrItem ? null : findWrapping(range, around);
    if (!wrapping) continue;
    tr.wrap(range, wrapping);
    return range.start;
  }
}
