import type Sqlite from 'better-sqlite3';

interface Watched {
  /** Documents have a history of their own. */
  besides?: string[];
  /** Nothing else of the table can be undone. */
  only?: string[];
  /** Follows from other rows. */
  derived?: string[];
}

/** What can be undone. Parents stand before their children. */
const story: Record<string, Watched> = {
  novels: { only: ['structure_mode'] },
  acts: {},
  chapters: {},
  scenes: { besides: ['content'] },
  notes: { besides: ['content'] },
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

export const storyTables = Object.keys(story);

/** All but the documents. */
export function columnsOf(sqlite: Sqlite.Database, table: string): { names: string[]; keys: string[] } {
  const all = sqlite.prepare('select name, pk from pragma_table_info(?)').all(table) as {
    name: string;
    pk: number;
  }[];
  const columns = all.filter(({ name }) => !story[table]!.besides?.includes(name));
  const namesOf = (some: typeof all) => some.map(({ name }) => name);
  return { names: namesOf(columns), keys: namesOf(columns.filter(({ pk }) => pk)) };
}

const dates = ['created_at', 'updated_at'];

/**
 * The database notes by itself what happens to the rows of the story, whoever writes them, and forgets it again with a
 * change that is rolled back. A new column is noted like the others.
 */
export function noteRows(sqlite: Sqlite.Database): void {
  sqlite.exec('create temp table if not exists written_rows (name text, key text, old text, new text)');
  for (const [table, { only, derived = [] }] of Object.entries(story)) {
    const { names, keys } = columnsOf(sqlite, table);
    const changing = only ?? names.filter((name) => ![...dates, ...derived].includes(name));

    const values = (row: string, of: string[]) =>
      `json_object(${of.map((name) => `'${name}', ${row}."${name}"`)})`;
    const note = (event: string, row: string, old: string, now: string, condition = '') =>
      sqlite.exec(`
        create temp trigger if not exists written_${table}_${event} after ${event} on main.${table} ${condition} begin
          insert into written_rows
          values ('${table}', json_array(${keys.map((name) => `${row}."${name}"`)}), ${old}, ${now});
        end`);
    const isChanged = changing.map((name) => `old."${name}" is not new."${name}"`).join(' or ');
    note('update', 'new', values('old', changing), values('new', changing), `when ${isChanged}`);
    if (only) continue;
    note('insert', 'new', 'null', values('new', names));
    note('delete', 'old', values('old', names), 'null');
  }
}
