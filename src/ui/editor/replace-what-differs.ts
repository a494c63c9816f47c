import type { Node } from '@tiptap/pm/model';
import { ReplaceStep, type Transform } from '@tiptap/pm/transform';
import { whatDiffers } from '#shared/documents/changes-of-others';

/** The caret, the line at the top and what is folded stay where they are in all the rest of the text. */
export function replaceWhatDiffers(tr: Transform, incoming: Node): void {
  replaceInside(tr, 0, tr.doc, incoming);
}

/** Block by block where it can be: a caret between two words that change would go to the second. */
function replaceInside(tr: Transform, start: number, before: Node, after: Node): void {
  if (before.eq(after)) return;
  const isOfSameBlocks =
    !before.inlineContent &&
    before.childCount === after.childCount &&
    before.children.every((block, index) => block.sameMarkup(after.child(index)));
  if (!isOfSameBlocks) {
    const change = whatDiffers(before, after);
    if (change)
      tr.step(
        new ReplaceStep(start + change.from, start + change.to, after.slice(change.from, change.toAfter)),
      );
    return;
  }
  let place = start + before.content.size;
  // From the last to the first: the places before a change stay true.
  for (const [index, block] of [...before.children.entries()].toReversed()) {
    place -= block.nodeSize;
    replaceInside(tr, place + 1, block, after.child(index));
  }
}
