import { Extension } from '@tiptap/core';
import type { Transaction } from '@tiptap/pm/state';
import { liftTarget } from '@tiptap/pm/transform';

/**
 * Turns the selected blocks into plain paragraphs, outside of lists and quotes. The framework runs this command before it
 * applies a format that does not fit. Its own version would also take the blocks out of their section or beat.
 */
export const ClearNodes = Extension.create({
  name: 'clearNodes',
  addCommands: () => ({
    clearNodes:
      () =>
      ({ tr, dispatch }) => {
        const starts: number[] = [];
        for (const { $from, $to } of tr.selection.ranges)
          tr.doc.nodesBetween($from.pos, $to.pos, (block, position) => {
            if (block.isTextblock) starts.unshift(position);
          });
        if (dispatch) for (const start of starts) asPlainParagraph(tr, start);
        return true;
      },
  }),
});

function asPlainParagraph(tr: Transaction, start: number) {
  const { type, attrs } = tr.doc.nodeAt(start)!;
  const { paragraph } = type.schema.nodes;
  const known = tr.mapping.maps.length;
  if (type !== paragraph) tr.setNodeMarkup(start, paragraph, attrs);
  for (;;) {
    const range = tr.doc.resolve(tr.mapping.slice(known).map(start) + 1).blockRange()!;
    const isInListOrQuote = ['listItem', 'blockquote'].includes(range.parent.type.name);
    const target = isInListOrQuote ? liftTarget(range) : null;
    if (target === null) return;
    tr.lift(range, target);
  }
}
