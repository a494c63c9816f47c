import type { StructureMode } from '#shared/records/novels';
import type { Database } from '../../storage/database';
import type { StepOfNovel } from './step-rows';
import { isOfStateSql, type Route, type StoryStates, stateWith } from './story-states';
import { shownLevels } from './structure-snapshot';

/** A known state from which the wanted one can be reached. */
export interface NearestState {
  state: string;
  /** The way from the present state to this one. */
  route: Route;
  /** The steps that have to be undone there. */
  undoneIds: string[];
  /** The steps that were made since, oldest first. They have to be repeated. */
  made: StepOfNovel[];
}

/**
 * Finds the known state that is nearest to the wanted one, in which the given steps are undone if they are done now, and the other way
 * round. Often it is that state itself. Returns undefined if none of them leads there.
 */
export function findNearestState(
  db: Database,
  states: StoryStates,
  { novelId, present, changedIds }: { novelId: string; present: string; changedIds: string[] },
): NearestState | undefined {
  const routes = states.routesFrom(novelId, present);
  const wanted = stateWith(present, changedIds);
  const known = routes.get(wanted);
  if (known) return { state: wanted, route: known, undoneIds: [], made: [] };
  const passed = [...routes].map(([state, route]) => {
    const passedIds = differing(route.flatMap(({ stepIds }) => stepIds));
    return { state, route, passedIds, otherIds: differing([...passedIds, ...changedIds]) };
  });
  const isWanted = readWanted(
    db,
    changedIds,
    passed.flatMap(({ otherIds }) => otherIds),
  );
  const newest = readNewest(db, novelId, changedIds);
  const levelsOf = readLevels(db, novelId);
  const levelsWanted = levelsOf(changedIds);
  const found = passed.flatMap(({ state, route, passedIds, otherIds }) => {
    const undoneIds = otherIds.filter((id) => !isWanted.has(id));
    const made = newest.slice(0, otherIds.length - undoneIds.length);
    if (!made.every(({ id }) => otherIds.includes(id) && !changedIds.includes(id))) return [];
    // Acts and chapters that the structure mode hides there may be lost.
    const hidden = Math.max(0, levelsWanted - levelsOf(passedIds));
    return [{ state, route, undoneIds, made: made.reverse(), hidden, distance: otherIds.length }];
  });
  return found.sort((one, other) => one.hidden - other.hidden || one.distance - other.distance)[0];
}

/** The ids that occur an odd number of times. A step that was undone and redone is as it was. */
function differing(ids: string[]): string[] {
  const odd = new Set<string>();
  for (const id of ids) if (!odd.delete(id)) odd.add(id);
  return [...odd];
}

/** Those of the steps that are done in the wanted state. */
function readWanted({ $client: sqlite }: Database, changedIds: string[], ids: string[]): Set<string> {
  const wanted = sqlite.prepare(
    `select id from undo_history where id in (select value from json_each(?))
      and (undone_at is null) <> (id in (select value from json_each(?)))`,
  );
  return new Set(wanted.pluck().all(JSON.stringify(ids), JSON.stringify(changedIds)) as string[]);
}

/** The newest steps that are done in the present state or in the wanted one, the last one first. */
function readNewest({ $client: sqlite }: Database, novelId: string, changedIds: string[]) {
  const newest = sqlite.prepare(
    `select id, novel_id novelId from undo_history
    where novel_id = ? and ${isOfStateSql} and (undone_at is null or id in (select value from json_each(?)))
    order by created_at desc, rowid desc limit 500`,
  );
  return newest.all(novelId, JSON.stringify(changedIds)) as StepOfNovel[];
}

/** Returns a function that tells how many levels the novel shows after these steps were undone or redone. */
function readLevels({ $client: sqlite }: Database, novelId: string): (changedIds: string[]) => number {
  const changes = sqlite
    .prepare(
      `select id, before_json ->> 'structureMode' "before", after_json ->> 'structureMode' "after", undone_at is null isDone
      from undo_history where entity_id = ? and entity_type = 'novel' and action_type = 'novel.structureMode'
      order by created_at desc, rowid desc`,
    )
    .all(novelId) as { id: string; before: StructureMode; after: StructureMode; isDone: 0 | 1 }[];
  return (changedIds) => {
    const last = changes.find(({ id, isDone }) => Boolean(isDone) !== changedIds.includes(id));
    return shownLevels[last?.after ?? changes.at(-1)?.before ?? 'scenes_only'];
  };
}
