import { Fragment, type Node } from '@tiptap/pm/model';
import { ReplaceStep, type Transform } from '@tiptap/pm/transform';
import { changesBetween } from '../sequence-diff';
import { type Token, tokenize } from './text-tokens';

/**
 * Replaces a text with another one by changing only the parts that differ. The caret and folded blocks stay as they are
 * in all other parts.
 */
export function replaceChangedParts(tr: Transform, incoming: Node): void {
  const { doc } = tr;
  let position = doc.content.size;
  // The last change is made first, so that the positions of the earlier ones stay valid.
  for (const parts of matchBlocks(doc.children, incoming.children).toReversed()) {
    const [before, after] = parts.map((blocks) => doc.copy(Fragment.fromArray(blocks))) as [Node, Node];
    position -= before.content.size;
    if (!before.eq(after)) replaceWords(tr, position, before, after);
  }
}

/**
 * Matches the blocks that both texts have, so that each is compared by itself, which is much faster in a long text. A changed
 * block beside a new or a missing one is compared together with that, because others may have split or joined them.
 */
function matchBlocks(before: readonly Node[], after: readonly Node[]): [Node[], Node[]][] {
  const keyOf = (block: Node) => block.attrs.id || block.textContent;
  const isChanged = (old?: Node, now?: Node) => old && now && !old.eq(now);
  const matches: [Node[], Node[]][] = [];
  let [at, newAt] = [0, 0];
  const matchUntil = (end: number) => {
    while (at < end) matches.push([[before[at++]!], [after[newAt++]!]]);
  };
  for (const { from, to, newFrom, newTo } of changesBetween(before.map(keyOf), after.map(keyOf))) {
    matchUntil(from);
    const [old, now] = isChanged(before[from - 1], after[newFrom - 1]) ? matches.pop()! : [[], []];
    const next = isChanged(before[to], after[newTo]) ? 1 : 0;
    [at, newAt] = [to + next, newTo + next];
    matches.push([
      [...old, ...before.slice(from, at)],
      [...now, ...after.slice(newFrom, newAt)],
    ]);
  }
  matchUntil(before.length);
  return matches;
}

/** Replaces the changed words of the blocks that begin at `position`. */
function replaceWords(tr: Transform, position: number, wholeBefore: Node, wholeAfter: Node): void {
  const { before, after, skipped, closing } = trimParagraph(wholeBefore, wholeAfter);
  const formOf = ({ type, attrs }: Node) => type.name + JSON.stringify(attrs);
  const [oldWords, newWords] = tokenize([before, after], formOf) as [Token[], Token[]];
  /** The positions of a changed part: from the end of the word before it to the beginning of the word after it. */
  const rangeOf = (text: Node, words: Token[], from: number, to: number) =>
    [words[from - 1]?.to ?? 0, words[to]?.from ?? text.content.size - closing] as const;
  const changes = changesBetween(comparedKeys(oldWords), comparedKeys(newWords));
  for (const { from, to, newFrom, newTo } of changes.toReversed()) {
    const slice = after.slice(...rangeOf(after, newWords, newFrom, newTo));
    const [start, end] = rangeOf(before, oldWords, from, to);
    tr.step(new ReplaceStep(position + skipped + start, position + skipped + end, slice));
  }
}

/**
 * Leaves out the equal text around the changes in a lone paragraph, whose words need no comparison. `skipped` is its length
 * before the changes. `closing` is the length of the paragraph's closing token, which no change may replace: a caret at the
 * end of the paragraph would move to the next one.
 */
function trimParagraph(before: Node, after: Node) {
  const [old, now] = [before.firstChild, after.firstChild];
  if (before.childCount !== 1 || after.childCount !== 1 || !old!.isTextblock || !old!.sameMarkup(now!))
    return { before, after, skipped: 0, closing: 0 };
  const start = old!.content.findDiffStart(now!.content)!;
  const { a, b } = old!.content.findDiffEnd(now!.content)!;
  // The same letters can be found from both sides, as in "so so".
  const overlap = Math.max(0, start - Math.min(a, b));
  return {
    before: before.copy(Fragment.from(old!.cut(start, a + overlap))),
    after: after.copy(Fragment.from(now!.cut(start, b + overlap))),
    skipped: start,
    closing: 1,
  };
}

/**
 * The keys with what the blocks around them can hold, so that a change begins and ends in similar blocks in both texts. The
 * editor cannot join a list with a section.
 */
function comparedKeys(tokens: Token[]): string[] {
  let around = '';
  return tokens.map(({ key, marks, path, sharedDepth }) => {
    if (path)
      around = path
        .slice(0, -1)
        .map(({ type }) => type.spec.content)
        .join();
    return `${around} ${sharedDepth} ${marks.length ? JSON.stringify(marks) : ''} ${key}`;
  });
}
