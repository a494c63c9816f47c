import type { Node, ResolvedPos, Slice } from '@tiptap/pm/model';
import { Mapping, Transform } from '@tiptap/pm/transform';
import type { DocumentRange } from './transactions';

/**
 * A text that a model has written into a document and that the writer has neither accepted nor rejected. Its words
 * carry the mark of its call. `original` is the content that it replaces.
 */
export interface PendingText {
  callId: string;
  /** The text as the model has written it, without the writer's changes, in a document of its own. */
  written: Node;
  original: Slice;
  /** True if the text continues the text blocks at both its ends. Otherwise it has blocks of its own. */
  isInline: boolean;
  /** True when the model has finished. */
  isComplete?: boolean;
}

export interface PendingPlace extends DocumentRange {
  isInline: boolean;
}

/**
 * The place of a passage. If it begins in a list and ends in a paragraph, for example, whole blocks are replaced: no
 * text could continue both.
 */
export function placeOfPassage(doc: Node, { from, to }: DocumentRange): PendingPlace {
  const [$from, $to] = [doc.resolve(from), doc.resolve(to)];
  const typesAround = ($position: ResolvedPos) =>
    Array.from({ length: $position.depth }, (_, depth) => $position.node(depth).type.name).join();
  if ($from.parent.isTextblock && typesAround($from) === typesAround($to))
    return { from, to, isInline: true };
  const blocks = $from.blockRange($to);
  return { from: blocks?.start ?? from, to: blocks?.end ?? to, isInline: false };
}

type Written = Pick<PendingText, 'callId' | 'written'>;

const isOf = (callId: string) => (node: Node) =>
  node.marks.some(({ type, attrs }) => type.name === 'aiInteraction' && attrs.callId === callId);

/** The results of `holdsModelText`. A block is the same object until it changes, so most are searched only once. */
const modelTextCache = new WeakMap<Node, boolean>();

export function holdsModelText(block: Node): boolean {
  const cached = modelTextCache.get(block);
  if (cached !== undefined) return cached;
  const mark = block.type.schema.marks.aiInteraction;
  const isPending = Boolean(mark && block.rangeHasMark(0, block.content.size, mark));
  modelTextCache.set(block, isPending);
  return isPending;
}

/** The ranges that the text of a call covers now. */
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

/** Whether the text replaces words of the writer. */
export const isRewriting = ({ original: { content } }: PendingText): boolean =>
  content.textBetween(0, content.size) !== '';

/** Whether the writer has changed the text. */
export function isChanged(doc: Node, { callId, written }: PendingText): boolean {
  const [present, asWritten] = [doc, written].map((node) =>
    piecesOf(node, callId).map(({ from, to }) => node.slice(from, to).content),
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
 * Inserts the first words of a text. If this splits a paragraph, the second half gets the id of the call. By this id
 * the halves are joined again when the text is removed, also in a stored document.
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

/** Continues a text. Only the end that has changed since the last piece is replaced. */
export function continueText(tr: Transform, text: PendingText, written: Node): PendingText {
  const changedAt = text.written.content.findDiffStart(written.content);
  const end = piecesOf(tr.doc, text.callId).at(-1)?.to;
  if (changedAt === null || end === undefined) return text;
  const writtenEnd = endOfText(text.written);
  const changedLength = Math.max(writtenEnd - changedAt, 0);
  const wordsBetween = (doc: Node, from: number, to: number) => doc.textBetween(Math.max(from, 0), to, '\n');
  // Words that the writer has changed at the end stay, and the model continues after them.
  const isAsWritten =
    wordsBetween(tr.doc, end - changedLength, end) ===
    wordsBetween(text.written, writtenEnd - changedLength, writtenEnd);
  const replacedLength = isAsWritten ? changedLength : 0;
  const newEnd = endOfText(written);
  tr.replace(end - replacedLength, end, written.slice(Math.min(writtenEnd - replacedLength, newEnd), newEnd));
  return { ...text, written };
}

/** Removes the text, and restores the content that it replaced. Returns where this content begins. */
export function restoreOriginal(tr: Transform, text: PendingText): number | undefined {
  const pieces = piecesOf(tr.doc, text.callId);
  const [first] = pieces;
  if (!first) return;
  const whole = { from: first.from, to: pieces.at(-1)!.to };
  const { from, to } = text.isInline ? whole : blocksAround(tr.doc, whole, text);
  if (holdsOnlyText(tr.doc, { from, to }, text.callId)) tr.replace(from, to, text.original);
  else {
    for (const piece of pieces.reverse()) removePiece(tr, piece, text);
    tr.replace(from, from, text.original);
  }
  const { nodeBefore, nodeAfter } = tr.doc.resolve(from);
  if (nodeBefore?.isTextblock && nodeAfter?.attrs.id === text.callId) tr.join(from);
  return from;
}

/** The blocks that the model has written, found by the depth of their text. */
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

/** Whether a range holds only the text of a call, and no words or dividing lines of the writer. */
function holdsOnlyText(doc: Node, { from, to }: DocumentRange, callId: string): boolean {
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

/** Returns the document without pending texts. */
export function withoutPending(doc: Node, texts: readonly PendingText[]): Node {
  if (!texts.length) return doc;
  const tr = new Transform(doc);
  for (const text of texts) restoreOriginal(tr, text);
  return tr.doc;
}

/**
 * Changes a document while its pending texts are taken out, and puts them back afterwards. Returns the texts, whose
 * original content may have changed.
 */
export function changeAround(
  tr: Transform,
  texts: readonly PendingText[],
  change: () => void,
): PendingText[] {
  const taken = new Transform(tr.doc);
  const firstStep = tr.steps.length;
  const places = texts.map((text) => {
    const from = restoreOriginal(taken, text);
    return { text, from, nextStep: firstStep + taken.steps.length };
  });
  const restoringSteps = taken.steps.map((step, index) => step.invert(taken.docs[index]!));
  for (const step of taken.steps) tr.step(step);
  const start = tr.steps.length;
  const readOriginals = () =>
    places.map(({ text, from, nextStep }) => {
      if (from === undefined) return text.original;
      const mapping = tr.mapping.slice(nextStep);
      const begin = mapping.map(from, 1);
      return tr.doc.slice(begin, Math.max(begin, mapping.map(from + text.original.size, -1)));
    });
  const before = readOriginals();
  change();
  const after = readOriginals();
  const mapping = new Mapping(tr.mapping.maps.slice(start - restoringSteps.length));
  for (let index = restoringSteps.length - 1; index >= 0; index--) {
    const step = restoringSteps[index]!.map(mapping.slice(index + 1));
    // The index links this step with the one that it reverts, so that positions within the text are found again.
    if (step && !tr.maybeStep(step).failed) mapping.appendMap(step.getMap(), index);
  }
  return texts.map((text, index) =>
    before[index]!.eq(text.original) ? { ...text, original: after[index]! } : text,
  );
}
