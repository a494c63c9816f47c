import { Fragment, type Node, Slice } from '@tiptap/pm/model';
import { ReplaceStep, type Transform } from '@tiptap/pm/transform';
import { lcsDiff } from '../sequence-diff';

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
  return changes.flatMap((change) => blockByBlock(before, change));
}

function blockByBlock(known: Node, { from, to, blocks }: Change): Change[] {
  const parts = blocks.map((block, at) => ({ from: from + at, to: from + at + 1, blocks: [block] }));
  return blocks.length === to - from && !hasMovedSentence(known, parts) ? parts : [{ from, to, blocks }];
}

/** A sentence that goes from one block into another would be lost if only one of the two could change. */
function hasMovedSentence(known: Node, parts: Change[]): boolean {
  const texts = parts.map(
    ({ from, blocks }) => [known.child(from).textContent, blocks[0]!.textContent] as const,
  );
  const comesElsewhere = (sentence: string) =>
    texts.some(([before, after]) => after.includes(sentence) && !before.includes(sentence));
  return texts.some(([before, after]) =>
    sentencesOf(before).some((sentence) => !after.includes(sentence) && comesElsewhere(sentence)),
  );
}

const sentencesOf = (text: string) => text.match(/[^\s.!?…][^.!?…]*[.!?…]*/g) ?? [];

export interface Manners {
  /** Sentences that were added to a block stand also without it. */
  keepsSentences?: boolean;
}

/**
 * Brings into a text what another author has changed in the one from which its writer has gone on. Where both have changed
 * the same words, the writer's stay. Answers whether everything has found its place.
 */
export const bringChanges = (tr: Transform, known: Node, incoming: Node, manners: Manners = {}): boolean =>
  bringBlocks(tr, 0, known, incoming, manners);

/** The same within whatever holds the blocks that begin at a place: the text itself, a section, a list. */
function bringBlocks(tr: Transform, start: number, known: Node, incoming: Node, manners: Manners): boolean {
  const holder = () => tr.doc.resolve(start).parent;
  const own = changesBetween(known, holder());
  const starts = [start];
  holder().forEach(({ nodeSize }) => void starts.push(starts.at(-1)! + nodeSize));
  const put = (from: number, to: number, blocks: Node[]) => {
    const isEmptied = !blocks.length && to - from === holder().childCount;
    const content = isEmptied ? holder().type.createAndFill()!.content : Fragment.from(blocks);
    tr.step(new ReplaceStep(starts[from]!, starts[to]!, new Slice(content, 0, 0)));
  };
  let isWhole = true;
  for (const change of changesBetween(known, incoming).toReversed()) {
    const { from, to, blocks } = change;
    if (own.some((other) => isSame(other, change))) continue;
    /** How many blocks the writer has more by then. */
    const shift = own
      .filter((other) => other.to <= from)
      .reduce((sum, other) => sum + other.blocks.length - (other.to - other.from), 0);
    const [other] = own.filter((other) => other.from < to && from < other.to);
    if (!other) {
      put(from + shift, to + shift, blocks);
      continue;
    }
    const behind = other.from + shift + other.blocks.length;
    // What is new has its place also where the blocks around it have gone, or where both have begun.
    const isNew = known.children.slice(from, to).every((block) => block.isTextblock && !block.childCount);
    const isOfBoth = !isNew && isOneBlock(change) && isOneBlock(other);
    if (isNew) put(behind, behind, blocks);
    else if (!isOfBoth || !bringInto(tr, starts[from + shift]!, known.child(from), blocks[0]!, manners)) {
      isWhole = false;
      const added = manners.keepsSentences && isOneBlock(change) && addedTo(known.child(from), blocks[0]!);
      if (added) put(behind, behind, [added]);
    }
  }
  return isWhole;
}

/** What was changed in a block that the writer has changed too. */
function bringInto(tr: Transform, start: number, known: Node, incoming: Node, manners: Manners): boolean {
  const block = tr.doc.nodeAt(start)!;
  if (!isOfOneForm(known, incoming)) return false;
  if (block.isTextblock) return bringWords(tr, start, known, incoming);
  return isOfOneForm(known, block) && bringBlocks(tr, start + 1, known, incoming, manners);
}

const isSame = (one: Change, other: Change) =>
  one.from === other.from && one.to === other.to && keysOf(one) === keysOf(other);
const keysOf = ({ blocks }: Change) => blocks.map(keyOf).join();

const isOneBlock = ({ from, to, blocks }: Change) => to - from === 1 && blocks.length === 1;

/** Words can be told apart if one has changed those before or behind the other's. */
function bringWords(tr: Transform, start: number, known: Node, incoming: Node): boolean {
  const block = tr.doc.nodeAt(start)!;
  const [typed, change] = [whatDiffers(known, block), whatDiffers(known, incoming)];
  if (!typed || !change) return false;
  const isBehind = typed.to <= change.from;
  if (!isBehind && typed.from < change.to) return false;
  const [own, theirs] = [wordsOf(known, block, typed), wordsOf(known, incoming, change)];
  const isStuck = isBehind
    ? typed.to === change.from && areOneWord(own, theirs)
    : change.to === typed.from && areOneWord(theirs, own);
  if (isStuck) return false;
  const at = start + 1 + (isBehind ? typed.toAfter - typed.to : 0);
  // The sentence before it has gone.
  const isFirst = at + change.from === start + 1 && change.from > 0;
  const from = change.from + (isFirst ? spaceBefore(theirs.written) : 0);
  tr.step(new ReplaceStep(at + change.from, at + change.to, incoming.slice(from, change.toAfter)));
  return true;
}

/** A block may have no id before an editor gives it one. */
const isOfOneForm = (one: Node, other: Node) => {
  const id = one.attrs.id ?? other.attrs.id;
  const formOf = ({ attrs }: Node) => JSON.stringify({ ...attrs, id: attrs.id ?? id });
  return one.type === other.type && formOf(one) === formOf(other);
};

/** What was written behind the last sentence of a block, as one of its own. */
function addedTo(known: Node, block: Node): Node | null {
  const change = whatDiffers(known, block);
  const isBehind =
    block.isTextblock && change && change.from === change.to && change.to === known.content.size;
  if (!isBehind) return null;
  const { written } = wordsOf(known, block, change);
  if (!areSentences(known.textContent, written)) return null;
  const start = change.from + spaceBefore(written);
  return block.type.create({ ...block.attrs, id: null }, block.slice(start).content);
}

const spaceBefore = (words: string) => words.length - words.trimStart().length;

interface Words {
  removed: string;
  written: string;
}

type Difference = NonNullable<ReturnType<typeof whatDiffers>>;

const wordsOf = (known: Node, block: Node, { from, to, toAfter }: Difference): Words => ({
  removed: known.textBetween(from, to, null, '\n'),
  written: block.textBetween(from, toAfter, null, '\n'),
});

/** Nobody can tell what becomes of a word from which one has taken letters and to which the other has added some. */
function areOneWord(first: Words, next: Words): boolean {
  if (first.written && next.written)
    return /[\p{L}\p{M}\p{N}]$/u.test(first.written) && /^[\p{L}\p{M}\p{N}]/u.test(next.written);
  return !areSentences(first.written || first.removed, next.written || next.removed);
}

const areSentences = (first: string, next: string) =>
  /[.!?…]["”’»)]*\s*$/.test(first) && (/\s$/.test(first) || /^\s+\S/.test(next));

/** From the first place inside a node where another is not the same to the last, there and here. Null where they are. */
export function whatDiffers(before: Node, after: Node): { from: number; to: number; toAfter: number } | null {
  const from = before.content.findDiffStart(after.content);
  const end = before.content.findDiffEnd(after.content);
  if (from === null || !end) return null;
  // What was repeated or taken out once of several can be found equal from both sides.
  const overlap = Math.max(0, from - Math.min(end.a, end.b));
  return { from, to: end.a + overlap, toAfter: end.b + overlap };
}
