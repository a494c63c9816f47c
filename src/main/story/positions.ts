import { and, asc, eq, gt, gte, max, type SQL, sql } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import type { EntityState } from '#shared/records/common';
import type { Connection } from '../storage/database';
import { actsTable, chaptersTable, scenesTable } from '../storage/schema';

/**
 * Acts stand in order under a novel, chapters under an act, scenes under a chapter. A position is the rank among
 * the visible rows of one parent; a hidden row keeps the one it had and starts from it when it returns.
 */
export interface Level {
  table: typeof actsTable | typeof chaptersTable | typeof scenesTable;
  parent: SQLiteColumn;
  parentField: 'novelId' | 'actId' | 'chapterId';
}

export const actLevel: Level = { table: actsTable, parent: actsTable.novelId, parentField: 'novelId' };
export const chapterLevel: Level = {
  table: chaptersTable,
  parent: chaptersTable.actId,
  parentField: 'actId',
};
export const sceneLevel: Level = {
  table: scenesTable,
  parent: scenesTable.chapterId,
  parentField: 'chapterId',
};

export function nextPosition(connection: Connection, level: Level, parentId: string): number {
  const last = connection
    .select({ position: max(level.table.position) })
    .from(level.table)
    .where(visibleUnder(level, parentId))
    .get();
  return (last?.position ?? 0) + 1;
}

/** After the row at the position has been hidden. */
export function closeGap(connection: Connection, level: Level, parentId: string, position: number): void {
  shift(connection, level, -1, and(visibleUnder(level, parentId), gt(level.table.position, position)));
}

/** Makes a hidden row visible again, as near to its old place as the parent's present rows allow. */
export function reinsert(
  connection: Connection,
  level: Level,
  row: { id: string; position: number },
  parentId: string,
  now: string,
): void {
  const end = nextPosition(connection, level, parentId);
  const position = Math.min(end, Math.max(1, row.position));
  shift(connection, level, 1, and(visibleUnder(level, parentId), gte(level.table.position, position)));
  connection
    .update(level.table)
    .set({ state: 'active', position, updatedAt: now, [level.parentField]: parentId })
    .where(eq(level.table.id, row.id))
    .run();
}

/** Brings back the rows that were hidden with their parent, one after the other. Answers their ids. */
export function reinsertHidden(
  connection: Connection,
  level: Level,
  parentId: string,
  state: EntityState,
  now: string,
): string[] {
  const { table } = level;
  const rows = connection
    .select({ id: table.id, position: table.position })
    .from(table)
    .where(and(eq(level.parent, parentId), eq(table.state, state)))
    .orderBy(...siblingOrder(level))
    .all();
  for (const row of rows) reinsert(connection, level, row, parentId, now);
  return rows.map((row) => row.id);
}

/** One parent with its rows in the order in which they shall stand. */
export interface Arrangement {
  parentId: string;
  order: string[];
}

/** Answers the orders as they were, or null when nothing differs from them. */
export function arrange(
  connection: Connection,
  level: Level,
  arrangements: Arrangement[],
  movable?: SQL,
): string[][] | null {
  const before = arrangements.map(({ parentId }) => currentOrder(connection, level, parentId));
  for (const { parentId, order } of arrangements) {
    order.forEach((id, index) => {
      connection
        .update(level.table)
        .set({ position: index + 1, [level.parentField]: parentId })
        .where(and(eq(level.table.id, id), movable))
        .run();
    });
  }
  const changed = arrangements.some(({ order }, index) => order.join() !== before[index]!.join());
  return changed ? before : null;
}

export function visibleUnder({ table, parent }: Level, parentId: string): SQL | undefined {
  return and(eq(parent, parentId), eq(table.state, 'active'));
}

function currentOrder(connection: Connection, level: Level, parentId: string): string[] {
  const rows = connection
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

function shift(connection: Connection, { table }: Level, by: number, which: SQL | undefined): void {
  connection
    .update(table)
    .set({ position: sql`${table.position} + ${by}` })
    .where(which)
    .run();
}
