import { dateOfChange } from '../../records/dates';
import { groupBy } from '../../records/grouping';
import { joinColumns } from '../../records/joined-documents';
import type { Database } from '../../storage/database';
import { parentColumns, withFittingPlaces } from './restored-structure';
import { invert, type RowChange, type Values } from './row-changes';
import { columnsOf, storyTables } from './row-triggers';

/** Their rows stay stored when the writer removes them: texts and others hang on them. */
const hiddenStates: Record<string, string> = {
  acts: 'deleted',
  chapters: 'deleted',
  scenes: 'deleted',
  notes: 'deleted',
  lore_fields: 'archived',
  lore_field_select_options: 'archived',
};

interface Table {
  /** A list of its columns, and the condition for one row. */
  columns: string;
  isKey: string;
  /** What its rows refer to. With some references no parent can be removed before the rows that refer to it. */
  references: { column: string; parent: string; holdsParent: 0 | 1 }[];
}

/** Writes rows as a step of the history has found or left them. */
export class RowRestorer {
  private readonly sqlite;
  private readonly tables = new Map<string, Table>();

  constructor(db: Database) {
    this.sqlite = db.$client;
  }

  /** What somebody else has changed since stays as it is. */
  takeBack(changes: RowChange[]): void {
    this.write(invert(changes), false);
  }

  /** Whatever stands there now. */
  makeAgain(changes: RowChange[]): void {
    this.write(changes, true);
  }

  private write(changes: RowChange[], isSure: boolean): void {
    // Rows that need each other come back in any order.
    this.sqlite.pragma('defer_foreign_keys = on');
    const byTable = groupBy(changes, ({ table }) => table);
    const parentsFirst = storyTables.flatMap((table) => byTable.get(table) ?? []);
    for (const change of parentsFirst.toReversed()) if (!change.after) this.remove(change);
    for (const change of parentsFirst) if (!change.before) this.insert(change);
    for (const table of storyTables) {
      const changed = (byTable.get(table) ?? []).filter(({ before, after }) => before && after);
      const isPlaced = isSure && table in parentColumns;
      const fitting = isPlaced ? withFittingPlaces(table, changed, (row) => this.read(row)) : changed;
      for (const change of fitting) this.update(change, isSure);
    }
  }

  read({ table, key }: Pick<RowChange, 'table' | 'key'>): Values | undefined {
    const { columns, isKey } = this.describe(table);
    const row = this.sqlite.prepare(`select ${columns} from ${table} where ${isKey}`);
    return row.get(...JSON.parse(key)) as Values | undefined;
  }

  /** Whether a change that was written is one for the writer: what lies deleted they do not see. */
  isSeen({ table, key, before }: Pick<RowChange, 'table' | 'key'> & Partial<RowChange>): boolean {
    if (!hiddenStates[table] || before?.state === 'active') return true;
    return this.read({ table, key })?.state === 'active';
  }

  private update(change: RowChange, isSure: boolean): void {
    const row = this.read(change);
    if (!row) return;
    const { before, after } = change as { before: Values; after: Values };
    const names = Object.keys(after).filter((name) => name in row && (isSure || row[name] === before[name]));
    // What was undone below a text that somebody has gone on with goes from that text too.
    const values = names.map((name) => [name, joinColumns(after[name], before[name], row[name])]);
    if (names.length) this.set(change, row, Object.fromEntries(values));
  }

  private set({ table, key }: RowChange, row: Values, values: Values): void {
    const all = { ...values, ...dateOf(row) };
    const assignments = Object.keys(all).map((name) => `"${name}" = ?`);
    this.sqlite
      .prepare(`update ${table} set ${assignments} where ${this.describe(table).isKey}`)
      .run(...Object.values(all), ...JSON.parse(key));
  }

  private insert(change: RowChange): void {
    if (this.read(change)) return;
    const { table, after } = change;
    const row = { ...after };
    for (const { column, parent } of this.describe(table).references) {
      const isThere = this.sqlite.prepare(`select 1 from ${parent} where id = ?`).get(row[column]);
      if (!isThere) row[column] = null;
    }
    const names = Object.keys(row).map((name) => `"${name}"`);
    const values = names.map(() => '?');
    // What it belongs to may be gone for good.
    this.sqlite
      .prepare(`insert or ignore into ${table} (${names}) values (${values})`)
      .run(...Object.values(row));
  }

  private remove(change: RowChange): void {
    const row = this.read(change);
    if (!row) return;
    const { table, key } = change;
    const state = hiddenStates[table];
    if (state && row.state !== state) this.set(change, row, { state });
    if (state) return;
    // What has come to hang on it since goes with it.
    for (const other of storyTables)
      for (const { column, parent, holdsParent } of this.describe(other).references)
        if (parent === table && holdsParent)
          this.sqlite.prepare(`delete from ${other} where "${column}" = ?`).run(row.id);
    this.sqlite.prepare(`delete from ${table} where ${this.describe(table).isKey}`).run(...JSON.parse(key));
  }

  private describe(table: string): Table {
    const known = this.tables.get(table);
    if (known) return known;
    const { names, keys } = columnsOf(this.sqlite, table);
    const references = this.sqlite.prepare(
      `select "from" "column", "table" parent, on_delete = 'NO ACTION' holdsParent from pragma_foreign_key_list(?)`,
    );
    const described = {
      columns: names.map((name) => `"${name}"`).join(),
      isKey: keys.map((name) => `"${name}" = ?`).join(' and '),
      references: references.all(table) as Table['references'],
    };
    this.tables.set(table, described);
    return described;
  }
}

/** Pages show what has the latest date. */
const dateOf = ({ updated_at: updatedAt }: Values) =>
  typeof updatedAt === 'string' ? { updated_at: dateOfChange({ updatedAt }) } : {};
