import { groupBy } from '../../records/collections';
import type { Database } from '../../storage/database';
import { aroundTransactions } from '../../storage/transactions';
import { OutlineHistory } from './outline-history';
import { invert, isRearrangement, isRenumbered, join, pick, type RowChange } from './row-changes';
import { createRowTriggers } from './row-triggers';

/** A change of a row as it is stored with its step. */
export interface StepChange extends RowChange {
  /** False if a redo could not make the change, because something else had changed since. */
  isApplied: boolean;
}

export interface Step {
  id: string;
  /** Whether the step itself is to be undone or redone. Other steps only depend on such a step. */
  isRequested: boolean;
  /** Whether a chat has made it, beside the writer. */
  isOfChat: boolean;
}

/** A step that was recorded in the current transaction. */
interface RecordedStep {
  id: string;
  groupId: string | null;
  /** The fields in the state of its history entry. */
  fields: string[];
}

/**
 * The database rows that each step of the undo history has changed. The rows written by a transaction belong to the
 * steps that were recorded in it.
 */
export class StepRows {
  private recorded: RecordedStep[] = [];
  private readonly sqlite;

  /** The outlines of the novels, which follow from the steps. */
  readonly outlines;

  constructor(db: Database) {
    this.sqlite = db.$client;
    this.outlines = new OutlineHistory(db, this);
    createRowTriggers(this.sqlite);
    aroundTransactions(
      db,
      (write) => {
        // Something that was written without a step may have changed an outline.
        if (this.forgetWritten()) this.outlines.forget();
        this.recorded = [];
        const result = write();
        if (this.recorded.length) this.distribute();
        return result;
      },
      () => this.outlines.forget(),
    );
  }

  /** Assigns the rows of the current transaction to the step, together with other steps recorded in it. */
  assignTo(step: RecordedStep): void {
    this.recorded.push(step);
  }

  /**
   * Stores the written rows with the recorded steps. The last step of a group gets all of them, since a group is
   * undone as a whole. Otherwise each step gets the columns that its history entry names.
   */
  private distribute(): void {
    const last = this.recorded.at(-1)!;
    const ownerOf = (field: string) => this.recorded.find(({ fields }) => fields.includes(field)) ?? last;
    const shares = new Map(this.recorded.map(({ id }) => [id, [] as RowChange[]]));
    for (const change of this.takeWritten()) {
      const { before, after } = change;
      const isWhole = !before || !after || last.groupId || this.recorded.length === 1;
      if (isWhole) shares.get(last.id)!.push(change);
      else
        for (const [id, names] of groupBy(Object.keys(after), (field) => ownerOf(field).id))
          shares.get(id)!.push({ ...change, before: pick(before, names), after: pick(after, names) });
    }
    this.outlines.note(shares);
    for (const [id, changes] of shares)
      this.set(id, join([...this.of(id), ...changes.filter((change) => !isRenumbered(change))]));
  }

  /** Returns what the transaction has written so far, and keeps it from being stored with another step. */
  takeWritten(): RowChange[] {
    const rows = this.sqlite
      .prepare('select name "table", key, old, new from temp.written_rows order by rowid')
      .all() as WrittenRow[];
    if (rows.length) this.forgetWritten();
    return join(rows.map(toChange));
  }

  private forgetWritten(): boolean {
    return this.sqlite.prepare('delete from temp.written_rows').run().changes > 0;
  }

  /** The changes of a step. Rows with the table `redo` are from an older version, which kept there what a redo needs. */
  of(stepId: string): StepChange[] {
    const rows = this.sqlite
      .prepare(
        `select table_name "table", row_key key, before_json old, after_json new, stands from undo_rows
        where step_id = ? and coalesce(before_json, after_json) is not null and table_name <> 'redo'`,
      )
      .all(stepId) as (WrittenRow & { stands: number })[];
    return rows.map(({ stands, ...row }) => ({ ...toChange(row), isApplied: stands === 1 }));
  }

  /**
   * Stores the changes of a step. One extra row tells `has` that they were stored, even if there are none. Another one, which keeps its
   * first name, makes steps depend on each other that add, remove or move something else than acts, chapters and scenes.
   */
  set(stepId: string, changes: (RowChange & { isApplied?: boolean })[]): void {
    const marker = { before: null, after: null, isApplied: true };
    const parts = changes.some(isRearrangement) ? [{ table: 'codex', key: '', ...marker }] : [];
    const rows = [...changes, ...parts, { table: 'step', key: stepId, ...marker }];
    this.sqlite.prepare('delete from undo_rows where step_id = ?').run(stepId);
    const insert = this.sqlite.prepare('insert or replace into undo_rows values (?, ?, ?, ?, ?, ?)');
    for (const { table, key, before, after, isApplied = true } of rows)
      insert.run(stepId, table, key, write(before), write(after), Number(isApplied));
  }

  /** Moves the changes of several steps to the last one, so that a group of a hundred changes is undone as one. */
  mergeSteps(steps: Step[]): Step[] {
    const filled = steps
      .map((step) => ({ step, changes: this.of(step.id) }))
      .filter((one) => one.changes.length);
    const changes = filled.flatMap((one) => one.changes);
    if (changes.some(({ isApplied }) => !isApplied)) return steps;
    const last = filled.at(-1)?.step;
    if (!last || filled.length < 2) return last ? [last] : [];
    for (const { step } of filled) this.set(step.id, []);
    this.set(last.id, join(changes));
    return [last];
  }

  /** False for steps that an old version of the program has recorded without their rows. */
  has(stepId: string): boolean {
    return this.sqlite.prepare('select 1 from undo_rows where step_id = ? limit 1').get(stepId) !== undefined;
  }

  /** Splits the changes of a step after the editor has left the text in the middle of it. */
  split(stepId: string, isUndone: boolean): { first: RowChange[]; rest: RowChange[] } {
    const [written, whole] = [this.takeWritten(), this.of(stepId)];
    return isUndone
      ? { first: written, rest: join([...invert(written), ...whole]) }
      : { first: join([...whole, ...written]), rest: invert(written) };
  }

  /**
   * The steps and all later ones that depend on them because they changed the same rows, oldest first. The outline is left out, since
   * `OutlineHistory` restores it. Older versions have marked the steps that changed it with a row for the table `structure`.
   */
  withDependentSteps(stepIds: string[]): Step[] {
    const requested = new Set(stepIds);
    const later = this.sqlite
      .prepare(
        `with requested as (select value from json_each(?))
        select steps.id, source = 'chat_tool' isOfChat, json_group_array(table_name || row_key) rows
        from undo_history steps join undo_rows on step_id = steps.id
        where (created_at, steps.rowid) >= (
            select created_at, rowid from undo_history where id in requested order by created_at, rowid limit 1
          ) and (undone_at is null or steps.id in requested)
          and table_name not in ('structure', 'novels', 'acts', 'chapters')
        group by created_at, steps.rowid order by created_at, steps.rowid`,
      )
      .all(JSON.stringify(stepIds)) as { id: string; isOfChat: number; rows: string }[];
    const changedRows = new Set<string>();
    return later.flatMap(({ id, isOfChat, rows: json }) => {
      const [rows, isRequested] = [JSON.parse(json) as string[], requested.has(id)];
      if (!isRequested && !rows.some((row) => changedRows.has(row))) return [];
      for (const row of rows) changedRows.add(row);
      return [{ id, isRequested, isOfChat: Boolean(isOfChat) }];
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
