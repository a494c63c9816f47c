import type { EntityState } from '#shared/records/common';
import type { StructureMode } from '#shared/records/novels';
import type { Database } from '../../storage/database';
import { parentsOf } from './restored-structure';
import { parentColumns, type RowChange } from './row-changes';

/** The levels of the structure as their tables are called, parents before their children. */
export const levels = ['acts', 'chapters', 'scenes'] as const;
export type Level = (typeof levels)[number];

/** The number of levels that each structure mode shows. */
export const shownLevels: Record<StructureMode, number> = {
  scenes_only: 1,
  chapters_scenes: 2,
  acts_chapters_scenes: 3,
};

export interface Place {
  parentId: string;
  state: EntityState;
  position: number;
}

/** Where all acts, chapters and scenes of a novel are, also the hidden ones. */
export interface Structure {
  novelId: string;
  mode: StructureMode;
  places: Record<Level, Record<string, Place>>;
  /** The visible ones in the order of the story. */
  order: Record<Level, string[]>;
}

export function readStructure({ $client: sqlite }: Database, novelId: string): Structure {
  const mode = sqlite.prepare('select structure_mode from novels where id = ?').pluck().get(novelId);
  const read = (level: Level) => {
    const parent = parentColumns[level];
    const rows = sqlite
      .prepare(
        `select id, ${parent} parentId, state, position from ${level} where ${parent} in (${parentsOf[level]})`,
      )
      .all(novelId) as (Place & { id: string })[];
    return Object.fromEntries(rows.map(({ id, ...place }) => [id, place]));
  };
  const places = { acts: read('acts'), chapters: read('chapters'), scenes: read('scenes') };
  return withOrder({ novelId, mode: mode as StructureMode, places });
}

/** The structure after some of its rows were written. A removed row counts as deleted, since it may be needed again. */
export function withRows(structure: Structure, rows: RowChange[]): Structure {
  const { acts, chapters, scenes } = structure.places;
  const places = { acts: { ...acts }, chapters: { ...chapters }, scenes: { ...scenes } };
  let { mode } = structure;
  for (const { table, key, after } of rows) {
    if (table === 'novels') mode = after!.structure_mode as StructureMode;
    const level = places[table as Level];
    if (!level) continue;
    const [id] = JSON.parse(key) as [string];
    const values = after ?? { state: 'deleted' };
    const read = (field: keyof Place, column: string = field) => values[column] ?? level[id]?.[field];
    level[id] = {
      parentId: read('parentId', parentColumns[table]),
      state: read('state'),
      position: read('position'),
    } as Place;
  }
  return withOrder({ ...structure, mode, places });
}

export function withOrder({ novelId, mode, places }: Omit<Structure, 'order'>): Structure {
  const order: Structure['order'] = { acts: [], chapters: [], scenes: [] };
  let parents: string[] | undefined;
  for (const level of levels) {
    const rankOf = new Map(parents?.map((id, index) => [id, index]));
    const rows = Object.entries(places[level]).flatMap(([id, { parentId, state, position }]) => {
      const rank = parents ? rankOf.get(parentId) : 0;
      return state === 'active' && rank !== undefined ? [{ id, rank, position }] : [];
    });
    rows.sort((one, other) => one.rank - other.rank || one.position - other.position);
    parents = order[level] = rows.map(({ id }) => id);
  }
  return { novelId, mode, places, order };
}

/** The row changes that lead from one structure to the other. */
export function placeChanges(from: Structure, to: Structure): RowChange[] {
  const changes: RowChange[] = [];
  if (from.mode !== to.mode) {
    const [before, after] = [{ structure_mode: from.mode }, { structure_mode: to.mode }];
    changes.push({ table: 'novels', key: JSON.stringify([from.novelId]), before, after });
  }
  for (const level of levels) {
    const valuesOf = ({ parentId, state, position }: Place) => ({
      [parentColumns[level]!]: parentId,
      state,
      position,
    });
    for (const [id, old] of Object.entries(from.places[level])) {
      // A change of structure mode removes empty acts and chapters. When it is repeated, it only archives them.
      const missing: Place = old.state === 'active' ? { ...old, state: 'archived' } : old;
      const place = to.places[level][id] ?? missing;
      const { parentId, state, position } = place;
      if (parentId === old.parentId && state === old.state && position === old.position) continue;
      changes.push({
        table: level,
        key: JSON.stringify([id]),
        before: valuesOf(old),
        after: valuesOf(place),
      });
    }
  }
  return changes;
}

/** Writes the places. Each row gets a later date, since pages show the version with the latest one. */
export function writePlaces({ $client: sqlite }: Database, changes: RowChange[]): void {
  const now = new Date().toISOString();
  for (const { table, key, after } of changes) {
    const columns = Object.keys(after!).map((name) => `${name} = ?`);
    sqlite
      .prepare(
        `update ${table} set ${columns},
          updated_at = max(?, strftime('%Y-%m-%dT%H:%M:%fZ', updated_at, '+0.001 seconds'))
        where id = ?`,
      )
      .run(...Object.values(after!), now, ...JSON.parse(key));
  }
}
