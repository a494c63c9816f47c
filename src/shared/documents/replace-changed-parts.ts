import { Fragment, type Node, Slice } from '@tiptap/pm/model';
import { type Mapping, ReplaceStep, type Transform } from '@tiptap/pm/transform';
import { type Change, changesBetween } from '../sequence-diff';
import {
  findMovedLines,
  findMovedWords,
  isLine,
  linesIn,
  type Moves,
  takeOut,
  type Word,
  wordsOf,
} from './moved-parts';

/**
 * Replaces a text with another one by changing only the parts that differ. The caret and folded blocks stay as they are
 * in all other parts. Lines and sentences that the other text has elsewhere move there, with the caret and every other place in them.
 */
export function replaceChangedParts(tr: Transform, incoming: Node): void {
  moveParts(tr, incoming, findMovedWords(tr.doc, incoming), (text) =>
    moveParts(tr, text, findMovedLines(tr.doc, text), (rest) => replaceBlocks(tr, 0, tr.doc, rest)),
  );
}

/**
 * Takes the moved parts out of a text, replaces the rest, and puts them back where the other text has them. The removal of each and
 * its return mirror each other.
 */
function moveParts(tr: Transform, incoming: Node, { parts, rest }: Moves, replaceRest: (text: Node) => void) {
  const { doc, steps } = tr;
  const [old, now] = parts;
  const removals = new Map(old.map((part, index) => [part.key, { ...part, step: steps.length + index }]));
  takeOut(tr, old);
  replaceRest(rest);
  // The last part returns first, so that the places of the earlier ones stay valid.
  let moved = rest.content.size - incoming.content.size;
  for (const { key, from, to, line, gap } of now.toReversed()) {
    const [removal, gapSize] = [removals.get(key)!, gap?.nodeSize ?? 0];
    moved += to - from - gapSize;
    const { content } = removal.line ?? doc.slice(removal.from, removal.to);
    const returned = new Slice(line ? Fragment.from(line.copy(content)) : content, 0, 0);
    tr.step(new ReplaceStep(from + moved, from + moved + gapSize, returned));
    (tr.mapping as MirroringMapping).setMirror(removal.step, steps.length - 1);
  }
  replaceBlocks(tr, 0, tr.doc, incoming);
}

/** The mapping of a change, with its undocumented method that tells which step brings back what another one has removed. */
type MirroringMapping = Mapping & { setMirror: (removal: number, insertion: number) => void };

/** Replaces the changed parts of the blocks in `holder`, which begin at `start`. Both texts have their common lines in the same order. */
function replaceBlocks(tr: Transform, start: number, holder: Node, incoming: Node): void {
  const places = new Map<string | null, number>();
  for (const [place, block] of incoming.children.entries())
    for (const { id } of linesIn(Fragment.from(block))) if (id) places.set(id, place);
  let position = start + holder.content.size;
  let [end, newEnd] = [position, incoming.childCount];
  const replaceOthers = (place: number) => {
    const blocks = incoming.children.slice(place, newEnd);
    if (position < end || blocks.length)
      tr.step(new ReplaceStep(position, end, new Slice(Fragment.from(blocks), 0, 0)));
  };
  // The last change is made first, so that the positions of the earlier ones stay valid.
  for (const block of holder.children.toReversed()) {
    const line = linesIn(Fragment.from(block)).find(({ id }) => places.has(id));
    const place = line ? places.get(line.id)! : newEnd;
    if (place < newEnd) {
      replaceOthers(place + 1);
      [end, newEnd] = [position - block.nodeSize, place];
      replaceBlock(tr, end, block, incoming.child(place));
    }
    position -= block.nodeSize;
  }
  replaceOthers(0);
}

/** Replaces the changed parts of a block that begins at `position`. */
function replaceBlock(tr: Transform, position: number, before: Node, after: Node) {
  if (before.eq(after)) return;
  if (!before.sameMarkup(after)) tr.setNodeMarkup(position, after.type, after.attrs);
  if (!isLine(before)) return replaceBlocks(tr, position + 1, before, after);
  const [old, now] = [before, after].map((block) => linesIn(Fragment.from(block)).flatMap(wordsOf)) as [
    Word[],
    Word[],
  ];
  for (const { from, to, newFrom, newTo } of changedWords(old, now)) {
    const [start, end] = [old[from - 1]?.to ?? 1, old[to]?.from ?? before.nodeSize - 1];
    const [newStart, newEnd] = [now[newFrom - 1]?.to ?? 1, now[newTo]?.from ?? after.nodeSize - 1];
    tr.step(new ReplaceStep(position + start, position + end, after.slice(newStart - 1, newEnd - 1)));
  }
}

/** Finds the changed words of a line, from the last to the first. */
function changedWords(before: Word[], after: Word[]): Change[] {
  // Spaces and signs would match by chance, apart from the words before them.
  const keysOf = (words: Word[]) =>
    words
      .map(({ key }, at) => (/[\p{L}\p{M}\p{N}_]$/u.test(key) ? key : `${words[at - 1]?.key} ${key}`))
      .toReversed();
  // In this order, a sentence that was added behind "It rained." begins behind the full stop, and not before it.
  return changesBetween(keysOf(before), keysOf(after)).map((change) => {
    let [to, newTo] = [before.length - change.from, after.length - change.newFrom];
    const [from, newFrom] = [before.length - change.to, after.length - change.newTo];
    // The spaces and signs behind a corrected word are the same as before.
    while (from < to && newFrom < newTo && before[to - 1]!.key === after[newTo - 1]!.key) {
      to -= 1;
      newTo -= 1;
    }
    return { from, to, newFrom, newTo };
  });
}
