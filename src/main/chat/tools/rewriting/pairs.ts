type Vocabulary = ReadonlySet<string>;

export function vocabularyOf(text: string): Vocabulary {
  return new Set(text.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu));
}

export interface Worded {
  vocabulary: Vocabulary;
}

function sharedWords([one, other]: [Worded, Worded]) {
  const [shorter, longer] = [one.vocabulary, other.vocabulary].sort((a, b) => a.size - b.size) as [
    Vocabulary,
    Vocabulary,
  ];
  let count = 0;
  for (const word of shorter) if (longer.has(word)) count += 1;
  return { ofLonger: count / (longer.size || 1), ofShorter: count / (shorter.size || 1) };
}

/** Below this two texts have only the words in common that every text has. */
const ALIKE = 0.35;
const CONTAINED = 0.7;

/** A word in the place of a word is a correction: nothing else can tell. */
export const isAlike = (...texts: [Worded, Worded]) =>
  texts.every(({ vocabulary }) => vocabulary.size === 1) || sharedWords(texts).ofLonger >= ALIKE;
/** One of the two is a part of the other, or nearly. */
export const isContained = (...texts: [Worded, Worded]) => sharedWords(texts).ofShorter >= CONTAINED;

/** More are not compared: a text that was written anew has nothing to be found in it. */
const MOST_COMPARISONS = 100_000;

/** Which blocks became which, in their order. One without the other has gone, or is new. */
export function pairUp<Before extends Worded, After extends Worded>(
  before: Before[],
  after: After[],
): [Before | undefined, After | undefined][] {
  const pairs: [Before | undefined, After | undefined][] = [];
  let [i, j] = [0, 0];
  const pairUntil = (toBefore: number, toAfter: number) => {
    const [went, came] = [before.slice(i, toBefore), after.slice(j, toAfter)];
    if (went.length === came.length) pairs.push(...went.map((one, at) => [one, came[at]] as [Before, After]));
    else
      pairs.push(
        ...went.map((one) => [one, undefined] as [Before, undefined]),
        ...came.map((one) => [undefined, one] as [undefined, After]),
      );
    [i, j] = [toBefore, toAfter];
  };
  for (const [one, other] of alike(before, after)) {
    pairUntil(one, other);
    pairs.push([before[i++], after[j++]]);
  }
  pairUntil(before.length, after.length);
  return pairs;
}

/** The places of the blocks that are alike, so chosen that they have most in common and keep their order. */
function alike(before: Worded[], after: Worded[]): [number, number][] {
  if (before.length * after.length > MOST_COMPARISONS) return [];
  const likenesses = before.map((one) => after.map((other) => sharedWords([one, other]).ofLonger));
  const best = Array.from({ length: before.length + 1 }, () => new Float64Array(after.length + 1));
  const paired = (i: number, j: number) => {
    const own = likenesses[i]![j]!;
    return own < ALIKE ? -1 : own + best[i + 1]![j + 1]!;
  };
  for (let i = before.length - 1; i >= 0; i -= 1)
    for (let j = after.length - 1; j >= 0; j -= 1)
      best[i]![j] = Math.max(best[i + 1]![j]!, best[i]![j + 1]!, paired(i, j));

  const places: [number, number][] = [];
  let [i, j] = [0, 0];
  while (i < before.length && j < after.length) {
    if (paired(i, j) === best[i]![j]) places.push([i++, j++]);
    else if (best[i + 1]![j] === best[i]![j]) i += 1;
    else j += 1;
  }
  return places;
}
