import { eq } from 'drizzle-orm';
import type { EntityState } from '#shared/records/common';
import { groupBy } from '../../records/collections';
import type { Database } from '../../storage/database';
import { chapterLevel, type Level, nextPosition, sceneLevel } from '../positions';
import { placeIn } from '../structure';
import { parentColumns, type RowChange, type Values } from './row-changes';

/** The SQL for the ids of all parents in a novel, by table. */
export const parentsOf: Record<string, string> = {
  acts: '?',
  chapters: 'select id from acts where novel_id = ?',
  scenes: 'select chapters.id from acts join chapters on act_id = acts.id where novel_id = ?',
};
const parentTables: Record<string, string> = { act_id: 'acts', chapter_id: 'chapters' };

type Read = (row: Pick<RowChange, 'table' | 'key'>) => Values | undefined;

/**
 * Removes the moves that a redo can no longer make from the changes of a table. Deleted rows stay where they are, and
 * nothing moves into a deleted parent. Rows whose position had only shifted keep their current order.
 */
export function withoutStaleMoves(table: string, changes: RowChange[], read: Read): RowChange[] {
  const parent = parentColumns[table]!;
  const moved = changes.filter(({ after }) => parent in after!);
  const shifted = changes.filter(
    ({ after }) => 'position' in after! && !(parent in after) && !('state' in after),
  );
  const siblings = [...groupBy(shifted, (change) => String(read(change)?.[parent])).values()];
  const staying = new Set([
    ...moved.filter((change) => !mayMove(change, parent, read)),
    ...siblings.filter((rows) => !isUnchanged(rows, read) && !isNewOrder(rows)).flat(),
  ]);
  return changes.map((change) => {
    if (!staying.has(change)) return change;
    const { position: _, [parent]: __, ...after } = change.after!;
    return { ...change, after };
  });
}

/**
 * Whether the new parent is visible, or the row is deleted along with it. The parent may also be archived, since
 * `repairStructure` then moves the row to a visible one.
 */
function mayMove(change: RowChange, column: string, read: Read): boolean {
  const { [column]: parentId, state: newState } = change.after!;
  if (newState && newState !== 'active') return true;
  if (!newState && read(change)?.state !== 'active') return false;
  const table = parentTables[column];
  if (!table) return true;
  const parent = read({ table, key: JSON.stringify([parentId]) });
  return parent?.state === 'active' || parent?.state === 'archived';
}

const isUnchanged = (rows: RowChange[], read: Read) =>
  rows.every((row) => read(row)?.position === row.before!.position);

/** Whether the step has sorted the rows, and not only made room for another one. */
function isNewOrder(changes: RowChange[]): boolean {
  const orderIn = (side: 'before' | 'after') =>
    changes.toSorted((one, other) => Number(one[side]!.position) - Number(other[side]!.position));
  const then = orderIn('after');
  return orderIn('before').some((change, index) => change !== then[index]);
}

/**
 * Repairs the structure after an undo or redo. Rows in a deleted act or chapter are hidden with it, and rows in a
 * visible one are shown. Rows in an act or chapter that a change of structure mode has archived move to a visible
 * one.
 */
export function repairStructure(db: Database, novelId: string): void {
  const inActs = 'acts parent join chapters own on act_id = parent.id';
  const inChapters = `acts join chapters parent on act_id = acts.id join scenes own on chapter_id = parent.id`;
  repairStates(db, chapterLevel, misplaced(db, inActs, novelId));
  repairStates(db, sceneLevel, misplaced(db, inChapters, novelId));
  for (const table of Object.keys(parentColumns)) renumber(db, table, novelId);
}

interface Misplaced {
  id: string;
  parentId: string;
  parentState: EntityState;
}

/** Visible rows in a hidden parent, and hidden rows in a visible parent. */
const misplaced = ({ $client: sqlite }: Database, joined: string, novelId: string) =>
  sqlite
    .prepare(
      `select own.id, parent.id parentId, parent.state parentState from ${joined}
      where novel_id = ? and own.state not in ('deleted', 'archived')
        and (own.state = 'active') <> (parent.state = 'active')`,
    )
    .all(novelId) as Misplaced[];

function repairStates(db: Database, level: Level, rows: Misplaced[]): void {
  const updatedAt = new Date().toISOString();
  for (const { id, parentId, parentState } of rows) {
    const newParentId = parentState === 'archived' && placeIn(db, level.above!, parentId);
    const moved = newParentId && {
      [level.parentField]: newParentId,
      position: nextPosition(db, level, newParentId),
    };
    const hidden = level === sceneLevel && parentState === 'deleted' ? 'chapter_deleted' : 'act_deleted';
    const state = parentState === 'active' || newParentId ? 'active' : hidden;
    db.update(level.table)
      .set({ state, ...moved, updatedAt })
      .where(eq(level.table.id, id))
      .run();
  }
}

/** Numbers the rows under each parent from 1. Of two rows with the same position, the one changed last comes first. */
function renumber({ $client: sqlite }: Database, table: string, novelId: string): void {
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
