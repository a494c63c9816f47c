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
const isSimilar = (...texts: [WithVocabulary, WithVocabulary]) =>
  texts.every(({ vocabulary }) => vocabulary.size === 1) || sharedWords(texts).ofLonger >= MIN_SIMILARITY;
/** Whether nearly all words of the shorter text are in the longer one. */
const isContained = (...texts: [WithVocabulary, WithVocabulary]) =>
  sharedWords(texts).ofShorter >= MIN_CONTAINMENT;

/** Whether nearly all words of a text are in another one. */
const isPart = (text: WithVocabulary, whole: WithVocabulary) =>
  text.vocabulary.size <= whole.vocabulary.size && isContained(text, whole);

/**
 * The limit of comparisons. Texts of this size that differ everywhere are new, and matching them would take too long.
 */
const MAX_COMPARISONS = 100_000;

type Run = DiffRun<StoredPart, Part>;
/** The old and the new blocks in a part of the text. */
type Place = Pick<Run, 'before' | 'after'>;

/**
 * Finds the old block that each new one continues, its origin: the one with the same text or, if there is none, the most
 * similar one. It can have moved from another place. Blocks with other words replace each other if there are as many in
 * one place.
 *
 * The rest of a block that was split has no origin, and neither has text that replaces more or fewer blocks. `places`
 * has the old block in whose place it stands.
 */
export function matchBlocks(runs: Run[]) {
  const origins = new Map<Part, StoredPart>();
  const places = new Map<Part, StoredPart>();
  const joined: { old: StoredPart; now: Part }[] = [];
  const versions = new Map<StoredPart, Part>();
  const match = (old: StoredPart, now: Part) => {
    origins.set(now, old);
    versions.set(old, now);
  };
  for (const { isSame, before, after } of runs)
    if (isSame) for (const [at, block] of after.entries()) match(before[at]!, block);
  const changed = runs.filter(({ isSame }) => !isSame);
  const unmatched = ({ before, after }: Place): Place => ({
    before: before.filter((block) => !versions.has(block)),
    after: after.filter((block) => !origins.has(block)),
  });
  const everywhere = {
    before: changed.flatMap(({ before }) => before),
    after: changed.flatMap(({ after }) => after),
  };
  const sameTexts = groupBy(everywhere.before, ({ key }) => key);
  for (const block of everywhere.after) {
    const same = sameTexts.get(block.key)?.shift();
    if (same) match(same, block);
  }
  const matchSimilar = (place: Place, minSimilarity: number) => {
    for (const { old, now } of findSimilar(unmatched(place), minSimilarity))
      if (!versions.has(old) && !origins.has(now)) match(old, now);
  };
  for (const run of changed) matchSimilar(run, MIN_SIMILARITY);
  matchSimilar(everywhere, MIN_MOVED_SIMILARITY);

  for (const run of changed) {
    for (const block of unmatched(run).after) {
      const beside = neighbours(run.after, block, (other) => origins.has(other));
      const whole = beside.find((now) => isPart(block, origins.get(now)!) && !isPart(block, now));
      if (whole) places.set(block, origins.get(whole)!);
    }
    const wasJoined = (block: StoredPart) => {
      const beside = neighbours(run.before, block, (other) => versions.has(other));
      const other = beside.find((old) => isPart(block, versions.get(old)!) && !isPart(block, old));
      if (other) joined.push({ old: block, now: versions.get(other)! });
      return other !== undefined;
    };
    for (const place of findPlaces(run, origins)) {
      const { before, after } = unmatched(place);
      const removed = before.filter((block) => !wasJoined(block));
      const added = after.filter((block) => !places.has(block));
      for (const [at, block] of added.entries())
        if (removed.length === added.length) match(removed[at]!, block);
        else if (before.length) places.set(block, before.at(-1)!);
    }
  }
  /** The old blocks from which a new one has its words, and takes the formatting. */
  const findSources = (now: Part): StoredPart[] => {
    const own = origins.get(now) ?? places.get(now);
    const isVersion = own && (isSimilar(own, now) || isContained(own, now));
    const others = joined.flatMap((one) => (one.now === now ? one.old : []));
    return (isVersion ? [...others, own] : others).sort((one, other) => one.number - other.number);
  };
  return { origins, places, findSources };
}

/** The nearest matched blocks before and after another one. */
function neighbours<Block>(blocks: Block[], block: Block, isMatched: (other: Block) => boolean): Block[] {
  const at = blocks.indexOf(block);
  const nearest = [blocks.slice(0, at).findLast(isMatched), blocks.slice(at).find(isMatched)];
  return nearest.filter((other) => other !== undefined);
}

/** Separates the blocks that have kept their order from those that were moved, added or removed. */
function findPlaces({ before, after }: Place, origins: Map<Part, StoredPart>) {
  const numbers = new Map<Part, string>(before.map((block, at) => [block, String(at)]));
  return diffRuns<StoredPart, Part>(before, after, (block) => numbers.get(origins.get(block) ?? block) ?? '');
}

/**
 * The pairs of blocks that share many words, the best ones first. Lines of a dialogue can be alike, so a block further
 * away must be more similar. Finding the blocks of each word first is much quicker than comparing the pairs one by one.
 *
 * A block that was split or joined with the next one stays the same at its beginning, as in an editor. But a heading that
 * was put before the words of a paragraph is no longer one.
 */
function findSimilar({ before, after }: Place, minSimilarity: number) {
  if (before.length * after.length > MAX_COMPARISONS) return [];
  const words = after.flatMap(({ vocabulary }, at) => [...vocabulary].map((word) => ({ word, at })));
  const blocksWith = groupBy(words, ({ word }) => word);
  const pairs = before.flatMap((old, oldAt) => {
    const counts = after.map(() => 0);
    for (const word of old.vocabulary) for (const { at } of blocksWith.get(word) ?? []) counts[at]! += 1;
    return after.flatMap((now, at) => {
      const isBeginning = isStart(now, old) || (old.block.type !== 'heading' && isStart(old, now));
      const size = Math.max(old.vocabulary.size, now.vocabulary.size) || 1;
      const similarity = isBeginning ? 1 : counts[at]! / size;
      const rank = similarity - Math.min(Math.abs(oldAt - at), 5) / 10;
      return similarity < minSimilarity ? [] : { old, now, rank };
    });
  });
  return pairs.sort((one, other) => other.rank - one.rank);
}

/** Whether a text begins with another one. Whole words count: “Yes” does not begin “Yesterday it rained”. */
const isStart = (start: Part, text: Part) =>
  text.key.startsWith(start.key) && [...start.vocabulary].every((word) => text.vocabulary.has(word));
