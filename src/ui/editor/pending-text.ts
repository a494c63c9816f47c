import { Fragment, type Node, type Schema } from '@tiptap/pm/model';
import { Mapping, ReplaceStep, Transform } from '@tiptap/pm/transform';
import { addMarkToNodes, type DocumentNode } from '#shared/documents/index';
import { kindsAround, placeOfText, type ReplacedPassage, replacePassage } from './replaced-passage';
import type { DocumentRange } from './transactions';

/**
 * A text that a model has written into a document and that the writer has neither accepted nor rejected. Its words
 * carry the mark of its call. `original` is the content that it replaces.
 */
export interface PendingText extends ReplacedPassage {
  callId: string;
  /** The text as the model has written it, without the writer's changes, in a document of its own. */
  written: Node;
  /** True when the model has finished. */
  isComplete?: boolean;
}

/** Reads the blocks that a model has written, from the first word to the last. Returns null if there is none yet. */
export function readWritten(schema: Schema, callId: string, blocks: DocumentNode[]): Node | null {
  const mark = { type: 'aiInteraction', attrs: { callId, isPending: true } };
  const doc = schema.nodeFromJSON({ type: 'doc', content: addMarkToNodes(blocks, mark) });
  const words = piecesOf(doc, callId);
  return words[0] ? doc.cut(words[0].from, words.at(-1)!.to) : null;
}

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

type Written = Pick<PendingText, 'callId' | 'written'>;

/** Inserts the first words of a text. */
export const beginText = (tr: Transform, passage: DocumentRange, text: Written): PendingText => ({
  ...text,
  ...replacePassage(tr, passage, text.written, text.callId),
});

/**
 * Continues a text. Only the end that has changed since the last piece is replaced. If other blocks stand around its
 * first or last words now, it is inserted anew.
 */
export function continueText(tr: Transform, text: PendingText, written: Node): PendingText {
  const { callId, original, start } = text;
  const end = piecesOf(tr.doc, callId).at(-1)?.to;
  const changedAt = text.written.content.findDiffStart(written.content);
  if (changedAt === null || end === undefined) return text;
  const kindsIn = (node: Node) => String([kindsAround(node, 'firstChild'), kindsAround(node, 'lastChild')]);
  if (kindsIn(text.written) !== kindsIn(written) && !isChanged(tr.doc, text)) {
    const from = restoreOriginal(tr, text)!;
    const passage = { from: from + start.margin, to: from + original.size - text.end.margin };
    return { ...text, ...beginText(tr, passage, { callId, written }) };
  }
  const endOf = (node: Node) => node.content.size - kindsAround(node, 'lastChild').length;
  const [writtenEnd, newEnd] = [endOf(text.written), endOf(written)];
  const changedLength = Math.max(writtenEnd - changedAt, 0);
  const wordsBetween = (doc: Node, from: number, to: number) => doc.textBetween(Math.max(from, 0), to, '\n');
  // Words that the writer has changed at the end stay, and the model continues after them.
  const isAsWritten =
    wordsBetween(tr.doc, end - changedLength, end) ===
    wordsBetween(text.written, writtenEnd - changedLength, writtenEnd);
  const replacedLength = isAsWritten ? changedLength : 0;
  tr.replace(end - replacedLength, end, written.slice(Math.min(writtenEnd - replacedLength, newEnd), newEnd));
  return { ...text, written };
}

/** Removes the text, and restores the content that it replaced. Returns where this content begins. */
export function restoreOriginal(tr: Transform, text: PendingText): number | undefined {
  const pieces = piecesOf(tr.doc, text.callId);
  if (!pieces.length) return undefined;
  const words = { from: pieces[0]!.from, to: pieces.at(-1)!.to };
  const { from, to } = placeOfText(tr.doc, words, text, text.callId);
  const own = ownContent(tr.doc.slice(from, to).content, text.callId);
  const nextStep = tr.steps.length;
  // The writer may have changed the blocks around the text, so that the original fits in another way only.
  if (tr.maybeStep(new ReplaceStep(from, to, text.original)).failed) tr.replace(from, to, text.original);
  const $end = tr.doc.resolve(tr.mapping.slice(nextStep).map(to));
  const isBehindBlock = $end.parent.isTextblock && !own.firstChild?.isInline;
  if (own.size) tr.insert(isBehindBlock ? $end.after() : $end.pos, own);
  return from;
}

/** What the writer has added to a text: words, and dividing lines. */
function ownContent(content: Fragment, callId: string): Fragment {
  const own = content.content.flatMap((node) => {
    if (node.isInline) return isOf(callId)(node) ? [] : node;
    const inner = ownContent(node.content, callId);
    return node.isLeaf ? node : inner.size ? node.type.createAndFill(node.attrs, inner)! : [];
  });
  return own.some((node) => node.isText || !node.isInline) ? Fragment.from(own) : Fragment.empty;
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
