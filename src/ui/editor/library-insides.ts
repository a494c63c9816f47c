import type { Editor } from '@tiptap/core';
import { isHistoryTransaction } from '@tiptap/pm/history';
import type { Plugin, Transaction } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import type { createContentComponent } from '@tiptap/react';

/**
 * All that the editor takes from inside its libraries, where no version promises anything. `package.json` therefore
 * names exact versions of Tiptap and, under "overrides", of ProseMirror: whoever raises one looks here first.
 */

export type BlockViews = ReturnType<typeof createContentComponent>;

/** What Tiptap's React views look for on their editor. */
export interface BlockViewHost {
  contentComponent?: BlockViews;
  isEditorContentInitialized?: boolean;
}

export const isHistory = (plugin: Plugin) =>
  (plugin as unknown as { key: string }).key.startsWith('history$');

/** The way in which a transaction goes through the editor's own history, if it does. */
export const historyStep = (transaction: Transaction): 'undo' | 'redo' | undefined =>
  isHistoryTransaction(transaction) ? (transaction.getMeta('history$').redo ? 'redo' : 'undo') : undefined;

/** A plugin that makes blocks of typed signs, as a beat of "| ". */
export const isInputRules = ({ spec }: Plugin): boolean => Boolean(spec.isInputRules);

export function metaKeys(transaction: Transaction): string[] {
  const { meta } = transaction as unknown as { meta?: unknown };
  if (meta instanceof Map) return [...meta.keys()].map(String);
  return meta && typeof meta === 'object' ? Object.keys(meta) : [];
}

/**
 * For a moment after the focus, a caret that goes to the start of the text is taken for the browser's slip and put back.
 * After a key it is the writer's.
 */
export function trustCaret(view: EditorView) {
  inputOf(view).lastFocus = 0;
}
export const isCaretTrusted = (view: EditorView) => inputOf(view).lastFocus === 0;

const inputOf = (view: EditorView) => (view as unknown as { input: { lastFocus: number } }).input;

/** So long after the focus, the editor puts a caret back that seems not to have moved since. In milliseconds. */
export const CARET_LOOK = 20;

/**
 * Takes into the document what the browser has written into the page by itself, as for an input method. The editor would
 * do so a moment later, when it may have gone.
 */
export function readPage(view: EditorView) {
  (view as unknown as { domObserver: { forceFlush: (always: boolean) => void } }).domObserver.forceFlush(
    true,
  );
}

/** While a selection is shown that the mouse makes. */
export const isMarkedByMouse = (view: EditorView): boolean =>
  (view as unknown as { input: { mouseSelecting: object | null } }).input.mouseSelecting !== null;

/** How an editor's view reads the page's selection. */
interface SelectionReader {
  ensureListener: () => void;
  destroy: () => void;
}

export const selectionReaderOf = (view: Editor['view']) =>
  (view as unknown as { domSel?: SelectionReader }).domSel;
