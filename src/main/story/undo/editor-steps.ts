import type { UndoHistoryEntry, UndoState } from '#shared/records/undo';
import { same } from '../../records/patches';
import { invert, type RowChange } from './row-changes';
import type { UndoScope } from './undo-list';
import type { UndoDraft, UndoHistoryModel } from './undo-log';

// Text editors have an undo of their own, which goes back key by key. The functions here make the history follow it:
// they mark its entries as undone or redone, and split an entry where the writer stops in the middle of it.

/** Records that an undo or redo of the editor has changed a text. */
export function recordEditorStep(
  undoLog: UndoHistoryModel,
  change: UndoDraft,
  direction: 'undo' | 'redo',
): void {
  const state = (change.after ?? null) as UndoState;
  if (moveToState(undoLog, change, state)) return;
  const { done, undone } = undoLog.getAdjacent(change);
  const entry = direction === 'undo' ? done : undone;
  if (entry) splitEntry(undoLog, entry, state);
  else if (direction === 'undo') {
    // The editor has undone a text that was stored when the record was created, so no entry contains it yet.
    const earlier = undone && new Date(Date.parse(undone.createdAt) - 1).toISOString();
    const rows = invert(undoLog.rows.takeWritten());
    recordUndone(undoLog, { ...change, before: change.after, after: change.before }, rows, earlier);
  } else undoLog.record(change);
}

/**
 * Marks entries as undone or redone up to the given state. Returns false when the history does not contain the state.
 */
export function moveToState(undoLog: UndoHistoryModel, scope: UndoScope, state: UndoState): boolean {
  const { done, undone } = undoLog.listAround(scope);
  const lastToUndo = done.findIndex(({ before }) => matches(before, state));
  const lastToRedo = undone.findIndex(({ after }) => matches(after, state));
  const isUndo = lastToUndo >= 0 && (lastToRedo < 0 || lastToUndo <= lastToRedo);
  for (const { id } of isUndo ? done.slice(0, lastToUndo + 1) : []) undoLog.markUndone(id);
  for (const { id } of isUndo ? [] : undone.slice(0, lastToRedo + 1)) undoLog.markRedone(id);
  return lastToUndo >= 0 || lastToRedo >= 0;
}

/** Ends the entry at a state in its middle. The rest of it becomes an undone entry, which is redone next. */
function splitEntry(undoLog: UndoHistoryModel, entry: UndoHistoryEntry, state: UndoState): void {
  const { first, rest } = undoLog.rows.split(entry.id, entry.undoneAt !== null);
  undoLog.update(entry.id, { afterJson: state, undoneAt: null, invalidatedAt: null });
  undoLog.rows.set(entry.id, first);
  recordUndone(undoLog, { ...entry, before: state, groupId: null }, rest, entry.createdAt);
}

/** Adds an entry that is already undone. With a date, it takes the place of a change made at that time. */
function recordUndone(
  undoLog: UndoHistoryModel,
  draft: UndoDraft,
  rows: RowChange[],
  createdAt?: string | null,
): void {
  const { id } = undoLog.record(draft, { invalidateRedo: false });
  if (createdAt) undoLog.update(id, { createdAt });
  undoLog.rows.set(id, rows);
  undoLog.markUndone(id);
}

/** Compares only the fields of `state`, since an entry may store more of them. */
function matches(stored: UndoState, state: UndoState): boolean {
  if (!stored || !state) return stored === state;
  return Object.entries(state).every(([field, value]) => same(value, stored[field]));
}
