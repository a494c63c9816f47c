import type { Token } from './text-tokens';
import { diffTokens, idOf, isSentenceStart, isWord, type TextChange, textIn } from './token-diff';

/** A change that an author has made to the known words. */
export interface Edit {
  from: number;
  to: number;
  removed: Token[];
  written: Token[];
  isRewriting?: boolean;
  /** The pairs of neighbouring words that it has separated and joined. They tell which words were moved. */
  removedPairs: string[];
  writtenPairs: string[];
}

/** The text of one author, compared with the known one. */
export interface Version {
  /** The beginnings of its blocks by their ids. */
  blocks: Map<unknown, Token>;
  edits: Edit[];
  /** The known words as this version has them; undefined for those that it has changed, removed or moved. */
  kept: (Token | undefined)[];
  /** The words of moved sentences, with their places in the known text. */
  moved: Map<Token, number>;
  /** The places in the known text from which they were moved. */
  movedFrom: Set<number>;
}

type Passage = [known: Token[], now: Token[]];

/** Splits a passage at the blocks that both versions have, although the third text lacks them. */
function splitAtBlocks([known, now]: Passage): Passage[] {
  const places = new Map(now.map((token, at) => [idOf(token), at]));
  const parts: Passage[] = [];
  let [end, newEnd] = [known.length, now.length];
  for (let at = end - 1; at >= 0; at -= 1) {
    const newAt = idOf(known[at]!) ? places.get(idOf(known[at]!)) : undefined;
    if (newAt === undefined || newAt >= newEnd) continue;
    parts.unshift([known.slice(at, end), now.slice(newAt, newEnd)]);
    [end, newEnd] = [at, newAt];
  }
  return [[known.slice(0, end), now.slice(0, newEnd)], ...parts];
}

/** Compares the passages of a text one by one, so that words of other paragraphs are not taken for theirs. */
export function compareWithKnown(all: Passage[]): Version {
  const passages = all.flatMap(splitAtBlocks);
  const [known, tokens] = [passages.flatMap(([words]) => words), passages.flatMap(([, words]) => words)];
  const changes: TextChange[] = [];
  let [start, newStart] = [0, 0];
  for (const [before, after] of passages) {
    for (const { from, to, newFrom, newTo, isRewriting } of diffTokens(before, after))
      changes.push({
        from: start + from,
        to: start + to,
        newFrom: newStart + newFrom,
        newTo: newStart + newTo,
        isRewriting,
      });
    start += before.length;
    newStart += after.length;
  }
  const kept: Version['kept'] = [];
  let now = 0;
  for (const { to, newFrom, newTo } of changes) {
    while (now < newFrom) kept.push(tokens[now++]);
    while (kept.length < to) kept.push(undefined);
    now = newTo;
  }
  while (now < tokens.length) kept.push(tokens[now++]);
  const edits = changes.map(({ from, to, newFrom, newTo, isRewriting }) => {
    const [before, after] = [pairsAround(known, from, to), pairsAround(tokens, newFrom, newTo)];
    return {
      from,
      to,
      removed: known.slice(from, to),
      written: tokens.slice(newFrom, newTo),
      isRewriting,
      removedPairs: [...before].filter((pair) => !after.has(pair)),
      writtenPairs: [...after].filter((pair) => !before.has(pair)),
    };
  });
  const moved = findMoved(known, tokens, changes);
  const blocks = new Map(tokens.filter(idOf).map((token) => [idOf(token), token]));
  return { blocks, edits, kept, moved, movedFrom: new Set(moved.values()) };
}

/** Finds the sentences that were removed in one place and written in another. One of them may lack its end. */
function findMoved(known: Token[], tokens: Token[], changes: TextChange[]): Version['moved'] {
  const sentencesIn = (all: Token[], from: number, to: number) => {
    const isStart = (at: number) => all[at]!.content || (isWord(all[at]!) && isSentenceStart(all, at));
    const starts = Array.from({ length: to - from }, (_, at) => from + at).filter(isStart);
    return starts.map((start, at) => {
      const text = textIn(all.slice(start, starts[at + 1] ?? to)).replace(/[^\p{L}\p{N}]+$/u, '');
      return { start, to, text };
    });
  };
  const removed = new Map(
    changes.flatMap(({ from, to }) =>
      sentencesIn(known, from, to).map((sentence) => [sentence.text, sentence]),
    ),
  );
  const moved: Version['moved'] = new Map();
  for (const { newFrom, newTo } of changes)
    for (const { start, text } of sentencesIn(tokens, newFrom, newTo)) {
      const former = removed.get(text);
      // A single word is the same by chance.
      if (!former || !(text.includes(' ') || tokens[start]!.content)) continue;
      removed.delete(text);
      for (let [at, now] = [former.start, start]; at < former.to && now < newTo; at += 1, now += 1) {
        if (known[at]!.text !== tokens[now]!.text) break;
        moved.set(tokens[now]!, at);
      }
    }
  return moved;
}

/** Whether a token is a word or a whole unchanged block. */
const isWordOrBlock = (token: Token) => isWord(token) || Boolean(token.content);

/** The pairs of words in a part of a text, with the words before and after it. */
function pairsAround(tokens: Token[], from: number, to: number): Set<string> {
  let [start, end] = [from - 1, to];
  while (start > 0 && !isWordOrBlock(tokens[start]!)) start -= 1;
  while (end < tokens.length && !isWordOrBlock(tokens[end]!)) end += 1;
  return new Set(pairsIn(tokens.slice(Math.max(0, start), end + 1)));
}

/** Each word with the next one in its sentence, and each unchanged block. Behind a sentence, another one may stand now. */
export function pairsIn(tokens: Token[]): string[] {
  const words = tokens.filter(isWordOrBlock);
  return words.flatMap(({ text, content }, at) => {
    if (content) return text;
    const next = words[at + 1];
    return next && !/^[.!?…”"»]$/.test(text) ? `${text} ${next.text}` : [];
  });
}
