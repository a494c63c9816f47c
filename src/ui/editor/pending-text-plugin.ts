import type { Editor } from '@tiptap/core';
import { closeHistory, isHistoryTransaction } from '@tiptap/pm/history';
import { Fragment, type Mark, type Node, Slice } from '@tiptap/pm/model';
import { type EditorState, PluginKey, Selection, TextSelection, type Transaction } from '@tiptap/pm/state';
import { Mapping, type Transform } from '@tiptap/pm/transform';
import { Decoration, DecorationSet } from '@tiptap/pm/view';
import type { DocumentNode } from '#shared/documents/index';
import { replaceChangedParts } from '#shared/documents/replace-changed-parts';
import {
  beginText,
  changeAround,
  continueText,
  holdsModelText,
  isChanged,
  isRewriting,
  type PendingText,
  piecesOf,
  readWritten,
  restoreOriginal,
  withoutPending,
} from './pending-text';
import { pluginExtension } from './plugin-extension';
import { changedRanges, type DocumentRange, markPassiveUiSync, readCaret } from './transactions';

/** A place where a model's text will appear. */
interface AwaitedText {
  callId: string;
  place: DocumentRange;
  /** The label shown until the text arrives. Without one, the passage is marked as waiting to be rewritten. */
  label?: string;
}

/**
 * The pending texts of models in one editor. The writer has not accepted them yet, so revisions and undo only know
 * the text around them.
 */
interface PendingState {
  waiting: readonly AwaitedText[];
  texts: readonly PendingText[];
  /**
   * The accepted parts of a rewriting that arrives in parts. They stay marked until the last one, because all parts
   * together are one undo step.
   */
  parts: readonly PendingText[];
}

const noPendingTexts: PendingState = { waiting: [], texts: [], parts: [] };
const pendingTexts = new PluginKey<PendingState>('pendingTexts');
/** The meta value for pending texts around which another author has changed the document. */
const changedAround = 'pendingTextsChangedAround';
const pendingIn = (state: EditorState): PendingState => pendingTexts.getState(state) ?? noPendingTexts;

const isOfModel = ({ type }: Mark) => type.name === 'aiInteraction';

export const PendingTexts = pluginExtension<PendingState>('pendingTexts', () => ({
  key: pendingTexts,
  state: {
    init: () => noPendingTexts,
    apply(tr, pending) {
      const change: Partial<PendingState> | undefined = tr.getMeta(pendingTexts) ?? tr.getMeta(changedAround);
      const next = { ...pending, ...change };
      if (!tr.docChanged || !next.waiting.length) return change ? next : pending;
      return { ...next, waiting: next.waiting.flatMap((each) => mapPlace(each, tr)) };
    },
  },
  appendTransaction: (transactions, _, state) => markTypedText(transactions, state),
  props: {
    decorations(state) {
      const { waiting } = pendingIn(state);
      return waiting.length
        ? DecorationSet.create(
            state.doc,
            waiting.map((each) => decorationFor(each, state.doc)),
          )
        : null;
    },
    transformPasted: (slice, view) => (view.dragging?.move ? slice : asOwnWords(slice)),
  },
}));

/**
 * Moves a waiting place with the text. A deleted passage removes it. A place for new text stays behind the text before
 * it.
 */
function mapPlace(awaited: AwaitedText, { mapping }: Transaction): AwaitedText | [] {
  const { from, to } = awaited.place;
  const isPassage = from < to;
  const place = { from: mapping.map(from, isPassage ? 1 : -1), to: mapping.map(to, -1) };
  return isPassage && place.from >= place.to ? [] : { ...awaited, place };
}

const flags = (callId: string, attributes: object) => ({
  'data-ai-call': callId,
  'data-is-pending': 'true',
  ...attributes,
});

function decorationFor({ callId, place: { from, to }, label }: AwaitedText, doc: Node): Decoration {
  if (label === undefined) return Decoration.inline(from, to, flags(callId, { 'data-is-queued': 'true' }));
  const attributes = flags(callId, { 'data-is-processing': 'true', 'data-processing-label': label });
  const isWithinText = doc.resolve(from).parent.isTextblock;
  const toDom = () => {
    const span = document.createElement('span');
    for (const [name, value] of Object.entries(attributes)) span.setAttribute(name, value);
    if (isWithinText) return span;
    const line = document.createElement('p');
    line.append(span);
    return line;
  };
  return Decoration.widget(from, toDom, { key: callId, side: -1, ignoreSelection: true });
}

/**
 * Marks what the writer types between the words of a model's text as part of it. Words that an undo brings back after
 * the text was accepted or rejected lose their mark.
 */
function markTypedText(transactions: readonly Transaction[], state: EditorState): Transaction | null {
  const known = [...pendingIn(state).texts, ...pendingIn(state).parts];
  const { tr, doc } = state;
  if (transactions.some((each) => each.docChanged && isHistoryTransaction(each))) removeStrayMarks(tr, known);
  for (const typed of known.length ? typedRanges(transactions, doc) : [])
    for (const { callId } of known) {
      const mark = markAround(doc, typed, callId);
      if (mark) tr.addMark(typed.from, typed.to, mark);
    }
  return tr.docChanged ? tr : null;
}

/** The mark of the model's words before and after a range, also across the border of two paragraphs. */
function markAround(doc: Node, { from, to }: DocumentRange, callId: string): Mark | undefined {
  const pieces = piecesOf(doc, callId);
  const before = pieces.findLast((piece) => piece.to <= from);
  const next = pieces.find((piece) => piece.from >= to);
  const isBetween = before && next && !doc.textBetween(before.to, from) && !doc.textBetween(to, next.from);
  return isBetween ? doc.nodeAt(next.from)!.marks.find(isOfModel) : undefined;
}

/**
 * The ranges of typed words. Pasted text is left out, as it belongs to the writer, and so are changes of blocks, which do
 * not change who has written the words.
 */
function typedRanges(transactions: readonly Transaction[], doc: Node): DocumentRange[] {
  const isTyped = (tr: Transaction) =>
    !isByModel(tr) && !isHistoryTransaction(tr) && !['paste', 'drop'].includes(tr.getMeta('uiEvent'));
  if (!transactions.every(isTyped)) return [];
  const mapping = new Mapping(transactions.flatMap((tr) => tr.mapping.maps));
  return changedRanges({ mapping, doc }).filter(({ from, to }) => {
    const $from = doc.resolve(from);
    return $from.parent.isTextblock && $from.sameParent(doc.resolve(to));
  });
}

/** Removes the marks of texts that are no longer pending. */
function removeStrayMarks(tr: Transform, texts: readonly PendingText[]) {
  tr.doc.descendants((node, position) => {
    const strayMark = node.marks.find(
      (mark) => isOfModel(mark) && !texts.some(({ callId }) => callId === mark.attrs.callId),
    );
    if (strayMark) tr.removeMark(position, position + node.nodeSize, strayMark);
  });
}

/** Removes the marks of all texts but the given ones. Blocks without other marks stay the same objects. */
function withMarksOf(texts: readonly PendingText[], node: Node): Node {
  const isKept = (mark: Mark) => !isOfModel(mark) || texts.some(({ callId }) => callId === mark.attrs.callId);
  if (node.isInline) return node.mark(node.marks.filter(isKept));
  return holdsModelText(node)
    ? node.copy(Fragment.from(node.children.map((child) => withMarksOf(texts, child))))
    : node;
}

const withoutMarks = (node: Node): Node => withMarksOf([], node);

/** Removes the marks from copied text: a copy belongs to the writer. */
export const asOwnWords = ({ content, openStart, openEnd }: Slice): Slice =>
  new Slice(Fragment.from(content.content.map(withoutMarks)), openStart, openEnd);

/** Marks a transaction as a model's, so that it is no undo step and redraws no toolbar. */
const asModelChange = (tr: Transaction, pending: Partial<PendingState>) =>
  markPassiveUiSync(tr.setMeta(pendingTexts, pending)).setMeta('addToHistory', false);

function withoutCall({ waiting, texts }: PendingState, callId: string) {
  const isOther = (each: { callId: string }) => each.callId !== callId;
  return { waiting: waiting.filter(isOther), texts: texts.filter(isOther) };
}

/** Shows the place where a text will appear. */
export function awaitText({ state, view }: Editor, waiting: AwaitedText) {
  view.dispatch(asModelChange(state.tr, { waiting: [...pendingIn(state).waiting, waiting] }));
}

/**
 * Shows the text that a model has written so far. Returns false if the writer has deleted its place. `isSaved` reports
 * the change to the host, which saves it.
 */
export function showText({ view }: Editor, callId: string, blocks: DocumentNode[], isSaved = false): boolean {
  readCaret(view);
  const { state } = view;
  const { waiting, texts } = pendingIn(state);
  const { tr } = state;
  const existing = texts.find((text) => text.callId === callId);
  const place = waiting.find((each) => each.callId === callId)?.place;
  if (existing ? !piecesOf(state.doc, callId).length : !place) return false;
  const written = readWritten(state.schema, callId, blocks);
  if (!written) return true;
  const text = existing ? continueText(tr, existing, written) : beginText(tr, place!, callId, written);
  const others = withoutCall(pendingIn(state), callId);
  const pending = { ...others, texts: [...others.texts, text] };
  keepCaret(tr, state);
  view.dispatch(asModelChange(tr, pending).setMeta('preventUpdate', !isSaved));
  return true;
}

/** Marks a text as complete and reports it to the host, which saves it. */
export function endText(editor: Editor, callId: string) {
  const { state, view } = editor;
  const texts = pendingIn(state).texts.map((text) =>
    text.callId === callId ? { ...text, isComplete: true } : text,
  );
  const transaction = asModelChange(state.tr, { texts });
  view.dispatch(transaction);
  editor.emit('update', { editor, transaction, appendedTransactions: [] });
}

/** Whether a text, or the place that waits for it, still exists. */
export function placeIsKept(state: EditorState, callId: string): boolean {
  const isAwaited = pendingIn(state).waiting.some((each) => each.callId === callId);
  return isAwaited || piecesOf(state.doc, callId).length > 0;
}

export const isByModel = (transaction: Transaction): boolean => Boolean(transaction.getMeta(pendingTexts));

/** The present words of a model's text, including the writer's changes. */
export function pendingWords({ doc }: EditorState, callId: string): string {
  const pieces = piecesOf(doc, callId);
  return pieces
    .map(({ from, to }, index) => {
      const isSameBlock = index > 0 && doc.resolve(pieces[index - 1]!.to).sameParent(doc.resolve(from));
      return (index === 0 ? '' : isSameBlock ? ' ' : '\n\n') + doc.textBetween(from, to, '\n\n', '\n');
    })
    .join('');
}

/** Removes a text and its place, and restores the replaced passage. Returns the range of the passage. */
export function removeText({ view }: Editor, callId: string): DocumentRange | undefined {
  readCaret(view);
  const { state } = view;
  const { waiting, texts } = pendingIn(state);
  const { tr } = state;
  const isOf = (each: { callId: string }) => each.callId === callId;
  const text = texts.find(isOf);
  const passage = text ? restoreOriginal(tr, text) : waiting.find(isOf)?.place;
  keepCaret(tr, state);
  view.dispatch(asModelChange(tr, withoutCall(pendingIn(state), callId)));
  return passage;
}

/** Moves a caret whose text was removed to the end of the text before it, not to the start of the next paragraph. */
function keepCaret(tr: Transaction, { selection }: EditorState) {
  const $head = tr.doc.resolve(tr.mapping.map(selection.head));
  if (selection instanceof TextSelection && !$head.parent.inlineContent)
    tr.setSelection(Selection.near($head, -1));
}

/** Accepts a text. Returns the document without it. */
export function acceptText(editor: Editor, callId: string, { isOwnStep = false, isPart = false } = {}): Node {
  const { state, view } = editor;
  const { texts, parts } = pendingIn(state);
  const before = writersDocument(state);
  const { tr } = state;
  const pending = {
    ...withoutCall(pendingIn(state), callId),
    parts: isPart ? [...parts, ...texts.filter((text) => text.callId === callId)] : [],
  };
  removeStrayMarks(tr, [...pending.texts, ...pending.parts]);
  const mark = state.schema.marks.aiInteraction!.create({ callId });
  if (isPart) for (const { from, to } of piecesOf(state.doc, callId)) tr.addMark(from, to, mark);
  if (!isOwnStep) {
    view.dispatch(tr.setMeta(pendingTexts, pending).setMeta('addToHistory', false));
    return before;
  }
  // The undo history has no step for pending text. The text is removed and comes back in a step of its own.
  const newDocument = tr.doc;
  removeText(editor, callId);
  // The meta value makes `isByModel` true. Otherwise this would look as if the writer had changed the text.
  const step = closeHistory(editor.state.tr).setMeta(pendingTexts, {});
  replaceChangedParts(step, newDocument);
  view.dispatch(step.setSelection(Selection.fromJSON(step.doc, state.selection.toJSON())));
  return before;
}

/** The accepted parts of a rewriting, and the document without them; null if there are none. */
export function acceptedParts(state: EditorState): { textBefore: Node; prose: string } | null {
  const { texts, parts } = pendingIn(state);
  const prose = parts.map(({ callId }) => pendingWords(state, callId).trim()).filter(Boolean);
  if (!prose.length) return null;
  return { textBefore: withoutPending(state.doc, [...texts, ...parts]), prose: prose.join('\n\n') };
}

/** Ends a rewriting that arrived in parts. */
export function endRewritingInParts({ view, isDestroyed }: Editor) {
  if (isDestroyed) return;
  readCaret(view);
  const { state } = view;
  const { texts, parts } = pendingIn(state);
  if (!parts.length) return;
  const { tr } = state;
  removeStrayMarks(tr, texts);
  view.dispatch(asModelChange(tr, { parts: [] }));
}

/** The document without pending texts, from which revisions are made. */
export const writersDocument = (state: EditorState): Node =>
  withoutMarks(withoutPending(state.doc, pendingIn(state).texts));

/**
 * The document to be saved. New text of a model is included, and stays marked until the writer has decided. A rewritten
 * passage is saved in its old form until the writer accepts the new one, or edits it after it is complete.
 */
export function storedDocument(state: EditorState): Node {
  const newTexts = pendingIn(state).texts.filter((text) => !isRewriting(text));
  return withMarksOf(newTexts, withoutPending(state.doc, undecidedTexts(state).filter(isRewriting)));
}

/** The texts that the writer may still accept or reject, without complete rewritings that they have edited. */
const undecidedTexts = (state: EditorState) =>
  pendingIn(state).texts.filter(
    (text) => !(isRewriting(text) && text.isComplete && isChanged(state.doc, text)),
  );

/** The document for the next revision, if it differs from the saved one, which then has an edited rewriting. */
export const documentForRevision = (state: EditorState): Node | undefined =>
  undecidedTexts(state).length < pendingIn(state).texts.length ? writersDocument(state) : undefined;

/** Whether the writer has changed a text that still exists. */
export const isEditedByWriter = (state: EditorState, callId: string): boolean =>
  piecesOf(state.doc, callId).length > 0 &&
  pendingIn(state).texts.some((text) => text.callId === callId && isChanged(state.doc, text));

/**
 * Prepares a stored document for a comparison with that of the editor: marks of texts that are not pending here are
 * removed.
 */
export const asShownIn = (state: EditorState, stored: Node): Node =>
  withMarksOf(pendingIn(state).texts, stored);

/** Whether the document has new text of a model, which is stored and may be changed by others while it is pending. */
export const holdsSharedPendingText = (state: EditorState): boolean =>
  pendingIn(state).texts.some((text) => !isRewriting(text));

/**
 * Changes the text on behalf of the program or another author, outside the undo history. Pending texts are taken out
 * before the change and put back afterwards. `read` takes them out of a stored document as well. `isMerge` leaves new
 * text in place, so that changes of its words are merged like all others.
 */
export function externalChange(
  state: EditorState,
  change: (tr: Transform, read: (stored: Node) => Node) => void,
  { isMerge = false } = {},
): Transaction {
  const { tr } = state;
  const undecided = undecidedTexts(state).filter((text) => !isMerge || isRewriting(text));
  removeStrayMarks(tr, pendingIn(state).texts);
  const changed = changeAround(tr, undecided, () =>
    change(tr, (stored) => withoutPending(stored, undecided)),
  );
  const texts = pendingIn(state).texts.map((text) => changed[undecided.indexOf(text)] ?? text);
  keepCaret(tr, state);
  return tr.setMeta(changedAround, { texts }).setMeta('addToHistory', false);
}

/** Accepts text of a model that was still pending when the document was last closed. */
export function acceptOldTexts({ state, view }: Editor) {
  const { tr } = state;
  removeStrayMarks(tr, pendingIn(state).texts);
  if (tr.docChanged) view.dispatch(tr.setMeta('addToHistory', false));
}

/** Whether a model is writing in a range, or is about to. */
export function isModelAt(state: EditorState, { from, to }: DocumentRange): boolean {
  const { waiting, texts } = pendingIn(state);
  const ranges = [
    ...waiting.map(({ place }) => place),
    ...texts.flatMap(({ callId }) => piecesOf(state.doc, callId)),
  ];
  return ranges.some((range) => range.from < to && from < range.to);
}
