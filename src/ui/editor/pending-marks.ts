import { Fragment, type Mark, type Node, Slice } from '@tiptap/pm/model';
import type { Transaction } from '@tiptap/pm/state';
import type { Transform } from '@tiptap/pm/transform';
import { type PendingText, piecesOf } from './pending-text';
import { changedRanges, type DocumentRange } from './transactions';

/* The marks on the words of models' texts, which tell where each text is. */

/** Whether a mark belongs to a model's text that is none of the given ones. */
const isOfOther = ({ type, attrs }: Mark, texts: readonly PendingText[]) =>
  type.name === 'aiInteraction' && !texts.some(({ callId }) => callId === attrs.callId);

/** Removes the marks of models' texts, except for those that are still pending. */
export function removeMarks(tr: Transform, stillPending: readonly PendingText[]) {
  const marks: Mark[] = [];
  tr.doc.descendants((node) => {
    const mark = node.marks.find((each) => isOfOther(each, stillPending));
    if (mark && !marks.some((each) => each.eq(mark))) marks.push(mark);
  });
  // Each step copies the document, so a step for each paragraph would take too long.
  for (const mark of marks) tr.removeMark(0, tr.doc.content.size, mark);
}

/** Does the same for a document or a part of it. Blocks without such marks stay the same objects. */
export function withoutMarks(node: Node, stillPending: readonly PendingText[] = []): Node {
  const kept = node.marks.filter((mark) => !isOfOther(mark, stillPending));
  if (kept.length < node.marks.length) return node.mark(kept);
  const children = node.children.map((child) => withoutMarks(child, stillPending));
  return children.every((child, index) => child === node.child(index))
    ? node
    : node.copy(Fragment.from(children));
}

/** Removes the marks from copied text: a copy belongs to the writer. */
export const asOwnWords = ({ content, openStart, openEnd }: Slice): Slice =>
  new Slice(Fragment.from(content.content.map((node) => withoutMarks(node))), openStart, openEnd);

/** The pieces of a text directly before and behind a range. */
export function piecesBeside(doc: Node, { from, to }: DocumentRange, callId: string) {
  const pieces = piecesOf(doc, callId);
  const before = pieces.findLast((piece) => piece.to <= from);
  const next = pieces.find((piece) => piece.from >= to);
  return [
    before && !doc.textBetween(before.to, from) ? before : undefined,
    next && !doc.textBetween(to, next.from) ? next : undefined,
  ];
}

export const markOfPiece = (doc: Node, { from }: DocumentRange) =>
  doc.nodeAt(from)!.marks.find(({ type }) => type.name === 'aiInteraction')!;

/** Words that the writer drags out of a model's text are theirs, also if they discard the rest. */
export function takeMovedWords(tr: Transaction, { mapping }: Transaction, texts: readonly PendingText[]) {
  const { doc } = tr;
  for (const moved of changedRanges({ mapping, doc }))
    for (const { callId } of texts) {
      const pieces = piecesOf(doc, callId);
      const isMoved = ({ from, to }: DocumentRange) => moved.from <= from && to <= moved.to;
      const own = pieces.find(isMoved);
      if (own && !pieces.every(isMoved) && !piecesBeside(doc, moved, callId).some(Boolean))
        tr.removeMark(moved.from, moved.to, markOfPiece(doc, own));
    }
}
