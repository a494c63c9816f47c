import { type Change, changesBetween } from '../sequence-diff';
import type { Token } from './text-row';

/** Finds what has changed between two rows: whole words with their signs, and blocks with all that stands in them. */
export function rowChanges(before: Token[], after: Token[]): Change[] {
  const [known, later] = [unitsOf(before), unitsOf(after)];
  const changes = changesBetween(known.keys, later.keys).flatMap((change) => {
    let [from, to] = [known.starts[change.from]!, known.starts[change.to]!];
    let [start, end] = [later.starts[change.start]!, later.starts[change.end]!];
    const isSame = (one: number, other: number) =>
      from < to && start < end && before[one]!.key === after[other]!.key;
    while (isSame(from, start)) [from, start] = [from + 1, start + 1];
    if (before.slice(from, to).some(({ path }) => path)) return { from, to, start, end };
    const words = after.slice(start, end).findIndex(({ path }) => path);
    // New blocks come behind the end of the one before them, whatever has become of that.
    if (from < to && words > 0)
      return [
        { from, to, start, end: start + words },
        { from: to, to, start: start + words, end },
      ];
    while (isSame(to - 1, end - 1)) [to, end] = [to - 1, end - 1];
    return { from, to, start, end };
  });
  return withoutIslands(changes, before);
}

/** Words with their signs: so a sentence ends with its own. */
function unitsOf(row: Token[]) {
  const [keys, starts]: [string[], number[]] = [[], []];
  for (const [at, token] of row.entries()) {
    if (at && isWord(token) && isWord(row[at - 1]!)) keys.push(keys.pop()! + token.key);
    else {
      keys.push(token.key);
      starts.push(at);
    }
  }
  // There are so many blanks that they would be found anywhere. Each goes with the word behind it.
  const withNext = (key: string, at: number) => (key.trim() ? key : `${key}${keys[at + 1]}`);
  return { keys: keys.map(withNext), starts: [...starts, row.length] };
}

/** Words that stay between more that have gone stand there by chance. */
function withoutIslands(changes: Change[], row: Token[]): Change[] {
  const lettersIn = (from: number, to: number) => textIn(row.slice(from, to)).replace(/\s/g, '').length;
  const joined: Change[] = [];
  for (let change of changes) {
    for (let last = joined.at(-1); last; last = joined.at(-1)) {
      const gone = Math.min(lettersIn(last.from, last.to), lettersIn(change.from, change.to));
      const isSentence = /[.!?…\n]/.test(textIn(row.slice(last.to, change.from)));
      if (isSentence || lettersIn(last.to, change.from) >= gone) break;
      change = { ...change, from: last.from, start: last.start };
      joined.pop();
    }
    joined.push(change);
  }
  return joined;
}

export const isWord = ({ text, path }: Token) => !path && text.trim() !== '';
export const textIn = (tokens: Token[]) => tokens.map(({ text }) => text).join('');
