import type { Token } from './text-tokens';
import { type Edit, pairsIn, type Version } from './text-version';
import { isBlockEnd, isSentenceStart, textIn } from './token-diff';

/**
 * The changes of the other author that can be merged with the writer's. Where both have changed the same words, the writer's stay. The
 * changes of a sentence are taken or left together, and so are the halves of a move.
 */
export function acceptEdits(known: Token[], own: Version, theirs: Version) {
  const edits = theirs.edits.flatMap((edit) => withoutOwnPart(edit, own.edits)).flatMap(withBlocksApart);
  // Pairs of words that a text often has, such as "in the", were not moved.
  const [rare, frequent] = [new Set<string>(), new Set<string>()];
  for (const pair of pairsIn(known)) (rare.has(pair) ? frequent : rare).add(pair);
  const written = new Set(edits.flatMap(({ writtenPairs }) => writtenPairs));
  const isMovedPair = (pair: string) => written.has(pair) && !frequent.has(pair);
  const moved = new Set(edits.flatMap(({ removedPairs }) => removedPairs.filter(isMovedPair)));
  const movedPairsOf = ({ removedPairs, writtenPairs }: Edit) =>
    [...removedPairs, ...writtenPairs].filter((pair) => moved.has(pair));
  const collide = (one: Edit, edit: Edit): boolean => {
    if (isEndedBefore(known, one, edit) || isSplitIn(known, one, edit)) return true;
    const isBeside = one.from <= edit.to && edit.from <= one.to;
    if (!isBeside || isOwnSentence(known, one) || isSentence(known, edit)) return false;
    if (one.from >= edit.to || edit.from >= one.to)
      return areOneWord(known, one, edit) || areOneWord(known, edit, one);
    // The words of moved sentences are still there.
    const [from, to] = [Math.max(one.from, edit.from), Math.min(one.to, edit.to)];
    const words = Array.from({ length: Math.max(to - from, 1) }, (_, at) => from + at);
    if (words.every((at) => theirs.movedFrom.has(at))) return false;
    // Words that both have removed are gone, unless the other author has them elsewhere now.
    return one.written.length > 0 || edit.written.length > 0 || movedPairsOf(edit).length > 0;
  };
  const refused = new Set(edits.filter((edit) => own.edits.some((other) => collide(other, edit))));
  if (!refused.size) return { accepted: edits, isWhole: true };
  const tiesOf = (edit: Edit) => [...sentencesOf(known, edit), ...movedPairsOf(edit)];
  const tied = new Map<string | number, Edit[]>();
  // The words of a passage that was written anew are the same as others by chance.
  for (const edit of edits)
    for (const tie of edit.isRewriting ? sentencesOf(known, edit) : tiesOf(edit))
      tied.set(tie, [...(tied.get(tie) ?? []), edit]);
  // The loop also reaches the edits that it adds.
  for (const edit of refused)
    for (const tie of tiesOf(edit)) for (const other of tied.get(tie) ?? []) refused.add(other);
  return { accepted: edits.filter((edit) => !refused.has(edit)), isWhole: false };
}

/** Whether an edit only adds sentences or blocks. They stand between others, whatever happens to these. */
export const isSentence = (known: Token[], { from, to, written }: Edit): boolean =>
  from === to && (Boolean(written[0]!.path) || isSentenceStart(known, from));

/** Like `isSentence`, for the writer, who may still be typing a sentence that begins with speech: “Is it far?” she asked. */
export const isOwnSentence = (known: Token[], edit: Edit): boolean =>
  isSentence(known, edit) && (Boolean(edit.written[0]!.path) || beginsLikeSentence(edit.written));

/** Whether words begin as a sentence does: with a capital letter, a number, or a letter that has no lower case. */
const beginsLikeSentence = (words: Token[]) => /^[^\p{L}\p{N}]*[\p{Lu}\p{Lo}\p{N}]/u.test(textIn(words));

/** Whether the writer goes on with a sentence that the other author has read unfinished and ended in another way. */
function isEndedBefore(known: Token[], one: Edit, { from, to, written }: Edit): boolean {
  const isNext = one.from === to || (one.from === to + 1 && known[to]!.text === ' ');
  if (!isNext || !one.written.length || isOwnSentence(known, one)) return false;
  // New sentences and paragraphs behind it stay.
  const isNew = written[0]?.path || (one.from === to && beginsLikeSentence(written));
  if (from === to && isNew) return false;
  const words = [...known.slice(Math.max(0, from - 4), from), ...written];
  return !isSentenceStart(known, one.from) && isSentenceStart(words, words.length);
}

/** Whether an edit only splits a paragraph, between words that the writer has changed on both sides. */
function isSplitIn(known: Token[], one: Edit, { from, to, written }: Edit): boolean {
  const isSplit = from === to && written.length === 1 && written[0]!.path && !known[to]?.path;
  return Boolean(isSplit) && one.from < from && to < one.to;
}

/** The part of another author's edit that the writer has not made as well. */
function withoutOwnPart(edit: Edit, own: Edit[]): Edit | Edit[] {
  const { from, to, written } = edit;
  // New words are compared only with new words, and changed ones also with a longer edit.
  const same = own.find((other) => other.from === from && (from < to ? other.to >= to : other.to === to));
  const count = Math.min(written.length, same?.written.length ?? 0);
  if (!same || !count) return edit;
  if (written.slice(0, count).some(({ text }, at) => text !== same.written[at]!.text)) return edit;
  if (count === written.length) return [];
  return to === same.to ? { ...edit, from: to, removed: [], written: written.slice(count) } : edit;
}

/** New paragraphs are an edit of their own. The words before them may end a sentence that the writer goes on with. */
function withBlocksApart(edit: Edit): Edit | Edit[] {
  const { from, to, written } = edit;
  const firstBlock = written.findIndex(({ path }) => path);
  if (from < to || firstBlock < 1) return edit;
  const parts = [written.slice(0, firstBlock), written.slice(firstBlock)];
  return parts.map((part) => ({ ...edit, written: part }));
}

/** Whether two neighbouring edits make one word of two, or add a word to a sentence that was removed. */
function areOneWord(known: Token[], first: Edit, next: Edit): boolean {
  // The writer may be typing right before another sentence, or before a paragraph that is gone as a whole.
  const isParagraphNext = next.removed[0]?.path && !next.written.length && isBlockEnd(known, next.to);
  const isSentenceNext = isParagraphNext || /^\s*["'“„«»‘(]?\p{Lu}/u.test(textIn(next.removed));
  if (first.to !== next.from || isSentenceNext) return false;
  const end = first.written.findIndex(({ path }) => path);
  const [before, behind] = [textIn(first.written.slice(0, end < 0 ? undefined : end)), textIn(next.written)];
  if (before && behind) return /[\p{L}\p{M}\p{N}]$/u.test(before) && /^[\p{L}\p{M}\p{N}]/u.test(behind);
  return !first.removed.length || !next.removed.length;
}

/** The beginnings of the known sentences that an edit affects. A whole new sentence affects none. */
function sentencesOf(known: Token[], { from, to, written }: Edit): number[] {
  const starts: number[] = [];
  const isBehindBlock = written[0]?.path && isBlockEnd(known, from);
  const isBetween = isBehindBlock || isSentenceStart(known, from);
  if (from === to && isBetween && isSentenceStart(written, written.length)) return starts;
  for (let at = Math.max(from, to - 1); at >= 0 && !(starts.at(-1)! <= from); at -= 1)
    if (isSentenceStart(known, at)) starts.push(at);
  return starts;
}
