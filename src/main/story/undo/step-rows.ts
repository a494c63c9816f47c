import { groupBy } from '../../records/grouping';
import type { Database } from '../../storage/database';
import { aroundTransactions } from '../../storage/transactions';
import { choose, invert, join, partOf, type RowChange } from './row-changes';
import { noteRows } from './row-triggers';

/** One of the changes that a step has made. */
export interface StepChange extends RowChange {
  /** It found its place when the step was made again. */
  stands: boolean;
}

export interface Step {
  id: string;
  novelId: string | null;
  createdAt: string;
  /** Not only standing on one that is asked for. */
  isAsked: boolean;
}

/** A step that is being recorded. */
interface Recorded {
  id: string;
  groupId: string | null;
  /** What it tells of. */
  fields: string[];
}

/** The rows behind the steps of the history: what one transaction writes belongs to the steps recorded in it. */
export class StepRows {
  private recorded: Recorded[] = [];
  private readonly sqlite;

  constructor(db: Database) {
    this.sqlite = db.$client;
    noteRows(this.sqlite);
    aroundTransactions(db, (write) => {
      this.forgetWritten();
      this.recorded = [];
      const result = write();
      if (this.recorded.length) this.share();
      return result;
    });
  }

  /** What the transaction writes belongs to this step. */
  assignTo(step: Recorded): void {
    this.recorded.push(step);
  }

  /** A group goes back as a whole. Other steps that come with one write have each the fields of which they tell. */
  private share(): void {
    const last = this.recorded.at(-1)!;
    const teller = (field: string) => this.recorded.find(({ fields }) => fields.includes(field)) ?? last;
    const shares = new Map(this.recorded.map(({ id }) => [id, [] as RowChange[]]));
    for (const change of this.takeWritten()) {
      const { before, after } = change;
      const isWhole = !before || !after || last.groupId || this.recorded.length === 1;
      if (isWhole) shares.get(last.id)!.push(change);
      else
        for (const [id, names] of groupBy(Object.keys(after), (field) => teller(field).id))
          shares.get(id)!.push({ ...change, before: choose(before, names), after: choose(after, names) });
    }
    for (const [id, changes] of shares) this.set(id, join([...this.of(id), ...changes]));
  }

  /** What the transaction has written until now. It belongs to no other step any more. */
  takeWritten(): RowChange[] {
    const rows = this.sqlite
      .prepare('select name "table", key, old, new from temp.written_rows order by rowid')
      .all() as WrittenRow[];
    if (rows.length) this.forgetWritten();
    return join(rows.map(toChange));
  }

  private forgetWritten(): void {
    this.sqlite.prepare('delete from temp.written_rows').run();
  }

  of(stepId: string): StepChange[] {
    const rows = this.sqlite
      .prepare(
        `select table_name "table", row_key key, before_json old, after_json new, stands from undo_rows
        where step_id = ? and coalesce(before_json, after_json) is not null`,
      )
      .all(stepId) as (WrittenRow & { stands: number })[];
    return rows.map(({ stands, ...row }) => ({ ...toChange(row), stands: stands === 1 }));
  }

  /**
   * Beside its changes each step has a row that says that it can be undone, and one for each part of the story in which
   * something came, went or moved: whoever does the same there later stands on it.
   */
  set(stepId: string, changes: (RowChange & { stands?: boolean })[]): void {
    const nothing = { before: null, after: null, stands: true };
    const parts = new Set(changes.map(partOf).filter((part) => part !== null));
    const marks = [...parts].map((table) => ({ table, key: '', ...nothing }));
    const whole = [...changes, ...marks, { table: 'step', key: stepId, ...nothing }];
    this.sqlite.prepare('delete from undo_rows where step_id = ?').run(stepId);
    const insert = this.sqlite.prepare('insert into undo_rows values (?, ?, ?, ?, ?, ?)');
    for (const { table, key, before, after, stands = true } of whole)
      insert.run(stepId, table, key, write(before), write(after), Number(stands));
  }

  /** Steps that go back and forth together have their rows in the last one: a hundred changes are written as one. */
  gather(steps: Step[]): Step[] {
    const changes = steps.flatMap(({ id }) => this.of(id));
    if (steps.length < 2 || changes.some(({ stands }) => !stands)) return steps;
    for (const { id } of steps) this.set(id, []);
    const last = steps.at(-1)!;
    this.set(last.id, join(changes));
    return [last];
  }

  /** Steps from before the program kept their rows have none. */
  has(stepId: string): boolean {
    return this.sqlite.prepare('select 1 from undo_rows where step_id = ? limit 1').get(stepId) !== undefined;
  }

  /** A step was left in its middle: its first part led there, and the second leads on. */
  split(stepId: string, isUndone: boolean): { first: RowChange[]; rest: RowChange[] } {
    const [way, whole] = [this.takeWritten(), this.of(stepId)];
    return isUndone
      ? { first: way, rest: join([...invert(way), ...whole]) }
      : { first: join([...whole, ...way]), rest: invert(way) };
  }

  /** The steps with all that stands on them, oldest first: later ones with rows of theirs, or of each other. */
  withStepsOnTop(stepIds: string[]): Step[] {
    const asked = new Set(stepIds);
    const later = this.sqlite
      .prepare(
        `with asked as (select value from json_each(?))
        select steps.id, novel_id novelId, created_at createdAt,
          json_group_array(iif(table_name = 'structure', novel_id, table_name || row_key)) rows
        from undo_history steps join undo_rows on step_id = steps.id
        where (created_at, steps.rowid) >= (
            select created_at, rowid from undo_history where id in asked order by created_at, rowid limit 1
          ) and (undone_at is null or steps.id in asked)
        group by created_at, steps.rowid order by created_at, steps.rowid`,
      )
      .all(JSON.stringify(stepIds)) as (Omit<Step, 'isAsked'> & { rows: string })[];
    const touched = new Set<string>();
    return later.flatMap(({ rows: json, ...step }) => {
      const [rows, isAsked] = [JSON.parse(json) as string[], asked.has(step.id)];
      if (!isAsked && !rows.some((row) => touched.has(row))) return [];
      for (const row of rows) touched.add(row);
      return [{ ...step, isAsked }];
    });
  }
}

interface WrittenRow {
  table: string;
  key: string;
  old: string | null;
  new: string | null;
}

const toChange = ({ old, new: now, ...row }: WrittenRow): RowChange => ({
  ...row,
  before: read(old),
  after: read(now),
});
const read = (json: string | null) => json && JSON.parse(json);
const write = (values: object | null) => values && JSON.stringify(values);
