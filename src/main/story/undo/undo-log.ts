import { and, eq, getTableColumns, gte, inArray, isNotNull, lte, max, or, sql } from 'drizzle-orm';
import type { UndoSource } from '#shared/records/common';
import type { UndoActionType, UndoEntityType, UndoHistoryEntry, UndoState } from '#shared/records/undo';
import { dateOfChange } from '../../records/dates';
import { same } from '../../records/patches';
import type { Database } from '../../storage/database';
import { generateUniqueString, undoHistoryTable as history } from '../../storage/schema';
import { StepRows } from './step-rows';
import {
  inScope,
  lastUndone,
  newestFirst,
  notUndone,
  redoable,
  UndoList,
  type UndoRow,
  type UndoScope,
} from './undo-list';

/*
 * An entry of the undo history, also called a step, is in one of three states:
 *
 * - done: it can be undone.
 * - undone, with `undoneAt`: it can be redone.
 * - invalid, with `invalidatedAt` too: it can no longer be redone, because the same thing, or another one that its group has
 *   changed, has changed since the undo.
 *
 * The entry of a scene's text names the revisions before and after the change, and that of a note has both texts. For all
 * other changes, `StepRows` stores the rows that they have written.
 */

export interface UndoDraft {
  entityType: UndoEntityType;
  entityId: string;
  novelId?: string | null;
  actionType: UndoActionType;
  before?: object | null;
  after?: object | null;
  description?: string | null;
  source?: UndoSource;
  groupId?: string | null;
  /**
   * True for a change that was made before the latest undo but is only recorded now, and for what a model has written
   * beside the writer. Its date then precedes that undo, which can still be redone if it concerns another record.
   */
  isLate?: boolean;
  /** The time of a late change, if it is known, since the change may also have been made after the latest undo. */
  madeAt?: string;
}

export interface UndoRecordOptions {
  /** Whether the change may be merged into the previous entry of the same scope. */
  allowMerge?: boolean;
  /** The time since the previous change within which changes without a group are merged. */
  mergeWindowMs?: number;
  /** Whether undone entries of the same scope can no longer be redone after this change. The default is true. */
  invalidateRedo?: boolean;
}

/**
 * The stored history of all changes that can be undone. A service records its change in the transaction that makes it.
 * `UndoHistoryService` decides which entries are undone together.
 */
export class UndoHistoryModel extends UndoList {
  /** The database rows that each entry has changed. */
  readonly rows: StepRows;
  /** Called before a change is recorded, so that the text typed until then precedes it in the history. */
  beforeRecord = (_isByChat: boolean) => {};
  /** The time of the last undo or redo. */
  private restoredAt = '';
  private readonly queries;

  constructor(db: Database) {
    super(db);
    this.queries = prepareQueries(db);
    this.rows = new StepRows(db);
  }

  record(draft: UndoDraft, options: UndoRecordOptions = {}): UndoHistoryEntry {
    if (!draft.isLate) this.beforeRecord(draft.source === 'chat_tool');
    const now = new Date();
    const createdAt = this.nextDate(draft);
    const hasEndedRedo = options.invalidateRedo !== false && this.invalidateRedo(draft, createdAt);
    // The first change after an undo gets its own entry, so that its undo leads back to where the last undo has led.
    const mayMerge = options.allowMerge && !hasEndedRedo;
    const previous = mayMerge && this.findMergeable(draft, now, options.mergeWindowMs);
    const change = {
      afterJson: draft.after ?? null,
      description: draft.description ?? null,
      source: draft.source ?? 'ui',
      createdAt,
      updatedAt: createdAt,
    };
    if (!previous) {
      const { entityType, entityId, actionType, novelId = null, groupId = null, before = null } = draft;
      const row = { ...change, entityType, entityId, actionType, novelId, beforeJson: before, groupId };
      return this.assignRows(this.queries.add.get({ ...row, id: generateUniqueString() }));
    }
    const merged = this.db
      .update(history)
      .set({ ...change, groupId: draft.groupId ?? previous.groupId })
      .where(eq(history.id, previous.id))
      .returning()
      .get();
    this.makeLastRow(previous.id);
    return this.assignRows(merged);
  }

  /** The date of the next change or undo. It is never earlier than the last one, even if the clock was set back. */
  private nextDate({ isLate, madeAt = '' }: Pick<UndoDraft, 'isLate' | 'madeAt'> = {}): string {
    const lastChange = this.queries.lastChange.get()?.createdAt;
    const lastUndo = this.queries.lastUndo.get()?.undoneAt;
    const isBeforeUndo = lastUndo && lastChange && lastUndo >= lastChange && lastUndo >= madeAt;
    if (isLate && isBeforeUndo) return lastChange;
    const afterUndo = lastUndo ? Date.parse(lastUndo) + 1 : 0;
    const others = [lastChange, this.lastDone].map((date) => Date.parse(date ?? '') || 0);
    return new Date(Math.max(Date.parse(madeAt) || Date.now(), afterUndo, ...others)).toISOString();
  }

  /** The date of the latest change or redo that is not undone. */
  private get lastDone(): string {
    return this.queries.lastDone.get()?.updatedAt ?? '';
  }

  /** Assigns the rows that the transaction writes to the entry. Texts of scenes are stored as revisions instead. */
  private assignRows(row: UndoRow): UndoHistoryEntry {
    if (row.source !== 'chat_tool') this.requests.set(row.id, this.currentRequest());
    const entry = this.toEntry(row);
    const { id, groupId, after } = entry;
    if (entry.actionType !== 'scene.content.revision')
      this.rows.assignTo({ id, groupId, fields: Object.keys(after ?? {}) });
    return entry;
  }

  /**
   * Returns whether there was anything to redo in the scope. What was undone together is redone as a whole or not at all, so
   * the rest of a group becomes invalid too.
   */
  private invalidateRedo({ entityType, entityId, actionType }: UndoDraft, date: string): boolean {
    const scope = { entityType, entityId, actionType };
    if (!lastUndone(this.db, entityType, entityId, actionType).length) return false;
    const undone = this.find(and(inScope(scope), redoable));
    const invalid = undone.flatMap((entry) => this.listRedoableGroupRange(entry));
    for (const { id } of invalid) this.update(id, { invalidatedAt: date, updatedAt: date });
    return undone.length > 0;
  }

  /**
   * The entry into which the draft can be merged: one of the same group, or a recent one of the same author. It must
   * end where the draft begins. No entry is merged across a change of structure mode, whose undo resets titles and
   * places, nor across an undo or a redo, which leads back to the story in the middle of it.
   */
  private findMergeable(draft: UndoDraft, now: Date, mergeWindowMs = 2000) {
    const since = new Date(now.getTime() - Math.max(100, mergeWindowMs)).toISOString();
    const isNear = draft.groupId
      ? eq(history.groupId, draft.groupId)
      : and(gte(history.createdAt, since), lte(history.createdAt, now.toISOString()));
    const isModeChange = inScope({
      entityType: 'novel',
      entityId: draft.novelId ?? '',
      actionType: 'novel.structureMode',
    });
    const newest = this.db
      .select()
      .from(history)
      .where(and(or(inScope(draft), isModeChange), notUndone, isNear))
      .orderBy(...newestFirst)
      .limit(1)
      .get();
    if (!newest || newest.createdAt < this.restoredAt) return;
    if (newest.actionType !== draft.actionType || !same(newest.afterJson, draft.before)) return;
    const hasSameAuthor = (newest.source ?? 'ui') === (draft.source ?? 'ui');
    return draft.groupId || hasSameAuthor ? newest : undefined;
  }

  /**
   * Adds all later changes of the group's documents to the group, so that they are undone and redone with it. They get
   * the date of its last change, so that the group keeps its place in the history.
   */
  addLaterChanges(groupId: string): void {
    const ids = this.listUndoableGroupRange(groupId).map(({ id }) => id);
    const end = this.db
      .select({ createdAt: max(history.createdAt) })
      .from(history)
      .where(eq(history.groupId, groupId));
    const createdAt = sql`min(${history.createdAt}, ${end})`;
    this.db.update(history).set({ groupId, createdAt }).where(inArray(history.id, ids)).run();
  }

  /**
   * Each undo gets a later date than the one before, since redo starts with the latest. Steps that are undone together get the same
   * `updatedAt`, by which `onlyUndoneWith` knows them.
   */
  markUndone(...ids: string[]): void {
    const updatedAt = this.nextDate();
    for (const id of ids) {
      this.requests.set(id, this.currentRequest());
      this.restoredAt = this.nextDate();
      this.queries.markUndone.run({ id, undoneAt: this.restoredAt, updatedAt });
    }
  }

  /** Each redo gets a later date than all that was done before, since undo starts with the latest. */
  markRedone(id: string): void {
    this.requests.set(id, this.currentRequest());
    this.restoredAt = dateOfChange({ updatedAt: this.lastDone });
    this.queries.markRedone.run({ id, updatedAt: this.restoredAt });
  }

  update(id: string, change: Partial<UndoRow>): void {
    this.db.update(history).set(change).where(eq(history.id, id)).run();
  }

  /** Changes how the current state of a scope is described in the entries before and after it. */
  updateCurrentState(scope: UndoScope, state: NonNullable<UndoState>): void {
    const { done, undone } = this.getAdjacent(scope);
    if (done) this.update(done.id, { afterJson: { ...done.after, ...state } });
    if (undone) this.update(undone.id, { beforeJson: { ...undone.before, ...state } });
  }

  /** Sorts the undone entries of a scope after others of the same millisecond, in the order in which they will be redone. */
  makeUndoneLastRows(scope: UndoScope): void {
    for (const { id } of this.listAround(scope).undone) this.makeLastRow(id);
  }

  /** Sorts the entry after others of the same millisecond. */
  makeLastRow(id: string): void {
    this.db.run(sql`update ${history} set rowid = (select max(rowid) + 1 from ${history}) where id = ${id}`);
  }
}

/** Prepared, since a reply of a model may be undone in hundreds of steps. */
function prepareQueries(db: Database) {
  const value = (name: string) => sql.placeholder(name);
  const mark = (state: object) =>
    db
      .update(history)
      .set({ ...state, updatedAt: value('updatedAt') } as never)
      .where(eq(history.id, value('id')))
      .prepare();
  const { undoneAt: _, invalidatedAt: __, ...columns } = getTableColumns(history);
  const values = Object.fromEntries(Object.keys(columns).map((field) => [field, value(field)]));
  return {
    add: db
      .insert(history)
      .values(values as never)
      .returning()
      .prepare(),
    lastChange: db
      .select({ createdAt: max(history.createdAt) })
      .from(history)
      .prepare(),
    lastDone: db
      .select({ updatedAt: max(history.updatedAt) })
      .from(history)
      .where(notUndone)
      .prepare(),
    lastUndo: db
      .select({ undoneAt: max(history.undoneAt) })
      .from(history)
      .where(isNotNull(history.undoneAt))
      .prepare(),
    markUndone: mark({ undoneAt: value('undoneAt') }),
    markRedone: mark({ undoneAt: null, invalidatedAt: null }),
  };
}
