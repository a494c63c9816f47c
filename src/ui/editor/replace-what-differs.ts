import type { Node } from '@tiptap/pm/model';
import { ReplaceStep, type Transform } from '@tiptap/pm/transform';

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

/** From the first place inside a node where another is not the same to the last, there and here. Null where they are. */
function whatDiffers(before: Node, after: Node): { from: number; to: number; toAfter: number } | null {
  const from = before.content.findDiffStart(after.content);
  const end = before.content.findDiffEnd(after.content);
  if (from === null || !end) return null;
  // What was repeated or taken out once of several can be found equal from both sides.
  const overlap = Math.max(0, from - Math.min(end.a, end.b));
  return { from, to: end.a + overlap, toAfter: end.b + overlap };
}
