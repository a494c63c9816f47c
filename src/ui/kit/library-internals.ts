import type { Editor } from '@tiptap/core';
import { GapCursor } from '@tiptap/pm/gapcursor';
import { isHistoryTransaction } from '@tiptap/pm/history';
import type { ResolvedPos } from '@tiptap/pm/model';
import type { EditorState, Plugin, Selection, Transaction } from '@tiptap/pm/state';
import type { Step, StepMap } from '@tiptap/pm/transform';
import type { EditorView } from '@tiptap/pm/view';
import type { createContentComponent } from '@tiptap/react';
import type { UndoDirection } from '#shared/records/undo';

/**
 * All uses of undocumented parts of Tiptap and ProseMirror, which may change in any version, except for the one in
 * `src/shared/documents/replace-changed-parts.ts`. `package.json` therefore names exact versions, under "overrides" too.
 * Check both files when you raise one.
 */

export type BlockViews = ReturnType<typeof createContentComponent>;

/** The properties that Tiptap's React views expect on their editor. */
export interface BlockViewHost {
  contentComponent?: BlockViews;
  isEditorContentInitialized?: boolean;
}

export const isHistory = (plugin: Plugin) =>
  (plugin as unknown as { key: string }).key.startsWith('history$');

/** Whether a transaction is an undo or a redo in the editor's own history. */
export const historyStep = (transaction: Transaction): UndoDirection | undefined =>
  isHistoryTransaction(transaction) ? (transaction.getMeta('history$').redo ? 'redo' : 'undo') : undefined;

interface HistoryItem {
  step?: Step;
  /** Only the first item of an undo step has one. */
  selection?: object;
}

interface HistoryItems {
  length: number;
  /** Reads the items from one index to another, until `read` returns false. */
  forEach: (read: (item: HistoryItem) => boolean, from: number, to: number) => void;
}

/** The undo history of an editor. It belongs to one text. */
export type EditorHistory = Record<'done' | 'undone', { items: HistoryItems }>;

export const historyOf = (state: EditorState) => (state as unknown as { history$: EditorHistory }).history$;

/** Returns the state with another undo history. Further letters begin a new step. */
export const withHistory = (state: EditorState, { done, undone }: EditorHistory): EditorState => {
  const history = { done, undone, prevRanges: null, prevTime: 0, prevComposition: -1, selectionMoved: true };
  return state.apply(state.tr.setMeta('history$', { historyState: history, redo: false }));
};

/** Whether both histories end with the same step to undo. After a redo, the step is another object. */
export function hasSameLastStep(one: EditorHistory, other: EditorHistory): boolean {
  const [last, otherLast] = [one, other].map(({ done: { items } }) => {
    let found: Step | undefined;
    const read = ({ step }: HistoryItem) => {
      found = step;
      return !found;
    };
    items.forEach(read, items.length, 0);
    return JSON.stringify(found);
  });
  return last !== undefined && last === otherLast;
}

/** The changes of the next undo or redo as they were recorded, also those whose place is gone since. */
export function recordedChanges(state: EditorState, direction: UndoDirection): StepMap[] {
  const { done, undone } = historyOf(state);
  const { items } = direction === 'undo' ? done : undone;
  const changes: StepMap[] = [];
  const read = ({ step, selection }: HistoryItem) => {
    if (step) changes.push(step.getMap());
    return !selection;
  };
  items.forEach(read, items.length, 0);
  return changes;
}

/** Makes the undo history add a change to its last step, as it does with the changes that plugins append. */
export const joinLastStep = (transaction: Transaction) =>
  transaction.setMeta('appendedTransaction', transaction);

/**
 * Keeps the blocks around the text when the writer selects and deletes all of it. The editor would remove them, for example
 * a beat with its settings, and do so after an undo too, where its history cannot follow.
 */
export const keepEmptiedBlocks = (transaction: Transaction) =>
  transaction.setMeta('preventClearDocument', true);

export function metaKeys(transaction: Transaction): string[] {
  const { meta } = transaction as unknown as { meta?: unknown };
  if (meta instanceof Map) return [...meta.keys()].map(String);
  return meta && typeof meta === 'object' ? Object.keys(meta) : [];
}

/**
 * Gives an editor a state with the same text, without drawing it. An input method may be writing in the text, and would lose
 * its letters.
 */
export function setUndrawnState(view: EditorView, state: EditorState) {
  view.state = state;
}

/**
 * Makes the editor accept the next caret position. For a moment after the focus, it takes a caret at the start of the
 * text for a browser's mistake and moves it back, even if a key has put it there.
 */
export function trustCaret(view: EditorView) {
  (view as unknown as { input: { lastFocus: number } }).input.lastFocus = 0;
}

/**
 * Reads text into the document that the browser has already written into the page, for example from an input method.
 * The editor itself would read it a moment later, when it may be gone.
 */
export function readPendingInput(view: EditorView) {
  (view as unknown as { domObserver: { forceFlush: (always: boolean) => void } }).domObserver.forceFlush(
    true,
  );
}

/** The caret between two blocks, where it can stand there. */
export const caretBetweenBlocks = (position: ResolvedPos): Selection | null =>
  (GapCursor as unknown as { valid: (position: ResolvedPos) => boolean }).valid(position)
    ? new GapCursor(position)
    : null;

/** Whether the writer is selecting text with the mouse. */
export const isSelectingByMouse = (view: EditorView): boolean =>
  (view as unknown as { input: { mouseSelecting: object | null } }).input.mouseSelecting !== null;

/** The part of an editor's view that reads the selection of the page. */
interface SelectionReader {
  ensureListener: () => void;
  destroy: () => void;
}

export const selectionReaderOf = (view: Editor['view']) =>
  (view as unknown as { domSel?: SelectionReader }).domSel;
