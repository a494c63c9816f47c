import type { Node, ResolvedPos, Slice } from '@tiptap/pm/model';
import { Mapping, Transform } from '@tiptap/pm/transform';
import type { DocumentRange } from './transactions';

/**
 * A text that a model has written into a document and that the writer has neither taken nor dropped. It carries the mark
 * of its call, and stands in the place of what comes back when it goes. All the rest of the document is the writer's.
 */
export interface PendingText {
  callId: string;
  /** As the model has written it, whatever the writer made of it since: a document of nothing else. */
  written: Node;
  original: Slice;
  /** It runs on in the text blocks at both its ends. Otherwise it has blocks of its own. */
  isInline: boolean;
  /** No more comes. */
  isWhole?: boolean;
}

export interface PendingPlace extends DocumentRange {
  isInline: boolean;
}

/**
 * The place of a passage. One that begins in a list and ends in a paragraph is taken with all its blocks: no single text
 * could run on at both its ends.
 */
export function placeOfPassage(doc: Node, { from, to }: DocumentRange): PendingPlace {
  const [$from, $to] = [doc.resolve(from), doc.resolve(to)];
  const wayTo = ($position: ResolvedPos) =>
    Array.from({ length: $position.depth }, (_, depth) => $position.node(depth).type.name).join();
  if ($from.parent.isTextblock && wayTo($from) === wayTo($to)) return { from, to, isInline: true };
  const blocks = $from.blockRange($to);
  return { from: blocks?.start ?? from, to: blocks?.end ?? to, isInline: false };
}

type Written = Pick<PendingText, 'callId' | 'written'>;

const isOf = (callId: string) => (node: Node) =>
  node.marks.some(({ type, attrs }) => type.name === 'aiInteraction' && attrs.callId === callId);

/** A block is the same object until somebody changes it: most need no second look at the next key. */
const looked = new WeakMap<Node, boolean>();

export function holdsModelText(block: Node): boolean {
  const known = looked.get(block);
  if (known !== undefined) return known;
  const mark = block.type.schema.marks.aiInteraction;
  const holds = Boolean(mark && block.rangeHasMark(0, block.content.size, mark));
  looked.set(block, holds);
  return holds;
}

/** Where the text of a call stands now, piece by piece. */
export function piecesOf(doc: Node, callId: string): DocumentRange[] {
  const pieces: DocumentRange[] = [];
  doc.descendants((node, position) => {
    if (!node.isText) return !node.isInline && holdsModelText(node);
    if (!isOf(callId)(node)) return;
    const last = pieces.at(-1);
    if (last?.to === position) last.to += node.nodeSize;
    else pieces.push({ from: position, to: position + node.nodeSize });
  });
  return pieces;
}

/** It stands in the place of the writer's own words. */
export const isRewriting = ({ original: { content } }: PendingText): boolean =>
  content.textBetween(0, content.size) !== '';

/** Whether the writer has changed something in it. */
export function isChanged(doc: Node, { callId, written }: PendingText): boolean {
  const [present, asWritten] = [doc, written].map((holder) =>
    piecesOf(holder, callId).map(({ from, to }) => holder.slice(from, to).content),
  );
  return (
    present!.length !== asWritten!.length || present!.some((piece, index) => !piece.eq(asWritten![index]!))
  );
}

/** The last place in a document at which text can go on. */
function endOfText(doc: Node): number {
  let end = 0;
  doc.descendants((node, position) => {
    if (node.isTextblock) end = position + 1 + node.content.size;
    return !node.isTextblock;
  });
  return end;
}

/**
 * Puts the first words of a text in its place. A paragraph that has to make way for it becomes two. The second has the id of
 * the call: whoever takes the text out, from the stored document too, knows by it that they were one.
 */
export function beginText(
  tr: Transform,
  { from, to, isInline }: PendingPlace,
  { callId, written }: Written,
): PendingText {
  const original = tr.doc.slice(from, to);
  if (isInline) {
    tr.replace(from, to, written.slice(1, endOfText(written)));
    return { callId, written, original, isInline };
  }
  const $from = tr.doc.resolve(from);
  if (!$from.parent.isTextblock) {
    tr.replaceWith(from, to, written.content);
    return { callId, written, original, isInline };
  }
  const { type, attrs } = $from.parent;
  tr.split(from, 1, [{ type, attrs: { ...attrs, id: callId } }]);
  tr.insert(from + 1, written.content);
  return { callId, written, original, isInline };
}

/** Writes on. Only what has changed since is touched, at the end of the text as it stands. */
export function continueText(tr: Transform, text: PendingText, written: Node): PendingText {
  const changedAt = text.written.content.findDiffStart(written.content);
  const end = piecesOf(tr.doc, text.callId).at(-1)?.to;
  if (changedAt === null || end === undefined) return text;
  const known = endOfText(text.written);
  const back = Math.max(known - changedAt, 0);
  const wordsBetween = (doc: Node, from: number, to: number) => doc.textBetween(Math.max(from, 0), to, '\n');
  // What the writer has changed there stays: the model only goes on behind it.
  const isAsWritten =
    wordsBetween(tr.doc, end - back, end) === wordsBetween(text.written, known - back, known);
  const kept = isAsWritten ? back : 0;
  const stop = endOfText(written);
  tr.replace(end - kept, end, written.slice(Math.min(known - kept, stop), stop));
  return { ...text, written };
}

/** Takes the text out of the document, and brings back what it stood in the place of. */
export function takeBack(tr: Transform, text: PendingText): void {
  const pieces = piecesOf(tr.doc, text.callId);
  const [first] = pieces;
  if (!first) return;
  const whole = { from: first.from, to: pieces.at(-1)!.to };
  const { from, to } = text.isInline ? whole : blocksAround(tr.doc, whole, text);
  if (isNothingElse(tr.doc, { from, to }, text.callId)) tr.replace(from, to, text.original);
  else {
    for (const piece of pieces.reverse()) removePiece(tr, piece, text);
    tr.replace(from, from, text.original);
  }
  const { nodeBefore, nodeAfter } = tr.doc.resolve(from);
  if (nodeBefore?.isTextblock && nodeAfter?.attrs.id === text.callId) tr.join(from);
}

/** The blocks that the model has written, as far as they can be told by the depth of their text. */
function blocksAround(doc: Node, { from, to }: DocumentRange, { written }: Written): DocumentRange {
  const outermost = (position: number, writtenPosition: number) => {
    const { depth } = written.resolve(writtenPosition);
    return Math.max(doc.resolve(position).depth - depth + 1, 1);
  };
  let start = 1;
  while (!written.resolve(start).parent.isTextblock) start += 1;
  return {
    from: doc.resolve(from).before(outermost(from, start)),
    to: doc.resolve(to).after(outermost(to, endOfText(written))),
  };
}

function isNothingElse(doc: Node, { from, to }: DocumentRange, callId: string): boolean {
  let isPure = true;
  doc.nodesBetween(from, to, (node) => {
    if (node.isText ? !isOf(callId)(node) : node.isLeaf && !node.isInline && !node.isTextblock)
      isPure = false;
    return isPure;
  });
  return isPure;
}

function removePiece(tr: Transform, { from, to }: DocumentRange, { isInline }: PendingText) {
  const $from = tr.doc.resolve(from);
  const isAlone = from === $from.start() && to === $from.end();
  if (isAlone && !isInline) tr.deleteRange($from.before(), $from.after());
  else tr.delete(from, to);
}

/** What of a document is the writer's. */
export function withoutPending(doc: Node, texts: readonly PendingText[]): Node {
  if (!texts.length) return doc;
  const tr = new Transform(doc);
  for (const text of texts) takeBack(tr, text);
  return tr.doc;
}

/** Changes what is the writer's, and leaves the pending texts where they are in it. */
export function changeAround(tr: Transform, texts: readonly PendingText[], change: () => void): void {
  const taken = new Transform(tr.doc);
  for (const text of texts) takeBack(taken, text);
  const back = taken.steps.map((step, index) => step.invert(taken.docs[index]!));
  for (const step of taken.steps) tr.step(step);
  const start = tr.steps.length;
  change();
  const mapping = new Mapping(tr.mapping.maps.slice(start - back.length));
  for (let index = back.length - 1; index >= 0; index--) {
    const step = back[index]!.map(mapping.slice(index + 1));
    if (step && !tr.maybeStep(step).failed) mapping.appendMap(step.getMap(), index);
  }
}
