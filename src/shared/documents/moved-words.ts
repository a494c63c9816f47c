import type { Fragment, Node } from '@tiptap/pm/model';
import type { Versions } from './changes-of-others';

/**
 * Runs of words that another author has taken elsewhere in a text, and that a merge has put there without taking them away
 * here, or the other way round: the writer has changed something at one of the two places.
 */
export function movedHalfway([known, own, theirs]: Versions<Node>, merged: Node): string[] {
  const wanted = changedRuns(known, theirs);
  const isTooMuch = ([run, count]: [string, number]) => {
    const most = wanted.get(run) ?? 0;
    return count > Math.max(0, most) || count < Math.min(0, most);
  };
  const found = [...changedRuns(own, merged)].filter(isTooMuch).map(([run]) => run);
  if (!found.length) return found;
  // What only the two together say has never been anywhere else.
  const texts = new Set(textsOf(known.content));
  const changed = [own, theirs, merged].flatMap((text) => [...changedTexts(known, text)]);
  const runs = new Set(changed.flatMap(([text, count]) => (count && texts.has(text) ? runsOf(text) : [])));
  return found.filter((run) => runs.has(run));
}

/** Words of the writer's that the other author has left alone stay, whatever becomes of those around them. */
export function losesWords([known, own, theirs]: Versions<Node>, merged: Node): boolean {
  const present = wordsIn(merged);
  const changed = [...changedRuns(own, merged).keys()].flatMap((run) => run.split(' '));
  const gone = changed.filter((word) => !present.has(word));
  if (!gone.length) return false;
  const [before, after] = [wordsIn(known), wordsIn(theirs)];
  return gone.some((word) => after.has(word) || !before.has(word));
}

const wordsIn = ({ content }: Node) =>
  new Set(textsOf(content).flatMap((text): string[] => text.match(WORD) ?? []));

type Count = readonly [key: string, count: number];

function sum(counts: Count[]): Map<string, number> {
  const sums = new Map<string, number>();
  for (const [key, count] of counts) sums.set(key, (sums.get(key) ?? 0) + count);
  return sums;
}

/** Counts that tell how much more often the text of a block stands there than before, or less. */
function changedTexts(before: Node, after: Node): Map<string, number> {
  const count = ({ content }: Node, by: number) => textsOf(content).map((text): Count => [text, by]);
  return sum([...count(before, -1), ...count(after, 1)]);
}

function changedRuns(before: Node, after: Node): Map<string, number> {
  const texts = [...changedTexts(before, after)].filter(([, count]) => count);
  return sum(texts.flatMap(([text, count]) => runsOf(text).map((run): Count => [run, count])));
}

export function textsOf(blocks: Fragment): string[] {
  const texts: string[] = [];
  blocks.descendants((block) => {
    if (block.isTextblock) texts.push(block.textBetween(0, block.content.size, '', '\n'));
    return !block.isTextblock;
  });
  return texts;
}

const WORD = /[\p{L}\p{M}\p{N}]+/gu;

/** Three words that follow each other in a sentence, or all of a shorter one. */
export const runsOf = (text: string): string[] =>
  text.split(/[.!?…\n]/).flatMap((sentence) => {
    const words = sentence.match(WORD) ?? [];
    if (words.length < 4) return words.length ? words.join(' ') : [];
    return words.slice(2).map((_, at) => words.slice(at, at + 3).join(' '));
  });
