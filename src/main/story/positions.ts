import { and, asc, eq, gt, max, ne, or, type SQL, sql } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import type { Database } from '../storage/database';
import { actsTable, chaptersTable, scenesTable } from '../storage/schema';

/**
 * A level of the structure: acts in a novel, chapters in an act or scenes in a chapter. Positions number the visible
 * rows of a parent from 1. Those of hidden rows mean nothing.
 */
export interface Level {
  name: 'act' | 'chapter' | 'scene';
  table: typeof actsTable | typeof chaptersTable | typeof scenesTable;
  parent: SQLiteColumn;
  parentField: 'novelId' | 'actId' | 'chapterId';
  /** The level of the parent. The parent of an act is the novel. */
  above?: Level;
}

export const actLevel: Level = {
  name: 'act',
  table: actsTable,
  parent: actsTable.novelId,
  parentField: 'novelId',
};
export const chapterLevel: Level = {
  name: 'chapter',
  table: chaptersTable,
  parent: chaptersTable.actId,
  parentField: 'actId',
  above: actLevel,
};
export const sceneLevel: Level = {
  name: 'scene',
  table: scenesTable,
  parent: scenesTable.chapterId,
  parentField: 'chapterId',
  above: chapterLevel,
};

export function nextPosition(db: Database, level: Level, parentId: string): number {
  const last = db
    .select({ position: max(level.table.position) })
    .from(level.table)
    .where(visibleUnder(level, parentId))
    .get();
  return (last?.position ?? 0) + 1;
}

/** Returns a function that gives the position for each of several new rows. */
export function placesAtEnd(db: Database, level: Level): (parentId: string) => number {
  const nextPositions = new Map<string, number>();
  return (parentId) => {
    const position = nextPositions.get(parentId) ?? nextPosition(db, level, parentId);
    nextPositions.set(parentId, position + 1);
    return position;
  };
}

/** Moves the following rows up before a row is hidden. The row itself keeps its position. */
export function closeGapOf(
  db: Database,
  level: Level,
  row: { position: number } & Partial<Record<Level['parentField'], string>>,
): void {
  const { position } = level.table;
  db.update(level.table)
    .set({ position: sql`${position} - 1` })
    .where(and(visibleUnder(level, row[level.parentField]!), gt(position, row.position)))
    .run();
}

/** The new order of the rows under a parent. */
interface Arrangement {
  parentId: string;
  order: string[];
}

/** Sorts the rows. Returns the previous orders, or null if nothing has changed. */
export function arrange(
  db: Database,
  level: Level,
  arrangements: Arrangement[],
  movable?: SQL,
): string[][] | null {
  const before = arrangements.map(({ parentId }) => visibleIds(db, level, parentId));
  for (const { parentId, order } of arrangements)
    writeOrder(db, level, order, { [level.parentField]: parentId }, movable);
  // The order may lack a row that another window has just added, or name one that it has deleted. Without this, two
  // rows would share a position, or there would be gaps. The next undo would renumber the rows, and the one after it
  // would restore a wrong order.
  for (const { parentId } of arrangements) writeOrder(db, level, visibleIds(db, level, parentId));
  const changed = arrangements.some(({ order }, index) => order.join() !== before[index]!.join());
  return changed ? before : null;
}

export function visibleUnder({ table, parent }: Level, parentId: string): SQL | undefined {
  return and(eq(parent, parentId), eq(table.state, 'active'));
}

/** The ids of the visible rows under a parent, in their order. */
export function visibleIds(db: Database, level: Level, parentId: string): string[] {
  const rows = db
    .select({ id: level.table.id })
    .from(level.table)
    .where(visibleUnder(level, parentId))
    .orderBy(...siblingOrder(level))
    .all();
  return rows.map((row) => row.id);
}

/** The order of the rows under one parent. */
export function siblingOrder({ table }: Level): SQL[] {
  return [asc(table.position), asc(table.createdAt), asc(table.id)];
}

/**
 * Numbers the rows from 1 in one statement, and sets `otherValues` in the same rows. Unchanged rows are skipped, since
 * SQLite would write a scene's whole text again. Rows that `movable` excludes stay as they are.
 */
export function writeOrder(
  db: Database,
  { table }: Level,
  order: string[],
  otherValues: Record<string, string> = {},
  movable?: SQL,
): void {
  const columns = table as unknown as Record<string, SQLiteColumn>;
  const others = Object.entries(otherValues).map(([field, value]) => ne(columns[field]!, value));
  // A page or a tool may name a row twice. The last place then counts.
  const places = [...new Map(order.map((id, index) => [id, index + 1]))];
  db.update(table)
    .set({ position: sql`place.value ->> 1`, ...otherValues })
    .from(sql`json_each(${JSON.stringify(places)}) place`)
    .where(
      and(
        sql`${table.id} = place.value ->> 0`,
        or(sql`${table.position} <> place.value ->> 1`, ...others),
        movable,
      ),
    )
    .run();
}
