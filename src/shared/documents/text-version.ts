import type { Token } from './text-tokens';
import { diffTokens, isSentenceStart, isWord, mayBeginSentence, type TextChange } from './token-diff';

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

/** What an author has made of the known text. */
export interface Version {
  /** The words of the author's text. */
  tokens: Token[];
  edits: Edit[];
  /** The known words as this version has them; undefined for those that it has changed, removed or moved. */
  kept: (Token | undefined)[];
  /** The words of moved sentences, with their places in the known text. */
  moved: Map<Token, number>;
  /** These places. */
  movedFrom: Set<number>;
}

/** Compares the passages of a text one by one, so that words of other paragraphs are not taken for theirs. */
export function compareWithKnown(passages: [known: Token[], now: Token[]][]): Version {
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
  const edits = changes.map(({ from, to, newFrom, newTo, isRewriting }) => ({
    from,
    to,
    removed: known.slice(from, to),
    written: tokens.slice(newFrom, newTo),
    isRewriting,
    removedPairs: pairsAround(known, from, to),
    writtenPairs: pairsAround(tokens, newFrom, newTo),
  }));
  const moved = findMoved(known, tokens, changes);
  return { tokens, edits, kept, moved, movedFrom: new Set(moved.values()) };
}

/** Finds the sentences that were removed in one place and written in another. One of them may lack its end. */
function findMoved(known: Token[], tokens: Token[], changes: TextChange[]): Version['moved'] {
  const moved: Version['moved'] = new Map();
  const startsIn = (all: Token[], from: number, to: number) => {
    const places = Array.from({ length: to - from }, (_, at) => from + at);
    return places.filter((at) => all[at]!.content || (isWord(all[at]!) && isSentenceStart(all, at)));
  };
  const places = new Map<string, { at: number; end: number }[]>();
  for (const { newFrom, newTo } of changes)
    for (const at of startsIn(tokens, newFrom, newTo)) {
      const { text } = tokens[at]!;
      places.set(text, [...(places.get(text) ?? []), { at, end: newTo }]);
    }
  for (const { from, to } of changes)
    for (const start of startsIn(known, from, to)) {
      const lengthAt = ({ at, end }: { at: number; end: number }) => {
        if (moved.has(tokens[at]!)) return 0;
        const isSame = (length: number) =>
          start + length < to &&
          at + length < end &&
          !known[start + length]!.path &&
          known[start + length]!.text === tokens[at + length]!.text;
        let length = 1;
        while (isSame(length)) length += 1;
        const isEnd = () => mayBeginSentence(known, start + length) || mayBeginSentence(tokens, at + length);
        while (length && !isEnd()) length -= 1;
        // A single word is the same by chance.
        return length > 2 || known[start]!.content ? length : 0;
      };
      const place = places.get(known[start]!.text)?.find((one) => lengthAt(one));
      if (!place) continue;
      for (let word = lengthAt(place) - 1; word >= 0; word -= 1)
        moved.set(tokens[place.at + word]!, start + word);
    }
  return moved;
}

/** The pairs of words in a part of a text, with the words before and after it. */
function pairsAround(tokens: Token[], from: number, to: number): string[] {
  let [start, end] = [from - 1, to];
  while (start > 0 && !isWord(tokens[start]!)) start -= 1;
  while (end < tokens.length && !isWord(tokens[end]!)) end += 1;
  return pairsIn(tokens.slice(Math.max(0, start), end + 1));
}

/** Each word with the next one in its sentence, and each unchanged block. Behind a sentence, another one may stand now. */
export function pairsIn(tokens: Token[]): string[] {
  const words = tokens.filter((token) => isWord(token) || token.content);
  return words.flatMap(({ text, content }, at) => {
    if (content) return text;
    const next = words[at + 1];
    return next && !/^[.!?…”"»]$/.test(text) ? `${text} ${next.text}` : [];
  });
}
