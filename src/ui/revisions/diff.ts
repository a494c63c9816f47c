import { type DiffStep, lcsDiff } from '#shared/sequence-diff';

/** Compares two texts by paragraphs, and changed paragraphs by words. */

/** A piece of text. Without a tone it is the same in both texts. */
export interface DiffPart {
  text: string;
  tone?: 'added' | 'removed';
}

export interface DiffParagraph {
  id: string;
  parts: DiffPart[];
  changed: boolean;
  /** Whether the paragraph is hidden from models. */
  isHidden?: boolean;
}

/** Added and removed pieces. They are not joined, so that their words can be counted. */
interface Changes {
  addedText: string[];
  removedText: string[];
}

interface WordDiffResult extends Changes {
  leftParts: DiffPart[];
  rightParts: DiffPart[];
}

export interface ParagraphDiffResult {
  left: DiffParagraph[];
  right: DiffParagraph[];
  stats: Changes & { sectionsEdited: number };
}

/** The length above which a changed paragraph is shown as replaced. The time for a comparison grows with its square. */
export const DEFAULT_DIFF_MAX_TOKENS = 800;

export function splitDiffParagraphs(text: string): string[] {
  return text
    .split(/\n{2,}/)
    .map((paragraph) => paragraph.trim())
    .filter(Boolean);
}

/** Splits a text into words and the whitespace between them. */
const splitDiffTokens = (text: string): string[] => text.match(/\s+|\S+/g) ?? [];

function mergeDiffParts(parts: DiffPart[]): DiffPart[] {
  const merged: DiffPart[] = [];
  for (const part of parts) {
    const last = merged.at(-1);
    if (!part.text) continue;
    if (last && last.tone === part.tone) last.text += part.text;
    else merged.push({ ...part });
  }
  return merged;
}

export function diffWords(left: string, right: string, maxTokens = DEFAULT_DIFF_MAX_TOKENS): WordDiffResult {
  const [before, after] = [splitDiffTokens(left), splitDiffTokens(right)];
  const isLong = Math.max(before.length, after.length) > maxTokens;
  const steps: DiffStep[] = isLong
    ? [
        { type: 'delete', value: left },
        { type: 'insert', value: right },
      ]
    : lcsDiff(before, after);
  const valuesOf = (type: DiffStep['type']) =>
    steps.filter((step) => step.type === type && step.value).map((step) => step.value);
  const partsWithout = (type: DiffStep['type']) =>
    mergeDiffParts(steps.filter((step) => step.type !== type).map(toPart));
  return {
    leftParts: partsWithout('insert'),
    rightParts: partsWithout('delete'),
    addedText: valuesOf('insert'),
    removedText: valuesOf('delete'),
  };
}

const tones = { equal: undefined, insert: 'added', delete: 'removed' } as const;

function toPart({ type, value: text }: DiffStep): DiffPart {
  const tone = tones[type];
  return tone ? { text, tone } : { text };
}

export function diffParagraphs(
  leftText: string,
  rightText: string,
  { maxTokens = DEFAULT_DIFF_MAX_TOKENS } = {},
): ParagraphDiffResult {
  const left: DiffParagraph[] = [];
  const right: DiffParagraph[] = [];
  const stats: ParagraphDiffResult['stats'] = { sectionsEdited: 0, addedText: [], removedText: [] };
  let nextId = 0;
  const add = (column: DiffParagraph[], paragraph: Omit<DiffParagraph, 'id'>) => {
    column.push({ id: `p-${nextId}`, ...paragraph });
    nextId += 1;
  };

  let deleted: string[] = [];
  let inserted: string[] = [];
  /** Compares the paragraphs that were removed and added between two unchanged ones, in pairs. */
  const compareGathered = () => {
    for (let index = 0; index < Math.max(deleted.length, inserted.length); index += 1) {
      const [before, after] = [deleted[index], inserted[index]];
      // With a limit of 0, a paragraph without a counterpart is shown as one piece.
      const wordDiff = diffWords(before ?? '', after ?? '', before && after ? maxTokens : 0);
      if (before) add(left, { parts: wordDiff.leftParts, changed: true });
      if (after) add(right, { parts: wordDiff.rightParts, changed: true });
      stats.sectionsEdited += 1;
      stats.addedText.push(...wordDiff.addedText);
      stats.removedText.push(...wordDiff.removedText);
    }
    deleted = [];
    inserted = [];
  };

  for (const { type, value } of lcsDiff(splitDiffParagraphs(leftText), splitDiffParagraphs(rightText))) {
    if (type === 'delete') deleted.push(value);
    else if (type === 'insert') inserted.push(value);
    else {
      compareGathered();
      add(left, { parts: [{ text: value }], changed: false });
      add(right, { parts: [{ text: value }], changed: false });
    }
  }
  compareGathered();
  return { left, right, stats };
}
