import type { Node } from '@tiptap/pm/model';
import { ReplaceStep, type Transform } from '@tiptap/pm/transform';
import { changesBetween } from '../sequence-diff';
import { rowsOf, type Token } from './text-row';

/** Puts another text in the place of one. The caret and what is folded stay where they are in all that both have. */
export function replaceWhatDiffers(tr: Transform, incoming: Node): void {
  const [before, after] = rowsOf(
    [tr.doc, incoming],
    ({ type, attrs }) => type.name + JSON.stringify(attrs),
  ) as [Token[], Token[]];
  const changes = changesBetween(formsIn(before), formsIn(after));
  // From the last to the first: the places before a change stay true.
  for (const { from, to, start, end } of changes.toReversed()) {
    const slice = incoming.slice(after[start - 1]?.to ?? 0, after[end]?.from ?? incoming.content.size);
    tr.step(new ReplaceStep(before[from - 1]?.to ?? 0, before[to]?.from ?? tr.doc.content.size, slice));
  }
}

/** The depth is told too: what has changed begins at one depth in both texts then, and ends at one. */
function formsIn(row: Token[]): string[] {
  let depth = 0;
  return row.map(({ key, marks, path, entered }) => {
    depth = path?.length ?? depth;
    return JSON.stringify([key, marks, depth, entered]);
  });
}
