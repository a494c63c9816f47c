import { Fragment, type Node, Slice } from '@tiptap/pm/model';
import { ReplaceStep, type Transform } from '@tiptap/pm/transform';
import { lcsDiff } from '#shared/sequence-diff';
import { whatDiffers } from './replace-what-differs';

/** Blocks of a text, from one to before another, and what has taken their place. */
interface Change {
  from: number;
  to: number;
  blocks: Node[];
}

/** Its words and their form: a block that has just got its id is no other one. */
const keyOf = (block: Node) =>
  JSON.stringify(block.toJSON(), (name, value) => (name === 'id' ? undefined : value));

function changesBetween(before: Node, after: Node): Change[] {
  const changes: Change[] = [];
  let [from, to, isOpen] = [0, 0, false];
  for (const { type } of lcsDiff(before.children.map(keyOf), after.children.map(keyOf))) {
    if (type !== 'equal') {
      if (!isOpen) changes.push({ from, to: from, blocks: [] });
      const change = changes.at(-1)!;
      if (type === 'insert') change.blocks.push(after.child(to));
      else change.to += 1;
    }
    isOpen = type !== 'equal';
    if (type !== 'insert') from += 1;
    if (type !== 'delete') to += 1;
  }
  return changes.flatMap(blockByBlock);
}

const blockByBlock = (change: Change): Change[] =>
  change.blocks.length === change.to - change.from
    ? change.blocks.map((block, at) => ({
        from: change.from + at,
        to: change.from + at + 1,
        blocks: [block],
      }))
    : [change];

/**
 * Brings into a text what another author has changed in the one from which its writer has gone on. Where both have changed
 * the same words, the writer's stay. Answers whether everything has found its place.
 */
export function bringChanges(tr: Transform, known: Node, incoming: Node): boolean {
  const own = changesBetween(known, tr.doc);
  const starts = [0];
  tr.doc.forEach(({ nodeSize }) => void starts.push(starts.at(-1)! + nodeSize));
  let isWhole = true;
  for (const change of changesBetween(known, incoming).toReversed()) {
    const { from, to, blocks } = change;
    /** How many blocks the writer has more by then. */
    const shift = own
      .filter((other) => other.to <= from)
      .reduce((sum, other) => sum + other.blocks.length - (other.to - other.from), 0);
    const start = starts[from + shift]!;
    const others = own.filter((other) => other.from < to && from < other.to);
    if (!others.length)
      tr.step(new ReplaceStep(start, starts[to + shift]!, new Slice(Fragment.from(blocks), 0, 0)));
    else if (
      !isOneBlock(change) ||
      !isOneBlock(others[0]!) ||
      !bringWords(tr, start, known.child(from), blocks[0]!)
    )
      isWhole = false;
  }
  return isWhole;
}

const isOneBlock = ({ from, to, blocks }: Change) => to - from === 1 && blocks.length === 1;

/** The same within a block, if one has changed words before or behind those of the other. */
function bringWords(tr: Transform, start: number, known: Node, incoming: Node): boolean {
  const block = tr.doc.nodeAt(start)!;
  const [typed, change] = [whatDiffers(known, block), whatDiffers(known, incoming)];
  if (!block.isTextblock || !incoming.sameMarkup(known) || !typed || !change) return false;
  const isBehind = typed.to <= change.from;
  if (!isBehind && typed.from < change.to) return false;
  const [own, theirs] = [textOf(block, typed), textOf(incoming, change)];
  const isStuck = isBehind
    ? typed.to === change.from && areOneWord(own, theirs)
    : change.to === typed.from && areOneWord(theirs, own);
  if (isStuck) return false;
  const at = start + 1 + (isBehind ? typed.toAfter - typed.to : 0);
  tr.step(new ReplaceStep(at + change.from, at + change.to, incoming.slice(change.from, change.toAfter)));
  return true;
}

const textOf = (block: Node, { from, toAfter }: { from: number; toAfter: number }) =>
  block.textBetween(from, toAfter, null, '\n');

/** Nobody can tell what becomes of a word from which one has taken letters and to which the other has added some. */
const areOneWord = (first: string, next: string) =>
  !first || !next || (/[\p{L}\p{M}\p{N}]$/u.test(first) && /^[\p{L}\p{M}\p{N}]/u.test(next));
