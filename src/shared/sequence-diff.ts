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

function diffWhole(left: readonly string[], right: readonly string[]): DiffStep[] {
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
