import type { UndoHistoryEntry } from '#shared/records/undo';
import { groupBy } from '../../records/collections';
import type { Database } from '../../storage/database';
import { hashText } from '../../storage/hashes';
import { invert, type RowChange, rearrangedPart } from './row-changes';
import type { StepRows } from './step-rows';

/** The changes that lead to the next state, and the rows of the steps there, as `StepRows.readAll` returns them. */
export interface StoryChange {
  written: RowChange[];
  rows: string;
}

/** A way from one state to the next. It can also be gone backwards. */
interface Transition {
  id: number;
  from: string;
  to: string;
  /** The steps that are done in only one of the two states. */
  stepIds: string[];
  isBackwards: boolean;
}

export type Route = Transition[];

/** The number of transitions that are kept of a novel, and the bytes that they may take. The newest one always stays. */
const [maxCount, maxBytes] = [500, 10_000_000];

const placeActions = ['scene.create', 'scene.delete', 'scene.move'];

/** Whether a step belongs to a state: it has changed the place of something, or an act or a chapter in another way. */
export const belongsToState = ({ entityType, actionType }: UndoHistoryEntry) =>
  ['novel', 'act', 'chapter'].includes(entityType) || placeActions.includes(actionType);
export const isOfStateSql = `(
  entity_type in ('novel', 'act', 'chapter') or action_type in ('scene.create', 'scene.delete', 'scene.move')
)`;

/**
 * The earlier states of each novel, and what leads from one to another. A state is named after the steps that are done in it. So
 * when an undo or a redo leads to a state that was there before, exactly that can be restored.
 */
export class StoryStates {
  private readonly sqlite;

  constructor(
    db: Database,
    private readonly rows: StepRows,
  ) {
    this.sqlite = db.$client;
  }

  /** The name of the present state. Steps that were made since the last transition become transitions of their own. */
  present(novelId: string): string {
    const last = this.sqlite
      .prepare(
        `select iif(is_backwards, state_before, state_after) state, last_step_row row
        from undo_transitions where novel_id = ? order by gone desc limit 1`,
      )
      .get(novelId) as { state: string; row: number } | undefined;
    if (!last) return '0';
    const made = this.sqlite
      .prepare(
        `select id from undo_history where rowid > ? and novel_id = ? and ${isOfStateSql} order by rowid`,
      )
      .pluck()
      .all(last.row, novelId) as string[];
    if (!made.length) return last.state;
    // More of them would only be forgotten again.
    const latest = made.slice(-maxCount);
    const state = this.add(novelId, stateWith(last.state, made.slice(0, -maxCount)), latest);
    this.forgetOld(novelId);
    return state;
  }

  /** Adds steps that were made one after another, and returns the name of the state to which they lead. */
  add(novelId: string, state: string, stepIds: string[]): string {
    return stepIds.reduce((from, id) => {
      const rowsAfter = this.rows.readAll([id]);
      const written = this.rows.of(id).flatMap((change) => (change.isApplied ? [asShown(change)] : []));
      return this.keep(novelId, { from, stepIds: [id] }, { written, rowsBefore: '[]', rowsAfter });
    }, state);
  }

  /** Keeps what leads from a state to the one in which these steps are undone or redone. Returns the name of that. */
  keep(
    novelId: string,
    { from, stepIds }: Pick<Transition, 'from' | 'stepIds'>,
    { written, rowsBefore, rowsAfter }: { written: RowChange[]; rowsBefore: string; rowsAfter: string },
  ): string {
    const to = stateWith(from, stepIds);
    const { lastInsertRowid: id } = this.sqlite
      .prepare(
        `insert into undo_transitions
          (novel_id, state_before, state_after, step_ids, written_json, rows_before, rows_after, gone, last_step_row)
        values (?, ?, ?, ?, ?, ?, ?, 0, 0)`,
      )
      .run(novelId, from, to, JSON.stringify(stepIds), JSON.stringify(written), rowsBefore, rowsAfter);
    this.markLast({ id, isBackwards: false });
    return to;
  }

  /** Notes that the novel has gone this way last. The deletion of another novel frees row numbers, so only its own steps count. */
  private markLast({ id, isBackwards }: { id: number | bigint; isBackwards: boolean }): void {
    this.sqlite
      .prepare(
        `update undo_transitions set is_backwards = ?,
          gone = (select max(gone) + 1 from undo_transitions other where other.novel_id = undo_transitions.novel_id),
          last_step_row = coalesce((
            select rowid from undo_history not indexed where novel_id = undo_transitions.novel_id order by rowid desc limit 1
          ), 0)
        where id = ?`,
      )
      .run(Number(isBackwards), id);
  }

  /** The ways from a state to all others that are known, the shortest ones first. */
  routesFrom(novelId: string, state: string): Map<string, Route> {
    const all = this.sqlite
      .prepare(
        `select id, state_before "from", state_after "to", step_ids stepIds from undo_transitions where novel_id = ?`,
      )
      .all(novelId) as (Omit<Transition, 'stepIds' | 'isBackwards'> & { stepIds: string })[];
    const transitions = all.flatMap(({ id, from, to, stepIds: json }) => {
      const stepIds = JSON.parse(json) as string[];
      return [
        { id, from, to, stepIds, isBackwards: false },
        { id, from: to, to: from, stepIds, isBackwards: true },
      ];
    });
    const leaving = groupBy(transitions, ({ from }) => from);
    const routes = new Map<string, Route>([[state, []]]);
    // The loop also reaches the states that it adds.
    for (const [place, route] of routes)
      for (const next of leaving.get(place) ?? [])
        if (!routes.has(next.to)) routes.set(next.to, [...route, next]);
    return routes;
  }

  /** Reads what leads along a route, and notes that the novel is now at its end. */
  follow(route: Route): StoryChange[] {
    const changes = route.map(({ id, isBackwards }) => {
      const read = this.sqlite.prepare(
        `select written_json written, ${isBackwards ? 'rows_before' : 'rows_after'} rows from undo_transitions where id = ?`,
      );
      const { written: json, rows } = read.get(id) as { written: string; rows: string };
      const written = JSON.parse(json) as RowChange[];
      return { written: isBackwards ? invert(written) : written, rows };
    });
    const last = route.at(-1);
    if (last) this.markLast(last);
    return changes;
  }

  /** Forgets the oldest transitions if there are too many. Until the writer goes on, a redo may need them all. */
  private forgetOld(novelId: string): void {
    this.sqlite
      .prepare(
        `delete from undo_transitions where id in (
          select id from (
            select id, row_number() over newest number,
              sum(octet_length(written_json) + octet_length(rows_before) + octet_length(rows_after)) over newest size
            from undo_transitions where novel_id = ? window newest as (order by gone desc)
          ) where number > 1 and (number > ? or size > ?)
        )`,
      )
      .run(novelId, maxCount, maxBytes);
  }
}

/** The creation of an act, a chapter or a scene as the redo of it, which shows a row that the undo has only hidden. */
function asShown(change: RowChange): RowChange {
  if (change.before || rearrangedPart(change) !== 'structure') return change;
  return { ...change, before: { state: 'deleted' }, after: { state: change.after!.state } };
}

/** The name of the state in which these steps are done, if they were not, or undone, if they were done. */
export function stateWith(state: string, stepIds: string[]): string {
  const numberOf = (hex: string) => BigInt(`0x${hex}`);
  const names = stepIds.map((id) => numberOf(hashText(id).slice(0, 16)));
  return names.reduce((sum, name) => sum ^ name, numberOf(state)).toString(16);
}
