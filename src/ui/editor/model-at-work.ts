import { type Editor, Extension } from '@tiptap/core';
import { closeHistory, isHistoryTransaction } from '@tiptap/pm/history';
import { Fragment, type Mark, type Node, type Schema, Slice } from '@tiptap/pm/model';
import {
  type EditorState,
  Plugin,
  PluginKey,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state';
import { Mapping, ReplaceStep, Transform } from '@tiptap/pm/transform';
import { Decoration, DecorationSet } from '@tiptap/pm/view';
import { addMarkToNodes, type DocumentNode } from '#shared/documents/index';
import { replaceWhatDiffers } from '#shared/documents/replace-what-differs';
import {
  beginText,
  changeAround,
  continueText,
  holdsModelText,
  isChanged,
  isRewriting,
  type PendingPlace,
  type PendingText,
  piecesOf,
  takeBack,
  withoutPending,
} from './pending-text';
import { type DocumentRange, markPassiveUiSync, readCaret } from './transactions';

/** A place that waits for its text. */
interface Waiting {
  callId: string;
  place: PendingPlace;
  /** Stands there until the text comes. Without one the passage shows that it will be rewritten. */
  label?: string;
}

/**
 * What models do in one editor. The writer has decided about nothing of it yet: versions and their own undo know only the
 * text around it.
 */
interface Work {
  waiting: readonly Waiting[];
  texts: readonly PendingText[];
  /**
   * What the writer has taken of a rewriting that comes in parts. It is theirs, and can still be told from their own words:
   * all parts together are one step.
   */
  parts: readonly PendingText[];
}

const idle: Work = { waiting: [], texts: [], parts: [] };
const modelAtWork = new PluginKey<Work>('modelAtWork');
const workIn = (state: EditorState): Work => modelAtWork.getState(state) ?? idle;

const isOfModel = ({ type }: Mark) => type.name === 'aiInteraction';
const withoutOwn = (marks: readonly Mark[]) => marks.filter((mark) => !isOfModel(mark));

export const ModelAtWork = Extension.create({
  name: 'modelAtWork',

  addProseMirrorPlugins: () => [
    new Plugin<Work>({
      key: modelAtWork,
      state: {
        init: () => idle,
        apply(tr, work) {
          const next: Work = { ...work, ...tr.getMeta(modelAtWork) };
          if (!tr.docChanged || !next.waiting.length) return tr.getMeta(modelAtWork) ? next : work;
          return { ...next, waiting: next.waiting.flatMap((each) => follow(each, tr)) };
        },
      },
      appendTransaction: (transactions, _, state) => followWriter(transactions, state),
      props: {
        decorations(state) {
          const { waiting } = workIn(state);
          return waiting.length
            ? DecorationSet.create(
                state.doc,
                waiting.map((each) => draw(each, state.doc)),
              )
            : null;
        },
        transformPasted: (slice, view) => (view.dragging?.move ? slice : asOwnWords(slice)),
      },
    }),
  ],
});

/** Nothing once the passage is gone. A text that is new keeps to what stands before it. */
function follow(waiting: Waiting, { mapping }: Transaction): Waiting | [] {
  const { from, to, isInline } = waiting.place;
  const isPassage = from < to;
  const place = { from: mapping.map(from, isPassage ? 1 : -1), to: mapping.map(to, -1), isInline };
  return isPassage && place.from >= place.to ? [] : { ...waiting, place };
}

const flags = (callId: string, look: object) => ({
  'data-ai-call': callId,
  'data-is-pending': 'true',
  ...look,
});

function draw({ callId, place: { from, to }, label }: Waiting, doc: Node): Decoration {
  if (label === undefined) return Decoration.inline(from, to, flags(callId, { 'data-is-queued': 'true' }));
  const look = flags(callId, { 'data-is-processing': 'true', 'data-processing-label': label });
  const isWithinText = doc.resolve(from).parent.isTextblock;
  const toDom = () => {
    const span = document.createElement('span');
    for (const [name, value] of Object.entries(look)) span.setAttribute(name, value);
    if (isWithinText) return span;
    const line = document.createElement('p');
    line.append(span);
    return line;
  };
  return Decoration.widget(from, toDom, { key: callId, side: -1, ignoreSelection: true });
}

/**
 * What the writer types between the words of a model's text goes where those go. What they bring back after it was settled
 * is their own.
 */
function followWriter(transactions: readonly Transaction[], state: EditorState): Transaction | null {
  const known = [...workIn(state).texts, ...workIn(state).parts];
  const { tr, doc } = state;
  if (transactions.some((each) => each.docChanged && isHistoryTransaction(each))) removeStrayMarks(tr, known);
  for (const typed of known.length ? typedBy(transactions) : [])
    for (const { callId } of known) {
      const mark = markAround(doc, typed, callId);
      if (mark) tr.addMark(typed.from, typed.to, mark);
    }
  return tr.docChanged ? tr : null;
}

/** Of the words before and behind a place, also where a paragraph ends or begins. */
function markAround(doc: Node, { from, to }: DocumentRange, callId: string): Mark | undefined {
  const pieces = piecesOf(doc, callId);
  const before = pieces.findLast((piece) => piece.to <= from);
  const behind = pieces.find((piece) => piece.from >= to);
  const isBetween =
    before && behind && !doc.textBetween(before.to, from) && !doc.textBetween(to, behind.from);
  return isBetween ? doc.nodeAt(behind.from)!.marks.find(isOfModel) : undefined;
}

/** Words without blocks: whatever moves or changes blocks leaves their words whose they are. */
function typedBy(transactions: readonly Transaction[]): DocumentRange[] {
  const own = ['paste', 'drop'];
  const steps = transactions.flatMap((tr) =>
    tr.steps.map((step) => ({
      step,
      isTyped: !tr.getMeta(modelAtWork) && !isHistoryTransaction(tr) && !own.includes(tr.getMeta('uiEvent')),
    })),
  );
  const mapping = new Mapping(steps.map(({ step }) => step.getMap()));
  return steps.flatMap(({ step, isTyped }, index) => {
    if (!isTyped || !(step instanceof ReplaceStep) || !step.slice.content.firstChild?.isText) return [];
    const later = mapping.slice(index + 1);
    return { from: later.map(step.from), to: later.map(step.from + step.slice.size) };
  });
}

function withMarksOf(doc: Node, texts: readonly PendingText[]): Node {
  const tr = new Transform(doc);
  if (holdsModelText(doc)) removeStrayMarks(tr, texts);
  return tr.doc;
}

/** Marks of texts for which nobody answers any more. */
function removeStrayMarks(tr: Transform, texts: readonly PendingText[]) {
  tr.doc.descendants((node, position) => {
    const stray = node.marks.find(
      (mark) => isOfModel(mark) && !texts.some(({ callId }) => callId === mark.attrs.callId),
    );
    if (stray) tr.removeMark(position, position + node.nodeSize, stray);
  });
}

const unmarked = new WeakMap<Node, Node>();

/**
 * What a model has written as text like any other. A block is the same object again until somebody changes it: the next
 * key does not read it anew.
 */
export function withoutMarks(node: Node): Node {
  if (node.isInline) return node.mark(withoutOwn(node.marks));
  if (!holdsModelText(node)) return node;
  const own = unmarked.get(node) ?? node.copy(Fragment.from(node.content.content.map(withoutMarks)));
  unmarked.set(node, own);
  return own;
}

/** A copy of a model's text is the writer's. */
export const asOwnWords = ({ content, openStart, openEnd }: Slice): Slice =>
  new Slice(Fragment.from(content.content.map(withoutMarks)), openStart, openEnd);

/** A model's doing: no step of the writer's undo, no reason to draw the tools anew. */
const quietly = (tr: Transaction, work: Partial<Work>) =>
  markPassiveUiSync(tr.setMeta(modelAtWork, work)).setMeta('addToHistory', false);

const others = <Of extends { callId: string }>(all: readonly Of[], callId: string) =>
  all.filter((each) => each.callId !== callId);

/** Shows where a text will stand. */
export function awaitText({ state, view }: Editor, waiting: Waiting) {
  view.dispatch(quietly(state.tr, { waiting: [...workIn(state).waiting, waiting] }));
}

/**
 * Shows all that a model has written until now; false when the writer has taken its place away. Whoever saves the text around
 * it need not hear of every word: `isSaved` tells them.
 */
export function showText({ view }: Editor, callId: string, blocks: DocumentNode[], isSaved = false): boolean {
  readCaret(view);
  const { state } = view;
  const { waiting, texts } = workIn(state);
  const { tr } = state;
  const known = texts.find((text) => text.callId === callId);
  const place = waiting.find((each) => each.callId === callId)?.place;
  if (known ? !piecesOf(state.doc, callId).length : !place) return false;
  const written = readWritten(state.schema, callId, blocks);
  const text = known ? continueText(tr, known, written) : beginText(tr, place!, { callId, written });
  const work = { waiting: others(waiting, callId), texts: [...others(texts, callId), text] };
  view.dispatch(quietly(tr, work).setMeta('preventUpdate', !isSaved));
  return true;
}

/** No more comes, and whoever saves the text around it hears of it. */
export function endText(editor: Editor, callId: string) {
  const { state, view } = editor;
  const texts = workIn(state).texts.map((text) =>
    text.callId === callId ? { ...text, isWhole: true } : text,
  );
  const transaction = quietly(state.tr, { texts });
  view.dispatch(transaction);
  editor.emit('update', { editor, transaction, appendedTransactions: [] });
}

function readWritten(schema: Schema, callId: string, blocks: DocumentNode[]): Node {
  const mark = { type: 'aiInteraction', attrs: { callId, isPending: true } };
  return schema.nodeFromJSON({ type: 'doc', content: addMarkToNodes(blocks, mark) });
}

/** Whether a text, or the place that waits for it, is still there. */
export function placeIsKept(state: EditorState, callId: string): boolean {
  const isAwaited = workIn(state).waiting.some((each) => each.callId === callId);
  return isAwaited || piecesOf(state.doc, callId).length > 0;
}

export const isByModel = (transaction: Transaction): boolean => Boolean(transaction.getMeta(modelAtWork));

/** The words of a model's text as they stand, with what the writer has done to them. */
export function pendingWords({ doc }: EditorState, callId: string): string {
  const pieces = piecesOf(doc, callId);
  return pieces
    .map(({ from, to }, index) => {
      const isSameBlock = index > 0 && doc.resolve(pieces[index - 1]!.to).sameParent(doc.resolve(from));
      return (index === 0 ? '' : isSameBlock ? ' ' : '\n\n') + doc.textBetween(from, to, '\n\n', '\n');
    })
    .join('');
}

/** The text and its place go, and what stood there before is back. Answers where that is. */
export function dropText({ view }: Editor, callId: string): DocumentRange | null {
  readCaret(view);
  const { state } = view;
  const { waiting, texts } = workIn(state);
  const { tr } = state;
  const text = texts.find((each) => each.callId === callId);
  const pieces = piecesOf(state.doc, callId);
  const place = pieces[0]
    ? { from: pieces[0].from, to: pieces.at(-1)!.to }
    : waiting.find((each) => each.callId === callId)?.place;
  if (text) takeBack(tr, text);
  keepCaret(tr, state);
  view.dispatch(quietly(tr, { waiting: others(waiting, callId), texts: others(texts, callId) }));
  return place ? { from: tr.mapping.map(place.from, -1), to: tr.mapping.map(place.to) } : null;
}

/** A caret whose words have gone stands after what is there instead, not at the start of the next paragraph. */
function keepCaret(tr: Transaction, { selection }: EditorState) {
  const $head = tr.doc.resolve(tr.mapping.map(selection.head));
  if (selection instanceof TextSelection && !$head.parent.inlineContent)
    tr.setSelection(Selection.near($head, -1));
}

/** The text becomes the writer's. Answers the document as it was without it. */
export function takeText(editor: Editor, callId: string, { isOwnStep = false, isPart = false } = {}): Node {
  const { state, view } = editor;
  const { waiting, texts, parts } = workIn(state);
  const before = writersDocument(state);
  const { tr } = state;
  const work = {
    waiting: others(waiting, callId),
    texts: others(texts, callId),
    parts: isPart ? [...parts, ...texts.filter((text) => text.callId === callId)] : [],
  };
  removeStrayMarks(tr, [...work.texts, ...work.parts]);
  const taken = state.schema.marks.aiInteraction!.create({ callId });
  if (isPart) for (const { from, to } of piecesOf(state.doc, callId)) tr.addMark(from, to, taken);
  if (!isOwnStep) {
    view.dispatch(tr.setMeta(modelAtWork, work).setMeta('addToHistory', false));
    return before;
  }
  const whole = tr.doc;
  dropText(editor, callId);
  const step = closeHistory(editor.state.tr).setMeta(modelAtWork, {});
  replaceWhatDiffers(step, whole);
  view.dispatch(step.setSelection(Selection.fromJSON(step.doc, state.selection.toJSON())));
  return before;
}

/** The parts that were taken, and the writer's text as it would be without them. Null when there are none. */
export function takenParts(state: EditorState): { textBefore: Node; prose: string } | null {
  const { texts, parts } = workIn(state);
  const prose = parts.map(({ callId }) => pendingWords(state, callId).trim()).filter(Boolean);
  if (!prose.length) return null;
  return { textBefore: withoutPending(state.doc, [...texts, ...parts]), prose: prose.join('\n\n') };
}

/** No more parts follow. */
export function endParts({ view, isDestroyed }: Editor) {
  if (isDestroyed) return;
  readCaret(view);
  const { state } = view;
  const { texts, parts } = workIn(state);
  if (!parts.length) return;
  const { tr } = state;
  removeStrayMarks(tr, texts);
  view.dispatch(quietly(tr, { parts: [] }));
}

const documents = new WeakMap<Node, Node>();

/** What of an editor's text is the writer's: this becomes a version. */
export function writersDocument(state: EditorState): Node {
  const { texts, parts } = workIn(state);
  if (!texts.length && !parts.length) return state.doc;
  const known = documents.get(state.doc) ?? withoutMarks(withoutPending(state.doc, texts));
  documents.set(state.doc, known);
  return known;
}

/**
 * What of an editor's text is stored: all that stands there, new text of a model from its first words. That is marked as
 * long as the writer has not decided about it. A passage that is rewritten is stored as it was until they have taken the new
 * one, or changed something in it when it is whole.
 */
export function storedDocument(state: EditorState): Node {
  const { texts, parts } = workIn(state);
  const stored = withoutPending(
    state.doc,
    waitingIn(state).filter((text) => isRewriting(text)),
  );
  const marked = texts.filter((text) => !isRewriting(text));
  if (marked.length === texts.length && !parts.length) return stored;
  return marked.length ? withMarksOf(stored, marked) : withoutMarks(stored);
}

/** A rewritten passage in which the writer has changed something is theirs, unless they still throw it away. */
const waitingIn = (state: EditorState) =>
  workIn(state).texts.filter((text) => !(isRewriting(text) && text.isWhole && isChanged(state.doc, text)));

/** Whether the writer has changed something in a text that still stands there. */
export const isWorkedOn = (state: EditorState, callId: string): boolean =>
  piecesOf(state.doc, callId).length > 0 &&
  workIn(state).texts.some((text) => text.callId === callId && isChanged(state.doc, text));

/** Whether a text is stored with the rest by now. */
export const isStored = (state: EditorState, callId: string): boolean =>
  piecesOf(state.doc, callId).length > 0 &&
  !waitingIn(state).some((text) => text.callId === callId && isRewriting(text));

/** A stored text as this editor shows it: what waits here is marked in both. */
export const asShownIn = (state: EditorState, stored: Node): Node => withMarksOf(stored, workIn(state).texts);

/**
 * A change of the stored text that is none of the writer's own steps. It is made without the texts that wait for a decision,
 * which then come back as they stand here; `read` takes them out of a stored text too.
 */
export function changeFromElsewhere(
  state: EditorState,
  change: (tr: Transform, read: (stored: Node) => Node) => void,
): Transaction {
  const { tr } = state;
  const waiting = waitingIn(state);
  removeStrayMarks(tr, workIn(state).texts);
  changeAround(tr, waiting, () => change(tr, (stored) => withoutPending(stored, waiting)));
  keepCaret(tr, state);
  return tr.setMeta('addToHistory', false);
}

/** What a model had written when the text was last open, and nobody has decided about, is the writer's. */
export function settleOldText({ state, view }: Editor) {
  if (!holdsModelText(state.doc)) return;
  const { tr } = state;
  removeStrayMarks(tr, workIn(state).texts);
  if (tr.docChanged) view.dispatch(tr.setMeta('addToHistory', false));
}

/** Whether a model writes there, or is about to. */
export function isModelAt(state: EditorState, { from, to }: DocumentRange): boolean {
  const { waiting, texts } = workIn(state);
  const places = [
    ...waiting.map(({ place }) => place),
    ...texts.flatMap(({ callId }) => piecesOf(state.doc, callId)),
  ];
  return places.some((place) => place.from < to && from < place.to);
}
