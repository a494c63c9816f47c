import type { Editor } from '@tiptap/core';
import { isHistoryTransaction } from '@tiptap/pm/history';
import type { Node } from '@tiptap/pm/model';
import { type EditorState, PluginKey, Selection, TextSelection, type Transaction } from '@tiptap/pm/state';
import { Mapping, type StepMap, Transform } from '@tiptap/pm/transform';
import { Decoration, DecorationSet } from '@tiptap/pm/view';
import type { DocumentNode } from '#shared/documents/index';
import { replaceChangedParts } from '#shared/documents/replace-changed-parts';
import { threeWayMerge } from '#shared/documents/three-way-merge';
import { caretBetweenBlocks, setUndrawnState } from '../kit/library-internals';
import { containsFocus } from '../kit/undo/go-to-change';
import { putAside, repairStep, returnSteps, withRepairedStep } from './former-texts';
import {
  asOwnWords,
  markOfPiece,
  piecesBeside,
  removeMarks,
  takeMovedWords,
  withoutMarks,
} from './pending-marks';
import {
  beginText,
  changeAround,
  changesWaiting,
  continueText,
  followPassage,
  isChanged,
  isContinuedByWriter,
  isSaved,
  isWaiting,
  mapRest,
  type PendingText,
  piecesOf,
  readWritten,
  releaseTypedWords,
  removeWhole,
  replaceText,
  restoreOriginal,
  skipSpace,
  takeBack,
  versionsOf,
  withoutWaiting,
  wordsOf,
} from './pending-text';
import { pluginExtension } from './plugin-extension';
import { changedRanges, type DocumentRange, markPassiveUiSync, readCaret } from './transactions';

/*
 * A text of a model on the page has one of three states, until the writer closes its frame:
 *
 *     awaited    its place is marked, and the document is as before     `awaitText`
 *     growing    its words stand in that place, and more are coming     `showText`
 *     complete   the model has ended, and the writer has to decide      `endText`
 *
 * `TextRun` in `src/ui/writing` moves it from one to the next. "Apply" ends it with `closeText`, which makes its words the
 * writer's, and "Discard" with `removeText`, which puts back what they have replaced. This always holds:
 *
 * 1. Only marks on the words tell where a text is. Words that the writer types between them are marked too. A text whose
 *    words were all deleted is still known here, and returns with them when the writer undoes that.
 * 2. Each text keeps the content that it has replaced. So the document can be read without it at any time, for example to
 *    save it, and another author's changes can be made there.
 * 3. What a model writes is no step of the editor's undo history. What the writer types in it is one. The undo key takes back a
 *    waiting text as a whole with `takeBackText`, and redo brings it again.
 * 4. The writer's first change in a text accepts it, as it was before that change. What the model adds from then on is the
 *    rest of the text. It waits behind the accepted words, until the writer changes it too, the model ends or a minute has
 *    passed.
 * 5. Another version takes the place of a text with its first words. Until it is whole or accepted, the one before it is saved
 *    instead, and returns when it is removed.
 * 6. What the writer hides from models stays hidden: if they hide a part of one version, all of the other is hidden too.
 */

/** A place where a model's text will appear. */
interface AwaitedText {
  callId: string;
  place: DocumentRange;
  /** The label shown until the text arrives. Without one, the passage is marked as waiting to be rewritten. */
  label?: string;
  /** The version that stands there and gives way to the text. */
  earlierId?: string;
}

/**
 * The last undo step of the story, if it consists of accepted parts of a rewriting. They stay marked, because the next part
 * joins them in this step. The writer's first change in one of them ends it.
 */
interface StepOfParts {
  undoGroupId: string;
  parts: readonly PendingText[];
}

/** The texts of models in one editor whose frames are open. */
interface PendingState {
  awaited: readonly AwaitedText[];
  texts: readonly PendingText[];
  stepOfParts?: StepOfParts;
}

const nothingPending: PendingState = { awaited: [], texts: [] };
/** The key of the state. A transaction can have a function that changes some fields of it. */
const pendingTexts = new PluginKey<PendingState>('pendingTexts');
type PendingChange = (pending: PendingState) => Partial<PendingState>;
const pendingIn = (state: EditorState): PendingState => pendingTexts.getState(state) ?? nothingPending;

/** The texts that wait as a whole, with the versions before them that can return. */
const unacceptedIn = (state: EditorState) =>
  pendingIn(state)
    .texts.flatMap(versionsOf)
    .filter(({ isAccepted }) => !isAccepted);
/** The texts that wait for the writer's decision, and those whose rest does. */
const waitingIn = (state: EditorState) => pendingIn(state).texts.filter(isWaiting);
/** Those that are left out, or without their rest, when the document is saved. */
const unsavedIn = (state: EditorState) =>
  waitingIn(state).filter((text) => text.isAccepted || !isSaved(text));

export const PendingTexts = pluginExtension<PendingState>('pendingTexts', () => ({
  key: pendingTexts,
  state: {
    init: () => nothingPending,
    apply(tr, pending) {
      const change: PendingChange | undefined = tr.getMeta(pendingTexts);
      const next = tr.docChanged ? mapPending(pending, tr) : pending;
      return change ? { ...next, ...change(next) } : next;
    },
  },
  appendTransaction: (transactions, _, state) => markTypedText(transactions, state),
  props: {
    decorations: (state) =>
      DecorationSet.create(
        state.doc,
        pendingIn(state).awaited.map((each) => decorationFor(each, state.doc)),
      ),
    transformPasted: (slice, view) => (view.dragging?.move ? slice : asOwnWords(slice)),
  },
})).extend({
  dispatchTransaction({ transaction, next }) {
    const { editor } = this;
    const isByWriter = transaction.getMeta('addToHistory') !== false && !isByModel(transaction);
    if (transaction.docChanged && isByWriter && !isHistoryTransaction(transaction))
      for (const text of waitingIn(editor.state))
        if (changesWaiting(transaction, text)) editor.emit('changeText', { editor, callId: text.callId });
    next(transaction);
  },
});

function mapPending({ awaited, texts, stepOfParts }: PendingState, tr: Transaction): PendingState {
  return {
    awaited: awaited.flatMap((each) => mapPlace(each, tr)),
    texts: texts.map((text) => mapRest(text, tr.mapping)),
    stepOfParts: stepOfParts?.parts.some((part) => isChanged(tr.doc, part)) ? undefined : stepOfParts,
  };
}

/** Moves a place with the text around it. A place for new text stays behind the words before it. */
function mapPlace(awaited: AwaitedText, { before, mapping, doc }: Transaction): AwaitedText | [] {
  const { from, to } = awaited.place;
  const position = mapping.map(from, -1);
  const place =
    from < to ? followPassage(before, awaited.place, mapping, doc) : { from: position, to: position };
  return place ? { ...awaited, place } : [];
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
 * the text was accepted or discarded lose their mark.
 */
function markTypedText(transactions: readonly Transaction[], state: EditorState): Transaction | null {
  const { texts } = pendingIn(state);
  const { tr, doc } = state;
  const undone = transactions.find((each) => each.docChanged && isHistoryTransaction(each));
  if (undone) {
    removeMarks(tr, markedIn(state));
    keepCaretBeforeRest(tr, undone, texts);
  }
  const drop = transactions.find((each) => each.getMeta('uiEvent') === 'drop');
  if (drop?.docChanged) takeMovedWords(tr, drop, texts);
  const typedWords = texts.length ? typedRanges(transactions, doc) : [];
  for (const typed of typedWords)
    for (const text of texts) {
      const [before, next] = piecesBeside(doc, typed, text.callId);
      if (before && (next || isContinuedByWriter(text)))
        tr.addMark(typed.from, typed.to, markOfPiece(doc, before));
    }
  return tr.docChanged || tr.selectionSet ? tr : null;
}

/** Words that an undo has brought back before the rest of a text have the caret behind them, and not behind the rest. */
function keepCaretBeforeRest(tr: Transaction, undone: Transaction, texts: readonly PendingText[]) {
  const { empty, head } = tr.selection;
  const start = texts.find(({ rest }) => empty && rest?.to === head)?.rest?.from;
  if (start !== undefined && changedRanges(undone).some(({ from, to }) => from <= start && start <= to))
    tr.setSelection(TextSelection.create(tr.doc, start));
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
  if (!mapping.maps.some(addsAnything)) return [];
  return changedRanges({ mapping, doc }).filter(({ from, to }) => {
    const $from = doc.resolve(from);
    return $from.parent.isTextblock && $from.sameParent(doc.resolve(to));
  });
}

/** The texts whose words are marked. */
const markedIn = (state: EditorState): readonly PendingText[] => {
  const { texts, stepOfParts } = pendingIn(state);
  return [...texts, ...(stepOfParts?.parts ?? [])];
};

function addsAnything(map: StepMap): boolean {
  let isAdding = false;
  map.forEach((_oldFrom, _oldTo, from, to) => {
    isAdding ||= from < to;
  });
  return isAdding;
}

/** The meta value of a change that a model has made, or the writer's decision about its text. */
const byModel = 'byModel';
export const isByModel = (transaction: Transaction): boolean => transaction.getMeta(byModel) === true;

/** Changes the pending texts. The change is no undo step and redraws no toolbar. */
const asModelChange = (tr: Transaction, change: PendingChange) =>
  markPassiveUiSync(tr.setMeta(pendingTexts, change).setMeta(byModel, true)).setMeta('addToHistory', false);

const withoutCall =
  (callId: string): PendingChange =>
  ({ awaited, texts }) => {
    const isOther = (each: { callId: string }) => each.callId !== callId;
    return { awaited: awaited.filter(isOther), texts: texts.filter(isOther) };
  };

const findAwaited = (state: EditorState, callId: string) =>
  pendingIn(state).awaited.find((each) => each.callId === callId);

/** The place where a text will appear; undefined when its first words are there. */
export const awaitedPlace = (state: EditorState, callId: string): DocumentRange | undefined =>
  findAwaited(state, callId)?.place;

/** The passage that a text replaces, in the document without that text; undefined if the writer has deleted both. */
export function findPassage(state: EditorState, callId: string) {
  const place = awaitedPlace(state, callId);
  if (place) return { doc: state.doc, place };
  const without = new Transform(state.doc);
  const text = findText(state, callId);
  const passage = text && restoreOriginal(without, text);
  return passage && { doc: without.doc, place: passage };
}

/** Shows the place where a text will appear. */
export function awaitText({ state, view }: Editor, text: AwaitedText) {
  view.dispatch(asModelChange(state.tr, ({ awaited }) => ({ awaited: [...awaited, text] })));
}

/**
 * Shows the text that a model has written so far. Returns false if the writer has deleted its place. The host only hears
 * of the change, and saves it, if a save is due.
 */
export function showText(editor: Editor, callId: string, blocks: DocumentNode[], isSaveDue = false): boolean {
  const { view } = editor;
  readCaret(view);
  const { state } = view;
  if (!placeIsKept(state, callId)) return false;
  const written = readWritten(state.schema, callId, blocks);
  if (!written) return true;
  const { tr } = state;
  const known = findText(state, callId);
  const awaited = findAwaited(state, callId);
  const earlier = awaited?.earlierId === undefined ? undefined : findText(state, awaited.earlierId);
  const begin = (place: DocumentRange) =>
    earlier ? replaceText(tr, earlier, callId, written) : beginText(tr, place, callId, written);
  const text = awaited ? begin(awaited.place) : continueText(tr, known!, written);
  // The writer may be in the middle of a word at the end of what they have changed.
  const isWriterAtEnd = known !== undefined && isContinuedByWriter(known);
  keepCaret(tr, state.selection, isWriterAtEnd ? -1 : 1);
  // A caret below a beat, or behind what its model has written so far, stays behind the growing text. So does one within the
  // version before.
  const { empty, head } = state.selection;
  const end = awaited?.place.to ?? wordsOf(state.doc, callId)?.to;
  const isWithinEarlier = earlier && awaited!.place.from <= head && head <= awaited!.place.to;
  if (isWithinEarlier || (!isWriterAtEnd && empty && head === end))
    tr.setSelection(Selection.near(tr.doc.resolve(wordsOf(tr.doc, callId)!.to), -1));
  const change = asModelChange(tr, (pending) => {
    const { awaited, texts = [] } = withoutCall(callId)(pending);
    return { awaited, texts: [...texts.filter((each) => each.callId !== earlier?.callId), text] };
  });
  if (awaited) putAside(editor);
  view.dispatch(change.setMeta('preventUpdate', !isSaveDue));
  return true;
}

const findText = (state: EditorState, callId: string) =>
  pendingIn(state).texts.find((each) => each.callId === callId);

/** Notes something about a text, and reports the document to the host, which saves it. */
function noteText(
  editor: Editor,
  callId: string,
  news: Partial<PendingText>,
  others: Partial<PendingState> = {},
) {
  const { state } = editor;
  const change: PendingChange = ({ texts }) => ({
    ...others,
    texts: texts.map((text) => (text.callId === callId ? { ...text, ...news } : text)),
  });
  setUndrawnState(editor.view, state.apply(asModelChange(state.tr, change)));
  editor.emit('update', { editor, transaction: editor.state.tr, appendedTransactions: [] });
}

/** Notes that a model has ended. A whole text takes the place of the version before it for good. */
export const endText = (editor: Editor, callId: string, isWhole = true) =>
  noteText(editor, callId, { isGrowing: false, ...(isWhole && { earlier: undefined }) });

/** Whether a text, or the place that waits for it, still exists. */
export const placeIsKept = (state: EditorState, callId: string): boolean =>
  awaitedPlace(state, callId) !== undefined || piecesOf(state.doc, callId).length > 0;

/** The present words of a model's text, including the writer's changes. */
export const pendingWords = ({ doc }: EditorState, callId: string): string =>
  piecesOf(doc, callId)
    .map(({ text, block }, index, pieces) => {
      const before = pieces[index - 1];
      return (before ? (before.block === block ? ' ' : '\n\n') : '') + text;
    })
    .join('');

/**
 * Removes a text and its place, and restores the version before it or the replaced passage. What the writer has typed in it
 * goes too, unless `keepsTyped` is set. Returns the range of the passage.
 */
export function removeText(editor: Editor, callId: string, keepsTyped = false): DocumentRange | undefined {
  const passage = remove(editor, callId, keepsTyped);
  if (passage) repairStep(editor);
  return passage;
}

function remove(editor: Editor, callId: string, keepsTyped = false): DocumentRange | undefined {
  const { view } = editor;
  const hadFocus = containsFocus(editor);
  readCaret(view);
  const { state } = view;
  const { tr } = state;
  const text = findText(state, callId);
  const next = new Transform(state.doc);
  if (text && keepsTyped) releaseTypedWords(next, text);
  const replaced = text?.earlier && takeBack(next, text);
  const passage = replaced?.passage ?? (text ? removeWhole(next, text) : awaitedPlace(state, callId));
  // The writer may be typing one of the kept words.
  if (keepsTyped) replaceChangedParts(tr, next.doc);
  else for (const step of next.steps) tr.step(step);
  keepCaret(tr, state.selection);
  const change = asModelChange(tr, (pending) => {
    const { awaited, texts = [] } = withoutCall(callId)(pending);
    return { awaited, texts: replaced?.earlier ? [...texts, replaced.earlier] : texts };
  });
  view.dispatch(change);
  // The writer may have been in the title of a section that is gone with the text.
  if (hadFocus && !containsFocus(editor)) view.focus();
  return passage;
}

/**
 * Undoes a waiting text. Returns the range of the passage that it had replaced, and a function that brings the text back, or
 * returns false if others have changed its place since.
 */
export function takeBackText(editor: Editor, callId: string) {
  const { doc } = editor.state;
  const text = findText(editor.state, callId)!;
  putAside(editor);
  const passage = remove(editor, callId);
  returnSteps(editor);
  const { doc: without } = editor.state;
  const bringBack = (): boolean => {
    const { state, view } = editor;
    const { tr } = state;
    if (!threeWayMerge(tr, without, doc)) return false;
    // Discarding the text must not bring back words that others have corrected in the passage meanwhile.
    if (withoutWaiting(tr.doc, [text]).textContent !== state.doc.textContent) return false;
    putAside(editor);
    view.dispatch(asModelChange(tr, ({ texts }) => ({ texts: [...texts, text] })));
    returnSteps(editor);
    return true;
  };
  return { passage, bringBack };
}

/** Keeps the steps of the text without the waiting words of a model, which are about to become a step of the story. */
export function putAsideWithout(editor: Editor, callId: string) {
  const { state } = editor;
  const { tr } = state;
  replaceChangedParts(tr, withoutWaiting(state.doc, [findText(state, callId)!]));
  putAside(editor, withRepairedStep(editor, state.apply(asModelChange(tr, () => ({})))));
}

/**
 * Moves a caret whose text was removed below the beat that ends the scene, or to the end of the text before it, not to
 * the start of the next paragraph. `side` is -1 if it stays before words that were added there.
 */
function keepCaret(tr: Transaction, selection: Selection, side = 1) {
  if (!(selection instanceof TextSelection)) return;
  const { pos, deletedAcross } = tr.mapping.mapResult(selection.head, side);
  const position = deletedAcross ? tr.mapping.map(selection.head) : pos;
  const $head = tr.doc.resolve(skipSpace(selection.$head.doc, selection.head, tr.doc, position));
  if (!$head.parent.inlineContent) tr.setSelection(caretBetweenBlocks($head) ?? Selection.near($head, -1));
  else if (selection.empty) tr.setSelection(new TextSelection($head));
}

/** Keeps the same words selected, wherever others have moved them. If they are no longer one passage, only the caret stays. */
function keepSelection(tr: Transaction, { doc, selection }: EditorState) {
  if (!(selection instanceof TextSelection)) return;
  const passage = followPassage(doc, selection, tr.mapping, tr.doc);
  // Words that others add behind the caret must not tear the word apart that the writer is typing. At the beginning of a paragraph
  // there is none, and the caret stays before the word that follows it.
  if (!passage)
    return keepCaret(tr, new TextSelection(selection.$head), selection.$head.parentOffset ? -1 : 1);
  const ends = [passage.from, passage.to].map((end) => tr.doc.resolve(end));
  const [$anchor, $head] = selection.anchor < selection.head ? ends : ends.toReversed();
  const next = TextSelection.between($anchor!, $head!);
  if (!next.eq(tr.selection)) tr.setSelection(next);
}

/** Makes a text the writer's, as it is now. It stays marked until `closeText`. */
export const acceptText = (editor: Editor, callId: string) =>
  noteText(
    editor,
    callId,
    { isAccepted: true, rest: undefined, earlier: undefined },
    { stepOfParts: undefined },
  );

export const isAccepted = (state: EditorState, callId: string): boolean =>
  findText(state, callId)?.isAccepted === true;

/** Whether the writer has accepted a text, or a version before it that can return. */
export function isAnyVersionAccepted(state: EditorState, callId: string): boolean {
  const text = findText(state, callId);
  return text !== undefined && versionsOf(text).some(({ isAccepted }) => isAccepted);
}

/** Whether any words of a text wait for the writer's decision. */
export const isAnyWaiting = (state: EditorState, callId: string): boolean =>
  waitingIn(state).some((text) => text.callId === callId);

/** Makes a text the writer's and closes its frame. With `undoGroupId`, it is the next part in the step of parts. */
export function closeText({ state, view }: Editor, callId: string, undoGroupId?: string) {
  const { stepOfParts } = pendingIn(state);
  const { tr } = state;
  removeMarks(
    tr,
    markedIn(state).filter((text) => text.callId !== callId),
  );
  const part = undoGroupId === undefined ? undefined : findText(state, callId);
  if (part) {
    const mark = state.schema.marks.aiInteraction!.create({ callId });
    for (const { from, to } of piecesOf(state.doc, callId)) tr.addMark(from, to, mark);
  }
  const parts = part && [...(stepOfParts?.parts ?? []), { ...part, unchanged: tr.doc }];
  view.dispatch(
    asModelChange(tr, (pending) => ({
      ...withoutCall(callId)(pending),
      stepOfParts: parts && { undoGroupId: undoGroupId!, parts },
    })),
  );
}

/** Ends a rewriting that has arrived in parts. */
export function endRewritingInParts({ view }: Editor) {
  readCaret(view);
  const { state } = view;
  const { tr } = state;
  removeMarks(tr, pendingIn(state).texts);
  view.dispatch(asModelChange(tr, () => ({ stepOfParts: undefined })));
}

/** The document without what waits for a decision, as revisions keep it. */
export const acceptedDocument = (state: EditorState): Node =>
  withoutMarks(withoutWaiting(state.doc, waitingIn(state)));

/** The document without the accepted parts of a rewriting too, and the undo step that has them. */
export function beforeStepOfParts(state: EditorState): { doc: Node; undoGroupId?: string } {
  const { parts = [], undoGroupId } = pendingIn(state).stepOfParts ?? {};
  return { doc: withoutMarks(withoutWaiting(state.doc, [...waitingIn(state), ...parts])), undoGroupId };
}

/**
 * The document to be saved. New text is saved as it grows, with its marks. A rewritten passage stays as it was until the new
 * one is accepted, and so does the end of an accepted text until its rest is.
 */
export const documentToSave = (state: EditorState): Node =>
  withoutMarks(withoutWaiting(state.doc, unsavedIn(state), isSaved), unacceptedIn(state));

/** Removes the marks of texts that do not wait here from a stored document, to compare it with the editor's. */
export const asShownIn = (state: EditorState, stored: Node): Node =>
  withoutMarks(stored, unacceptedIn(state));

export const holdsPendingText = (state: EditorState): boolean => pendingIn(state).texts.length > 0;
export const holdsRest = (state: EditorState): boolean => pendingIn(state).texts.some(({ rest }) => rest);

/**
 * Changes the text on behalf of the program or another author, outside the undo history. The change is made in the
 * document as it is saved: what waits for a decision is taken out before it and put back afterwards. `isUndo` ends the
 * rewriting of a passage that the change concerns, or the writer would not see what they have undone.
 */
export function externalChange(
  state: EditorState,
  change: (tr: Transform) => void,
  isUndo = false,
): Transaction {
  const { tr } = state;
  const marked = markedIn(state);
  const unaccepted = unacceptedIn(state);
  const accepted = marked.filter((text) => !unaccepted.includes(text));
  const next = new Transform(state.doc);
  removeMarks(next, marked);
  let closed: readonly PendingText[] = [];
  const changeAndClose = () => {
    closed = changeAccepted(next, accepted, change, isUndo);
  };
  const isObsolete = (text: PendingText, hasChanged: boolean) =>
    closed.includes(text) || (isUndo && hasChanged);
  const changed = changeAround(next, unsavedIn(state), changeAndClose, isObsolete);
  // Only what differs is replaced, so that the caret and the undo steps within pending texts keep their places.
  replaceChangedParts(tr, next.doc);
  const open = marked.filter((text) => !closed.includes(text));
  removeMarks(tr, open);
  keepSelection(tr, state);
  const update: PendingChange = ({ texts }) => ({
    texts: texts
      .filter(({ callId }) => open.some((text) => text.callId === callId))
      .map((text) => changed.get(text) ?? text),
  });
  return tr.setMeta(pendingTexts, update).setMeta('addToHistory', false);
}

/**
 * Changes a document in which the accepted texts have no marks, because the change was made in one without them. Returns the
 * texts whose frames close: those that are gone, and those that have got another beginning or end by an undo, because nobody
 * can tell what belongs to them then.
 */
function changeAccepted(
  tr: Transform,
  accepted: readonly PendingText[],
  change: (tr: Transform) => void,
  isUndo: boolean,
): PendingText[] {
  const { doc } = tr;
  const places = accepted.map((text) => ({ text, pieces: piecesOf(doc, text.callId) }));
  for (const { pieces } of places)
    if (pieces[0]) tr.removeMark(0, doc.content.size, markOfPiece(doc, pieces[0]));
  const nextStep = tr.steps.length;
  change(tr);
  const mapping = tr.mapping.slice(nextStep);
  const changed = changedRanges({ mapping, doc: tr.doc });
  const isChangedAt = (position: number) =>
    changed.some(({ from, to }) => from <= mapping.map(position) && mapping.map(position) <= to);
  const closed = places.filter(({ pieces }) => {
    const kept = pieces.flatMap((piece) => followPassage(doc, piece, mapping, tr.doc) ?? []);
    if (!kept.length || (isUndo && (isChangedAt(pieces[0]!.from) || isChangedAt(pieces.at(-1)!.to))))
      return true;
    for (const { from, to } of kept) tr.addMark(from, to, markOfPiece(doc, pieces[0]!));
    return false;
  });
  return closed.map(({ text }) => text);
}

/** Accepts text of a model that was still pending when the document was last closed. */
export function acceptOldTexts({ state, view }: Editor) {
  const { tr } = state;
  removeMarks(tr, pendingIn(state).texts);
  if (tr.docChanged) view.dispatch(tr.setMeta('addToHistory', false));
}

/** Whether a model is writing in a range, or is about to. */
export function isModelAt(state: EditorState, { from, to }: DocumentRange): boolean {
  const { awaited, texts } = pendingIn(state);
  const ranges = [
    ...awaited.map(({ place }) => place),
    ...texts.flatMap(({ callId }) => piecesOf(state.doc, callId)),
  ];
  return ranges.some((range) => range.from < to && from < range.to);
}
