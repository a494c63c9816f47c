import { Fragment, type Node, type ResolvedPos, type Schema, Slice } from '@tiptap/pm/model';
import { Selection, type Transaction } from '@tiptap/pm/state';
import { type Mappable, Mapping, ReplaceStep, type Step, Transform } from '@tiptap/pm/transform';
import { addMarkToNodes, type DocumentNode } from '#shared/documents/index';
import { isSameValue } from '#shared/same-value';
import { changesBetween } from '#shared/sequence-diff';
import { difference, replacePassage } from './replaced-passage';
import { changedRanges, type DocumentRange } from './transactions';

/**
 * A text that a model has written into a document, as long as its frame is open. Only the marks on its words tell where it
 * is, because an undo can bring them back.
 */
export interface PendingText {
  callId: string;
  /** Set when it is the writer's, apart from its rest. They can still discard all of it. */
  isAccepted?: boolean;
  /** The step that removes the rest: the words that the model has added since the text was accepted. */
  rest?: ReplaceStep;
  /** Whether it was put into a hidden section, because the writer had hidden a part of the replaced content. */
  isBegunHidden: boolean;
  /** Set until the model has ended. */
  isGrowing: boolean;
  /** The content that stood in its place, and returns when it is discarded. */
  original: Slice;
  /** The ways from its first word to the start of that place, and from its last word to the end. */
  ways: { toStart: Way; toEnd: Way };
  /** The text as the model has written it, without the writer's changes, in a document of its own. */
  written: Node;
  /** The last document in which the writer had not changed the text. */
  unchanged: Node;
  /** The version that it has replaced. That one returns with it, until this one is whole or the writer's. */
  earlier?: EarlierVersion;
}

interface EarlierVersion {
  text: PendingText;
  /** The place without any version, and the step that puts this one there. */
  place: DocumentRange;
  isBetweenBlocks: boolean;
  step: ReplaceStep;
}

/**
 * The way leaves some blocks and then enters those beside it, except for the innermost ones. These are counted, because the
 * writer may put a section around all of them. Three texts of a model, and the ways from their words:
 *
 *     p("One ", text, " three.")              leave and enter nothing
 *     p("One "), heading(text), p(" three.")  leave the heading, and enter the halves of the paragraph beside it
 *     p("One."), p(text), p("Two.")           leave its paragraph, and enter nothing
 */
type Way = { left: number; notEntered: number };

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

const isOfCall = (node: Node, callId: string) =>
  node.marks.some(({ type, attrs }) => type.name === 'aiInteraction' && attrs.callId === callId);

/** A range that the text of a call covers, with its words and their block. */
interface Piece extends DocumentRange {
  text: string;
  block: Node;
}

/** The pieces found so far. Each change of a long text is followed by many questions about the same document. */
const foundPieces = new WeakMap<Node, Map<string, Piece[]>>();

/** The ranges that the text of a call covers now. */
export function piecesOf(doc: Node, callId: string): readonly Piece[] {
  const found = foundPieces.get(doc) ?? new Map<string, Piece[]>();
  const pieces = found.get(callId) ?? findPieces(doc, callId);
  foundPieces.set(doc, found.set(callId, pieces));
  return pieces;
}

function findPieces(doc: Node, callId: string): Piece[] {
  const pieces: Piece[] = [];
  doc.descendants((node, position, block) => {
    if (!node.isText) return !node.isInline;
    if (!isOfCall(node, callId)) return;
    const to = position + node.nodeSize;
    const last = pieces.at(-1);
    if (last?.to === position) Object.assign(last, { to, text: last.text + node.text });
    else pieces.push({ from: position, to, text: node.text!, block: block! });
  });
  return pieces;
}

/** The range from the first word of a text to its last. */
export function wordsOf(doc: Node, callId: string): DocumentRange | undefined {
  const pieces = piecesOf(doc, callId);
  return pieces[0] && { from: pieces[0].from, to: pieces.at(-1)!.to };
}

/** Moves the rest of a text with the words around it. */
export function mapRest(text: PendingText, mapping: Mappable): PendingText {
  const rest = text.rest?.map(mapping) as ReplaceStep | null | undefined;
  return text.rest ? { ...text, rest: rest && rest.from < rest.to ? rest : undefined } : text;
}

/** Whether any words of a text wait for the writer's decision. */
export const isWaiting = ({ isAccepted, rest }: PendingText): boolean => !isAccepted || rest !== undefined;

/** Whether the writer goes on in the text itself when they type at its end, and not behind what the model is writing. */
export const isContinuedByWriter = ({ isAccepted, isGrowing, rest }: PendingText): boolean =>
  isAccepted === true && isGrowing && !rest;

/** Whether a change of the writer concerns words that wait for their decision. */
export function changesWaiting({ before, doc, mapping }: Transaction, text: PendingText): boolean {
  const { callId, isAccepted, rest } = text;
  if (!isAccepted) return isChanged(doc, { callId, unchanged: before });
  const moved = mapRest(text, mapping).rest;
  const contentOf = (node: Node, { from, to }: DocumentRange) => node.slice(from, to).content;
  return rest !== undefined && !(moved && areAlike(contentOf(before, rest), contentOf(doc, moved)));
}

const lettersIn = ({ content }: Slice): string => content.textBetween(0, content.size);

/** Whether the text replaces words of the writer. */
const isRewriting = ({ original }: PendingText): boolean => lettersIn(original) !== '';

type IsKept = (text: PendingText) => boolean;

/** Whether a text is saved. New text is saved before it is accepted, but not in place of an earlier version. */
export const isSaved: IsKept = (text) => text.isAccepted || (!isRewriting(text) && !text.earlier);

/** A text and the versions before it that can return. */
export const versionsOf = (text: PendingText): PendingText[] => [
  text,
  ...(text.earlier ? versionsOf(text.earlier.text) : []),
];

/**
 * Whether the writer has changed the text: its words, their format, or the blocks that they stand in. The words beside it do
 * not count, nor does a section around all of it, which the replaced passage would be in too.
 */
export const isChanged = (
  doc: Node,
  { callId, unchanged }: Pick<PendingText, 'callId' | 'unchanged'>,
): boolean => doc !== unchanged && !areAlike(blocksOf(doc, callId), blocksOf(unchanged, callId));

/** The blocks of a text, cut off at its first and its last word. */
function blocksOf(doc: Node, callId: string): Fragment {
  const words = wordsOf(doc, callId);
  let { content } = words ? doc.cut(words.from, words.to) : doc.type.create();
  while (content.childCount === 1 && isSection(content.firstChild!)) content = content.firstChild!.content;
  return content;
}

/** Compares blocks without their ids, and without whether they are folded. Most of them are the same objects. */
const areAlike = (some: Fragment, others: Fragment): boolean =>
  some === others ||
  (some.childCount === others.childCount &&
    some.content.every((node, index) => isAlike(node, others.child(index))));

function isAlike(one: Node, other: Node): boolean {
  if (one === other || one.isText) return one.eq(other);
  const settingsOf = ({ attrs: { id, collapsed, ...settings } }: Node) => settings;
  return (
    one.type === other.type &&
    isSameValue(settingsOf(one), settingsOf(other)) &&
    areAlike(one.content, other.content)
  );
}

const isSection = ({ type }: Node) => type.name === 'collapsible';

/** The sections hidden from models that hold a range or a part of it, in the order of their ends. */
function hidingSections(doc: Node, { from, to }: DocumentRange) {
  const sections: { section: Node; end: number; holdsAll: boolean }[] = [];
  doc.nodesBetween(from, to, (node, position) => {
    const end = position + node.nodeSize;
    if (node.attrs.hideFromAi) sections.push({ section: node, end, holdsAll: position < from && to < end });
  });
  return sections.sort((one, other) => one.end - other.end);
}

/** The section in which the writer has hidden a text or a part of it since the model has put it there. */
function findHiding(doc: Node, text: PendingText) {
  const isAsBegun = text.isBegunHidden && isHidden(doc, wordsOf(doc, text.callId)!);
  return isAsBegun ? undefined : hidingSections(doc, placeOf(doc, text)!).at(-1);
}

function isHidden(doc: Node, { from, to }: DocumentRange): boolean {
  let hasVisibleWords = false;
  doc.nodesBetween(from, to, (node) => {
    hasVisibleWords ||= node.isText;
    return !node.attrs.hideFromAi;
  });
  return !hasVisibleWords;
}

/** Puts blocks into a section with the settings of another one. */
const intoSection = ({ type, attrs }: Node, blocks: Node): Node =>
  blocks.copy(Fragment.from(type.create({ ...attrs, id: null }, blocks.content)));

/** Inserts the first words of a text. If the writer has hidden a part of the passage meanwhile, the text is hidden too. */
export function beginText(tr: Transform, passage: DocumentRange, callId: string, written: Node): PendingText {
  const hiding = hidingSections(tr.doc, passage).find(({ holdsAll }) => !holdsAll);
  const blocks = hiding ? intoSection(hiding.section, written) : written;
  const step = replacePassage(tr.doc, passage, [blocks], callId);
  const { from, to, slice } = step;
  const original = tr.doc.slice(from, to);
  tr.step(step);
  const ways = waysIn(tr.doc, callId, { from, to: from + slice.size });
  const isBegunHidden = hiding !== undefined;
  return { callId, written, original, ways, unchanged: tr.doc, isBegunHidden, isGrowing: true };
}

/** Shows a longer version of a text. */
export function continueText(tr: Transform, text: PendingText, written: Node): PendingText {
  const { doc } = tr;
  const { callId } = text;
  const place = placeOf(doc, text);
  if (!place || text.written.eq(written)) return text;
  if (text.isAccepted || isChanged(doc, text)) {
    const step = continueChangedText(doc, text, written);
    if (!step) return text;
    const accepted = text.isAccepted && withoutWaiting(doc, [text]);
    tr.step(step);
    // The step can end behind the blocks that the place ends in. The original content then does so too.
    const end = Math.max(place.to, step.to);
    const closed = doc.resolve(place.to).depth - doc.resolve(end).depth;
    const { content, openStart, openEnd } = text.original;
    const original = new Slice(content, openStart, Math.max(openEnd - closed, 0));
    const to = end + tr.doc.content.size - doc.content.size;
    const ways = waysIn(tr.doc, callId, { from: place.from, to });
    const rest = accepted ? difference(tr.doc, accepted, doc.content.size - end) : undefined;
    return { ...text, original, written, ways, rest };
  }
  // The text is put in place anew, but the document only changes from the first difference on.
  const next = new Transform(doc);
  const begun = beginText(next, restoreOriginal(next, text)!, callId, written);
  tr.step(difference(doc, next.doc, sizeBehindChanges(next)));
  return { ...begun, unchanged: tr.doc, earlier: text.earlier };
}

const sizeBehindChanges = (tr: Transform) => tr.doc.content.size - changedRanges(tr).at(-1)!.to;

/** Puts the first words of a new version in the place of a text. */
export function replaceText(tr: Transform, text: PendingText, callId: string, written: Node): PendingText {
  const without = new Transform(tr.doc);
  const passage = removeWhole(without, text)!;
  const end = without.doc.content.findDiffEnd(tr.doc.content)!.a;
  const step = difference(without.doc, tr.doc, without.doc.content.size - end);
  for (const each of without.steps) tr.step(each);
  const begun = beginText(tr, passage, callId, written);
  const place = restoreOriginal(new Transform(tr.doc), begun)!;
  const isBetweenBlocks = !without.doc.resolve(place.from).parent.isTextblock;
  return { ...begun, earlier: { text, place, isBetweenBlocks, step } };
}

/**
 * Removes a text. Returns the version before it, which is there again as the writer has left it, and the passage that both
 * have replaced.
 */
export function takeBack(tr: Transform, text: PendingText) {
  const { earlier } = text;
  const passage = restoreOriginal(tr, text);
  if (!passage || !earlier) return { passage };
  const { place, isBetweenBlocks, step } = earlier;
  let { from, to } = passage;
  const $from = tr.doc.resolve(from);
  // A line of new text in which the writer has typed is theirs. The version before it stands beside that line.
  if (isBetweenBlocks && $from.parent.isTextblock)
    from = to = $from.parentOffset ? $from.after() : $from.before();
  // The writer may have typed before the place or behind it.
  replaceIn(tr, step.from + from - place.from, step.to + to - place.to, step.slice);
  return { passage, earlier: earlier.text };
}

/** Removes a text with the blocks that would stay empty. Returns the range of the passage that it has replaced. */
export function removeWhole(tr: Transform, text: PendingText): DocumentRange | undefined {
  removeEmptied(tr, text.callId);
  const passage = restoreOriginal(tr, text);
  if (!passage || text.original.size) return passage;
  const nextStep = tr.steps.length;
  removeEmptySection(tr, passage.from);
  const from = tr.mapping.slice(nextStep).map(passage.from);
  return { from, to: from };
}

/** Removes the paragraphs of a text that the writer has emptied. If no word is left, they may be writing there instead. */
function removeEmptied(tr: Transform, callId: string) {
  if (piecesOf(tr.doc, callId).length)
    tr.doc.descendants((node, position) => {
      const isEmptied =
        node.isTextblock && !node.childCount && String(node.attrs.id).startsWith(`${callId}-`);
      const from = tr.mapping.map(position);
      if (isEmptied) tr.deleteRange(from, from + node.nodeSize);
    });
}

/** Removes a section that the writer has put around all of a new text, unless they have named it or written in it. */
function removeEmptySection(tr: Transform, position: number) {
  const $place = tr.doc.resolve(position);
  const section = $place.depth > 1 ? $place.node(-1) : undefined;
  const empty = section?.type.name === 'collapsible' && section.type.createAndFill()!;
  if (empty && section.attrs.title === empty.attrs.title && section.content.size === empty.content.size)
    tr.delete($place.before(-1), $place.after(-1));
}

/** Puts content into a place, which the writer may have changed so that it fits there in another way only. */
function replaceIn(tr: Transform, from: number, to: number, content: Slice) {
  if (tr.maybeStep(new ReplaceStep(from, to, content)).failed) tr.replace(from, to, content);
}

/** Adds the new words of a text behind those that the writer has changed. */
function continueChangedText(doc: Node, { callId, written: old }: PendingText, written: Node) {
  const { to } = wordsOf(doc, callId)!;
  const [oldEnd, newEnd] = [Selection.atEnd(old).to, Selection.atEnd(written).to];
  // The last letters may mean something else now, such as a list. They are replaced if the writer has not changed them.
  const changedFrom = Selection.near(old.resolve(old.content.findDiffStart(written.content)!)).from;
  // A sign such as "1." stays until the list item that it begins has words.
  if (newEnd < changedFrom) return null;
  const outdated = oldEnd - changedFrom;
  const lastLetters = (node: Node, end: number) => node.textBetween(end - outdated, end, '\n');
  const oldLetters = lastLetters(old, oldEnd);
  const from = lastLetters(doc, to) === oldLetters ? to - outdated : to;
  const $changed = written.resolve(changedFrom);
  const $next = from < to ? $changed : skipLetters($changed, oldLetters);
  // The rest of a line stays in the writer's paragraph, whatever blocks are around it.
  const isInLine = $next.parent.isTextblock;
  if (isInLine && $next.end() === newEnd) return new ReplaceStep(from, to, written.slice($next.pos, newEnd));
  const versions = [written.cut($next.pos), ...(isInLine ? [takeLineOut($next)] : [])];
  return replacePassage(doc, { from, to }, versions, callId, false);
}

/** Skips old letters in a new version of their line, which may lack signs such as "**". */
function skipLetters($at: ResolvedPos, letters: string): ResolvedPos {
  const { $from } = Selection.near($at);
  const line = $from.doc.textBetween($from.pos, $from.end(), '', '\n');
  let count = 0;
  for (const letter of letters.split('')) if (letter === line[count]) count++;
  return $from.doc.resolve($from.pos + count);
}

/** The text from a position on, in valid blocks. The rest of its line is taken out of the blocks around it. */
function takeLineOut({ doc, pos }: ResolvedPos): Node {
  const line = doc.copy(Fragment.from(doc.type.schema.nodes.paragraph!.create()));
  return new Transform(line).replace(1, 1, doc.slice(pos)).doc;
}

function waysIn(doc: Node, callId: string, place: DocumentRange): PendingText['ways'] {
  const words = wordsOf(doc, callId)!;
  const wayBetween = (word: number, end: number, side: -1 | 1): Way => {
    const [$word, $end] = [doc.resolve(word), doc.resolve(end)];
    const depth = $word.sharedDepth(end);
    const notEntered = $end.depth > depth ? Math.abs(enterBlocks($end, side) - end) : Infinity;
    return { left: $word.depth - depth, notEntered };
  };
  return { toStart: wayBetween(words.from, place.from, -1), toEnd: wayBetween(words.to, place.to, 1) };
}

/** The place to which the original content returns. */
function placeOf(doc: Node, { callId, ways }: PendingText): DocumentRange | undefined {
  const words = wordsOf(doc, callId);
  const follow = (position: number, side: -1 | 1, { left, notEntered }: Way): number => {
    const $at = doc.resolve(position);
    const [start, end] = side < 0 ? [$at.start(), position] : [position, $at.end()];
    // A block with other words is the writer's, who may also have taken the text out of blocks.
    if (!left || !$at.depth || doc.textBetween(start, end, '', '-'))
      return enterBlocks($at, side, notEntered);
    return follow(side < 0 ? $at.before() : $at.after(), side, { left: left - 1, notEntered });
  };
  return words && { from: follow(words.from, -1, ways.toStart), to: follow(words.to, 1, ways.toEnd) };
}

/** Moves a position into the blocks beside it, except for the innermost ones. */
function enterBlocks($at: ResolvedPos, side: -1 | 1, notEntered = 0): number {
  let count = 0;
  let block = side < 0 ? $at.nodeBefore : $at.nodeAfter;
  for (; block && !block.isLeaf; count++) block = side < 0 ? block.lastChild : block.firstChild;
  return $at.pos + side * Math.max(count - notEntered, 0);
}

/**
 * Removes the text, and restores the passage that it replaced. If the writer has hidden a part of the text, the passage is
 * hidden, because nobody knows which of its words say the same. Returns the range of the passage.
 */
export function restoreOriginal(tr: Transform, text: PendingText): DocumentRange | undefined {
  const place = placeOf(tr.doc, text);
  if (!place) return undefined;
  const { from, to } = place;
  const hiding = findHiding(tr.doc, text);
  const own = ownContent(tr.doc.slice(from, to).content, text.callId);
  const original = withPresentSettings(text.original, tr.doc.resolve(to));
  const nextStep = tr.steps.length;
  replaceIn(tr, from, to, original);
  const $end = tr.doc.resolve(tr.mapping.slice(nextStep).map(to));
  const isBehindBlock = $end.parent.isTextblock && !own.firstChild?.isInline;
  if (own.size) tr.insert(isBehindBlock ? $end.after() : $end.pos, own);
  const start = Math.min(enterBlocks(tr.doc.resolve(from), 1), $end.pos);
  const passage = { from: start, to: Math.max(enterBlocks($end, -1), start) };
  if (!hiding) return passage;
  // The section may also hold words of the writer behind the text, which stay hidden too.
  const hidden = { from, to: Math.max($end.pos, tr.mapping.slice(nextStep).map(hiding.end, -1)) };
  if (isHidden(tr.doc, hidden)) return passage;
  hide(tr, hidden, hiding.section);
  return { from: passage.from + 1, to: passage.to + 1 };
}

/** Wraps the blocks of a range in a section with the settings of another one. */
function hide(tr: Transform, { from, to }: DocumentRange, { type, attrs }: Node) {
  const canHold = (node: Node) => node.type.contentMatch.matchType(type) !== null;
  const blocks = tr.doc.resolve(from).blockRange(tr.doc.resolve(to), canHold)!;
  tr.wrap(blocks, [{ type, attrs: { ...attrs, id: null } }]);
}

/** The blocks that go on behind a passage keep their present settings: the writer may have hidden such a section. */
function withPresentSettings({ content, openStart, openEnd }: Slice, $end: ResolvedPos): Slice {
  const update = (blocks: Fragment, depth: number): Fragment => {
    const last = blocks.lastChild;
    if (!last || depth > $end.depth) return blocks;
    // The writer may have taken the text out of such blocks.
    const { type, attrs } = depth > 0 ? $end.node(depth) : last;
    const settings = type === last.type ? { ...attrs, id: last.attrs.id } : last.attrs;
    const updated = last.type.create(settings, update(last.content, depth + 1));
    return blocks.replaceChild(blocks.childCount - 1, updated);
  };
  return new Slice(update(content, $end.depth - openEnd + 1), openStart, openEnd);
}

/** Makes the words that the writer has typed in a text their own, so that they stay when it is removed. */
export function releaseTypedWords(tr: Transform, { callId, written }: PendingText) {
  const wordsIn = (doc: Node) =>
    piecesOf(doc, callId).flatMap((piece) =>
      [...piece.text.matchAll(/[\p{L}\p{N}]+|\s+|./gu)].map(({ 0: word, index }) => ({
        word,
        from: piece.from + index,
      })),
    );
  const present = wordsIn(tr.doc);
  const [old, now] = [wordsIn(written), present].map((words) => words.map(({ word }) => word));
  for (const { newFrom, newTo } of changesBetween(old!, now!))
    for (const { word, from } of present.slice(newFrom, newTo))
      tr.removeMark(from, from + word.length, tr.doc.type.schema.marks.aiInteraction);
}

/** The writer's own additions to a text: words, and dividing lines. */
function ownContent(content: Fragment, callId: string): Fragment {
  const own = content.content.flatMap((node) => {
    if (node.isInline) return isOfCall(node, callId) ? [] : node;
    const inner = ownContent(node.content, callId);
    return node.isLeaf ? node : inner.size ? node.type.createAndFill(node.attrs, inner)! : [];
  });
  return own.some((node) => node.isText || !node.isInline) ? Fragment.from(own) : Fragment.empty;
}

/**
 * Removes what waits for the writer's decision. `earlier` are the steps since the document that the text is in. `isKept` tells
 * which of the versions before it may take its place.
 */
function removeWaiting(tr: Transform, text: PendingText, earlier: Mapping, isKept: IsKept) {
  if (text.isAccepted) {
    const { rest } = mapRest(text, earlier);
    if (rest) tr.maybeStep(rest);
    return;
  }
  let shown = takeBack(tr, text).earlier;
  while (shown && !isKept(shown)) shown = takeBack(tr, shown).earlier;
}

/** Returns the document without what waits for the writer's decision. */
export function withoutWaiting(
  doc: Node,
  texts: readonly PendingText[],
  isKept: IsKept = ({ isAccepted }) => isAccepted === true,
): Node {
  const tr = new Transform(doc);
  for (const text of texts) removeWaiting(tr, text, tr.mapping, isKept);
  return tr.doc;
}

/**
 * Finds the place to which a change has moved a passage. Returns undefined if it is gone, or is no longer one passage because the change
 * has put other words between its own.
 */
export function followPassage(
  before: Node,
  passage: DocumentRange,
  mapping: Mapping,
  doc: Node,
): DocumentRange | undefined {
  let parts = [passage];
  /** The parts within what each step has removed. If another step brings it back, they return with it. */
  const removed = new Map<number | undefined, DocumentRange[]>();
  for (let index = mapping.from; index < mapping.to; index++) {
    const map = mapping.maps[index]!;
    const returned = removed.get(mapping.getMirror(index));
    map.forEach((from, to, _, newTo) => {
      removed.set(index, cut(parts, from, to, -from));
      if (returned)
        parts = [
          ...cut(parts, 0, from),
          ...cut(returned, 0, Infinity, from),
          ...cut(parts, to, Infinity, newTo - to),
        ];
    });
    if (!returned)
      parts = parts
        .map(({ from, to }) => ({ from: map.map(from, 1), to: map.map(to, -1) }))
        .filter(({ from, to }) => from < to);
  }
  const hasWords = (from: number, to: number) => doc.textBetween(from, to, '', '-').trim() !== '';
  // A part may hold no more than the edge between two paragraphs, which can be anywhere now.
  const filled = parts.filter(({ from, to }) => hasWords(from, to));
  if (filled.length) parts = filled;
  const isTorn = parts.some(({ from }, at) => at > 0 && hasWords(parts[at - 1]!.to, from));
  if (!parts.length || isTorn) return undefined;
  const [from, to] = [parts[0]!.from, skipSpace(before, passage.to, doc, parts.at(-1)!.to)];
  // Words begin and end within paragraphs, even if these have changed places.
  const isInLine = (position: number) => before.resolve(position).parent.isTextblock;
  return {
    from: isInLine(passage.from) ? enterBlocks(doc.resolve(from), 1) : from,
    to: isInLine(passage.to) ? enterBlocks(doc.resolve(to), -1) : to,
  };
}

/** Cuts ranges off at the ends of another one, and moves them by a distance. */
const cut = (ranges: DocumentRange[], start: number, end: number, distance = 0): DocumentRange[] =>
  ranges
    .map(({ from, to }) => ({ from: Math.max(from, start) + distance, to: Math.min(to, end) + distance }))
    .filter(({ from, to }) => from < to);

/** A place behind a word that others have removed is now behind the word before it, and not behind the space between them. */
export function skipSpace(before: Node, position: number, doc: Node, newPosition: number): number {
  const [letter, newLetter] = [
    before.textBetween(position - 1, position),
    doc.textBetween(newPosition - 1, newPosition),
  ];
  return letter.trim() && newLetter === ' ' ? newPosition - 1 : newPosition;
}

/** Moves a step with the passage that it replaces. */
function followStep(step: Step, before: Node, mapping: Mapping, doc: Node): Step | null {
  if (!(step instanceof ReplaceStep) || step.from === step.to) return step.map(mapping);
  const passage = followPassage(before, step, mapping, doc);
  return passage ? new ReplaceStep(passage.from, passage.to, step.slice) : null;
}

/**
 * Takes what waits for the writer's decision out of a document, changes it, and puts it back. Returns the texts with their new
 * original content, which the change may concern too. `isObsolete` tells whether a text is left out after the change.
 */
export function changeAround(
  tr: Transform,
  texts: PendingText[],
  change: () => void,
  isObsolete: (text: PendingText, hasChanged: boolean) => boolean = () => false,
) {
  const start = tr.steps.length;
  const textOfStep = new Map<number, PendingText>();
  for (const text of texts) {
    textOfStep.set(tr.steps.length, text);
    removeWaiting(tr, text, tr.mapping.slice(start), isSaved);
  }
  const end = tr.steps.length;
  change();
  const changed = new Map<PendingText, PendingText>();
  // It knows which steps put back what others have removed, so that places within that content are found again.
  const mapping = new Mapping();
  mapping.appendMapping(tr.mapping);
  for (let index = end - 1; index >= start; index--) {
    const inverse = tr.steps[index]!.invert(tr.docs[index]!);
    const step = followStep(inverse, tr.docs[index + 1] ?? tr.doc, mapping.slice(index + 1), tr.doc);
    const text = textOfStep.get(index);
    const isReplaced = !text?.isAccepted && step instanceof ReplaceStep;
    const original = isReplaced ? tr.doc.slice(step.from, step.to) : undefined;
    const hasChanged = Boolean(text && original && lettersIn(original) !== lettersIn(text.original));
    if (!step || (text && isObsolete(text, hasChanged)) || tr.maybeStep(step).failed) continue;
    mapping.appendMap(step.getMap(), index);
    if (text && original) changed.set(text, { ...text, original });
  }
  return changed;
}
