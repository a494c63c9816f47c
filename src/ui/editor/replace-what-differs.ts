import type { Node } from '@tiptap/pm/model';
import { ReplaceStep, type Transform } from '@tiptap/pm/transform';
import { whatDiffers } from '#shared/documents/changes-of-others';

/** The caret, the line at the top and what is folded stay where they are in all the rest of the text. */
export function replaceWhatDiffers(tr: Transform, incoming: Node): void {
  const change = whatDiffers(tr.doc, incoming);
  if (change) tr.step(new ReplaceStep(change.from, change.to, incoming.slice(change.from, change.toAfter)));
}
