import { type Change, changesBetween } from '../sequence-diff';
import type { Token } from './text-tokens';

export interface TextChange extends Change {
  /** Whether it replaces a whole paragraph by one that was written anew. */
  isRewriting?: boolean;
}

/**
 * Finds the differences between two versions of a passage, as a reader would name them. A plain comparison would also match full
 * stops, spaces and short words that are the same by chance, and split a rewritten sentence into many small changes.
 */
export function diffTokens(before: Token[], after: Token[]): TextChange[] {
  const versions = [before, after].map(joinPunctuation) as [Word[], Word[]];
  const [known, later] = versions;
  const startOf = (words: Word[], tokens: Token[], at: number) => words[at]?.start ?? tokens.length;
  const toTokens = ({ from, to, newFrom, newTo }: Change): Change => ({
    from: startOf(known, before, from),
    to: startOf(known, before, to),
    newFrom: startOf(later, after, newFrom),
    newTo: startOf(later, after, newTo),
  });
  const texts: [Token[], Token[]] = [before, after];
  const rewritten = findRewritten(versions, texts);
  const isBlock = (tokens: Token[], at: number) => Boolean(tokens[at]!.path);
  if (rewritten) return pairParts({ ...toTokens(rewritten), isRewriting: true }, texts, isBlock);
  const keysOf = (words: Word[]) => words.map(({ key }) => key);
  const changes = changesBetween(keysOf(known), keysOf(later)).flatMap(
    (change): TextChange | TextChange[] => {
      let { from, to, newFrom, newTo } = toTokens(change);
      const isSame = (one: number, other: number) =>
        from < to && newFrom < newTo && before[one]!.key === after[other]!.key;
      while (isSame(from, newFrom)) [from, newFrom] = [from + 1, newFrom + 1];
      const written = after.slice(newFrom, newTo);
      const firstBlock = written.findIndex(({ path }) => path);
      // New blocks are a separate change after the end of the previous block, so that they are kept whatever happens to
      // its words.
      if (from < to && firstBlock >= (before[from]!.path ? 1 : 0))
        return [
          { from, to, newFrom, newTo: newFrom + firstBlock },
          { from: to, to, newFrom: newFrom + firstBlock, newTo },
        ];
      // The full stop of a removed paragraph is not that of the one before it.
      const isInBlock = !before.slice(from, to).some(({ path }) => path);
      while (isInBlock && isSame(to - 1, newTo - 1)) [to, newTo] = [to - 1, newTo - 1];
      const previous = before[from - 1];
      const sameBlock = previous?.path ? written.findLastIndex(({ key }) => key === previous.key) : -1;
      if (firstBlock < 1 || sameBlock < 0) return { from, to, newFrom, newTo };
      // Blocks without ids look alike, so a new one was matched with the known block below it. That one begins where its
      // words do.
      const start = newFrom + sameBlock;
      const above = { from: from - 1, to: from - 1, newFrom: newFrom - 1, newTo: start };
      return start + 1 < newTo ? [above, { from, to, newFrom: start + 1, newTo }] : above;
    },
  );
  const isChange = ({ from, to, newFrom, newTo }: Change) => from < to || newFrom < newTo;
  // Something may have been added between two changed sentences.
  const isSentence = (tokens: Token[], at: number) => !isWord(tokens[at]!) && isSentenceStart(tokens, at);
  return atBeginnings(changes.filter(isChange), before, after).flatMap((change) =>
    pairParts(change, texts, isSentence),
  );
}

/**
 * An addition or a removal begins with a block or a sentence if the words around it allow several places. If two paragraphs end with
 * ", she said.", the second one would otherwise begin before these words of the first.
 */
function atBeginnings(changes: TextChange[], before: Token[], after: Token[]): TextChange[] {
  let previousEnd = 0;
  return changes.map((change, index) => {
    const { from, to, newFrom, newTo } = change;
    const [earliest, latest] = [previousEnd - from, (changes[index + 1]?.from ?? before.length) - to];
    previousEnd = to;
    if (from < to && newFrom < newTo) return change;
    const [tokens, start, end] = from < to ? [before, from, to] : [after, newFrom, newTo];
    const isSame = (shift: number) => tokens[start + shift]!.key === tokens[end + shift]!.key;
    const shifts = [0];
    while (shifts[0]! > earliest && isSame(shifts[0]! - 1)) shifts.unshift(shifts[0]! - 1);
    while (shifts.at(-1)! < latest && isSame(shifts.at(-1)!)) shifts.push(shifts.at(-1)! + 1);
    const shift =
      shifts.find((one) => tokens[start + one]?.path) ??
      shifts.find((one) => isSentenceStart(tokens, start + one)) ??
      0;
    previousEnd += shift;
    return { ...change, from: from + shift, to: to + shift, newFrom: newFrom + shift, newTo: newTo + shift };
  });
}

/** The share of its words that a passage keeps when it is corrected. One that keeps less was written anew. */
const MIN_KEPT = 0.55;

/** The change between two versions of a passage that was written anew, without the sentences that both have at their ends. */
function findRewritten(
  [known, later]: [Word[], Word[]],
  [before, after]: [Token[], Token[]],
): Change | undefined {
  if (!before.some(idOf)) return undefined;
  const shorter = Math.min(known.length, later.length);
  const areStarts = (at: number, newAt: number) =>
    mayBeginSentence(before, known[at]?.start) && mayBeginSentence(after, later[newAt]?.start);
  let [start, end] = [0, 0];
  while (start < shorter && known[start]!.key === later[start]!.key) start += 1;
  while (start && !areStarts(start, start)) start -= 1;
  while (end < shorter - start && known.at(-1 - end)!.key === later.at(-1 - end)!.key) end += 1;
  while (end && !areStarts(known.length - end, later.length - end)) end -= 1;
  if ([known, later].every((words) => /^\s/.test(words[start]?.key ?? ''))) start += 1;
  const [to, newTo] = [known.length - end, later.length - end];
  const wordsIn = (words: Word[], tokens: Token[]) =>
    words.filter((word) => isWord(tokens[word.start]!)).map(({ key }) => key);
  const [own, others] = [wordsIn(known.slice(start, to), before), wordsIn(later.slice(start, newTo), after)];
  const present = new Set(others);
  const kept = own.filter((key) => present.has(key)).length;
  const [less, more] = [Math.min(own.length, others.length), Math.max(own.length, others.length)];
  const isRewritten = own.length > 2 && more - kept > 2 && kept < MIN_KEPT * less;
  return isRewritten ? { from: start, to, newFrom: start, newTo } : undefined;
}

/**
 * Splits a change into those of its paragraphs or sentences, which are paired in their order, so that the writer can keep one of them.
 * If there are fewer now, several old ones belong to a new one, and the other way round.
 */
function pairParts(
  { from, to, newFrom, newTo, isRewriting }: TextChange,
  [before, after]: [Token[], Token[]],
  isStart: (tokens: Token[], at: number) => boolean,
): TextChange[] {
  const startsIn = (tokens: Token[], start: number, end: number) =>
    tokens.slice(start, end).flatMap((_, at) => (!at || isStart(tokens, start + at) ? start + at : []));
  const [starts, newStarts] = [startsIn(before, from, to), startsIn(after, newFrom, newTo)];
  const count = Math.min(starts.length, newStarts.length) || 1;
  const cut = (all: number[], end: number, index: number) =>
    (index < count ? all[Math.floor((index * all.length) / count)] : end) ?? end;
  return Array.from({ length: count }, (_, index) => ({
    isRewriting,
    from: cut(starts, to, index),
    to: cut(starts, to, index + 1),
    newFrom: cut(newStarts, newTo, index),
    newTo: cut(newStarts, newTo, index + 1),
  }));
}

/** A word with its punctuation, the space before it, or the beginning of a block. */
interface Word {
  key: string;
  /** The index of its first token. */
  start: number;
}

/** Joins words with their punctuation, so that a full stop is only found at the end of its own sentence. */
function joinPunctuation(tokens: Token[]): Word[] {
  const words: Word[] = [];
  for (const [at, token] of tokens.entries()) {
    const last = tokens[at - 1];
    // Two words without a space are halves with different formats, or the writer is typing right before a sentence.
    const isNext =
      /[\p{L},;:]$/u.test(last?.text ?? '') && /^["“„«‘]?\p{L}/u.test(textIn(tokens.slice(at, at + 2)));
    if (last && isWord(token) && isWord(last) && !isNext) words.at(-1)!.key += token.key;
    else words.push({ key: token.key, start: at });
  }
  // Spaces are so frequent that they would match anywhere. Each one is joined with the next word.
  for (const [at, word] of words.entries()) if (!word.key.trim()) word.key += words[at + 1]?.key;
  return words;
}

/** The id of the block that begins with a token, if any. */
export const idOf = ({ path }: Token): unknown => path?.at(-1)?.attrs.id;

/** Whether a sentence or a block begins at a position. The quotation mark behind a full stop belongs to the sentence before it. */
export function isSentenceStart(tokens: Token[], at: number): boolean {
  const [before, next] = [tokens.slice(Math.max(0, at - 4), at), tokens[at]];
  const last = before.at(-1);
  if (!last || last.path) return true;
  const isBehindEnd = /(?<!(?:^|\P{L})(?:Mrs?|Ms|Dr|St))[.!?…]["'”’“»«)]*(?:\s»)?\s*$/u.test(textIn(before));
  const isQuoteOpen = /^\s?»(?:\s|$)/u.test(textIn(tokens.slice(at, at + 3)));
  return isBehindEnd && !isQuoteOpen && !(isWord(last) && next && isWord(next));
}

/** Whether a position is at the end of a block: before the next one, or at the end of the text. */
export const isBlockEnd = (tokens: Token[], at: number) => at === tokens.length || Boolean(tokens[at]?.path);

/** Like `isSentenceStart`, but also before a block, and if the writer may be typing another sentence right before this one. */
export const mayBeginSentence = (tokens: Token[], at = tokens.length) =>
  !tokens[at] ||
  Boolean(tokens[at].path) ||
  isSentenceStart(tokens, at) ||
  /^\s*["“„«‘]?\p{Lu}/u.test(textIn(tokens.slice(at, at + 3)));

/** Whether a token is a word or a punctuation mark. */
export const isWord = ({ text, path }: Pick<Token, 'text' | 'path'>) => !path && text.trim() !== '';
export const textIn = (tokens: Token[]) => tokens.map(({ text }) => text).join('');
