import type { Node } from '@tiptap/pm/model';
import { ReplaceStep, type Transform } from '@tiptap/pm/transform';

/** The caret, the line at the top and what is folded stay where they are in all the rest of the text. */
export function replaceWhatDiffers(tr: Transform, incoming: Node): void {
  const from = tr.doc.content.findDiffStart(incoming.content);
  const end = tr.doc.content.findDiffEnd(incoming.content);
  if (from === null || !end) return;
  // What was repeated or taken out once of several can be found equal from both sides.
  const overlap = Math.max(0, from - Math.min(end.a, end.b));
  tr.step(new ReplaceStep(from, end.a + overlap, incoming.slice(from, end.b + overlap)));
}
