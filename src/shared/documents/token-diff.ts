import { type Change, changesBetween } from '../sequence-diff';
import type { Token } from './text-tokens';

export interface TextChange extends Change {
  /** Whether it replaces a whole paragraph by one that was written anew. */
  isRewriting?: boolean;
}

/**
 * Finds the differences between two texts, as a reader would name them. A plain comparison would also match full stops,
 * spaces and short words that are the same by chance, and split a rewritten sentence into many small changes.
 */
export function diffTokens(before: Token[], after: Token[]): TextChange[] {
  const [known, later] = [before, after].map(joinPunctuation) as Versions;
  ignoreChance([known, later]);
  const compare = ({ words }: Version) => words.map(({ key }) => key);
  const placeOf = ({ tokens, words }: Version, at: number) => words[at]?.start ?? tokens.length;
  const changes = changesBetween(compare(known), compare(later)).flatMap(
    (change): TextChange | TextChange[] => {
      let [from, to] = [placeOf(known, change.from), placeOf(known, change.to)];
      let [newFrom, newTo] = [placeOf(later, change.newFrom), placeOf(later, change.newTo)];
      if (known.words.slice(change.from, change.to).some(({ isRewritten }) => isRewritten) && newFrom < newTo)
        return pairParagraphs({ from, to, newFrom, newTo }, before, after);
      const isSame = (one: number, other: number) =>
        from < to && newFrom < newTo && before[one]!.key === after[other]!.key;
      while (isSame(from, newFrom)) [from, newFrom] = [from + 1, newFrom + 1];
      const written = after.slice(newFrom, newTo);
      const firstBlock = written.findIndex(({ path }) => path);
      // New blocks are a separate change after the end of the previous block, so that they are kept whatever happens to
      // its words.
      if (from < to && firstBlock > 0)
        return [
          { from, to, newFrom, newTo: newFrom + firstBlock },
          { from: to, to, newFrom: newFrom + firstBlock, newTo },
        ];
      while (isSame(to - 1, newTo - 1)) [to, newTo] = [to - 1, newTo - 1];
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
  return atBeginnings(changes.filter(isChange), before, after);
}

const isSpaced = (key: string) => /^\s/.test(key);

/**
 * An addition or a removal begins with a block or a sentence if the words around it allow several places. If two paragraphs end with
 * ", she said.", the second one would otherwise begin before these words of the first.
 */
function atBeginnings(changes: TextChange[], before: Token[], after: Token[]): TextChange[] {
  return changes.map((change, index) => {
    const { from, to, newFrom, newTo } = change;
    if (from < to && newFrom < newTo) return change;
    const [tokens, start, end] = from < to ? [before, from, to] : [after, newFrom, newTo];
    const last = (changes[index + 1]?.from ?? before.length) - to;
    let shifts = 0;
    while (shifts < last && tokens[start + shifts]!.key === tokens[end + shifts]!.key) shifts += 1;
    const places = Array.from({ length: shifts + 1 }, (_, shift) => start + shift);
    const beginning =
      places.find((at) => tokens[at]?.path) ??
      places.find((at) => endsSentence(textIn(tokens.slice(Math.max(0, at - 4), at)))) ??
      start;
    const shift = beginning - start;
    return { ...change, from: from + shift, to: to + shift, newFrom: newFrom + shift, newTo: newTo + shift };
  });
}

/** The share of its words that a passage keeps when it is corrected. One that keeps less was written anew. */
const MIN_KEPT = 0.55;

/**
 * Words that are equal by chance count as different: all words of a passage that was written anew, and single ones that another passage
 * has, too. Otherwise they would cut the new text into small changes. A passage is a paragraph that both texts have, with the new or
 * missing ones behind it.
 */
function ignoreChance(versions: Versions): void {
  if (!versions[0].words.some(({ id }) => id)) return;
  const ids = versions.map(({ words }) => new Set(words.map(({ id }) => id)));
  const isShared = (id: unknown) => id && ids.every((all) => all.has(id));
  const [sections, newSections] = versions.map(({ words }) => {
    const all = new Map<unknown, Word[]>([[undefined, []]]);
    let section = all.get(undefined)!;
    for (const word of words) {
      if (isShared(word.id)) {
        section = [];
        all.set(word.id, section);
      } else section.push(word);
    }
    return all;
  }) as [Map<unknown, Word[]>, Map<unknown, Word[]>];
  const passages = Array.from(sections, ([id, words]): Words => [words, newSections.get(id)!]).filter(
    (both) => both.some((words) => words.length),
  );
  /** The pairs of neighbouring words in each text. */
  const pairs = versions.map(
    (_, side) => new Set(passages.flatMap((both) => both[side]!.map(({ pair }) => pair))),
  );
  for (const both of passages) {
    const changed = withoutSharedEnds(both);
    if (isRewritten(changed)) for (const word of changed.flat()) word.isRewritten = true;
    const keys = both.map((words) => new Set(words.map(({ key }) => key)));
    for (const [side, words] of both.entries())
      for (const word of words) {
        const isKept = word.isBlock || keys[1 - side]!.has(word.key) || pairs[1 - side]!.has(word.pair);
        if (word.isRewritten || !isKept) word.key += ` ${side}`;
      }
  }
}

/** Two versions of a passage without the sentences that they share at the beginning and at the end. */
function withoutSharedEnds([before, after]: Words): Words {
  const shorter = Math.min(before.length, after.length);
  const isEnd = (word?: Word) => !word || word.isBlock || (!isSpaced(word.key) && endsSentence(word.key));
  let [start, end] = [0, 0];
  while (start < shorter && before[start]!.key === after[start]!.key) start += 1;
  while (start && !isEnd(before[start - 1])) start -= 1;
  while (end < shorter - start && before.at(-1 - end)!.key === after.at(-1 - end)!.key) end += 1;
  while (end && !(isEnd(before.at(-1 - end)) && isEnd(after.at(-1 - end)))) end -= 1;
  return [before.slice(start, before.length - end), after.slice(start, after.length - end)];
}

type Words = [before: Word[], after: Word[]];

function isRewritten(versions: Words): boolean {
  const [before, after] = versions.map((words) =>
    words.flatMap(({ key, isBlock }) => (isBlock || isSpaced(key) ? [] : key)),
  ) as [string[], string[]];
  const removed = changesBetween(before, after).reduce((count, { from, to }) => count + to - from, 0);
  return removed > 2 && before.length - removed < MIN_KEPT * Math.min(before.length, after.length);
}

/**
 * Paragraphs that were written anew are paired in their order, so that each is a change of its own and the writer can keep one of them.
 * If there are fewer now, several old ones belong to a new one, and the other way round.
 */
function pairParagraphs({ from, to, newFrom, newTo }: Change, before: Token[], after: Token[]): TextChange[] {
  const startsIn = (tokens: Token[], start: number, end: number) =>
    tokens.slice(start, end).flatMap(({ path }, at) => (path || !at ? start + at : []));
  const [starts, newStarts] = [startsIn(before, from, to), startsIn(after, newFrom, newTo)];
  const count = Math.min(starts.length, newStarts.length);
  const cut = (all: number[], end: number, index: number) =>
    index === count ? end : all[Math.floor((index * all.length) / count)]!;
  return Array.from({ length: count }, (_, index) => ({
    isRewriting: true,
    from: cut(starts, to, index),
    to: cut(starts, to, index + 1),
    newFrom: cut(newStarts, newTo, index),
    newTo: cut(newStarts, newTo, index + 1),
  }));
}

/** A word with its punctuation, the space before it, or the beginning of a block. */
interface Word {
  key: string;
  /** Its key with that of the word before it. */
  pair: string;
  /** The index of its first token. */
  start: number;
  isBlock: boolean;
  /** The id of the block. */
  id: unknown;
  isRewritten?: boolean;
}

interface Version {
  tokens: Token[];
  words: Word[];
}
type Versions = [known: Version, later: Version];

/** Joins words with their punctuation, so that a full stop is only found at the end of its own sentence. */
function joinPunctuation(tokens: Token[]): Version {
  const words: Word[] = [];
  for (const [at, token] of tokens.entries()) {
    if (at && isWord(token) && isWord(tokens[at - 1]!)) words.at(-1)!.key += token.key;
    else words.push({ key: token.key, pair: '', start: at, isBlock: Boolean(token.path), id: idOf(token) });
  }
  let previous = '';
  for (const [at, word] of words.entries()) {
    const isSpace = !word.key.trim();
    // Spaces are so frequent that they would match anywhere. Each one is joined with the next word.
    if (isSpace) word.key += words[at + 1]?.key;
    word.pair = `${previous} ${word.key.trim()}`;
    if (!isSpace) previous = word.key;
  }
  return { tokens, words };
}

/** The id of the block that begins with a token, if any. */
export const idOf = ({ path }: Token): unknown => path?.at(-1)?.attrs.id;
export const endsSentence = (text: string) => /[.!?…]["”’»)]*\s*$/.test(text);
/** Whether a token is a word or a punctuation mark. */
export const isWord = ({ text, path }: Pick<Token, 'text' | 'path'>) => !path && text.trim() !== '';
export const textIn = (tokens: Token[]) => tokens.map(({ text }) => text).join('');
