import type { DocumentMark, DocumentNode } from '#shared/documents/index';
import { diffRuns } from './diff-runs';

/** A word, a punctuation mark or the space between them. A line break is `\n`. */
export interface Word {
  text: string;
  marks: DocumentMark[];
}

/** The Ukrainian apostrophe counts as a letter in Unicode. It is a part of its own here, like all others. */
export const WORD = /\n|[^\S\n]+|ʼ|(?:(?!ʼ)[\p{L}\p{M}\p{N}_])+|[^\s\p{L}\p{M}\p{N}_]/gu;

export function wordsOf(inline: DocumentNode[]): Word[] {
  return inline.flatMap(({ type, text = '', marks = [] }) =>
    type === 'hardBreak'
      ? [{ text: '\n', marks }]
      : (text.match(WORD) ?? []).map((word) => ({ text: word, marks })),
  );
}

const isLetters = ({ text }: Word) => /^[\p{L}\p{M}\p{N}_]+$/u.test(text);

/** Splits the new words like the old ones, so that a word that was only partly formatted can be so again. */
export function splitLike(before: Word[], after: Word[]): Word[] {
  const splitWords = new Map<string, Word[]>();
  let parts: Word[] = [];
  for (const word of [...before, { text: ' ', marks: [] }]) {
    if (isLetters(word)) parts.push(word);
    else {
      if (parts.length > 1) splitWords.set(parts.map(({ text }) => text).join(''), parts);
      parts = [];
    }
  }
  return after.flatMap((word) => {
    const { marks } = word;
    return splitWords.get(word.text)?.map(({ text }) => ({ text, marks })) ?? word;
  });
}

export function toInlineNodes(words: Word[]): DocumentNode[] {
  const inline: DocumentNode[] = [];
  for (const { text, marks } of words) {
    const last = inline.at(-1);
    const own = marks.length ? { marks } : {};
    if (text === '\n') inline.push({ type: 'hardBreak', ...own });
    else if (last?.type === 'text' && isSame(last.marks ?? [], marks)) last.text += text;
    else inline.push({ type: 'text', ...own, text });
  }
  return inline;
}

/**
 * Returns the new words with formatting. Unchanged words keep theirs. New ones take that of the words that they
 * replace, or of their neighbours.
 */
export function transferMarks(before: Word[], after: Word[], normalize: (text: string) => string): Word[] {
  const runs = diffRuns(before, after, ({ text }) => normalize(text.replace(/^[^\S\n]+$/, ' ')));
  return runs.flatMap(({ isSame, before: removed, after: added }, index) => {
    if (isSame) return removed;
    const replaced = removed.filter(isNotBlank);
    const [left, right] = [runs[index - 1]?.before.at(-1), runs[index + 1]?.before[0]];
    const marks = sharedMarks(
      replaced.length ? replaced : left && right ? [left, right] : before.filter(isNotBlank),
    );
    return added.map(({ text }) => ({ text, marks }));
  });
}

/** Spaces are ignored when formatting is compared: whether they are formatted is accidental. */
export const isNotBlank = ({ text }: Word) => text.trim() !== '';

export function sharedMarks([first, ...others]: Word[]): DocumentMark[] {
  return (first?.marks ?? []).filter((mark) =>
    others.every(({ marks }) => marks.some((other) => isSame(mark, other))),
  );
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
