import type { UndoActionType, UndoDirection, UndoHistoryEntry, UndoState } from '#shared/records/undo';
import { invert, type RowChange } from './row-changes';
import type { UndoScope } from './undo-list';
import type { UndoDraft, UndoHistoryModel } from './undo-log';

// Text editors have an undo of their own, which goes back key by key. The functions here make the history follow it:
// they mark its entries as undone or redone, and split an entry where the writer stops in the middle of it.

/** Records that an undo or redo of the editor has changed a text. */
export function recordEditorStep(
  undoLog: UndoHistoryModel,
  change: UndoDraft,
  direction: UndoDirection,
): void {
  const state = (change.after ?? null) as UndoState;
  if (matches((change.before ?? null) as UndoState, state)) return;
  if (moveToState(undoLog, change, state, direction)) return;
  const { done, undone } = undoLog.getAdjacent(change);
  const entry = direction === 'undo' ? done : undone;
  if (entry) splitEntry(undoLog, entry, state);
  // It was made before the undo, so everything else that was undone can still be redone.
  else if (direction === 'redo') undoLog.record({ ...change, isLate: true });
  else recordMissingWords(undoLog, change, undone && dateBefore(undone));
}

/**
 * Records undone words that no entry contains. Usually they were stored when the record was created. Otherwise the writer
 * has left the first text and returned to it, as by cutting a word and pasting it back. One more entry then leads from there
 * to the present text.
 */
function recordMissingWords(undoLog: UndoHistoryModel, change: UndoDraft, createdAt: string | null): void {
  const written = undoLog.rows.takeWritten();
  if (!mayBeCreatedWithText(undoLog, change)) addEntry(undoLog, change, written, createdAt);
  const words = { ...change, before: change.after, after: change.before };
  undoLog.markUndone(addEntry(undoLog, words, invert(written), createdAt));
}

/** Notes and lore entries are created with the first letters of their text, scenes without any. */
function mayBeCreatedWithText(undoLog: UndoHistoryModel, { entityType, entityId }: UndoScope): boolean {
  const creation = `${entityType.replaceAll('_', '.')}.create` as UndoActionType;
  return entityType !== 'scene' && undoLog.getLatestForEntityAction(entityType, entityId, creation) !== null;
}

/**
 * Undoes or redoes the entries between the current state and the given one, without changing the text. Returns false when
 * no entry in this direction leads to that state.
 */
export function moveToState(
  undoLog: UndoHistoryModel,
  scope: UndoScope,
  state: UndoState,
  direction: UndoDirection,
): boolean {
  const { done, undone } = undoLog.listAround(scope);
  const [entries, side] = direction === 'undo' ? [done, 'before' as const] : [undone, 'after' as const];
  const last = entries.findIndex((entry) => matches(entry[side], state));
  for (const { id } of entries.slice(0, last + 1))
    if (direction === 'undo') undoLog.markUndone(id);
    else undoLog.markRedone(id);
  return last >= 0;
}

/** Ends the entry at a state in its middle. The rest of it becomes an undone entry, which is redone next. */
function splitEntry(undoLog: UndoHistoryModel, entry: UndoHistoryEntry, state: UndoState): void {
  const { first, rest } = undoLog.rows.split(entry.id, entry.undoneAt !== null);
  if (entry.undoneAt) undoLog.markRedone(entry.id);
  undoLog.update(entry.id, { afterJson: state });
  undoLog.rows.set(entry.id, first);
  undoLog.markUndone(addEntry(undoLog, { ...entry, before: state, groupId: null }, rest, entry.createdAt));
  // The parts of an entry have the same date.
  undoLog.makeUndoneLastRows(entry);
}

/**
 * Adds an entry, after which all undone ones can still be redone. Its date is its place in the history; by default it is that
 * of the newest change before the latest undo. Returns its id.
 */
function addEntry(
  undoLog: UndoHistoryModel,
  draft: UndoDraft,
  rows: RowChange[],
  createdAt: string | null,
): string {
  const { id } = undoLog.record({ ...draft, isLate: true }, { invalidateRedo: false });
  if (createdAt) undoLog.update(id, { createdAt, updatedAt: createdAt });
  undoLog.rows.set(id, rows);
  return id;
}

/** A date that sorts an added entry before the given one. */
const dateBefore = ({ createdAt }: UndoHistoryEntry) => new Date(Date.parse(createdAt) - 1).toISOString();

/** Compares only the fields of `state`, since an entry may store more of them. */
function matches(stored: UndoState, state: UndoState): boolean {
  if (!stored || !state) return stored === state;
  return Object.entries(state).every(([field, value]) => shownText(value) === shownText(stored[field]));
}

/**
 * The part of a value that the writer sees. An editor returns an empty text for a missing one, and adds attributes to the
 * blocks of a document. Neither is an undo step. A lore text is JSON within JSON, so its quotes are escaped.
 */
export const shownText = (value: unknown) =>
  JSON.stringify(value || null)
    .replace(/\\+"/g, '"')
    .replace(/"id":(?:"[^"]*"|null),?|"textAlign":null,?/g, '')
    .replaceAll(',"attrs":{}', '');
