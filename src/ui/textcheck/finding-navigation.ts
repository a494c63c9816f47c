import type { EditorEvents } from '@tiptap/core';
import { type EditorState, TextSelection } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { flushSync } from 'react-dom';
import { unfold } from '../editor/folded-blocks';
import { markQuietSelection } from '../editor/transactions';
import { heightOfBars } from '../kit/bars/height-of-bars';
import { historyStep } from '../kit/library-internals';
import { firstNewLetter } from '../kit/undo/go-to-change';
import { keepInPlace, scrollToMiddle } from '../novel/keep-in-place';
import { openCard } from './open-card';
import { type TextChecker, textCheckers } from './text-checker';
import {
  compareWritingCheckItems,
  findAgain,
  type ItemPosition,
  isSameItem,
  itemAt,
  type WritingCheckItem,
  writingCheckItems,
} from './writing-check-items';

type Step = 1 | -1;

interface Place {
  checker: TextChecker;
  item: WritingCheckItem;
}

const isSceneText = ({ context }: TextChecker) => context.surface === 'default';

/** The texts to step through: all scenes on the page, or only the given text if it is no scene. */
export function textsToStepThrough(start: TextChecker): TextChecker[] {
  if (!isSceneText(start)) return [start];
  return [...textCheckers].filter(isSceneText).sort(byPlace);
}

const byPlace = ({ editor: { view: one } }: TextChecker, { editor: { view: other } }: TextChecker) =>
  one.dom.compareDocumentPosition(other.dom) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1;

/** The next or previous finding. After the last text it continues with the first one. */
function findNext(start: TextChecker, position: ItemPosition, step: Step): Place | undefined {
  const texts = textsToStepThrough(start);
  const first = texts.indexOf(start);
  // The last round comes back to the first text, for the findings on the other side of the position.
  for (let distance = 0; distance <= texts.length; distance += 1) {
    const checker = texts.at((first + distance * step) % texts.length)!;
    const items = writingCheckItems(checker.editor.state);
    const isAhead = (item: WritingCheckItem) =>
      distance > 0 || compareWritingCheckItems(item, position) * step > 0;
    const item = step > 0 ? items.find(isAhead) : items.findLast(isAhead);
    if (item) return { checker, item };
  }
}

export const isOnlyFinding = ({ checker, item }: Place): boolean => {
  const next = findNext(checker, item, 1);
  return !next || (next.checker === checker && isSameItem(next.item, item));
};

/** The finding whose card was opened last, with the text around it. */
let latest: (Place & { doc: EditorState['doc'] }) | undefined;
openCard.subscribe(() => {
  const open = openCard.read();
  if (!open) return;
  const { editor } = open.checker;
  latest = { ...open, doc: editor.state.doc };
  editor.off('transaction', forgetAfterUndo);
  editor.on('transaction', forgetAfterUndo);
});

/** Words that an undo brings back look like those of the last card, but are a finding of their own. F7 goes to them first. */
function forgetAfterUndo({ transaction }: EditorEvents['transaction']) {
  if (!historyStep(transaction)) return;
  latest = undefined;
  openCard.set(null);
}

/** That finding, if the writer is still there. Its card has closed when they pressed a button in the toolbar. */
function findLatest(focused: TextChecker | undefined): Place | undefined {
  if (!latest || !textCheckers.has(latest.checker)) return undefined;
  const { checker, item, doc } = latest;
  const { state } = checker.editor;
  // The words that F7 has selected stay selected when others change the text around them.
  const present = state.doc === doc ? item : findAgain(state, item, state.selection);
  const isWithin = present && present.from <= state.selection.from && state.selection.to <= present.to;
  const isThere = isWithin && (!focused || focused === checker);
  return isThere ? { checker, item: present } : undefined;
}

/** Shows a finding, if necessary in a section that was folded. */
function openFinding(place: Place) {
  openCard.set(null);
  if (!unfold(place.checker.editor.view, place.item.from)) return selectFinding(place);
  // React draws the open section a moment later. Until then, the words in it have no place on the page.
  queueMicrotask(() => {
    flushSync(() => {});
    selectFinding(place);
  });
}

/** Selects a finding, so that the writer can type over it, and opens its card. */
function selectFinding({ checker, item }: Place) {
  const { view } = checker.editor;
  const { tr, doc } = view.state;
  view.dispatch(markQuietSelection(tr.setSelection(TextSelection.create(doc, item.from, item.to))));
  view.focus();
  const rect = () => rectOf(view, item);
  if (!isInSight(rect())) scrollToMiddle(view.dom, rect);
  else if (isSceneText(checker)) keepSelectionInPlace(view);
  openCard.set({ checker, item, isSelected: true });
}

/** Keeps the selected words where they are on the screen while others change the text around them. */
function keepSelectionInPlace(view: EditorView) {
  const top = () => rectOf(view, view.state.selection).top;
  const before = top();
  // The words may be replaced too, or leave the page with their scene.
  const isThere = () => !view.isDestroyed && !view.state.selection.empty;
  keepInPlace(() => (isThere() ? top() - before : 0));
}

/**
 * Opens the finding at the caret, or else the next one. The caret may stand behind words that an undo has brought back in
 * another text. Their findings come first.
 */
function goToFindingAtCaret(checker: TextChecker, step: Step) {
  const { state } = checker.editor;
  const { from, to } = firstNewLetter(state.selection) ?? state.selection;
  const here = itemAt(state, from, to);
  const next = here ? { checker, item: here } : findNext(checker, { from, to: from }, step);
  if (next) openFinding(next);
}

export function goToNextFinding({ checker, item }: Place, step: Step) {
  const next = findNext(checker, item, step);
  if (next) openFinding(next);
}

export const checkerAround = (element: Element | null): TextChecker | undefined =>
  [...textCheckers].find(({ editor }) => editor.view.dom.contains(element));

/**
 * Goes to the next or previous finding, from the open card, the caret or the first visible scene. Returns false if
 * there is no text.
 */
export function goToFinding(step: Step): boolean {
  const focused = checkerAround(document.activeElement);
  const finding = openCard.read() ?? findLatest(focused);
  // The field of a chat is empty after a question. The writer then means the manuscript beside it.
  const isBlankField = focused?.editor.isEmpty && !isSceneText(focused);
  const checker = focused && !isBlankField ? focused : firstInSight();
  if (finding) goToNextFinding(finding, step);
  else if (checker) goToFindingAtCaret(checker, step);
  return Boolean(finding ?? checker);
}

const firstInSight = () =>
  [...textCheckers]
    .filter(isSceneText)
    .sort(byPlace)
    .find(({ editor }) => editor.view.dom.getBoundingClientRect().bottom > heightOfBars());

/** The rectangle around all lines of a finding. */
export function rectOf(view: EditorView, { from, to }: Pick<WritingCheckItem, 'from' | 'to'>): DOMRect {
  const range = document.createRange();
  const [start, end] = [view.domAtPos(from, 1), view.domAtPos(to, -1)];
  range.setStart(start.node, start.offset);
  range.setEnd(end.node, end.offset);
  return range.getBoundingClientRect();
}

/** Whether a finding is below the bars of the window and not at its lower edge. */
const isInSight = ({ top, bottom }: DOMRect) => top > 140 && bottom < window.innerHeight - 60;
