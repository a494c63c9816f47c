import type { DocumentNode } from '#shared/documents/index';

/** The marks of a phrase, by the number of asterisks on each side. */
const MARKS = [[], ['italic'], ['bold'], ['italic', 'bold']];

/** Asterisks that may begin a phrase. */
interface Opening {
  at: number;
  size: number;
  /** The number of the word that they stand in. */
  word: number;
  isAfterLetter: boolean;
}

/** Asterisks that begin or end a phrase. */
interface Sign {
  at: number;
  size: number;
  isEnd: boolean;
}

/**
 * Reads the bold and italic phrases in a line of a model's prose. Asterisks also stand for letters there, as in "f***".
 */
export function readEmphasis(line: string): DocumentNode[] {
  const nodes: DocumentNode[] = [];
  const marks: string[] = [];
  let at = 0;
  const appendUntil = (end: number) => {
    if (end === at) return;
    // A word that is emphasized within an italic phrase is upright.
    const shown = MARKS[3]!.filter((mark) => marks.filter((other) => other === mark).length % 2);
    const node = { type: 'text', text: line.slice(at, end) };
    nodes.push(shown.length ? { ...node, marks: shown.map((type) => ({ type })) } : node);
  };
  for (const sign of findPhrases(line).signs) {
    appendUntil(sign.at);
    at = sign.at + sign.size;
    if (sign.isEnd) marks.splice(0, MARKS[sign.size]!.length);
    else marks.unshift(...MARKS[sign.size]!);
  }
  appendUntil(line.length);
  return nodes;
}

/** The longest phrase that is waited for. An asterisk with more text behind it is probably none of its signs. */
const LONGEST_PHRASE = 200;

/**
 * Leaves out a last phrase in bold or italic type until more has arrived. Its signs would be shown as letters, and stay in the
 * text if the writer changes that meanwhile.
 */
export function withoutOpenPhrase(text: string): string {
  const start = text.lastIndexOf('\n') + 1;
  // The next letter decides whether asterisks at the end begin a phrase.
  const { openings } = findPhrases(`${text.slice(start)}…`);
  const waiting = openings
    .filter(({ isAfterLetter }) => !isAfterLetter)
    .map(({ at }) => start + at)
    .filter((at) => text.length - at <= LONGEST_PHRASE);
  return text.slice(0, Math.min(text.length, ...waiting));
}

/**
 * Finds the signs of all phrases, and the openings without an end. A phrase has as many asterisks on both sides and no
 * blank inside them. If it begins or ends within a word, it is a part of that word.
 */
function findPhrases(line: string): { signs: Sign[]; openings: Opening[] } {
  const signs: Sign[] = [];
  /** By their size, so that a line with thousands of asterisks is read quickly. */
  const openings: Opening[][] = MARKS.map(() => []);
  let word = 0;
  let end = 0;
  const take = (at: number, size: number) => {
    const [before = ' ', after = ' '] = [line[at - 1], line[at + size]];
    const isAfterLetter = isLetter(before);
    const opening = openings[size]!.at(-1);
    if (opening && /\S/.test(before) && (!isLetter(after) || opening.word === word)) {
      signs.push({ at: opening.at, size, isEnd: false }, { at, size, isEnd: true });
      dropLast(({ at }) => at >= opening.at);
    } else if (/\S/.test(after) && !(isAfterLetter && opening))
      // Within a phrase, those after a letter only stand for others.
      openings[size]!.push({ at, size, word, isAfterLetter });
  };
  const dropLast = (isOver: (opening: Opening) => boolean) => {
    for (const ofSize of openings) while (ofSize.length && isOver(ofSize.at(-1)!)) ofSize.pop();
  };
  for (const { 0: asterisks, index: at } of line.matchAll(/(?<![\\*])\*{1,3}(?!\*)/g)) {
    const size = asterisks.length;
    if (/[^\p{L}\p{N}]/u.test(line.slice(end, at))) word += 1;
    end = at + size;
    dropLast((opening) => opening.isAfterLetter && opening.word !== word);
    const [italic, bold, both] = openings.slice(1).map((ofSize) => ofSize.at(-1));
    if (size === 3 && !both && italic && bold) {
      // A phrase ends together with the one around it.
      const inner = italic.at > bold.at ? 1 : 2;
      take(at, inner);
      take(at + inner, 3 - inner);
      continue;
    }
    if (size < 3 && both && !openings[size]!.length) {
      // A phrase has begun together with the one around it.
      openings[3]!.pop();
      openings[3 - size]!.push({ ...both, size: 3 - size });
      openings[size]!.push({ ...both, at: both.at + 3 - size, size });
    }
    take(at, size);
  }
  return { signs: signs.sort((one, other) => one.at - other.at), openings: openings.flat() };
}

const isLetter = (character: string) => /[\p{L}\p{N}]/u.test(character);
