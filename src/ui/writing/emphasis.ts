import type { DocumentNode } from '#shared/documents/index';

/** The number of asterisks on each side of a phrase with this mark. Three are the sum, for a phrase with both. */
const MARKS = [
  { type: 'italic', size: 1 },
  { type: 'bold', size: 2 },
];

/** One to three asterisks in a row. */
interface Asterisks {
  at: number;
  size: number;
  /** How many of them begin or end a phrase. The others stand for letters, as in "f***". */
  used: number;
}

/** Reads the bold and italic phrases in a line of a model's prose. */
export function readEmphasis(line: string): DocumentNode[] {
  const nodes: DocumentNode[] = [];
  let at = 0;
  let marked = 0;
  const appendUntil = (end: number) => {
    if (end === at) return;
    const marks = MARKS.filter(({ size }) => marked & size).map(({ type }) => ({ type }));
    nodes.push({ type: 'text', text: line.slice(at, end), ...(marks.length && { marks }) });
  };
  for (const { at: start, size, used } of findAsterisks(line).all) {
    if (!used) continue;
    appendUntil(start + size - used);
    at = start + size;
    // A word that is emphasized within an italic phrase is upright.
    marked ^= used;
  }
  appendUntil(line.length);
  return nodes;
}

/** The longest phrase that is waited for. An asterisk with more text behind it probably begins none. */
const LONGEST_PHRASE = 200;

/**
 * Leaves out a last phrase in bold or italic type until more has arrived. Its asterisks would be shown as letters, and stay in
 * the text if the writer changes that meanwhile.
 */
export function withoutOpenPhrase(text: string): string {
  const start = text.lastIndexOf('\n') + 1;
  // The next letter decides whether asterisks at the end begin a phrase.
  const waiting = findAsterisks(`${text.slice(start)}…`)
    .open.map(({ at }) => start + at)
    .filter((at) => text.length - at <= LONGEST_PHRASE);
  return text.slice(0, Math.min(text.length, ...waiting));
}

/**
 * Asterisks, with the rest of a phrase within one word, as in "*im*possible". "*F*ck you*" does not begin with such a phrase,
 * since the next asterisks end a longer one.
 */
const ASTERISKS =
  /(?<![\\*])(\*{1,3})(?!\*)(?=((?:[\p{L}\p{N}'’]|\*+(?=\p{LC}))+\1(?!\*|\p{LC}[^*]*[\p{L}.,!?…]\*))|)/gu;

/** Finds all asterisks of a line, and those that have begun a phrase without an end. */
function findAsterisks(line: string): { all: Asterisks[]; open: Asterisks[] } {
  const all: Asterisks[] = [];
  const phrases = MARKS.map(({ size }) => ({ size, open: [] as Asterisks[] }));
  /** The end of the last phrase within one word. */
  let end = 0;
  for (const { 1: asterisks, 2: rest, index: at } of line.matchAll(ASTERISKS)) {
    const size = asterisks!.length;
    const present = { at, size, used: at + size === end ? size : 0 };
    all.push(present);
    if (at < end) continue;
    const [before = ' ', after = ' '] = [line[at - 1], line[at + size]];
    const meant = phrases.filter((phrase) => size & phrase.size);
    const isWithin = meant.every(({ open }) => open.length);
    if (rest && !(isWithin && isLetter(before))) {
      present.used = size;
      end = at + size + rest.length;
    } else if (isWithin && /\S/.test(before) && !isLetter(after)) {
      for (const phrase of meant) phrase.open.pop()!.used += phrase.size;
      present.used = size;
    } else if (/\S/.test(after) && !isLetter(before)) for (const { open } of meant) open.push(present);
  }
  return { all, open: phrases.flatMap(({ open }) => open) };
}

/**
 * Only letters that can be large or small tell whether asterisks stand within a word. Scripts without capitals, such as
 * Chinese, Japanese and Korean, often have no space around an emphasized word.
 */
const isLetter = (character: string) => /[\p{LC}\p{N}]/u.test(character);
