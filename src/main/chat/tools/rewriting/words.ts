import type { DocumentMark, DocumentNode } from '#shared/documents/index';
import { stretchesOf } from './stretches';

/** A word, a sign or the blank between them. A hard break is a line break. */
export interface Word {
  text: string;
  marks: DocumentMark[];
}

export const WORD = /\n|[^\S\n]+|[\p{L}\p{M}\p{N}_]+|[^\s\p{L}\p{M}\p{N}_]/gu;

export function wordsOf(inline: DocumentNode[]): Word[] {
  return inline.flatMap(({ type, text = '', marks = [] }) =>
    type === 'hardBreak'
      ? [{ text: '\n', marks }]
      : (text.match(WORD) ?? []).map((word) => ({ text: word, marks })),
  );
}

const isLetters = ({ text }: Word) => /^[\p{L}\p{M}\p{N}_]+$/u.test(text);

/** Where a word comes back of which only a part was marked, it has the same parts. */
export function partedAs(before: Word[], after: Word[]): Word[] {
  const parted = new Map<string, Word[]>();
  let parts: Word[] = [];
  for (const word of [...before, { text: ' ', marks: [] }]) {
    if (isLetters(word)) parts.push(word);
    else {
      if (parts.length > 1) parted.set(parts.map(({ text }) => text).join(''), parts);
      parts = [];
    }
  }
  return after.flatMap((word) => {
    const { marks } = word;
    return parted.get(word.text)?.map(({ text }) => ({ text, marks })) ?? word;
  });
}

export function inlineOf(words: Word[]): DocumentNode[] {
  const inline: DocumentNode[] = [];
  for (const { text, marks } of words) {
    const last = inline.at(-1);
    const own = marks.length ? { marks } : {};
    if (text === '\n') inline.push({ type: 'hardBreak', ...own });
    else if (last?.type === 'text' && isSame(last.marks ?? [], marks)) last.text += text;
    else inline.push({ type: 'text', text, ...own });
  }
  return inline;
}

/**
 * The new words, those that stood there before with the marks that they had. Others look like what they take the place
 * of, or like the words around them.
 */
export function withMarksOf(before: Word[], after: Word[], compared: (text: string) => string): Word[] {
  const stretches = stretchesOf(before, after, ({ text }) => compared(text.replace(/^[^\S\n]+$/, ' ')));
  return stretches.flatMap(({ isSame, before: went, after: came }, index) => {
    if (isSame) return went;
    const replaced = went.filter(isInk);
    const [left, right] = [stretches[index - 1]?.before.at(-1), stretches[index + 1]?.before[0]];
    const marks = sharedMarks(
      replaced.length ? replaced : left && right ? [left, right] : before.filter(isInk),
    );
    return came.map(({ text }) => ({ text, marks }));
  });
}

/** No blank: those are marked or not as it happens. */
export const isInk = ({ text }: Word) => text.trim() !== '';

/** The marks that all of the words have. */
export function sharedMarks([first, ...others]: Word[]): DocumentMark[] {
  return (first?.marks ?? []).filter((mark) =>
    others.every(({ marks }) => marks.some((other) => isSame(mark, other))),
  );
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
