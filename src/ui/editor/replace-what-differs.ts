import type { Node } from '@tiptap/pm/model';
import { ReplaceStep, type Transform } from '@tiptap/pm/transform';

/** From the first place inside a node where another is not the same to the last, there and here. Null where they are. */
export function whatDiffers(before: Node, after: Node): { from: number; to: number; toAfter: number } | null {
  const from = before.content.findDiffStart(after.content);
  const end = before.content.findDiffEnd(after.content);
  if (from === null || !end) return null;
  // What was repeated or taken out once of several can be found equal from both sides.
  const overlap = Math.max(0, from - Math.min(end.a, end.b));
  return { from, to: end.a + overlap, toAfter: end.b + overlap };
}

/** The caret, the line at the top and what is folded stay where they are in all the rest of the text. */
export function replaceWhatDiffers(tr: Transform, incoming: Node): void {
  const change = whatDiffers(tr.doc, incoming);
  if (change) tr.step(new ReplaceStep(change.from, change.to, incoming.slice(change.from, change.toAfter)));
}
