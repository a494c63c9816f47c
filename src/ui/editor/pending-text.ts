import { Fragment, type Node, type Schema, type Slice } from '@tiptap/pm/model';
import { Selection } from '@tiptap/pm/state';
import { Mapping, ReplaceStep, Transform } from '@tiptap/pm/transform';
import { addMarkToNodes, type DocumentNode } from '#shared/documents/index';
import { replacePassage } from './replaced-passage';
import type { DocumentRange } from './transactions';

/**
 * A text that a model has written into a document and that the writer has neither accepted nor rejected. Its words
 * carry the mark of its call. `original` is the content that it replaces.
 */
export interface PendingText {
  callId: string;
  original: Slice;
  /** The number of block borders between the text and the ends of what it has replaced. */
  borders: { before: number; behind: number };
  /** The text as the model has written it, without the writer's changes, in a document of its own. */
  written: Node;
  /** True when the model has finished. */
  isComplete?: boolean;
}

/** Reads the blocks that a model has written, from the first word to the last. Returns null if there is none yet. */
export function readWritten(schema: Schema, callId: string, blocks: DocumentNode[]): Node | null {
  const mark = { type: 'aiInteraction', attrs: { callId, isPending: true } };
  const doc = schema.nodeFromJSON({ type: 'doc', content: addMarkToNodes(blocks, mark) });
  const words = wordsOf(doc, callId);
  return words ? doc.cut(words.from, words.to) : null;
}

const isOf = (callId: string) => (node: Node) =>
  node.marks.some(({ type, attrs }) => type.name === 'aiInteraction' && attrs.callId === callId);

export function holdsModelText(block: Node): boolean {
  const mark = block.type.schema.marks.aiInteraction;
  return Boolean(mark && block.rangeHasMark(0, block.content.size, mark));
}

/** The ranges that the text of a call covers now. */
export function piecesOf(doc: Node, callId: string): DocumentRange[] {
  const pieces: DocumentRange[] = [];
  doc.descendants((node, position) => {
    if (!node.isText) return !node.isInline;
    if (!isOf(callId)(node)) return;
    const last = pieces.at(-1);
    if (last?.to === position) last.to += node.nodeSize;
    else pieces.push({ from: position, to: position + node.nodeSize });
  });
  return pieces;
}

/** The range from the first word of a text to its last. */
export function wordsOf(doc: Node, callId: string): DocumentRange | undefined {
  const pieces = piecesOf(doc, callId);
  return pieces[0] && { from: pieces[0].from, to: pieces.at(-1)!.to };
}

/** Whether the text replaces words of the writer. */
export const isRewriting = ({ original: { content } }: PendingText): boolean =>
  content.textBetween(0, content.size) !== '';

/** Whether the writer has changed the text. */
export function isChanged(doc: Node, { callId, written }: PendingText): boolean {
  const wordsIn = (node: Node) => `${piecesOf(node, callId).map(({ from, to }) => node.slice(from, to))}`;
  return wordsIn(doc) !== wordsIn(written);
}

/** Inserts the first words of a text. */
export function beginText(tr: Transform, passage: DocumentRange, callId: string, written: Node): PendingText {
  const { from, to, slice } = replacePassage(tr.doc, passage, written, callId)!;
  const original = tr.doc.slice(from, to);
  tr.step(new ReplaceStep(from, to, slice));
  const words = placeOf(tr.doc, callId)!;
  const borders = { before: words.from - from, behind: from + slice.size - words.to };
  return { callId, written, original, borders };
}

/**
 * The place of a text, from its first word to its last or into the second half of the block that it has cut. With
 * `borders`, it is all that the original takes again. Marks and ids show it, because an undo can bring them back.
 */
function placeOf(doc: Node, callId: string, borders = { before: 0, behind: 0 }): DocumentRange | undefined {
  const words = wordsOf(doc, callId);
  if (!words) return undefined;
  let end = words.to;
  doc.nodesBetween(words.to, doc.content.size, (node, position) => {
    if (node.attrs.id === callId && position >= words.to) end = position + 1;
    return !node.isTextblock;
  });
  /** Passes a number of borders, and what the writer has added between them. */
  const pass = (start: number, count: number, side: -1 | 1) => {
    let at = start;
    for (let left = count; left > 0 && at + side >= 0 && at + side <= doc.content.size; at += side)
      if (!doc.nodeAt(Math.min(at, at + side))?.isLeaf) left -= 1;
    return at;
  };
  return { from: pass(words.from, borders.before, -1), to: pass(end, borders.behind, 1) };
}

/** Continues a text. Only the end that has changed since the last piece is replaced, if the text still begins alike. */
export function continueText(tr: Transform, text: PendingText, written: Node): PendingText {
  const { callId, borders } = text;
  const changedAt = text.written.content.findDiffStart(written.content);
  const end = wordsOf(tr.doc, callId)?.to;
  if (changedAt === null || end === undefined) return text;
  if (changedAt === 0 && !isChanged(tr.doc, text))
    return beginText(tr, restoreOriginal(tr, text)!, callId, written);
  const writtenEnd = Selection.atEnd(text.written).to;
  const changed = Math.max(writtenEnd - changedAt, 0);
  const wordsBefore = (doc: Node, position: number) => doc.textBetween(position - changed, position, '\n');
  // Words that the writer has changed at the end stay, and the model continues after them.
  const replaced = wordsBefore(tr.doc, end) === wordsBefore(text.written, writtenEnd) ? changed : 0;
  const rest = written.cut(Math.min(writtenEnd - replaced, Selection.atEnd(written).to));
  // The text behind new text stays in its own block.
  const { to } = isRewriting(text) ? placeOf(tr.doc, callId, borders)! : { to: end };
  const put = (goesOn: boolean) =>
    replacePassage(tr.doc, { from: end - replaced, to }, rest, callId, [goesOn]);
  const step = (put(true) ?? put(false))!;
  const sizeBehind = tr.doc.content.size - to;
  tr.step(step);
  const behind = tr.doc.content.size - sizeBehind - placeOf(tr.doc, callId)!.to;
  return { ...text, written, borders: isRewriting(text) ? { ...borders, behind } : borders };
}

/** Removes the text, and restores the passage that it replaced. Returns the range of the passage. */
export function restoreOriginal(tr: Transform, text: PendingText): DocumentRange | undefined {
  const place = placeOf(tr.doc, text.callId, text.borders);
  if (!place) return undefined;
  const { from, to } = place;
  const own = ownContent(tr.doc.slice(from, to).content, text.callId);
  const nextStep = tr.steps.length;
  // The writer may have changed the blocks around the text, so that the original fits in another way only.
  if (tr.maybeStep(new ReplaceStep(from, to, text.original)).failed) tr.replace(from, to, text.original);
  const $end = tr.doc.resolve(tr.mapping.slice(nextStep).map(to));
  const isBehindBlock = $end.parent.isTextblock && !own.firstChild?.isInline;
  if (own.size) tr.insert(isBehindBlock ? $end.after() : $end.pos, own);
  return { from, to: $end.pos };
}

/** The writer's own additions to a text: words, and dividing lines. */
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
export function changeAround(tr: Transform, texts: PendingText[], change: () => void): PendingText[] {
  const start = tr.steps.length;
  const firstSteps = texts.map((text) => {
    const nextStep = tr.steps.length;
    return restoreOriginal(tr, text) ? nextStep : -1;
  });
  const end = tr.steps.length;
  change();
  const changed = [...texts];
  const mapping = new Mapping(tr.mapping.maps.slice(start));
  for (let index = end - 1; index >= start; index--) {
    const step = tr.steps[index]!.invert(tr.docs[index]!).map(mapping.slice(index - start + 1));
    const { doc } = tr;
    if (!step || tr.maybeStep(step).failed) continue;
    // The index links this step with the one that it reverts, so that positions within the text are found again.
    mapping.appendMap(step.getMap(), index - start);
    const at = firstSteps.indexOf(index);
    if (at >= 0 && step instanceof ReplaceStep)
      changed[at] = { ...texts[at]!, original: doc.slice(step.from, step.to) };
  }
  return changed;
}
