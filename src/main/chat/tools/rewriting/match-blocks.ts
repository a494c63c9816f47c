import { groupBy } from '../../../records/collections';

type Vocabulary = ReadonlySet<string>;

export function vocabularyOf(text: string): Vocabulary {
  return new Set(text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu));
}

export interface WithVocabulary {
  vocabulary: Vocabulary;
}

interface Block extends WithVocabulary {
  /** The text of the block. */
  key: string;
}

function sharedWords([one, other]: [WithVocabulary, WithVocabulary]) {
  const [shorter, longer] = [one.vocabulary, other.vocabulary].sort((a, b) => a.size - b.size) as [
    Vocabulary,
    Vocabulary,
  ];
  let count = 0;
  for (const word of shorter) if (longer.has(word)) count += 1;
  return { ofLonger: count / (longer.size || 1), ofShorter: count / (shorter.size || 1) };
}

/** The share of common words from which two texts count as versions of each other. Unrelated texts share less. */
const MIN_SIMILARITY = 0.35;
const MIN_CONTAINMENT = 0.7;

/** Two texts of one word each always count as similar: the new word corrects the old one. */
export const isSimilar = (...texts: [WithVocabulary, WithVocabulary]) =>
  texts.every(({ vocabulary }) => vocabulary.size === 1) || sharedWords(texts).ofLonger >= MIN_SIMILARITY;
/** Whether nearly all words of the shorter text are in the longer one. */
export const isContained = (...texts: [WithVocabulary, WithVocabulary]) =>
  sharedWords(texts).ofShorter >= MIN_CONTAINMENT;

/**
 * The limit of comparisons. Texts of this size that differ everywhere are new, and matching them would take too long.
 */
const MAX_COMPARISONS = 100_000;

/** Matches the old blocks with the new ones, in their order. A block without a partner was removed or added. */
export function matchBlocks<Before extends Block, After extends Block>(
  before: Before[],
  after: After[],
): [Before | undefined, After | undefined][] {
  const pairs: [Before | undefined, After | undefined][] = [];
  let [i, j] = [0, 0];
  const matchUntil = (toBefore: number, toAfter: number) => {
    const [removed, added] = [before.slice(i, toBefore), after.slice(j, toAfter)];
    if (removed.length === added.length)
      pairs.push(...removed.map((one, at) => [one, added[at]] as [Before, After]));
    else
      pairs.push(
        ...removed.map((one) => [one, undefined] as [Before, undefined]),
        ...added.map((one) => [undefined, one] as [undefined, After]),
      );
    [i, j] = [toBefore, toAfter];
  };
  for (const [similarBefore, similarAfter] of findSimilar(before, after)) {
    matchUntil(similarBefore, similarAfter);
    pairs.push([before[i++], after[j++]]);
  }
  matchUntil(before.length, after.length);
  return pairs;
}

/**
 * The share of common words for each pair of blocks. Finding the blocks of each word first is much quicker than
 * comparing the pairs one by one. A block that was split or joined with the next one stays the same at its beginning, as in an
 * editor.
 */
function similaritiesOf(before: Block[], after: Block[]): number[][] {
  const words = after.flatMap(({ vocabulary }, at) => [...vocabulary].map((word) => ({ word, at })));
  const blocksWith = groupBy(words, ({ word }) => word);
  return before.map(({ vocabulary, key }) => {
    const counts = after.map(() => 0);
    for (const word of vocabulary) for (const { at } of blocksWith.get(word) ?? []) counts[at]! += 1;
    return after.map((block, at) => {
      const isBeginning = key.startsWith(block.key) || block.key.startsWith(key);
      return isBeginning ? 1 : counts[at]! / (Math.max(vocabulary.size, block.vocabulary.size) || 1);
    });
  });
}

/** The indexes of the similar blocks, chosen so that they share the most words and keep their order. */
function findSimilar(before: Block[], after: Block[]): [number, number][] {
  if (before.length * after.length > MAX_COMPARISONS) return [];
  const similarities = similaritiesOf(before, after);
  /** The most that the blocks from these two on can share. */
  const best = Array.from({ length: before.length + 1 }, () => new Float64Array(after.length + 1));
  const paired = (i: number, j: number) => {
    const own = similarities[i]![j]!;
    return own < MIN_SIMILARITY ? Number.NEGATIVE_INFINITY : own + best[i + 1]![j + 1]!;
  };
  for (let i = before.length - 1; i >= 0; i -= 1)
    for (let j = after.length - 1; j >= 0; j -= 1)
      best[i]![j] = Math.max(best[i + 1]![j]!, best[i]![j + 1]!, paired(i, j));

  const pairs: [number, number][] = [];
  let [i, j] = [0, 0];
  while (i < before.length && j < after.length) {
    if (paired(i, j) === best[i]![j]) pairs.push([i++, j++]);
    else if (best[i + 1]![j] === best[i]![j]) i += 1;
    else j += 1;
  }
  return pairs;
}
