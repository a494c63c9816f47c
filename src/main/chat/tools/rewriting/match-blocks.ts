import { groupBy } from '../../../records/collections';
import { type DiffRun, diffRuns } from './diff-runs';
import type { Part, StoredPart } from './text-formats';

type Vocabulary = ReadonlySet<string>;

export function vocabularyOf(text: string): Vocabulary {
  return new Set(text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu));
}

export interface WithVocabulary {
  vocabulary: Vocabulary;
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
/** The same for texts in different places. Two lines of a dialogue can share half of their words. */
const MIN_MOVED_SIMILARITY = 0.6;
const MIN_CONTAINMENT = 0.7;

/** Two texts of one word each always count as similar: the new word corrects the old one. */
export const isSimilar = (...texts: [WithVocabulary, WithVocabulary]) =>
  texts.every(({ vocabulary }) => vocabulary.size === 1) || sharedWords(texts).ofLonger >= MIN_SIMILARITY;
/** Whether nearly all words of the shorter text are in the longer one. */
export const isContained = (...texts: [WithVocabulary, WithVocabulary]) =>
  sharedWords(texts).ofShorter >= MIN_CONTAINMENT;

/** Whether nearly all words of a text are in another one. */
const isPart = (text: WithVocabulary, whole: WithVocabulary) =>
  text.vocabulary.size <= whole.vocabulary.size && isContained(text, whole);

/**
 * The limit of comparisons. Texts of this size that differ everywhere are new, and matching them would take too long.
 */
const MAX_COMPARISONS = 100_000;

/** The old and the new blocks in a part of the text. */
type Place = Pick<DiffRun<StoredPart, Part>, 'before' | 'after'>;

/**
 * Finds the old block that each new one continues, its origin: the one with the same text or, if there is none, the most similar
 * one. It can have moved from another place. Blocks with other words replace each other if there are as many in one place.
 *
 * The rest of a block that was split has no origin. `wholes` has the old block for it.
 */
export function matchBlocks(changed: Place[]) {
  const [origins, wholes] = [new Map<Part, StoredPart>(), new Map<Part, StoredPart>()];
  const unmatched = ({ before, after }: Place) => {
    const continued = new Set(origins.values());
    return {
      before: before.filter((block) => !continued.has(block)),
      after: after.filter((block) => !origins.has(block)),
    };
  };
  const everywhere = {
    before: changed.flatMap(({ before }) => before),
    after: changed.flatMap(({ after }) => after),
  };
  const sameTexts = groupBy(everywhere.before, ({ key }) => key);
  for (const block of everywhere.after) {
    const same = sameTexts.get(block.key)?.shift();
    if (same) origins.set(block, same);
  }

  const matchSimilar = (place: Place, minSimilarity: number) => {
    const { before, after } = unmatched(place);
    const similar = findSimilar(before, after, minSimilarity);
    for (const [i, j] of similar) origins.set(after[j]!, before[i]!);
    return similar.length > 0;
  };
  for (const run of changed) matchSimilar(run, MIN_SIMILARITY);
  // Each search finds only blocks that have kept their order.
  while (matchSimilar(everywhere, MIN_MOVED_SIMILARITY));

  for (const run of changed) {
    const versions = run.after.flatMap((now) => (origins.has(now) ? [{ old: origins.get(now)!, now }] : []));
    for (const block of unmatched(run).after) {
      const whole = versions.find(({ old, now }) => isPart(block, old) && !isPart(block, now));
      if (whole) wholes.set(block, whole.old);
    }
    const wasJoined = (block: Part) =>
      versions.some(({ old, now }) => isPart(block, now) && !isPart(block, old));
    for (const place of findPlaces(run, origins)) {
      const { before, after } = unmatched(place);
      const removed = before.filter((block) => !wasJoined(block));
      const added = after.filter((block) => !wholes.has(block));
      if (removed.length === added.length)
        for (const [at, block] of added.entries()) origins.set(block, removed[at]!);
    }
  }
  return { origins, wholes };
}

/** Separates the blocks that have kept their order from those that were moved, added or removed. */
export function findPlaces({ before, after }: Place, origins: Map<Part, StoredPart>) {
  const places = new Map<Part, string>(before.map((block, at) => [block, String(at)]));
  return diffRuns(before, after, (block) => places.get(origins.get(block) ?? block) ?? '');
}

/**
 * The share of common words for each pair of blocks. Finding the blocks of each word first is much quicker than
 * comparing the pairs one by one. A block that was split or joined with the next one stays the same at its beginning, as in an
 * editor. But a heading that was put before the words of a paragraph is no longer one.
 */
function similaritiesOf(before: StoredPart[], after: Part[]): number[][] {
  const words = after.flatMap(({ vocabulary }, at) => [...vocabulary].map((word) => ({ word, at })));
  const blocksWith = groupBy(words, ({ word }) => word);
  return before.map(({ vocabulary, key, block: { type } }) => {
    const counts = after.map(() => 0);
    for (const word of vocabulary) for (const { at } of blocksWith.get(word) ?? []) counts[at]! += 1;
    return after.map((block, at) => {
      const isBeginning = key.startsWith(block.key) || (type !== 'heading' && block.key.startsWith(key));
      return isBeginning ? 1 : counts[at]! / (Math.max(vocabulary.size, block.vocabulary.size) || 1);
    });
  });
}

/** The indexes of the similar blocks, chosen so that they share the most words and keep their order. */
function findSimilar(before: StoredPart[], after: Part[], minSimilarity: number): [number, number][] {
  if (before.length * after.length > MAX_COMPARISONS) return [];
  const similarities = similaritiesOf(before, after);
  /** The most that the blocks from these two on can share. */
  const best = Array.from({ length: before.length + 1 }, () => new Float64Array(after.length + 1));
  const paired = (i: number, j: number) => {
    const own = similarities[i]![j]!;
    return own < minSimilarity ? Number.NEGATIVE_INFINITY : own + best[i + 1]![j + 1]!;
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
