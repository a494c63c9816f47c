import type { Editor } from '@tiptap/core';
import type { Node } from '@tiptap/pm/model';
import { Selection, type Transaction } from '@tiptap/pm/state';
import { clampDocPosition, findMarkRange, textblockRangeAt } from '../editor/mark-ranges';
import type { DocumentRange } from '../editor/transactions';

interface RemovalTarget {
  editor: Editor;
  /** Where the caret was when the text was asked for. */
  from: number;
}

/** Takes the text of one AI call out again, and the paragraph that it leaves empty. The undo history stays as it is. */
export function removeAiInteractionText({ editor, from }: RemovalTarget, callId: string): boolean {
  const mark = editor.schema.marks.aiInteraction;
  if (editor.isDestroyed || !editor.view.dom.isConnected || !mark) return false;
  const { state } = editor;
  const range = findMarkRange(state, mark, callId);
  if (!range) return false;
  const transaction = state.tr.delete(range.from, range.to);
  const emptied = findEmptiedParagraph(state.doc, transaction, range);
  if (emptied) transaction.delete(emptied.from, emptied.to);
  const caret = clampDocPosition(transaction.doc, transaction.mapping.map(from, -1));
  transaction.setSelection(Selection.near(transaction.doc.resolve(caret), -1));
  editor.view.dispatch(transaction.setMeta('addToHistory', false));
  return true;
}

/** The text block that held nothing but the deleted range, as it stands after the deletion. */
export function findEmptiedParagraph(
  before: Node,
  deletion: Transaction,
  range: DocumentRange,
): DocumentRange | null {
  const block = textblockRangeAt(before, range.from);
  if (!block || range.from > block.contentFrom || range.to < block.contentTo) return null;
  const from = deletion.mapping.map(block.nodeFrom, -1);
  const to = deletion.mapping.map(block.nodeTo, 1);
  const left = deletion.doc.nodeAt(from);
  return to > from && left?.isTextblock && !left.textContent.trim() ? { from, to } : null;
}
