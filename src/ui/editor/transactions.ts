import { type Command, type Editor, type EditorEvents, findParentNodeClosestToPos } from '@tiptap/core';
import { redoDepth, undoDepth } from '@tiptap/pm/history';
import type { Node, ResolvedPos } from '@tiptap/pm/model';
import type { EditorState, Selection, Transaction } from '@tiptap/pm/state';
import type { EditorView } from '@tiptap/pm/view';
import { useEffect, useLayoutEffect, useReducer, useRef } from 'react';
import type { UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { type EditorHistory, historyStep, readPendingInput } from '../kit/library-internals';
import { withoutIds } from '../kit/undo/go-to-change';
import type { WaitingText } from '../kit/undo/text-steps';

declare module '@tiptap/core' {
  interface EditorEvents {
    /** Sent before the editor is removed from the page. Its text can still be read and changed. */
    leave: { editor: Editor };
    /** Asks the host to store the text as an undo step of its own. */
    keepStep: { editor: Editor; undoGroupId?: string };
    /** Sent before the writer's first change in a text of a model, which makes it theirs. */
    changeText: { editor: Editor; callId: string };
    /** Sent before the program undoes a change of the text. A listener that adds a newer step to undo calls `addStep`. */
    beforeUndo: { editor: Editor; entry: UndoHistoryEntry; addStep: () => void };
    /** Sent when a model begins a text in the editor, and again when its first words come. */
    awaitDecision: { editor: Editor; text: WaitingText };
    /** Sent when a text no longer waits for the writer's decision. */
    decide: { editor: Editor; text: WaitingText };
    /** Sent when the undo history of the editor is put aside, before others change the text. */
    putAside: { editor: Editor; history: EditorHistory };
    /** Sent when that text has returned, and its history with it. */
    returnSteps: { editor: Editor; history: EditorHistory };
    /** Sent when the editor has lost its undo history. */
    forget: { editor: Editor };
  }
}

export interface DocumentRange {
  from: number;
  to: number;
}

const passiveUiSync = '__tamberlynPassiveUiSync';

/** Marks a transaction that only brings outside information to the editor, so that no toolbar redraws for it. */
export function markPassiveUiSync(transaction: Transaction): Transaction {
  return transaction.setMeta(passiveUiSync, true);
}

export const isPassiveUiSync = (transaction: Transaction): boolean =>
  transaction.getMeta(passiveUiSync) === true;

const quietSelections = new WeakSet<Selection>();

/** Marks a selection that the program has made, so that no toolbar appears over it. */
export function markQuietSelection(transaction: Transaction): Transaction {
  quietSelections.add(transaction.selection);
  return transaction;
}

export const isQuietSelection = (selection: Selection): boolean => quietSelections.has(selection);

/** Ends a chain of commands. If they leave the text as it was, an undo step would do nothing, so there is none. */
export const skipIfUnchanged: Command = ({ tr }) => {
  if (tr.docChanged && withoutIds(tr.doc).eq(withoutIds(tr.before))) tr.setMeta('preventDispatch', true);
  return true;
};

/** Whether a position is inside a block of one of these types. */
export const isWithin = (position: ResolvedPos, ...types: string[]): boolean =>
  Boolean(findParentNodeClosestToPos(position, ({ type }) => types.includes(type.name)));

/** Whether the range contains such a node or lies within one. */
export function rangeTouchesNode(
  doc: Node,
  { from, to }: DocumentRange,
  test: (node: Node) => boolean,
): boolean {
  let isTouched = false;
  doc.nodesBetween(from, to, (node) => {
    isTouched ||= test(node);
    return !isTouched && !node.isTextblock;
  });
  return isTouched;
}

/** Sorts the ranges and joins those that overlap or touch. */
function mergeRanges(ranges: DocumentRange[]): DocumentRange[] {
  const merged: DocumentRange[] = [];
  for (const range of ranges.toSorted((a, b) => a.from - b.from)) {
    const last = merged.at(-1);
    if (last && range.from <= last.to) last.to = Math.max(last.to, range.to);
    else merged.push({ ...range });
  }
  return merged;
}

/** A change of a document by one or several transactions. */
export type DocumentChange = Pick<Transaction, 'mapping' | 'doc'>;

/**
 * The changed ranges, as positions in the resulting document. A deletion gives a range of one position, so that the
 * text around it is checked again.
 */
export function changedRanges({ mapping, doc }: DocumentChange): DocumentRange[] {
  const ranges: DocumentRange[] = [];
  mapping.maps.forEach((map, step) => {
    const later = mapping.maps.slice(step + 1);
    const follow = (position: number, side: number) =>
      later.reduce((mapped, laterMap) => laterMap.map(mapped, side), position);
    map.forEach((_oldFrom, _oldTo, newFrom, newTo) => {
      ranges.push(clampRange({ from: follow(newFrom, -1), to: follow(newTo, 1) }, doc));
    });
  });
  return mergeRanges(ranges);
}

function clampRange({ from, to }: DocumentRange, { content: { size } }: Node): DocumentRange {
  const start = Math.min(Math.max(from, 0), size);
  return { from: start, to: Math.min(Math.max(to, start + 1), size) };
}

export function useEditorEvent<Name extends keyof EditorEvents>(
  editor: Editor | null | undefined,
  name: Name,
  callback: (event: EditorEvents[Name]) => void,
) {
  const latest = useRef(callback);
  latest.current = callback;
  useEffect(() => {
    if (!editor) return;
    const listener = (event: EditorEvents[Name]) => latest.current(event);
    editor.on(name, listener as never);
    return () => void editor.off(name, listener as never);
  }, [editor, name]);
}

export const useEditorTransactionListener = (
  editor: Editor | null | undefined,
  callback: (event: EditorEvents['transaction']) => void,
) => useEditorEvent(editor, 'transaction', callback);

/** Returns a function that tells, once for each change, whether it is an undo or redo in the editor. */
export function useHistorySteps(editor: Editor | null): () => UndoDirection | undefined {
  const step = useRef<UndoDirection>(undefined);
  useEditorTransactionListener(editor, ({ transaction }) => {
    if (transaction.docChanged) step.current = historyStep(transaction);
  });
  return () => {
    const takenStep = step.current;
    step.current = undefined;
    return takenStep;
  };
}

/**
 * Renders a toolbar again when its state has changed, since the editor component does not render while the writer
 * types. A letter that changes no state is skipped: in a long text, rendering would take longer than the letter.
 */
export function useEditorRerender(editor: Editor | null | undefined) {
  const [, rerender] = useReducer((count: number) => count + 1, 0);
  const shown = useRef('');
  useEditorTransactionListener(editor, ({ editor: { state }, transaction, appendedTransactions }) => {
    if (isPassiveUiSync(transaction)) return;
    const concerns = (tr: Transaction) => tr.selectionSet || tr.docChanged || tr.storedMarksSet;
    if (!concerns(transaction) && !appendedTransactions.some(concerns)) return;
    const next = state.selection.empty ? formatAtCaret(state) : '';
    if (next && next === shown.current) return;
    shown.current = next;
    rerender();
  });
}

/** All that a toolbar can show while nothing is selected. */
function formatAtCaret(state: EditorState): string {
  const { $from } = state.selection;
  const blocks = Array.from({ length: $from.depth }, (_, depth) => [
    $from.index(depth),
    $from.node(depth + 1).type.name,
    $from.node(depth + 1).attrs,
  ]);
  const marks = state.storedMarks ?? $from.marks();
  return JSON.stringify([blocks, marks, undoDepth(state) > 0, redoDepth(state) > 0]);
}

/** Mounts an editor in the element of the returned ref, and destroys it when the component is removed. */
export function useMountedEditor(editor: Editor) {
  const container = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    editor.mount(container.current!);
    return () => {
      readPendingInput(editor.view);
      editor.emit('leave', { editor });
      editor.unmount();
      // React may mount the same component again at once. `isDestroyed` tells that the editor is still unmounted.
      queueMicrotask(() => editor.isDestroyed && editor.destroy());
    };
  }, [editor]);
  return container;
}

/** Passes the editor to its host, and null when the component is removed. */
export function useEditorReadyCallback(
  editor: Editor | null,
  callback: ((editor: Editor | null) => void) | undefined,
) {
  const latest = useRef(callback);
  latest.current = callback;
  // A layout effect, because the host must know the editor before the next key, which may already be meant for it.
  useLayoutEffect(() => {
    latest.current?.(editor);
  }, [editor]);
  useLayoutEffect(() => () => latest.current?.(null), []);
}

/**
 * Makes the editor read the caret from the page, which it would do only a moment later. Call this before changing a
 * text or its marks from outside. Otherwise the caret jumps back to its last known place.
 */
export function readCaret(view: EditorView) {
  if (view.hasFocus()) view.dom.ownerDocument.dispatchEvent(new Event('selectionchange'));
}
