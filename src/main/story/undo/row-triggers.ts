import type Sqlite from 'better-sqlite3';

interface Tracking {
  /** Columns with documents, whose changes are stored as revisions or in the history entries. */
  except?: string[];
  /** The only columns whose changes can be undone. The creation and deletion of such a row cannot. */
  only?: string[];
  /** Columns whose values follow from other rows. Their changes alone are not tracked. */
  derived?: string[];
}

/** The tables whose changes can be undone, parents before their children. */
const trackedTables: Record<string, Tracking> = {
  novels: { only: ['structure_mode'] },
  acts: {},
  chapters: {},
  scenes: { except: ['content'] },
  notes: { except: ['content'] },
  lore_entries: {},
  lore_fields: {},
  lore_field_select_options: {},
  lore_entries_to_lore_fields: {},
  lore_entries_relations: {},
  lore_fields_to_options: {},
  scenes_to_lore_entries: { derived: ['state'] },
  labels: {},
  novels_to_labels: {},
  scenes_labels: { derived: ['state'] },
  chat_conversations: { only: ['character_lore_entry_id'] },
  prompts: {},
  prompt_inputs: {},
  prompt_messages: {},
  prompt_models: {},
};

export const storyTables = Object.keys(trackedTables);

/** All columns of a table except documents. */
export function columnsOf(sqlite: Sqlite.Database, table: string): { names: string[]; keys: string[] } {
  const all = sqlite.prepare('select name, pk from pragma_table_info(?)').all(table) as {
    name: string;
    pk: number;
  }[];
  const columns = all.filter(({ name }) => !trackedTables[table]!.except?.includes(name));
  const namesOf = (some: typeof all) => some.map(({ name }) => name);
  return { names: namesOf(columns), keys: namesOf(columns.filter(({ pk }) => pk)) };
}

const dates = ['created_at', 'updated_at'];

/**
 * Creates triggers that write every change of the tracked tables to `written_rows`. They cover new columns by
 * themselves, and a transaction that is rolled back also removes what they have written.
 */
export function createRowTriggers(sqlite: Sqlite.Database): void {
  sqlite.exec('create temp table if not exists written_rows (name text, key text, old text, new text)');
  for (const [table, { only, derived = [] }] of Object.entries(trackedTables)) {
    const { names, keys } = columnsOf(sqlite, table);
    const tracked = only ?? names.filter((name) => ![...dates, ...derived].includes(name));

    const values = (row: string, columns: string[]) =>
      `json_object(${columns.map((name) => `'${name}', ${row}."${name}"`)})`;
    const createTrigger = (event: string, row: string, old: string, now: string, condition = '') =>
      sqlite.exec(`
        create temp trigger if not exists written_${table}_${event} after ${event} on main.${table} ${condition} begin
          insert into written_rows
          values ('${table}', json_array(${keys.map((name) => `${row}."${name}"`)}), ${old}, ${now});
        end`);
    const isChanged = tracked.map((name) => `old."${name}" is not new."${name}"`).join(' or ');
    createTrigger('update', 'new', values('old', tracked), values('new', tracked), `when ${isChanged}`);
    if (only) continue;
    createTrigger('insert', 'new', 'null', values('new', names));
    createTrigger('delete', 'old', values('old', names), 'null');
  }
}
