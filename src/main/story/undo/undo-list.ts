import {
  and,
  desc,
  eq,
  gt,
  gte,
  inArray,
  isNotNull,
  isNull,
  lte,
  ne,
  notInArray,
  or,
  type SQL,
  sql,
} from 'drizzle-orm';
import { alias } from 'drizzle-orm/sqlite-core';
import type {
  KindOfChange,
  UndoActionType,
  UndoEntityType,
  UndoHistoryEntry,
  UndoHistoryListParams,
  UndoState,
} from '#shared/records/undo';
import type { Database } from '../../storage/database';
import { prepared, type Value, type Values } from '../../storage/prepared';
import { undoHistoryTable as history } from '../../storage/schema';
import { addLabels } from './entry-labels';

export type UndoRow = typeof history.$inferSelect;

/** One action on one record, such as the renaming of an act. */
export type UndoScope = Pick<UndoHistoryEntry, 'entityType' | 'entityId' | 'actionType'>;

/** Action types that are no longer recorded. Old entries of these types are never listed. */
const ignoredActionTypes = ['scene.content'];

export const notUndone = isNull(history.undoneAt);
export const redoable = and(isNotNull(history.undoneAt), isNull(history.invalidatedAt))!;
const notIgnored = notInArray(sql`${history.actionType}`, ignoredActionTypes);

/** Sorts entries of the same millisecond in the order in which they were recorded. */
const rowid = sql`${history}.rowid`;
export const newestFirst = [desc(history.createdAt), desc(rowid)];
/** The order in which steps are undone. A redo does its step anew, which gives it a later date, but not a later place. */
const latestDoneFirst = [desc(history.updatedAt), desc(rowid)];
const latestUndoneFirst = [desc(history.undoneAt)];

/** Actions that change a document. A later change of the same document is undone together with the earlier one. */
const documentActions: UndoActionType[] = ['scene.content.revision', 'note.content'];
export const isOfDocument = ({ actionType }: UndoScope) => documentActions.includes(actionType);

const placeActions = ['scene.create', 'scene.delete', 'scene.move'];
const changesOutline = ({ entityType, actionType }: UndoScope) =>
  ['novel', 'act', 'chapter'].includes(entityType) || placeActions.includes(actionType);

/** The number of steps in which an earlier state of a text is looked for. */
const maxDistance = 100;

/** A request of a page. `document` stands for the loaded page, which counts its requests anew after a reload. */
interface PageRequest {
  document: object;
  number: number;
}

/** The entries of the undo history, and the ranges of them that are undone or redone together. */
export class UndoList {
  /** Returns the request that the program is answering. */
  currentRequest = (): PageRequest | undefined => undefined;
  /** The requests in which pages have last made, undone or redone each entry. */
  protected readonly requests = new Map<string, PageRequest | undefined>();

  constructor(protected readonly db: Database) {}

  toEntry(row: UndoRow): UndoHistoryEntry {
    const source = row.source ?? 'ui';
    const request = this.requests.get(row.id);
    return {
      id: row.id,
      entityType: row.entityType as UndoEntityType,
      entityId: row.entityId,
      novelId: row.novelId,
      actionType: row.actionType as UndoActionType,
      before: row.beforeJson as UndoState,
      after: row.afterJson as UndoState,
      description: row.description,
      source,
      groupId: row.groupId,
      performedByChatTool: source === 'chat_tool',
      createdAt: row.createdAt,
      undoneAt: row.undoneAt,
      invalidatedAt: row.invalidatedAt,
      request: request?.document === this.currentRequest()?.document ? request?.number : undefined,
      entityLabel: null,
      novelLabel: null,
    };
  }

  list({ novelId = null, status, limit = 50, offset = 0 }: UndoHistoryListParams = {}): UndoHistoryEntry[] {
    const steps = status === 'redo' ? redoSteps : undoSteps;
    const count = Math.min(200, Math.max(1, Math.trunc(Number(limit)) || 1));
    const rows = steps[novelId ? 'novel' : 'all'](this.db, novelId, count, offset);
    return rows.map((row) => this.toEntry(row));
  }

  listWithLabels(params: UndoHistoryListParams = {}): UndoHistoryEntry[] {
    return addLabels(this.db, this.list(params));
  }

  getById(id: string): UndoHistoryEntry | null {
    return this.first(eq(history.id, id));
  }

  getLatestUndoable(novelId?: string | null): UndoHistoryEntry | null {
    return this.list({ novelId, limit: 1 })[0] ?? null;
  }

  /** The newest entry of the scope, undone or not. */
  getLatestForEntityAction(
    entityType: UndoEntityType,
    entityId: string,
    actionType: UndoActionType,
  ): UndoHistoryEntry | null {
    const [row] = newest(this.db, entityType, entityId, actionType);
    return row ? this.toEntry(row) : null;
  }

  /** Whether the writer has made another change since the entry was undone. */
  hasLaterChange({ novelId, undoneAt }: UndoHistoryEntry): boolean {
    const since = and(notUndone, gt(history.createdAt, undoneAt ?? ''), ne(history.source, 'chat_tool'));
    return this.first(and(since, ofNovel(novelId))) !== null;
  }

  /** The entries next to the current state of the scope: the one that an undo takes back, and the one undone last. */
  getAdjacent({ entityType, entityId, actionType }: UndoScope): {
    done: UndoHistoryEntry | null;
    undone: UndoHistoryEntry | null;
  } {
    const [done = null, undone = null] = [lastDone, lastUndone].map((query) => {
      const [row] = query(this.db, entityType, entityId, actionType);
      return row && this.toEntry(row);
    });
    // If the writer has made changes since the undo, the undone entry no longer follows the current state.
    const isOutdated = done && undone && undone.createdAt < done.createdAt;
    return { done, undone: isOutdated ? null : undone };
  }

  /** The nearest entries of the scope in both directions. */
  listAround(scope: UndoScope): { done: UndoHistoryEntry[]; undone: UndoHistoryEntry[] } {
    return {
      done: this.find(and(inScope(scope), notUndone), newestFirst, maxDistance),
      undone: this.find(and(inScope(scope), redoable), latestUndoneFirst, maxDistance),
    };
  }

  /** The entry and all newer ones of its scope that are not undone. */
  listUndoableScopeRange(entry: UndoHistoryEntry): UndoHistoryEntry[] {
    const own = this.db
      .select({ createdAt: history.createdAt, rowid })
      .from(history)
      .where(eq(history.id, entry.id));
    const sinceEntry = sql`(${history.createdAt}, ${rowid}) >= ${own}`;
    return this.find(and(inScope(entry), notUndone, sinceEntry));
  }

  /** The kinds of change that a group has made to each record. */
  listGroup(groupId: string): KindOfChange[] {
    const { entityType, entityId, actionType } = history;
    const changes = this.db.selectDistinct({ entityType, entityId, actionType }).from(history);
    return changes.where(eq(history.groupId, groupId)).all() as KindOfChange[];
  }

  /** The entries of a group that are not undone, with all later changes of the same documents. */
  listUndoableGroupRange(groupId: string): UndoHistoryEntry[] {
    const [own, later] = [alias(history, 'own'), alias(history, 'later')];
    const isInRange = and(
      eq(later.entityId, own.entityId),
      eq(later.entityType, own.entityType),
      eq(later.actionType, own.actionType),
      or(eq(later.id, own.id), inArray(own.actionType, documentActions)),
      sql`(${later.createdAt}, ${later}.rowid) >= (${own.createdAt}, ${own}.rowid)`,
    );
    const ids = this.db
      .select({ id: later.id })
      .from(own)
      .innerJoin(later, isInRange)
      .where(and(eq(own.groupId, groupId), isNull(own.undoneAt)));
    return this.find(and(notUndone, inArray(history.id, ids)));
  }

  /** The entry and those of its scope that were undone before it, which are the changes made after it. */
  listRedoableScopeRange(entry: UndoHistoryEntry): UndoHistoryEntry[] {
    const undoneByThen = lte(history.undoneAt, entry.undoneAt ?? entry.createdAt);
    return this.find(and(inScope(entry), redoable, undoneByThen), latestUndoneFirst);
  }

  /**
   * The entry with those of its group that were undone together with it. A reply that is continued after an undo adds others
   * to the group.
   */
  listRedoableGroupRange(entry: UndoHistoryEntry): UndoHistoryEntry[] {
    const { groupId, createdAt, undoneAt } = entry;
    if (!groupId) return [entry];
    const isOfSameUndo = and(gte(history.undoneAt, createdAt), lte(history.createdAt, undoneAt ?? createdAt));
    return this.find(and(eq(history.groupId, groupId), redoable, isOfSameUndo), latestUndoneFirst);
  }

  /** Leaves out changes of the structure that were undone at another time than the entry. */
  onlyUndoneWith(entry: UndoHistoryEntry, entries: UndoHistoryEntry[]): UndoHistoryEntry[] {
    const own = this.db
      .select({ updatedAt: history.updatedAt })
      .from(history)
      .where(eq(history.id, entry.id));
    const ids = entries.map(({ id }) => id);
    const together = this.find(and(inArray(history.id, ids), eq(history.updatedAt, own)));
    return entries.filter((one) => !changesOutline(one) || together.some(({ id }) => id === one.id));
  }

  /**
   * Adds the changes of the same documents that were undone later. They were made before the given ones, which build on
   * them.
   */
  withEarlierTexts(entries: UndoHistoryEntry[]): UndoHistoryEntry[] {
    const earlier = entries
      .filter(isOfDocument)
      .flatMap((entry) =>
        this.find(and(inScope(entry), redoable, gt(history.undoneAt, entry.undoneAt!)), latestUndoneFirst),
      );
    return [...new Map([...earlier, ...entries].map((entry) => [entry.id, entry])).values()];
  }

  protected find(condition: SQL | undefined, order: SQL[] = newestFirst, limit = -1): UndoHistoryEntry[] {
    const rows = this.db
      .select()
      .from(history)
      .where(condition)
      .orderBy(...order)
      .limit(limit)
      .all();
    return rows.map((row) => this.toEntry(row));
  }

  private first(condition: SQL | undefined): UndoHistoryEntry | null {
    return this.find(condition, newestFirst, 1)[0] ?? null;
  }
}

/** The steps that a list shows, of all novels or of one. */
const stepsIn = (state: SQL, order: SQL[], { isOfNovel }: { isOfNovel: boolean }) =>
  prepared((db, novelId: Value<string | null>, limit: Value<number>, offset: Value<number>) =>
    db
      .select()
      .from(history)
      .where(and(state, notIgnored, isOfNovel ? eq(history.novelId, novelId) : undefined))
      .orderBy(...order)
      .limit(limit)
      .offset(offset),
  );
const undoSteps = {
  all: stepsIn(notUndone, latestDoneFirst, { isOfNovel: false }),
  novel: stepsIn(notUndone, latestDoneFirst, { isOfNovel: true }),
};
const redoSteps = {
  all: stepsIn(redoable, latestUndoneFirst, { isOfNovel: false }),
  novel: stepsIn(redoable, latestUndoneFirst, { isOfNovel: true }),
};

/** The first entry of a scope. */
const firstOf = (condition: SQL | undefined, order: SQL[]) =>
  prepared(
    (db, entityType: Value<UndoEntityType>, entityId: Value<string>, actionType: Value<UndoActionType>) =>
      db
        .select()
        .from(history)
        .where(and(inScope({ entityType, entityId, actionType }), condition))
        .orderBy(...order)
        .limit(1),
  );
const newest = firstOf(undefined, newestFirst);
const lastDone = firstOf(notUndone, newestFirst);
export const lastUndone = firstOf(isNotNull(history.undoneAt), latestUndoneFirst);

export function inScope({ entityType, entityId, actionType }: UndoScope | Values<UndoScope>): SQL {
  return and(
    eq(history.entityType, entityType),
    eq(history.entityId, entityId),
    eq(history.actionType, actionType),
  )!;
}

function ofNovel(novelId: string | null | undefined): SQL | undefined {
  return novelId ? eq(history.novelId, novelId) : undefined;
}
