export interface DiffStep {
  type: 'equal' | 'insert' | 'delete';
  value: string;
}

/** The steps from the left sequence to the right one that leave the longest common part in place. */
export function lcsDiff(left: readonly string[], right: readonly string[]): DiffStep[] {
  // Mostly little has changed, and what stands around it costs nothing.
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

/** A part of a sequence that has gone, and where in the other one stands what has come instead. */
export interface Change {
  from: number;
  to: number;
  start: number;
  end: number;
}

export function changesBetween(before: readonly string[], after: readonly string[]): Change[] {
  const changes: Change[] = [];
  let [at, now, isOpen] = [0, 0, false];
  for (const { type } of lcsDiff(before, after)) {
    if (type !== 'equal' && !isOpen) changes.push({ from: at, to: at, start: now, end: now });
    isOpen = type !== 'equal';
    if (type !== 'insert') at += 1;
    if (type !== 'delete') now += 1;
    if (isOpen) Object.assign(changes.at(-1)!, { to: at, end: now });
  }
  return changes;
}

/** Cells of the largest table, which takes 60 MB. What would need a larger one counts as replaced. */
const MOST_CELLS = 30_000_000;

/** Steps keep close to the diagonal where little has changed. The table is made wider only where they do not. */
function diffWhole(
  left: readonly string[],
  right: readonly string[],
  reach = 50 + Math.abs(left.length - right.length),
): DiffStep[] {
  const isWhole = 2 * reach >= right.length;
  const width = isWhole ? right.length + 1 : 2 * reach + 2;
  if (left.length * width > MOST_CELLS)
    return [
      ...left.map((value): DiffStep => ({ type: 'delete', value })),
      ...right.map((value): DiffStep => ({ type: 'insert', value })),
    ];
  const { before, after } = numbered(left, right);
  const lengths = new Uint16Array((left.length + 1) * width);
  const placeOf = (i: number, j: number) => i * width + j + (isWhole ? 0 : reach + 1 - i);
  for (let i = 1; i <= left.length; i += 1) {
    const first = isWhole ? 1 : Math.max(1, i - reach);
    const last = isWhole ? right.length : Math.min(right.length, i + reach);
    let longest = 0;
    let [place, above] = [placeOf(i, first), placeOf(i - 1, first)];
    for (let j = first; j <= last; j += 1) {
      const isSame = before[i - 1] === after[j - 1];
      longest = isSame ? lengths[above - 1]! + 1 : Math.max(lengths[above]!, longest);
      lengths[place] = longest;
      place += 1;
      above += 1;
    }
  }
  const steps: DiffStep[] = [];
  let i = left.length;
  let j = right.length;
  let changes = 0;
  while (i > 0 || j > 0) {
    if (i > 0 && j > 0 && before[i - 1] === after[j - 1]) {
      steps.push({ type: 'equal', value: left[i - 1]! });
      i -= 1;
      j -= 1;
      continue;
    }
    changes += 1;
    if (j > 0 && (i === 0 || lengths[placeOf(i, j - 1)]! >= lengths[placeOf(i - 1, j)]!)) {
      steps.push({ type: 'insert', value: right[j - 1]! });
      j -= 1;
    } else {
      steps.push({ type: 'delete', value: left[i - 1]! });
      i -= 1;
    }
  }
  return isWhole || changes <= reach ? steps.reverse() : diffWhole(left, right, reach * 8);
}

/** Equal texts get equal numbers, which are compared much faster. */
function numbered(left: readonly string[], right: readonly string[]) {
  const numbers = new Map<string, number>();
  const numberOf = (value: string) => {
    const number = numbers.get(value) ?? numbers.size;
    numbers.set(value, number);
    return number;
  };
  return { before: Uint32Array.from(left, numberOf), after: Uint32Array.from(right, numberOf) };
}
