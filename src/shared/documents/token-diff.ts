import { type Change, changesBetween } from '../sequence-diff';
import type { Token } from './text-tokens';

/**
 * Finds the differences between two texts, as a reader would name them. A plain comparison would also match full stops,
 * spaces and short words that are the same by chance, and split a rewritten sentence into many small changes.
 */
export function diffTokens(before: Token[], after: Token[]): Change[] {
  const [known, later] = [joinPunctuation(before), joinPunctuation(after)];
  const changes = changesBetween(known.keys, later.keys).flatMap((change) => {
    let [from, to] = [known.starts[change.from]!, known.starts[change.to]!];
    let [newFrom, newTo] = [later.starts[change.newFrom]!, later.starts[change.newTo]!];
    const isSame = (one: number, other: number) =>
      from < to && newFrom < newTo && before[one]!.key === after[other]!.key;
    while (isSame(from, newFrom)) [from, newFrom] = [from + 1, newFrom + 1];
    if (before.slice(from, to).some(({ path }) => path)) return { from, to, newFrom, newTo };
    const written = after.slice(newFrom, newTo);
    const firstBlock = written.findIndex(({ path }) => path);
    // New blocks are a separate change after the end of the previous block, so that they are kept whatever happens to
    // its words.
    if (from < to && firstBlock > 0)
      return [
        { from, to, newFrom, newTo: newFrom + firstBlock },
        { from: to, to, newFrom: newFrom + firstBlock, newTo },
      ];
    while (isSame(to - 1, newTo - 1)) [to, newTo] = [to - 1, newTo - 1];
    const previous = before[from - 1];
    const sameBlock = previous?.path ? written.findLastIndex(({ key }) => key === previous.key) : -1;
    if (firstBlock < 1 || sameBlock < 0) return { from, to, newFrom, newTo };
    // Blocks without ids look alike, so a new one was matched with the known block below it. That one begins where its
    // words do.
    const start = newFrom + sameBlock;
    const above = { from: from - 1, to: from - 1, newFrom: newFrom - 1, newTo: start };
    return start + 1 < newTo ? [above, { from, to, newFrom: start + 1, newTo }] : above;
  });
  return joinNearby(changes, before);
}

/** Joins words with their punctuation, so that a full stop is only found at the end of its own sentence. */
function joinPunctuation(tokens: Token[]) {
  const [keys, starts]: [string[], number[]] = [[], []];
  for (const [at, token] of tokens.entries()) {
    if (at && isWord(token) && isWord(tokens[at - 1]!)) keys.push(keys.pop()! + token.key);
    else {
      keys.push(token.key);
      starts.push(at);
    }
  }
  // Spaces are so frequent that they would match anywhere. Each one is joined with the next word.
  const withNext = (key: string, at: number) => (key.trim() ? key : `${key}${keys[at + 1]}`);
  return { keys: keys.map(withNext), starts: [...starts, tokens.length] };
}

/**
 * Joins two changes when only a few letters between them are unchanged, because such letters are the same by chance.
 */
function joinNearby(changes: Change[], tokens: Token[]): Change[] {
  const lettersIn = (from: number, to: number) => textIn(tokens.slice(from, to)).replace(/\s/g, '').length;
  const joined: Change[] = [];
  for (let change of changes) {
    for (let last = joined.at(-1); last; last = joined.at(-1)) {
      const removedLetters = Math.min(lettersIn(last.from, last.to), lettersIn(change.from, change.to));
      const isSentence = /[.!?…\n]/.test(textIn(tokens.slice(last.to, change.from)));
      if (isSentence || lettersIn(last.to, change.from) >= removedLetters) break;
      change = { ...change, from: last.from, newFrom: last.newFrom };
      joined.pop();
    }
    joined.push(change);
  }
  return joined;
}

/** Whether a token is a word or a punctuation mark. */
export const isWord = ({ text, path }: Pick<Token, 'text' | 'path'>) => !path && text.trim() !== '';
export const textIn = (tokens: Token[]) => tokens.map(({ text }) => text).join('');
