import type { EntityState } from '#shared/records/common';
import type { StructureMode } from '#shared/records/novels';
import type { Database } from '../../storage/database';
import { parentsOf } from './restored-structure';
import { parentColumns, type RowChange } from './row-changes';

/** The levels of the structure as their tables are called, parents before their children. */
export const parts = ['acts', 'chapters', 'scenes'] as const;
export type Part = (typeof parts)[number];

export interface Place {
  parentId: string;
  state: EntityState;
  position: number;
}

/** Where all acts, chapters and scenes of a novel are, also the hidden ones. */
export interface Structure {
  mode: StructureMode;
  places: Record<Part, Record<string, Place>>;
  /** The visible ones in the order of the story. */
  order: Record<Part, string[]>;
}

export function readStructure({ $client: sqlite }: Database, novelId: string): Structure {
  const mode = sqlite.prepare('select structure_mode from novels where id = ?').pluck().get(novelId);
  const read = (part: Part) => {
    const parent = parentColumns[part];
    const rows = sqlite
      .prepare(
        `select id, ${parent} parentId, state, position from ${part} where ${parent} in (${parentsOf[part]})`,
      )
      .all(novelId) as (Place & { id: string })[];
    return Object.fromEntries(rows.map(({ id, ...place }) => [id, place]));
  };
  return withOrder(mode as StructureMode, {
    acts: read('acts'),
    chapters: read('chapters'),
    scenes: read('scenes'),
  });
}

/** The structure after some of its rows were written, which is quicker than reading it again. */
export function withRows(
  { mode, places: { acts, chapters, scenes } }: Structure,
  rows: RowChange[],
): Structure {
  const places = { acts: { ...acts }, chapters: { ...chapters }, scenes: { ...scenes } };
  let newMode = mode;
  for (const { table, key, after } of rows) {
    if (table === 'novels') newMode = after!.structure_mode as StructureMode;
    const part = places[table as Part];
    if (!part) continue;
    const [id] = JSON.parse(key) as [string];
    if (!after) {
      delete part[id];
      continue;
    }
    const read = (field: keyof Place, column: string = field) => after[column] ?? part[id]?.[field];
    part[id] = {
      parentId: read('parentId', parentColumns[table]),
      state: read('state'),
      position: read('position'),
    } as Place;
  }
  return withOrder(newMode, places);
}

export function withOrder(mode: StructureMode, places: Structure['places']): Structure {
  const order: Structure['order'] = { acts: [], chapters: [], scenes: [] };
  let parents: string[] | undefined;
  for (const part of parts) {
    const rankOf = new Map(parents?.map((id, index) => [id, index]));
    const rows = Object.entries(places[part]).flatMap(([id, { parentId, state, position }]) => {
      const rank = parents ? rankOf.get(parentId) : 0;
      return state === 'active' && rank !== undefined ? [{ id, rank, position }] : [];
    });
    rows.sort((one, other) => one.rank - other.rank || one.position - other.position);
    parents = order[part] = rows.map(({ id }) => id);
  }
  return { mode, places, order };
}

/** The visible part of a structure, as a text that can be compared. */
export const outlineOf = ({ mode, places, order }: Structure): string =>
  JSON.stringify([mode, ...parts.map((part) => order[part].map((id) => [id, places[part][id]!.parentId]))]);

/** Writes the places that have changed. Each row gets a later date, since pages show the version with the latest one. */
export function writeStructure({ $client: sqlite }: Database, from: Structure, to: Structure): void {
  const now = new Date().toISOString();
  for (const part of parts) {
    const update = sqlite.prepare(
      `update ${part} set ${parentColumns[part]} = ?, state = ?, position = ?,
        updated_at = max(?, strftime('%Y-%m-%dT%H:%M:%fZ', updated_at, '+0.001 seconds'))
      where id = ?`,
    );
    for (const [id, old] of Object.entries(from.places[part])) {
      // Acts and chapters that a change of mode had deleted are only archived when it is redone.
      const missing: Place = old.state === 'active' ? { ...old, state: 'archived' } : old;
      const { parentId, state, position } = to.places[part][id] ?? missing;
      if (parentId !== old.parentId || state !== old.state || position !== old.position)
        update.run(parentId, state, position, now, id);
    }
  }
}
