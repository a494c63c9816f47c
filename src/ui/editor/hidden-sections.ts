import { Extension } from '@tiptap/core';
import { isHistoryTransaction } from '@tiptap/pm/history';
import type { ResolvedPos } from '@tiptap/pm/model';
import type { EditorState, Selection, Transaction } from '@tiptap/pm/state';

const takesTextOut = 'takesTextOut';

/** Allows a change to move text out of a hidden section, because the writer has asked for that. */
export const takingTextOut = (transaction: Transaction) => transaction.setMeta(takesTextOut, true);

/**
 * Keeps text in a section that is hidden from models until the writer takes it out. Delete, Backspace and whatever else joins
 * blocks would move it to the text outside, from where it would be sent. They stop at the border of the section.
 */
export const HiddenSections = Extension.create({
  name: 'hiddenSections',

  dispatchTransaction({ transaction, next }) {
    const { state } = this.editor;
    const { selection } = state;
    if (isAllowed(transaction) || !movesTextOut(transaction, selection)) return next(transaction);
    returnRest(transaction, selection);
    // The first change that moves no text out is made: the whole one, its first step, or the deletion of an empty block above.
    const changes = [transaction, firstStep(state, transaction), deleteEmptyBlockAbove(state)];
    const change = changes.find((each) => !movesTextOut(each, selection));
    if (change && !change.doc.eq(state.doc)) next(change);
  },
});

/** Whether a change may move hidden text out: on the writer's command, by undo or redo, or because another author did. */
const isAllowed = (transaction: Transaction): boolean =>
  transaction.getMeta(takesTextOut) === true ||
  isHistoryTransaction(transaction) ||
  transaction.getMeta('addToHistory') === false;

/** The depth of the outermost hidden section around a position; 0 if there is none. */
export function hiddenDepth(position: ResolvedPos): number {
  for (let depth = 1; depth <= position.depth; depth++)
    if (position.node(depth).attrs.hideFromAi) return depth;
  return 0;
}

/** Whether a change moves text out of its hidden section. When the writer shows a section, its text is still in it. */
function movesTextOut({ before, doc, mapping }: Transaction, { $to }: Selection): boolean {
  const start = before.content.findDiffStart(doc.content);
  if (start === null) return false;
  /** `side` is that of the text which is followed. */
  const isMovedOut = (old: ResolvedPos, side: -1 | 1) => {
    const depth = hiddenDepth(old);
    const { pos, deletedBefore, deletedAfter } = mapping.mapResult(old.pos, side);
    if (!depth || (side < 0 ? deletedBefore : deletedAfter)) return false;
    const now = doc.resolve(pos);
    return !hiddenDepth(now) && !isInBlock(now, old.node(depth).attrs.id);
  };
  const end = before.content.findDiffEnd(doc.content)!.a;
  // Words that are dropped behind the selection divide the rest of its last block.
  let isFound = $to.parentOffset < $to.parent.content.size && isMovedOut($to, 1);
  before.nodesBetween(Math.min(start, end), Math.max(start, end), (block, position) => {
    const { size } = block.content;
    if (block.isTextblock && size) isFound ||= isMovedOut(before.resolve(position + 1 + size), -1);
    return !isFound;
  });
  return isFound;
}

function isInBlock(position: ResolvedPos, id: string): boolean {
  for (let depth = 1; depth <= position.depth; depth++) if (position.node(depth).attrs.id === id) return true;
  return false;
}

/** Returns the text behind a deleted selection to its section, if the deletion has joined it with the text outside. */
function returnRest(change: Transaction, { $from, $to }: Selection) {
  const depth = hiddenDepth($to);
  if (depth <= $from.sharedDepth($to.pos)) return;
  const rest = $to.node(depth).cut($to.pos - $to.start(depth));
  const start = change.mapping.map($to.pos);
  const end = change.mapping.map($to.after(depth));
  // Words that were dropped into the rest would be lost.
  if (change.doc.textBetween(start, end) === rest.textContent) change.insert(end, rest).delete(start, end);
}

/**
 * The first step of a key. Backspace or Delete beside a line between two sections puts the line into the one above, and then
 * joins the one below with that.
 */
const firstStep = ({ tr, selection }: EditorState, { steps }: Transaction): Transaction =>
  selection.empty ? tr.step(steps[0]!) : tr;

/** Deletes an empty block above a section, which Backspace at the start of the section would join with it. */
function deleteEmptyBlockAbove({ tr, selection: { $from, empty } }: EditorState): Transaction {
  const depth = hiddenDepth($from);
  if (!empty || !depth) return tr;
  const start = $from.before(depth);
  const above = tr.doc.resolve(start).nodeBefore;
  return above?.isTextblock && !above.content.size ? tr.delete(start - above.nodeSize, start) : tr;
}
