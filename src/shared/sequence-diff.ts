export interface DiffStep {
  type: 'equal' | 'insert' | 'delete';
  value: string;
}

/** The differences between two sequences, with the longest common subsequence left in place. */
export function lcsDiff(left: readonly string[], right: readonly string[]): DiffStep[] {
  // Equal parts at the start and end are skipped, since usually little has changed.
  const shorter = Math.min(left.length, right.length);
  let [start, end] = [0, 0];
  while (end < shorter && left.at(-1 - end) === right.at(-1 - end)) end += 1;
  while (start < shorter - end && left[start] === right[start]) start += 1;
  const equal = (values: readonly string[]) => values.map((value): DiffStep => ({ type: 'equal', value }));
  return [
    ...equal(left.slice(0, start)),
    ...diffWhole(left.slice(start, left.length - end), right.slice(start, right.length - end)),
    ...equal(left.slice(left.length - end)),
  ];
}

/** A changed range: `from` to `to` in the old sequence was replaced by `newFrom` to `newTo` in the new one. */
export interface Change {
  from: number;
  to: number;
  newFrom: number;
  newTo: number;
}

export function changesBetween(before: readonly string[], after: readonly string[]): Change[] {
  const changes: Change[] = [];
  let [from, newFrom, to, newTo] = [0, 0, 0, 0];
  const endChange = () => {
    if (from < to || newFrom < newTo) changes.push({ from, to, newFrom, newTo });
  };
  for (const { type } of lcsDiff(before, after)) {
    if (type === 'equal') endChange();
    if (type !== 'insert') to += 1;
    if (type !== 'delete') newTo += 1;
    if (type === 'equal') [from, newFrom] = [to, newTo];
  }
  endChange();
  return changes;
}

/** The size limit of the comparison table. Longer sequences are compared in parts. */
const MAX_CELLS = 4_000_000;

function diffWhole(left: readonly string[], right: readonly string[]): DiffStep[] {
  if (left.length * right.length > MAX_CELLS) return diffParts(left, right);
  const { before, after } = numbered(left, right);
  const width = right.length + 1;
  const lengths = new Uint16Array((left.length + 1) * width);
  for (let i = 1; i <= left.length; i += 1) {
    const row = i * width;
    let diagonal = 0;
    let longest = 0;
    for (let j = 1; j < width; j += 1) {
      const above = lengths[row - width + j]!;
      longest = before[i - 1] === after[j - 1] ? diagonal + 1 : Math.max(above, longest);
      lengths[row + j] = longest;
      diagonal = above;
    }
  }
  const steps: DiffStep[] = [];
  let i = left.length;
  let j = right.length;
  while (i > 0 || j > 0) {
    if (i > 0 && j > 0 && before[i - 1] === after[j - 1]) {
      steps.push({ type: 'equal', value: left[i - 1]! });
      i -= 1;
      j -= 1;
      // The steps are found from the end. Where both are possible, the deletion comes before the insertion.
    } else if (j > 0 && (i === 0 || lengths[i * width + j - 1]! >= lengths[(i - 1) * width + j]!)) {
      steps.push({ type: 'insert', value: right[j - 1]! });
      j -= 1;
    } else {
      steps.push({ type: 'delete', value: left[i - 1]! });
      i -= 1;
    }
  }
  return steps.reverse();
}

/**
 * Splits long sequences at values that occur once in each, and compares the parts. Without such values, the whole
 * sequence counts as replaced.
 */
function diffParts(left: readonly string[], right: readonly string[]): DiffStep[] {
  const [inLeft, inRight] = [placesOfSingles(left), placesOfSingles(right)];
  const shared = [...inLeft.keys()].filter((value) => inRight.has(value));
  // A thousand of them are enough to divide the sequences, and quickly compared.
  const sample = shared.filter((_, at) => at % Math.ceil(shared.length / 1000) === 0);
  const inOrder = sample.toSorted((one, other) => inRight.get(one)! - inRight.get(other)!);
  const parts: DiffStep[][] = [];
  let [i, j] = [0, 0];
  for (const { type, value } of lcsDiff(sample, inOrder)) {
    if (type !== 'equal') continue;
    const [toLeft, toRight] = [inLeft.get(value)!, inRight.get(value)!];
    parts.push(lcsDiff(left.slice(i, toLeft), right.slice(j, toRight)), [{ type, value }]);
    [i, j] = [toLeft + 1, toRight + 1];
  }
  if (parts.length) return [...parts.flat(), ...lcsDiff(left.slice(i), right.slice(j))];
  return [
    ...left.map((value): DiffStep => ({ type: 'delete', value })),
    ...right.map((value): DiffStep => ({ type: 'insert', value })),
  ];
}

function placesOfSingles(values: readonly string[]): Map<string, number> {
  const indexOfValue = new Map<string, number>();
  for (const [at, value] of values.entries()) indexOfValue.set(value, indexOfValue.has(value) ? -1 : at);
  return new Map([...indexOfValue].filter(([, at]) => at >= 0));
}

/** Converts texts to numbers, which are compared much faster. */
function numbered(left: readonly string[], right: readonly string[]) {
  const numbers = new Map<string, number>();
  const numberOf = (value: string) => {
    const number = numbers.get(value) ?? numbers.size;
    numbers.set(value, number);
    return number;
  };
  return { before: Uint32Array.from(left, numberOf), after: Uint32Array.from(right, numberOf) };
}
