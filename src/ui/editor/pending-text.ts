import { Fragment, type Node, type ResolvedPos, type Schema, type Slice } from '@tiptap/pm/model';
import { Selection } from '@tiptap/pm/state';
import { ReplaceStep, Transform } from '@tiptap/pm/transform';
import { addMarkToNodes, type DocumentNode } from '#shared/documents/index';
import { difference, replacePassage } from './replaced-passage';
import { changedRanges, type DocumentRange } from './transactions';

/**
 * A text that a model has written into a document and that the writer has neither accepted nor rejected. Its words
 * carry the mark of its call. `original` is the content that it replaces.
 */
export interface PendingText {
  callId: string;
  original: Slice;
  /** The borders of blocks between the text and the ends of its place. */
  borders: { before: Border; behind: Border };
  /** The text as the model has written it, without the writer's changes, in a document of its own. */
  written: Node;
  /** True when the model has finished. */
  isComplete?: boolean;
}

/** The depth up to which blocks end there, and the number of those that begin. In the same line, the depth is infinite. */
type Border = { depth: number; entered: number };

/** Reads the blocks that a model has written, from the first word to the last. Returns null if there is none yet. */
export function readWritten(schema: Schema, callId: string, blocks: DocumentNode[]): Node | null {
  const mark = { type: 'aiInteraction', attrs: { callId, isPending: true } };
  const doc = schema.nodeFromJSON({ type: 'doc', content: addMarkToNodes(blocks, mark) });
  const words = wordsOf(doc, callId);
  if (!words) return null;
  let count = 0;
  // The ids stay the same while the text grows, so that blocks that do not change stay in place.
  const named = ({ type, attrs, isTextblock, content, children }: Node): Node =>
    type.create({ ...attrs, id: `${callId}-${++count}` }, isTextblock ? content : children.map(named));
  return named(doc.cut(words.from, words.to));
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
  const step = replacePassage(tr.doc, passage, written, callId);
  const { from, to, slice } = step;
  const original = tr.doc.slice(from, to);
  tr.step(step);
  return { callId, written, original, borders: bordersIn(tr.doc, callId, from, from + slice.size) };
}

/** Continues a text. It is put in place anew, but the document only changes from the first difference on. */
export function continueText(tr: Transform, text: PendingText, written: Node): PendingText {
  const { doc } = tr;
  const { callId } = text;
  const place = placeOf(doc, text);
  if (!place || text.written.eq(written)) return text;
  if (!isChanged(doc, text)) {
    const next = new Transform(doc);
    const begun = beginText(next, restoreOriginal(next, text)!, callId, written);
    const sizeBehind = next.doc.content.size - changedRanges(next).at(-1)!.to;
    tr.step(difference(doc, next.doc, sizeBehind));
    return begun;
  }
  // Words that the writer has changed stay, and the model continues after them.
  const words = wordsOf(doc, callId)!;
  const [end, newEnd] = [Selection.atEnd(text.written).to, Selection.atEnd(written).to];
  const changed = Math.max(end - text.written.content.findDiffStart(written.content)!, 0);
  const lastWords = (node: Node, position: number) => node.textBetween(position - changed, position, '\n');
  const replaced = lastWords(doc, words.to) === lastWords(text.written, end) ? changed : 0;
  const rest = written.cut(Math.min(end - replaced, newEnd));
  tr.step(replacePassage(doc, { from: words.to - replaced, to: words.to }, rest, callId, false));
  const placeEnd = place.to + tr.doc.content.size - doc.content.size;
  return { ...text, written, borders: bordersIn(tr.doc, callId, place.from, placeEnd) };
}

function bordersIn(doc: Node, callId: string, from: number, to: number): PendingText['borders'] {
  const words = wordsOf(doc, callId)!;
  const between = (word: number, end: number): Border => {
    const [$word, $end] = [doc.resolve(word), doc.resolve(end)];
    const depth = $word.sharedDepth(end);
    return { depth: $word.sameParent($end) ? Infinity : depth, entered: $end.depth - depth };
  };
  return { before: between(words.from, from), behind: between(words.to, to) };
}

/** The place that the original takes again. Marks show it, because an undo can bring them back. */
function placeOf(doc: Node, { callId, borders }: PendingText): DocumentRange | undefined {
  const words = wordsOf(doc, callId);
  const cross = (position: number, side: -1 | 1, { depth, entered }: Border): number => {
    const $at = doc.resolve(position);
    const [start, end] = side < 0 ? [$at.start(), position] : [position, $at.end()];
    const isCrossed = $at.parent.isTextblock ? depth < Infinity : $at.depth > depth;
    // A block with other words is the writer's.
    if (!isCrossed || doc.textBetween(start, end, '', '-')) return enterBlocks($at, side, entered);
    return cross(side < 0 ? $at.before() : $at.after(), side, { depth, entered });
  };
  return words && { from: cross(words.from, -1, borders.before), to: cross(words.to, 1, borders.behind) };
}

/** Moves a position into the blocks beside it. */
function enterBlocks($at: ResolvedPos, side: -1 | 1, count = Infinity): number {
  const beside = side < 0 ? $at.nodeBefore : $at.nodeAfter;
  if (!count || !beside || beside.isLeaf) return $at.pos;
  return enterBlocks($at.doc.resolve($at.pos + side), side, count - 1);
}

/** Removes the text, and restores the passage that it replaced. Returns the range of the passage. */
export function restoreOriginal(tr: Transform, text: PendingText): DocumentRange | undefined {
  const place = placeOf(tr.doc, text);
  if (!place) return undefined;
  const { from, to } = place;
  const own = ownContent(tr.doc.slice(from, to).content, text.callId);
  const nextStep = tr.steps.length;
  // The writer may have changed the blocks around the text, so that the original fits in another way only.
  if (tr.maybeStep(new ReplaceStep(from, to, text.original)).failed) tr.replace(from, to, text.original);
  const $end = tr.doc.resolve(tr.mapping.slice(nextStep).map(to));
  const isBehindBlock = $end.parent.isTextblock && !own.firstChild?.isInline;
  if (own.size) tr.insert(isBehindBlock ? $end.after() : $end.pos, own);
  const start = Math.min(enterBlocks(tr.doc.resolve(from), 1), $end.pos);
  return { from: start, to: Math.max(enterBlocks($end, -1), start) };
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
  for (let index = end - 1; index >= start; index--) {
    const step = tr.steps[index]!.invert(tr.docs[index]!).map(tr.mapping.slice(index + 1));
    const { doc } = tr;
    if (!step || tr.maybeStep(step).failed) continue;
    const at = firstSteps.indexOf(index);
    if (at >= 0 && step instanceof ReplaceStep)
      changed[at] = { ...texts[at]!, original: doc.slice(step.from, step.to) };
  }
  return changed;
}
