import type { Node } from '@tiptap/pm/model';
import { ReplaceStep, type Transform } from '@tiptap/pm/transform';
import { changesBetween } from '../sequence-diff';
import { type Token, tokenize } from './text-tokens';

/**
 * Replaces a text with another one by changing only the parts that differ. The caret and folded blocks stay as they are
 * in all other parts.
 */
export function replaceChangedParts(tr: Transform, incoming: Node): void {
  const [before, after] = tokenize(
    [tr.doc, incoming],
    ({ type, attrs }) => type.name + JSON.stringify(attrs),
  ) as [Token[], Token[]];
  const changes = changesBetween(formsIn(before), formsIn(after));
  // The last change is made first, so that the positions of the earlier ones stay valid.
  for (const { from, to, start, end } of changes.toReversed()) {
    const slice = incoming.slice(after[start - 1]?.to ?? 0, after[end]?.from ?? incoming.content.size);
    tr.step(new ReplaceStep(before[from - 1]?.to ?? 0, before[to]?.from ?? tr.doc.content.size, slice));
  }
}

/**
 * The keys for a comparison. They include the depth, so that a change begins and ends at the same depth in both texts.
 */
function formsIn(row: Token[]): string[] {
  let depth = 0;
  return row.map(({ key, marks, path, entered }) => {
    depth = path?.length ?? depth;
    return JSON.stringify([key, marks, depth, entered]);
  });
}
