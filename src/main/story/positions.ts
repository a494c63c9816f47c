import { and, asc, eq, max, ne, or, type SQL, sql } from 'drizzle-orm';
import type { SQLiteColumn } from 'drizzle-orm/sqlite-core';
import type { EntityState, MutationOptions } from '#shared/records/common';
import { groupBy } from '../records/grouping';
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

/** The same for several new rows: each call gives the next place under its parent. */
export function placesAtEnd(connection: Connection, level: Level): (parentId: string) => number {
  const taken = new Map<string, number>();
  return (parentId) => {
    const place = (taken.get(parentId) ?? nextPosition(connection, level, parentId) - 1) + 1;
    taken.set(parentId, place);
    return place;
  };
}

/** A row with the id of its parent. */
type Child = { id: string; position: number } & Partial<Record<Level['parentField'], string>>;

/** Closes the gaps of rows that are about to be hidden, one after the other. Each keeps the place that it has by then. */
export function takeOut(connection: Connection, level: Level, rows: Child[]): void {
  for (const [parentId, siblings] of groupBy(rows, (row) => row[level.parentField]!)) {
    const positions = readPositions(connection, level, parentId);
    const left = new Set(positions.keys());
    for (const { id } of siblings) {
      left.delete(id);
      for (const other of left) {
        const position = positions.get(other)!;
        if (position > positions.get(id)!) positions.set(other, position - 1);
      }
    }
    place(connection, level, [...positions]);
  }
}

/** Makes hidden rows visible again, each under the parent that is found for it. */
export function putBack<Row extends Child>(
  connection: Connection,
  level: Level,
  rows: Row[],
  findParent: (row: Row) => string,
  now: string,
): void {
  const parents = new Map<string, string>();
  for (const row of rows) {
    const own = row[level.parentField]!;
    if (!parents.has(own)) parents.set(own, findParent(row));
  }
  for (const [parentId, siblings] of groupBy(rows, (row) => parents.get(row[level.parentField]!)!))
    reinsert(connection, level, siblings, parentId, now);
}

/** Makes hidden rows visible again, one after the other, as near to their old places as the present rows allow. */
export function reinsert(
  connection: Connection,
  level: Level,
  rows: { id: string; position: number }[],
  parentId: string,
  now: string,
): void {
  const positions = readPositions(connection, level, parentId);
  const standing = [...positions.keys()];
  for (const row of rows) {
    const end = Math.max(0, ...positions.values()) + 1;
    const target = Math.min(end, Math.max(1, row.position));
    for (const [id, position] of positions) if (position >= target) positions.set(id, position + 1);
    positions.set(row.id, target);
  }
  const placesOf = (ids: string[]) => ids.map((id): Place => [id, positions.get(id)!]);
  const shown = { state: 'active', updatedAt: now, [level.parentField]: parentId };
  place(connection, level, placesOf(standing));
  place(connection, level, placesOf(rows.map(({ id }) => id)), shown);
}

function readPositions(connection: Connection, level: Level, parentId: string): Map<string, number> {
  const { table } = level;
  const standing = connection
    .select({ id: table.id, position: table.position })
    .from(table)
    .where(visibleUnder(level, parentId))
    .all();
  return new Map(standing.map((row) => [row.id, row.position]));
}

/** Brings back the rows that were hidden with their parent. Answers their ids. */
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
  reinsert(connection, level, rows, parentId, now);
  return rows.map((row) => row.id);
}

/** One parent with its rows in the order in which they shall stand. */
export interface Arrangement {
  parentId: string;
  order: string[];
}

/** Whether a change is an old one that is taken back or made again. */
export const isStep = ({ source }: MutationOptions) => source === 'undo' || source === 'redo';

/**
 * The orders that a change asks for. Those of an old step are for the rows that stand there now: none is fetched back from
 * where it has gone since, but the one that moves, and those that have come since stand at the end.
 */
export function wishedOrders(
  connection: Connection,
  level: Level,
  options: MutationOptions,
  arrangements: Arrangement[],
  moving?: string,
): Arrangement[] {
  if (!isStep(options)) return arrangements;
  return arrangements.map(({ parentId, order }) => {
    const present = currentOrder(connection, level, parentId).filter((id) => id !== moving);
    const known = order.filter((id) => id === moving || present.includes(id));
    return { parentId, order: [...known, ...present.filter((id) => !order.includes(id))] };
  });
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
    const places = order.map((id, index): Place => [id, index + 1]);
    place(connection, level, places, { [level.parentField]: parentId }, movable);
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

/** A row's id and its position. */
export type Place = [string, number];

/** Writes the rows that this changes, all at once: a scene's row holds its text, which is written with it. */
export function place(
  connection: Connection,
  { table }: Level,
  places: Place[],
  besides: Record<string, string> = {},
  movable?: SQL,
): void {
  const columns = table as unknown as Record<string, SQLiteColumn>;
  const others = Object.entries(besides).map(([field, value]) => ne(columns[field]!, value));
  connection
    .update(table)
    .set({ position: sql`place.value ->> 1`, ...besides })
    .from(sql`json_each(${JSON.stringify([...new Map(places)])}) place`)
    .where(
      and(
        sql`${table.id} = place.value ->> 0`,
        or(sql`${table.position} <> place.value ->> 1`, ...others),
        movable,
      ),
    )
    .run();
}
