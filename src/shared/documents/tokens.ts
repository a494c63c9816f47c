import type { Mark, Node } from '@tiptap/pm/model';
import { type Change, changesBetween } from '../sequence-diff';

/** Blocks, one after the other, as a sequence that can be compared: words, signs, and where a block begins or ends. */
export interface Tokens {
  /** Keys tell the depth too, so that what has changed begins at one depth in both texts, and ends at one. */
  keys: string[];
  words: string[];
  /** Places where the tokens begin, and where the last one ends. */
  places: number[];
  /** Marks of each letter, by its place. */
  marks: (readonly Mark[])[];
}

const WORD = /\n|[^\S\n]+|[\p{L}\p{M}\p{N}_]+|[^\s\p{L}\p{M}\p{N}_]/gu;
const isBeginning = (key: string | undefined) => key?.startsWith('<') ?? false;

export function tokensOf(blocks: Node[]): Tokens {
  const tokens: Tokens = { keys: [], words: [], places: [], marks: [] };
  const { keys, words, places, marks } = tokens;
  const add = (place: number, key: string, word = '\n') => {
    keys.push(key);
    words.push(word);
    places.push(place);
  };
  const enter = (block: Node, place: number, depth: number) => {
    add(place, `<${depth} ${formOf(block)}`);
    if (block.isLeaf) return;
    if (block.isTextblock) {
      for (const { 0: word, index } of block.textBetween(0, block.content.size, '', '\n').matchAll(WORD))
        add(place + 1 + index, `${depth} ${word}`, word);
      block.forEach((inline, offset) => {
        for (let at = 0; at < inline.nodeSize; at += 1) marks[place + 1 + offset + at] = inline.marks;
      });
    } else block.forEach((child, offset) => void enter(child, place + 1 + offset, depth + 1));
    add(place + block.nodeSize - 1, `>${depth}`);
  };
  let place = 0;
  for (const block of blocks) {
    enter(block, place, 0);
    place += block.nodeSize;
  }
  places.push(place);
  return tokens;
}

/** A block may have no id before an editor gives it one. */
export const formOf = ({ type, attrs }: Node) =>
  `${type.name} ${JSON.stringify({ ...attrs, id: undefined })}`;

/**
 * Words that were repeated, or taken out once of several, can be found at more than one place. A block comes and goes
 * whole, not with the end of one and the beginning of the next, and a word with the blank before it.
 */
export function tokenChanges(before: Tokens, after: Tokens): Change[] {
  const found = byBlocks(changesBetween(before.keys, after.keys), before, after);
  const changes = withNewSentences(found, before);
  return changes.map((change, index) => {
    const { from, to, start, end } = change;
    if (from < to && start < end) return change;
    const [{ keys, words }, first, last] = from < to ? [before, from, to] : [after, start, end];
    const hasBlocks = keys.slice(first, last).some(isBeginning);
    const isGood = (shift: number) =>
      hasBlocks ? isBeginning(keys[first + shift]) : !words[first + shift]!.trim();
    const [least, most] = [changes[index - 1]?.to ?? 0, changes[index + 1]?.from ?? before.keys.length];
    const shifts = [0];
    for (let by = 0; to + by < most && keys[first + by] === keys[last + by]; by += 1) shifts.push(by + 1);
    for (let by = 0; from - by > least && keys[first - by - 1] === keys[last - by - 1]; by += 1)
      shifts.push(-by - 1);
    const shift = shifts.find(isGood) ?? 0;
    return { from: from + shift, to: to + shift, start: start + shift, end: end + shift };
  });
}

/** A block that ends as before has its end there, also where one has come behind it that ends so too, or has gone. */
function byBlocks(changes: Change[], { keys }: Tokens, after: Tokens): Change[] {
  return changes.flatMap((change, index) => {
    const { from, to, start, end } = change;
    const last = keys.findIndex((key, at) => at >= to && key.startsWith('>'));
    const ending = keys.slice(to, last + 1);
    const size = ending.length;
    if (!size || last >= (changes[index + 1]?.from ?? keys.length)) return change;
    const placeIn = (all: string[], first: number, behind: number) => {
      const place = all.indexOf(ending.at(-1)!, first) + 1 - size;
      const isThere = place >= first && place + size <= behind;
      return isThere && ending.every((key, at) => key === all[place + at]) ? place : undefined;
    };
    const [gone, come] = [placeIn(keys, from, to), placeIn(after.keys, start, end)];
    if ((gone === undefined) === (come === undefined)) return change;
    const [toHere, endHere] = [gone ?? to, come ?? end];
    return [
      { from, to: toHere, start, end: endHere },
      { from: toHere + size, to: to + size, start: endHere + size, end: end + size },
    ].filter(({ from, to, start, end }) => from < to || start < end);
  });
}

/** A sentence in which hardly a word has stayed is a new one: those words stand there by chance. */
function withNewSentences(changes: Change[], { words }: Tokens): Change[] {
  let sentence = { all: 0, kept: 0 };
  let next = 0;
  const sentences = words.map((word, at) => {
    while (changes[next] && changes[next]!.to <= at) next += 1;
    const present = sentence;
    if (/[\p{L}\p{N}]/u.test(word)) {
      present.all += 1;
      if (!changes[next] || at < changes[next]!.from) present.kept += 1;
    } else if (/[.!?…\n]/.test(word)) sentence = { all: 0, kept: 0 };
    return present;
  });
  const joined: Change[] = [];
  for (const change of changes) {
    const last = joined.at(-1);
    const { all, kept } = sentences[change.from] ?? sentence;
    const isNew = all > 2 && kept * 3 < all;
    if (last && isNew && sentences[last.to] === sentences[change.from])
      Object.assign(last, { to: change.to, end: change.end });
    else joined.push({ ...change });
  }
  return joined;
}

/** A mark that words have got, or lost, which stand in both texts. */
export interface Marking {
  from: number;
  to: number;
  mark: Mark;
  isAdded: boolean;
}

export function markingsBetween(before: Tokens, after: Tokens, changes: Change[]): Marking[] {
  const markings: Marking[] = [];
  const note = (place: number, isAdded: boolean, marks: Mark[]) => {
    for (const mark of marks) {
      const last = markings.findLast((other) => other.isAdded === isAdded && other.mark.eq(mark));
      if (last?.to === place) last.to += 1;
      else markings.push({ from: place, to: place + 1, mark, isAdded });
    }
  };
  let [at, now] = [0, 0];
  for (const { from, to, end } of [...changes, { from: before.keys.length, to: 0, end: 0 }]) {
    const shift = after.places[now]! - before.places[at]!;
    for (let place = before.places[at]!; place < before.places[from]!; place += 1) {
      const [old, present] = [before.marks[place], after.marks[place + shift]];
      if (!old || !present || old === present) continue;
      const lost = old.filter((mark) => !mark.isInSet(present));
      const added = present.filter((mark) => !mark.isInSet(old));
      note(place, false, lost);
      note(place, true, added);
    }
    [at, now] = [to, end];
  }
  return markings;
}

/** Words that a change has taken out, and those that it has put there. */
export interface Words {
  removed: string;
  written: string;
}

export const wordsIn = ({ from, to, start, end }: Change, known: Tokens, later: Tokens): Words => ({
  removed: known.words.slice(from, to).join(''),
  written: later.words.slice(start, end).join(''),
});

export function areApart(one: Change, words: Words, other: Change, otherWords: Words): boolean {
  if (other.from < one.to && one.from < other.to) return false;
  if (other.to === one.from) return !areOneWord(otherWords, words);
  return other.from !== one.to || !areOneWord(words, otherWords);
}

/** Nobody can tell what becomes of words that one has taken out and behind which the other has gone on. */
function areOneWord(first: Words, next: Words): boolean {
  if (first.written && next.written)
    return /[\p{L}\p{M}\p{N}]$/u.test(first.written) && /^[\p{L}\p{M}\p{N}]/u.test(next.written);
  const isAdded = !first.removed || !next.removed;
  return isAdded && !areSentences(first.written || first.removed, next.written || next.removed);
}

export const areSentences = (first: string, next: string) =>
  /\n$/.test(first) ||
  /^\n/.test(next) ||
  (/[.!?…]["”’»)]*\s*$/.test(first) && (/\s$/.test(first) || /^\s+\S/.test(next)));
