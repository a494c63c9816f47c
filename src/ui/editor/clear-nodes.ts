import { Extension } from '@tiptap/core';
import type { Transaction } from '@tiptap/pm/state';
import { liftTarget } from '@tiptap/pm/transform';
import { hiddenDepth } from './hidden-sections';

/**
 * Turns the selected blocks into plain paragraphs, outside of lists and quotes. The framework runs this command before it
 * applies a format that does not fit. Its own version would also take the blocks out of the section or beat around them.
 */
export const ClearNodes = Extension.create({
  name: 'clearNodes',
  addCommands: () => ({
    clearNodes:
      () =>
      ({ tr, dispatch }) => {
        const starts: number[] = [];
        const { $from, $to } = tr.selection;
        tr.doc.nodesBetween($from.pos, $to.pos, (block, position) => {
          if (block.isTextblock) starts.unshift(position);
        });
        if (dispatch) for (const start of starts) asPlainParagraph(tr, start, $from.sharedDepth($to.pos));
        return true;
      },
  }),
});

/** `commonDepth` is that of the innermost block around the whole selection. */
function asPlainParagraph(tr: Transaction, start: number, commonDepth: number) {
  const { type, attrs } = tr.doc.nodeAt(start)!;
  const { paragraph } = type.schema.nodes;
  const known = tr.mapping.maps.length;
  if (type !== paragraph) tr.setNodeMarkup(start, paragraph, attrs);
  for (;;) {
    const range = tr.doc.resolve(tr.mapping.slice(known).map(start) + 1).blockRange()!;
    const isInListOrQuote = ['listItem', 'blockquote'].includes(range.parent.type.name);
    // A section that ends within the selection cannot hold a part of the new list.
    const endsInSelection = range.depth > commonDepth && !hiddenDepth(range.$from);
    const target = isInListOrQuote || endsInSelection ? liftTarget(range) : null;
    if (target === null) return;
    tr.lift(range, target);
  }
}
