import {
  and,
  desc,
  eq,
  getTableColumns,
  gt,
  gte,
  inArray,
  isNotNull,
  isNull,
  lte,
  max,
  ne,
  notInArray,
  or,
  type SQL,
  sql,
} from 'drizzle-orm';
import { alias, type SQLiteColumn, type SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { UndoSource } from '#shared/records/common';
import type {
  ChangedThing,
  UndoActionType,
  UndoEntityType,
  UndoHistoryEntry,
  UndoHistoryListParams,
  UndoState,
} from '#shared/records/undo';
import { dateAfter } from '../../records/dates';
import { same } from '../../records/patches';
import type { Connection, Database } from '../../storage/database';
import {
  actsTable,
  chaptersTable,
  generateUniqueString,
  undoHistoryTable as history,
  labelsTable,
  loreEntriesTable,
  loreFieldSelectOptionsTable,
  loreFieldsTable,
  notesTable,
  novelsTable,
  promptsTable,
  scenesTable,
} from '../../storage/schema';
import { invert, join, type RowChange } from './row-changes';
import { StepRows } from './step-rows';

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
  /** It was made before it is recorded: what was undone since can still be redone. */
  isLate?: boolean;
}

export interface UndoRecordOptions {
  /** Let an earlier standing entry of the same action on the same thing absorb this one. */
  allowMerge?: boolean;
  /** How long after its last change an entry without a group still absorbs the next. */
  mergeWindowMs?: number;
  /** A new change makes what was undone of the same action on the same thing impossible to redo. */
  invalidateRedo?: boolean;
}

type Row = typeof history.$inferSelect;
type Scope = Pick<UndoHistoryEntry, 'entityType' | 'entityId' | 'actionType'>;

/** Entries of these kinds, which nothing records any more, are never offered. */
const ignoredActionTypes = ['scene.content'];

const notUndone = isNull(history.undoneAt);
const redoable = and(isNotNull(history.undoneAt), isNull(history.invalidatedAt))!;
const offered = notInArray(sql`${history.actionType}`, ignoredActionTypes);

/** Writes of one millisecond keep the order in which they were made. */
const rowid = sql`${history}.rowid`;
const newestFirst = [desc(history.createdAt), desc(rowid)];
const latestUndoneFirst = [desc(history.undoneAt)];

/** Later changes of a document are undone with the earlier one. Other later changes are undone and made again. */
const documentActions: UndoActionType[] = ['scene.content.revision', 'note.content'];

/** So many steps away an earlier state is still looked for. */
const farthest = 100;

/**
 * The lasting record of every change to the story that can be taken back. A service records its change in the
 * transaction that makes it; what to undo and redo is decided elsewhere.
 *
 * Undo puts the writes of several services into one transaction. So the write methods of a service are plain
 * functions, not `async` ones: they have written, or have thrown, when they return. Work that takes longer and
 * may follow the commit is what they answer a promise for.
 */
export class UndoHistoryModel {
  private readonly steps;
  readonly rows: StepRows;
  /** Typed text comes into the history before the writer's next change. */
  keepTyped = () => {};

  constructor(private readonly db: Database) {
    this.steps = prepareSteps(db);
    this.rows = new StepRows(db);
  }

  record(connection: Connection, draft: UndoDraft, options: UndoRecordOptions = {}): UndoHistoryEntry {
    if (draft.source !== 'chat_tool') this.keepTyped();
    const now = new Date();
    const at = this.dateOfStep(draft.isLate);
    const endsRedo = options.invalidateRedo !== false && this.endRedo(connection, draft, at);
    const mayMerge = options.allowMerge && !endsRedo;
    const earlier = mayMerge && this.mergeable(connection, draft, now, options.mergeWindowMs);
    const change = {
      afterJson: draft.after ?? null,
      description: draft.description ?? null,
      source: draft.source ?? 'ui',
      createdAt: at,
      updatedAt: at,
    };
    if (!earlier) {
      const { entityType, entityId, actionType, novelId = null, groupId = null, before = null } = draft;
      const row = { ...change, entityType, entityId, actionType, novelId, beforeJson: before, groupId };
      return this.recorded(this.steps.add.get({ ...row, id: generateUniqueString() }));
    }
    const merged = connection
      .update(history)
      .set({ ...change, groupId: draft.groupId ?? earlier.groupId })
      .where(eq(history.id, earlier.id))
      .returning()
      .get();
    moveToTop(connection, earlier.id);
    return this.recorded(merged);
  }

  /** Changes and undos lie on one line, also after the clock was set back: the last of them is undone or redone first. */
  private dateOfStep(isLate = false): string {
    const [lastChange, lastUndo] = [
      this.steps.lastChange.get()?.createdAt,
      this.steps.lastUndo.get()?.undoneAt,
    ];
    if (isLate && lastChange && lastUndo) return lastChange;
    const next = lastUndo ? Date.parse(lastUndo) + 1 : 0;
    return new Date(Math.max(Date.now(), next, lastChange ? Date.parse(lastChange) : 0)).toISOString();
  }

  /** The rows that the transaction writes belong to the entry. The text of a scene has a history of its own. */
  private recorded(row: Row): UndoHistoryEntry {
    const entry = this.toEntry(row);
    const { id, groupId, after } = entry;
    if (entry.actionType !== 'scene.content.revision')
      this.rows.assignTo({ id, groupId, fields: Object.keys(after ?? {}) });
    return entry;
  }

  /** Undone steps of the same action on the same thing can no longer be redone. Answers whether there were any. */
  private endRedo(connection: Connection, draft: UndoDraft, at: string): boolean {
    const { entityType, entityId, actionType } = draft;
    if (!this.steps.undone.get({ entityType, entityId, actionType })) return false;
    const ended = connection
      .update(history)
      .set({ invalidatedAt: at, updatedAt: at })
      .where(and(inScope(draft), redoable))
      .run();
    return ended.changes > 0;
  }

  /**
   * The entry that may absorb the draft: of its group however old it is, without a group only a recent one of the same
   * author. The draft has to begin where it ended, or undo would run over what was done in between. A change of
   * structure mode always stands in between, because undoing it sets titles and places too.
   */
  private mergeable(connection: Connection, draft: UndoDraft, now: Date, mergeWindowMs = 2000) {
    const since = new Date(now.getTime() - Math.max(100, mergeWindowMs)).toISOString();
    const near = draft.groupId
      ? eq(history.groupId, draft.groupId)
      : and(gte(history.createdAt, since), lte(history.createdAt, now.toISOString()));
    const converted = inScope({
      entityType: 'novel',
      entityId: draft.novelId ?? '',
      actionType: 'novel.structureMode',
    });
    const newest = connection
      .select()
      .from(history)
      .where(and(or(inScope(draft), converted), notUndone, near))
      .orderBy(...newestFirst)
      .limit(1)
      .get();
    if (!newest || newest.actionType !== draft.actionType || !same(newest.afterJson, draft.before)) return;
    const isOfAuthor = (newest.source ?? 'ui') === (draft.source ?? 'ui');
    return draft.groupId || isOfAuthor ? newest : undefined;
  }

  toEntry(row: Row): UndoHistoryEntry {
    const source = row.source ?? 'ui';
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
      entityLabel: null,
      novelLabel: null,
    };
  }

  list({ novelId, status, limit = 50, offset }: UndoHistoryListParams = {}): UndoHistoryEntry[] {
    const [state, order] = status === 'redo' ? [redoable, latestUndoneFirst] : [notUndone, newestFirst];
    const count = Math.min(200, Math.max(1, Math.trunc(Number(limit)) || 1));
    return this.find(and(state, offered, ofNovel(novelId)), order, count, offset);
  }

  /** The list with the present names of the things and of their novels, hidden ones included. */
  listWithLabels(params: UndoHistoryListParams = {}): UndoHistoryEntry[] {
    const entries = this.list(params);
    const novels = this.labels(
      novelTitles,
      entries.map((entry) => entry.novelId),
    );
    const byType = new Map(
      [...new Set(entries.map((entry) => entry.entityType))].map((type) => {
        const ids = entries.filter((entry) => entry.entityType === type).map((entry) => entry.entityId);
        return [type, this.labels(entityLabels[type], ids)];
      }),
    );
    return entries.map((entry) => ({
      ...entry,
      entityLabel: byType.get(entry.entityType)?.get(entry.entityId) ?? null,
      novelLabel: novels.get(entry.novelId) ?? null,
    }));
  }

  private labels(kind: Labelled | null, ids: (string | null)[]): Map<string | null, string | null> {
    const known = [...new Set(ids)].filter((id) => id !== null);
    if (!kind || known.length === 0) return new Map();
    const { table, label } = kind;
    const rows = this.db.select({ id: table.id, label }).from(table).where(inArray(table.id, known)).all();
    return new Map(rows.map((row) => [row.id as string, row.label as string | null]));
  }

  getById(id: string): UndoHistoryEntry | null {
    return this.first(eq(history.id, id));
  }

  getLatestUndoable(novelId?: string | null): UndoHistoryEntry | null {
    return this.first(and(notUndone, offered, ofNovel(novelId)));
  }

  getLatestRedoable(novelId?: string | null): UndoHistoryEntry | null {
    return this.first(and(redoable, offered, ofNovel(novelId)), latestUndoneFirst);
  }

  /** The newest entry of one action on one thing, in whatever state. */
  getLatestForEntityAction(
    entityType: UndoEntityType,
    entityId: string,
    actionType: UndoActionType,
  ): UndoHistoryEntry | null {
    return this.first(inScope({ entityType, entityId, actionType }));
  }

  /** Whether the writer has done something else since the entry was undone. */
  isOvertaken({ novelId, undoneAt }: UndoHistoryEntry): boolean {
    const since = and(notUndone, gt(history.createdAt, undoneAt ?? ''), ne(history.source, 'chat_tool'));
    return this.first(and(since, ofNovel(novelId))) !== null;
  }

  /** The steps on either side of a thing's present state: the one that led to it, and the one undone last. */
  getNeighbours(scope: Scope): { standing: UndoHistoryEntry | null; undone: UndoHistoryEntry | null } {
    const { entityType, entityId, actionType } = scope;
    const [standing = null, undone = null] = [this.steps.standing, this.steps.undone].map((step) => {
      const row = step.get({ entityType, entityId, actionType });
      return row && this.toEntry(row);
    });
    const isNext = undone && !(standing && undone.createdAt < standing.createdAt);
    return { standing, undone: isNext ? undone : null };
  }

  /**
   * For a field that has a history of its own: the writer has gone back or forth in it and stopped at a state. The steps
   * on the way count as undone, or as made again. One that the writer has left in its middle is parted there.
   */
  recordEditorStep(change: UndoDraft, direction: 'undo' | 'redo'): void {
    const state = (change.after ?? null) as UndoState;
    if (this.moveTo(change, state)) return;
    const { standing, undone } = this.getNeighbours(change);
    if (standing && undone && areParts(standing, undone)) {
      this.moveBorder(standing, undone, state);
      return;
    }
    const step = direction === 'undo' ? standing : undone?.invalidatedAt ? null : undone;
    if (step) this.splitStep(step, state);
    else if (direction === 'undo') {
      const earlier = undone && new Date(Date.parse(undone.createdAt) - 1).toISOString();
      const way = invert(this.rows.takeWritten());
      this.recordUndone({ ...change, before: change.after, after: change.before }, way, earlier);
    } else this.record(this.db, change);
  }

  /** Undoes or redoes on paper what lies between a thing's present state and one that it had before, if it had it. */
  moveTo(scope: Scope, state: UndoState): boolean {
    const back = this.find(and(inScope(scope), notUndone), newestFirst, farthest);
    const lastToUndo = back.findIndex(({ before }) => isAt(before, state));
    const forth = this.find(and(inScope(scope), redoable), latestUndoneFirst, farthest);
    const lastToRedo = forth.findIndex(({ after }) => isAt(after, state));
    const isBack = lastToUndo >= 0 && (lastToRedo < 0 || lastToUndo <= lastToRedo);
    for (const { id } of isBack ? back.slice(0, lastToUndo + 1) : []) this.markUndone(id);
    for (const { id } of isBack ? [] : forth.slice(0, lastToRedo + 1)) this.markRedone(id);
    return lastToUndo >= 0 || lastToRedo >= 0;
  }

  /** The step ends at a state in its middle. The rest of it is the next to be made again. */
  private splitStep(step: UndoHistoryEntry, state: UndoState): void {
    const { first, rest } = this.rows.split(step.id, step.undoneAt !== null);
    const ended = { afterJson: state, undoneAt: null, invalidatedAt: null };
    this.db.update(history).set(ended).where(eq(history.id, step.id)).run();
    this.rows.set(step.id, first);
    this.recordUndone({ ...step, before: state, groupId: null }, rest, step.createdAt);
  }

  /** Whoever goes on in the middle of a step leaves two parts of it, not one for each time that they have paused. */
  private moveBorder(first: UndoHistoryEntry, rest: UndoHistoryEntry, state: UndoState): void {
    const way = this.rows.takeWritten();
    this.db.update(history).set({ afterJson: state }).where(eq(history.id, first.id)).run();
    this.db.update(history).set({ beforeJson: state }).where(eq(history.id, rest.id)).run();
    this.rows.set(first.id, join([...this.rows.of(first.id), ...way]));
    this.rows.set(rest.id, join([...invert(way), ...this.rows.of(rest.id)]));
  }

  /** Lies in the history where it would if it had been recorded at that date. */
  private recordUndone(draft: UndoDraft, rows: RowChange[], createdAt?: string | null): void {
    const { id } = this.record(this.db, draft, { invalidateRedo: false });
    if (createdAt) this.db.update(history).set({ createdAt }).where(eq(history.id, id)).run();
    this.rows.set(id, rows);
    this.markUndone(id);
  }

  /** The entry and every newer standing one of its action on its thing. */
  listUndoableScopeRange(entry: UndoHistoryEntry): UndoHistoryEntry[] {
    const own = this.db.select({ rowid }).from(history).where(eq(history.id, entry.id));
    const sinceEntry = sql`(${history.createdAt}, ${rowid}) >= (${entry.createdAt}, ${own})`;
    return this.find(and(inScope(entry), notUndone, sinceEntry));
  }

  /** The things that a group has changed, each once. */
  listGroup(groupId: string): ChangedThing[] {
    const { entityType, entityId } = history;
    const things = this.db.selectDistinct({ entityType, entityId }).from(history);
    return things.where(eq(history.groupId, groupId)).all() as ChangedThing[];
  }

  /** The standing changes of a group, and what was done since to the same things: it goes back with them. */
  listUndoableGroupRange(groupId: string): UndoHistoryEntry[] {
    const [own, later] = [alias(history, 'own'), alias(history, 'later')];
    const isOnTop = and(
      eq(later.entityId, own.entityId),
      eq(later.entityType, own.entityType),
      eq(later.actionType, own.actionType),
      or(eq(later.id, own.id), inArray(own.actionType, documentActions)),
      sql`(${later.createdAt}, ${later}.rowid) >= (${own.createdAt}, ${own}.rowid)`,
    );
    const ids = this.db
      .select({ id: later.id })
      .from(own)
      .innerJoin(later, isOnTop)
      .where(and(eq(own.groupId, groupId), isNull(own.undoneAt)));
    return this.find(and(notUndone, inArray(history.id, ids)));
  }

  /** Changes that were made to a group's things before it was whole are undone and redone with it. */
  joinWhatIsOnTop(groupId: string): void {
    const ids = this.listUndoableGroupRange(groupId).map(({ id }) => id);
    const end = this.db
      .select({ createdAt: max(history.createdAt) })
      .from(history)
      .where(eq(history.groupId, groupId));
    const createdAt = sql`min(${history.createdAt}, ${end})`;
    this.db.update(history).set({ groupId, createdAt }).where(inArray(history.id, ids)).run();
  }

  /** The entry and those of its action on its thing that were undone before it, thus made after it. */
  listRedoableScopeRange(entry: UndoHistoryEntry): UndoHistoryEntry[] {
    const undoneByThen = lte(history.undoneAt, entry.undoneAt ?? entry.createdAt);
    return this.find(and(inScope(entry), redoable, undoneByThen), latestUndoneFirst);
  }

  listRedoableGroupRange(groupId: string): UndoHistoryEntry[] {
    return this.find(and(eq(history.groupId, groupId), redoable), latestUndoneFirst);
  }

  hasInvalidatedGroupRedo(groupId: string): boolean {
    return this.first(and(eq(history.groupId, groupId), isNotNull(history.invalidatedAt))) !== null;
  }

  invalidateRedoGroup(groupId: string): void {
    const now = new Date().toISOString();
    this.db
      .update(history)
      .set({ invalidatedAt: now, updatedAt: now })
      .where(and(eq(history.groupId, groupId), redoable))
      .run();
  }

  /** Each undo counts as later than the one before, even in the same millisecond: redo starts with the last. */
  markUndone(id: string): void {
    this.steps.markUndone.run({ id, undoneAt: this.dateOfStep(), updatedAt: new Date().toISOString() });
  }

  /** The state in which a thing is has another name than the steps on either side of it tell. */
  renamePresent(scope: Scope, state: object): void {
    const { standing, undone } = this.getNeighbours(scope);
    const set = (id: string, names: object) =>
      this.db.update(history).set(names).where(eq(history.id, id)).run();
    if (standing) set(standing.id, { afterJson: { ...standing.after, ...state } });
    if (undone) set(undone.id, { beforeJson: { ...undone.before, ...state } });
  }

  /** The entry leads from somewhere else, or to somewhere else, than when it was recorded. */
  rewrite(id: string, change: Partial<Pick<Row, 'beforeJson' | 'afterJson' | 'createdAt'>>): void {
    this.db.update(history).set(change).where(eq(history.id, id)).run();
  }

  /** The entry counts as made now, after all others. */
  moveToTop(id: string): void {
    const createdAt = dateAfter(this.steps.lastChange.get());
    this.db.update(history).set({ createdAt }).where(eq(history.id, id)).run();
    moveToTop(this.db, id);
  }

  /** A text that is made again takes the place of the one that stands there now, whatever stood there at first. */
  takePlaceOf(before: object, { id, createdAt, ...scope }: UndoHistoryEntry): void {
    const { standing } = this.getNeighbours(scope);
    if (standing && standing.createdAt > createdAt) this.moveToTop(id);
    this.db.update(history).set({ beforeJson: before }).where(eq(history.id, id)).run();
  }

  markRedone(id: string): void {
    this.steps.markRedone.run({ id, updatedAt: new Date().toISOString() });
  }

  private find(
    condition: SQL | undefined,
    order: SQL[] = newestFirst,
    limit = -1,
    offset = 0,
  ): UndoHistoryEntry[] {
    const rows = this.db
      .select()
      .from(history)
      .where(condition)
      .orderBy(...order)
      .limit(limit)
      .offset(offset)
      .all();
    return rows.map((row) => this.toEntry(row));
  }

  private first(condition: SQL | undefined, order?: SQL[]): UndoHistoryEntry | null {
    return this.find(condition, order, 1)[0] ?? null;
  }
}

/** A reply is undone in one go, however many steps it has: building their statements would take longer than all else. */
function prepareSteps(db: Database) {
  const value = (name: string) => sql.placeholder(name);
  const scope = and(
    eq(history.entityType, value('entityType')),
    eq(history.entityId, value('entityId')),
    eq(history.actionType, value('actionType')),
  );
  const nearest = (condition: SQL, order: SQL[]) =>
    db
      .select()
      .from(history)
      .where(and(scope, condition))
      .orderBy(...order)
      .limit(1)
      .prepare();
  const mark = (state: object) =>
    db
      .update(history)
      .set({ ...state, updatedAt: value('updatedAt') } as never)
      .where(eq(history.id, value('id')))
      .prepare();
  const { undoneAt: _, invalidatedAt: __, ...written } = getTableColumns(history);
  const values = Object.fromEntries(Object.keys(written).map((field) => [field, value(field)]));
  return {
    add: db
      .insert(history)
      .values(values as never)
      .returning()
      .prepare(),
    standing: nearest(notUndone, newestFirst),
    undone: nearest(isNotNull(history.undoneAt), latestUndoneFirst),
    lastChange: db
      .select({ createdAt: max(history.createdAt) })
      .from(history)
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

type Labelled = { table: SQLiteTable & { id: SQLiteColumn }; label: SQLiteColumn };

const novelTitles: Labelled = { table: novelsTable, label: novelsTable.title };

const entityLabels: Record<UndoEntityType, Labelled | null> = {
  novel: null,
  act: { table: actsTable, label: actsTable.title },
  chapter: { table: chaptersTable, label: chaptersTable.title },
  scene: { table: scenesTable, label: scenesTable.subtitle },
  note: { table: notesTable, label: notesTable.name },
  lore_entry: { table: loreEntriesTable, label: loreEntriesTable.name },
  lore_field: { table: loreFieldsTable, label: loreFieldsTable.name },
  lore_field_option: { table: loreFieldSelectOptionsTable, label: loreFieldSelectOptionsTable.label },
  prompt: { table: promptsTable, label: promptsTable.name },
  label: { table: labelsTable, label: labelsTable.label },
  labels: null,
};

function inScope({ entityType, entityId, actionType }: Scope): SQL {
  return and(
    eq(history.entityType, entityType),
    eq(history.entityId, entityId),
    eq(history.actionType, actionType),
  )!;
}

/** Whether the writer has left a step of the editor's in its middle. */
const areParts = (first: UndoHistoryEntry, rest: UndoHistoryEntry) =>
  first.createdAt === rest.createdAt && !rest.invalidatedAt && isAt(first.after, rest.before);

/** An entry may say more of a state than what it is known by. */
function isAt(one: UndoState, state: UndoState): boolean {
  if (!one || !state) return one === state;
  return Object.entries(state).every(([field, value]) => same(value, one[field]));
}

function ofNovel(novelId: string | null | undefined): SQL | undefined {
  return novelId ? eq(history.novelId, novelId) : undefined;
}

/** An entry that absorbed a change counts as made now, also beside one made in the same millisecond. */
function moveToTop(connection: Connection, id: string): void {
  connection.run(sql`update ${history} set rowid = (select max(rowid) + 1 from ${history}) where id = ${id}`);
}
