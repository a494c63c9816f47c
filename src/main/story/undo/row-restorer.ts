import { groupBy } from '../../records/collections';
import { dateOfChange } from '../../records/dates';
import { holdsDocument, mergeColumns } from '../../records/merge-documents';
import type { Database } from '../../storage/database';
import { shownText } from './editor-steps';
import { invert, type RowChange, type Values } from './row-changes';
import { columnsOf, storyTables } from './row-triggers';

/** The state of deleted records by table. Their rows are kept, since texts and links refer to them. */
const deletedStates: Record<string, string> = {
  acts: 'deleted',
  chapters: 'deleted',
  scenes: 'deleted',
  notes: 'deleted',
  lore_fields: 'archived',
  lore_field_select_options: 'archived',
};

interface Table {
  columns: string;
  /** The SQL condition that selects a row by its primary key. */
  isKey: string;
  /** `blocksDelete` marks references whose rows must be deleted before the parent row. */
  references: { column: string; parent: string; blocksDelete: 0 | 1 }[];
}

/** Writes the rows of a step back as they were before or after it. */
export class RowRestorer {
  private readonly sqlite;
  private readonly tables = new Map<string, Table>();

  constructor(db: Database) {
    this.sqlite = db.$client;
  }

  /** Columns that have changed again since the step keep their values. */
  undo(changes: RowChange[]): void {
    this.write(invert(changes), false);
  }

  /** Columns that have changed since the undo are overwritten. Only a chat's text is merged into that of the writer, as it was at first. */
  redo(changes: RowChange[], isOfChat: boolean): void {
    this.write(changes, true, isOfChat);
  }

  private write(changes: RowChange[], overwrites: boolean, isOfChat = false): void {
    // Rows that refer to each other can then be inserted in any order.
    this.sqlite.pragma('defer_foreign_keys = on');
    const byTable = groupBy(changes, ({ table }) => table);
    const parentsFirst = storyTables.flatMap((table) => byTable.get(table) ?? []);
    for (const change of parentsFirst.toReversed()) if (!change.after) this.remove(change);
    for (const change of parentsFirst) if (!change.before) this.insert(change);
    for (const change of parentsFirst)
      if (change.before && change.after) this.update(change, overwrites, isOfChat);
  }

  read({ table, key }: Pick<RowChange, 'table' | 'key'>): Values | undefined {
    const { columns, isKey } = this.describe(table);
    const row = this.sqlite.prepare(`select ${columns} from ${table} where ${isKey}`);
    return row.get(...JSON.parse(key)) as Values | undefined;
  }

  /** Whether the writer can see the changed row. Deleted records are not shown. */
  isVisible({ table, key, before }: Pick<RowChange, 'table' | 'key'> & Partial<RowChange>): boolean {
    if (!deletedStates[table] || before?.state === 'active') return true;
    return this.read({ table, key })?.state === 'active';
  }

  private update(change: RowChange, overwrites: boolean, isOfChat: boolean): void {
    const row = this.read(change);
    if (!row) return;
    const { before, after } = change as { before: Values; after: Values };
    // An undo in an editor can lead back to the same text with other ids.
    const isUnchanged = (name: string) =>
      row[name] === before[name] || (row[name] && shownText(row[name]) === shownText(before[name]));
    const names = Object.keys(after).filter((name) => name in row && (overwrites || isUnchanged(name)));
    // A later step is redone after an earlier one was undone. Its text then still contains the undone words, which the
    // merge removes.
    const [own, stored] = isOfChat ? [row, after] : [after, row];
    const merge = (name: string) =>
      holdsDocument(after[name]) ? mergeColumns(own[name], before[name], stored[name]) : after[name];
    const values = names.map((name) => [name, isUnchanged(name) ? after[name] : merge(name)]);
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
    const present = this.read(change);
    const { table, after } = change;
    // An undo or a redo has only hidden it. Later steps may have changed it meanwhile.
    if (present && present.state !== after!.state) this.set(change, present, { state: after!.state });
    if (present) return;
    const row = { ...after };
    for (const { column, parent } of this.describe(table).references) {
      const exists = this.sqlite.prepare(`select 1 from ${parent} where id = ?`).get(row[column]);
      if (!exists) row[column] = null;
    }
    const names = Object.keys(row).map((name) => `"${name}"`);
    const values = names.map(() => '?');
    // The row is left out if the record to which it belongs no longer exists.
    this.sqlite
      .prepare(`insert or ignore into ${table} (${names}) values (${values})`)
      .run(...Object.values(row));
  }

  private remove(change: RowChange): void {
    const row = this.read(change);
    if (!row) return;
    const { table, key } = change;
    const state = deletedStates[table];
    if (state && row.state !== state) this.set(change, row, { state });
    if (state) return;
    // Rows that were added since the step and refer to this one are deleted with it.
    for (const other of storyTables)
      for (const { column, parent, blocksDelete } of this.describe(other).references)
        if (parent === table && blocksDelete)
          this.sqlite.prepare(`delete from ${other} where "${column}" = ?`).run(row.id);
    this.sqlite.prepare(`delete from ${table} where ${this.describe(table).isKey}`).run(...JSON.parse(key));
  }

  private describe(table: string): Table {
    const cached = this.tables.get(table);
    if (cached) return cached;
    const { names, keys } = columnsOf(this.sqlite, table);
    const references = this.sqlite.prepare(
      `select "from" "column", "table" parent, on_delete = 'NO ACTION' blocksDelete from pragma_foreign_key_list(?)`,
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

/** A new date for rows that have one, since pages show the version with the latest date. */
const dateOf = ({ updated_at: updatedAt }: Values) =>
  typeof updatedAt === 'string' ? { updated_at: dateOfChange({ updatedAt }) } : {};
