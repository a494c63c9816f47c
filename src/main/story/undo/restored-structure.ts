import { eq } from 'drizzle-orm';
import type { EntityState } from '#shared/records/common';
import { groupBy } from '../../records/grouping';
import type { Database } from '../../storage/database';
import { chapterLevel, type Level, nextPosition, sceneLevel } from '../positions';
import { placeForChapter, placeForScene } from '../structure';
import type { RowChange, Values } from './row-changes';

/** Acts stand in order under a novel, chapters under an act, scenes under a chapter. */
export const parentColumns: Record<string, string> = {
  acts: 'novel_id',
  chapters: 'act_id',
  scenes: 'chapter_id',
};
const parentsOf: Record<string, string> = {
  acts: '?',
  chapters: 'select id from acts where novel_id = ?',
  scenes: 'select chapters.id from acts join chapters on act_id = acts.id where novel_id = ?',
};
const containers: Record<string, string> = { act_id: 'acts', chapter_id: 'chapters' };

type Read = (row: Pick<RowChange, 'table' | 'key'>) => Values | undefined;

/**
 * The changes of one table, without those places that fit no more when a step is made again: what is hidden now stays where it
 * is, nothing moves to something hidden, and rows that had only made way for others keep the order that they have now.
 */
export function withFittingPlaces(table: string, changes: RowChange[], read: Read): RowChange[] {
  const parent = parentColumns[table]!;
  const moved = changes.filter(({ after }) => parent in after!);
  const shifted = changes.filter(
    ({ after }) => 'position' in after! && !(parent in after || 'state' in after),
  );
  const siblings = [...groupBy(shifted, (change) => String(read(change)?.[parent])).values()];
  const staying = new Set([
    ...moved.filter((change) => !mayMove(change, parent, read)),
    ...siblings.filter((rows) => !isAsFound(rows, read) && !isNewOrder(rows)).flat(),
  ]);
  return changes.map((change) => {
    if (!staying.has(change)) return change;
    const { position: _, [parent]: __, ...after } = change.after!;
    return { ...change, after };
  });
}

/** Into something hidden goes only what is hidden with it. */
function mayMove(change: RowChange, column: string, read: Read): boolean {
  const { [column]: parentId, state } = change.after!;
  if (!state && read(change)?.state !== 'active') return false;
  const table = containers[column];
  if (!table || (state && state !== 'active')) return true;
  const parent = read({ table, key: JSON.stringify([parentId]) });
  return parent?.state === 'active' || parent?.state === 'archived';
}

const isAsFound = (rows: RowChange[], read: Read) =>
  rows.every((row) => read(row)?.position === row.before!.position);

function isNewOrder(changes: RowChange[]): boolean {
  const orderIn = (side: 'before' | 'after') =>
    changes.toSorted((one, other) => Number(one[side]!.position) - Number(other[side]!.position));
  const then = orderIn('after');
  return orderIn('before').some((change, index) => change !== then[index]);
}

/**
 * Whatever was put back, the writer sees all that lies in what they see, and nothing else: what is in a deleted act or
 * chapter is hidden with it, and what is in one that a change of structure mode has retired moves to the first.
 */
export function settleStructure(db: Database, novelId: string): void {
  const inActs = 'acts parent join chapters own on act_id = parent.id';
  const inChapters = `acts join chapters parent on act_id = acts.id join scenes own on chapter_id = parent.id`;
  settle(db, chapterLevel, misplaced(db, inActs, novelId), placeForChapter);
  settle(db, sceneLevel, misplaced(db, inChapters, novelId), placeForScene);
  for (const table of Object.keys(parentColumns)) countAnew(db, table, novelId);
}

interface Misplaced {
  id: string;
  parentId: string;
  parentState: EntityState;
}

/** What is seen in something hidden, or hidden in something that is seen. */
const misplaced = ({ $client: sqlite }: Database, joined: string, novelId: string) =>
  sqlite
    .prepare(
      `select own.id, parent.id parentId, parent.state parentState from ${joined}
      where novel_id = ? and own.state not in ('deleted', 'archived')
        and (own.state = 'active') <> (parent.state = 'active')`,
    )
    .all(novelId) as Misplaced[];

function settle(
  db: Database,
  level: Level,
  rows: Misplaced[],
  findPlace: (db: Database, parentId: string) => string | null,
): void {
  const updatedAt = new Date().toISOString();
  for (const { id, parentId, parentState } of rows) {
    const place = parentState === 'archived' && findPlace(db, parentId);
    const moved = place && { [level.parentField]: place, position: nextPosition(db, level, place) };
    const hidden = level === sceneLevel && parentState === 'deleted' ? 'chapter_deleted' : 'act_deleted';
    const state = parentState === 'active' || place ? 'active' : hidden;
    db.update(level.table)
      .set({ state, ...moved, updatedAt })
      .where(eq(level.table.id, id))
      .run();
  }
}

/** The rows under one parent count from 1. What came last stands before what had its place. */
function countAnew({ $client: sqlite }: Database, table: string, novelId: string): void {
  const parent = parentColumns[table];
  const visible = `from ${table} where state = 'active' and ${parent} in (${parentsOf[table]})`;
  const isUneven = sqlite.prepare(
    `select 1 ${visible} group by ${parent}
    having min(position) <> 1 or max(position) <> count(*) or count(distinct position) <> count(*) limit 1`,
  );
  if (!isUneven.get(novelId)) return;
  sqlite
    .prepare(
      `update ${table} set position = place from (
        select id, row_number() over (partition by ${parent} order by position, updated_at desc, id) place ${visible}
      ) counted where counted.id = ${table}.id and position <> place`,
    )
    .run(novelId);
}
