import type Sqlite from 'better-sqlite3';

/** A record that was created, changed or deleted. */
export interface RecordChange {
  record:
    | 'novel'
    | 'act'
    | 'chapter'
    | 'scene'
    | 'note'
    | 'lore_entry'
    | 'lore_field'
    | 'lore_field_option'
    /** The mentions of a lore entry in texts. The id is that of the entry. */
    | 'lore_match'
    | 'prompt'
    | 'check_settings'
    /** The undo history. It has no id. */
    | 'history'
    /** A connection to models and the settings of its models. The id is always that of the connection. */
    | 'connection'
    | 'model_overrides'
    | 'model_availability';
  /** `written` means that only the text of a scene has changed, `tested` that a connection was tested. */
  action: 'created' | 'updated' | 'moved' | 'reordered' | 'written' | 'tested' | 'deleted';
  id: string;
  novelId: string | null;
  seriesId: string | null;
}

/** A table that stores records or parts of them. A change of a part counts as an update of its record. */
interface WatchedTable {
  table: string;
  record: RecordChange['record'];
  isPart?: boolean;
  /** A query for the ids of the record, its novel and its series. `row` is `new` or `old`. */
  ids: (row: string) => string;
  /** The columns whose changes count. The default is all except the dates. */
  columns?: string[];
  on?: ('insert' | 'update' | 'delete')[];
  /**
   * The column with the record's id, for tables in which thousands of rows change at once. Only the first one is
   * noted.
   */
  idColumn?: string;
}

const sceneJoins = 'scenes join chapters on chapters.id = chapter_id join acts on acts.id = act_id';
const ofScene = (row: string) =>
  `select scenes.id, novel_id, null from ${sceneJoins} where scenes.id = ${row}.scene_id`;
const ofEntry = (row: string) =>
  `select id, novel_id, series_id from lore_entries where id = ${row}.lore_entry_id`;
const ofLore = (row: string) => `select ${row}.id, ${row}.novel_id, ${row}.series_id`;

const ofPrompts = (id: string) => `select ${id}, null, null`;
const ofConnection = (row: string) =>
  `select id, null, null from llm_providers where id = ${row}.provider_id`;

const watchedTables: WatchedTable[] = [
  { table: 'novels', record: 'novel', ids: (row) => `select ${row}.id, ${row}.id, ${row}.series_id` },
  { table: 'acts', record: 'act', ids: (row) => `select ${row}.id, ${row}.novel_id, null` },
  {
    table: 'chapters',
    record: 'chapter',
    ids: (row) => `select ${row}.id, novel_id, null from acts where id = ${row}.act_id`,
  },
  {
    table: 'scenes',
    record: 'scene',
    ids: (row) =>
      `select ${row}.id, novel_id, null from acts where id = (select act_id from chapters where id = ${row}.chapter_id)`,
  },
  { table: 'scenes_labels', record: 'scene', isPart: true, ids: ofScene },
  { table: 'scenes_to_lore_entries', record: 'scene', isPart: true, ids: ofScene },
  {
    table: 'labels',
    record: 'scene',
    isPart: true,
    ids: (row) =>
      `select scene_id, novel_id, null from scenes_labels, ${sceneJoins} where scenes.id = scene_id and label_id = ${row}.id`,
    on: ['update'],
  },
  { table: 'notes', record: 'note', ids: (row) => `select ${row}.id, ${row}.novel_id, null` },
  { table: 'lore_entries', record: 'lore_entry', ids: ofLore },
  { table: 'lore_entries_to_lore_fields', record: 'lore_entry', isPart: true, ids: ofEntry },
  { table: 'lore_fields', record: 'lore_field', ids: ofLore },
  {
    table: 'lore_field_select_options',
    record: 'lore_field_option',
    ids: (row) => `select ${row}.id, novel_id, series_id from lore_fields where id = ${row}.lore_field_id`,
  },
  {
    table: 'lore_matches',
    record: 'lore_match',
    isPart: true,
    ids: ofEntry,
    on: ['insert', 'delete'],
    idColumn: 'lore_entry_id',
  },
  { table: 'prompts', record: 'prompt', ids: (row) => ofPrompts(`${row}.id`) },
  ...['prompt_messages', 'prompt_inputs', 'prompt_models'].map(
    (table): WatchedTable => ({
      table,
      record: 'prompt',
      isPart: true,
      ids: (row) => ofPrompts(`${row}.prompt_id`),
    }),
  ),
  {
    table: 'novel_preferences',
    record: 'check_settings',
    isPart: true,
    ids: (row) => `select ${row}.novel_id, ${row}.novel_id, null`,
    columns: ['spellcheck_settings'],
    on: ['insert', 'update'],
  },
  { table: 'undo_history', record: 'history', isPart: true, ids: () => "select '', null, null" },
  { table: 'llm_providers', record: 'connection', ids: (row) => `select ${row}.id, null, null` },
  { table: 'llm_provider_model_overrides', record: 'model_overrides', isPart: true, ids: ofConnection },
  {
    table: 'llm_provider_model_availability',
    record: 'model_availability',
    isPart: true,
    ids: ofConnection,
  },
];

/**
 * Reports which records have changed. Triggers note each change, so that a transaction that is rolled back reports
 * nothing. Changes that are made in the same turn are reported together.
 */
export function watchRecords(sqlite: Sqlite.Database, onChanges: (changes: RecordChange[]) => void): void {
  // The index leaves out repeated changes: a renamed entry can have thousands of mentions.
  sqlite.exec(`
    create temp table changed_records (record text, action text, id text, novelId text, seriesId text);
    create unique index temp.changed_once on changed_records
      (id, record, action, ifnull(novelId, ''), ifnull(seriesId, ''))`);
  const take = sqlite.prepare('delete from changed_records returning *');
  let isScheduled = false;
  const report = () => {
    isScheduled = false;
    const changes = sqlite.open ? (take.all() as RecordChange[]) : [];
    if (changes.length) onChanges(changes);
  };
  sqlite.function('note_change', () => {
    if (!isScheduled) queueMicrotask(report);
    isScheduled = true;
    return null;
  });
  sqlite.exec(
    'create temp trigger noted_change after insert on changed_records begin select note_change(); end',
  );
  for (const watched of watchedTables) {
    for (const event of watched.on ?? (['insert', 'update', 'delete'] as const)) {
      const { table, record, ids, isPart, idColumn } = watched;
      const columns = columnsOf(sqlite, watched);
      const action = isPart
        ? "'updated'"
        : { insert: "'created'", update: updateAction(columns), delete: "'deleted'" }[event];
      const row = event === 'delete' ? 'old' : 'new';
      const conditions = [
        event === 'update' && `(${columns.map(differs).join(' or ')})`,
        idColumn &&
          `not exists (select 1 from changed_records where id = ${row}.${idColumn} and record = '${record}')`,
      ].filter(Boolean);
      const condition = conditions.length ? `when ${conditions.join(' and ')}` : '';
      // "insert or ignore" does not work here: an "on conflict" of the statement that fires the trigger would
      // override it.
      sqlite.exec(`
        create temp trigger noted_${table}_${event} after ${event} on main.${table} ${condition} begin
          insert into changed_records select '${record}', ${action}, * from (${ids(row)}) where true
            on conflict do nothing;
        end`);
    }
  }
}

const differs = (column: string) => `old."${column}" is not new."${column}"`;

function columnsOf(sqlite: Sqlite.Database, { table, columns }: WatchedTable): string[] {
  const all = sqlite.prepare('select name from pragma_table_info(?)').pluck().all(table) as string[];
  return columns ?? all.filter((name) => !['created_at', 'updated_at'].includes(name));
}

/** The SQL for the action of an update. Most deletions are updates too, since deleted records are only hidden. */
function updateAction(columns: string[]): string {
  const parent = columns.find((name) => ['act_id', 'chapter_id'].includes(name));
  const cases = [
    columns.includes('state') &&
      `when (new.state like '%deleted') <> (old.state like '%deleted')
        then iif(new.state like '%deleted', 'deleted', 'created')`,
    parent && `when ${differs(parent)} then 'moved'`,
    columns.includes('position') && `when ${differs('position')} then 'reordered'`,
    columns.includes('last_tested_at') &&
      `when new.last_tested_at is not null and ${differs('last_tested_at')} then 'tested'`,
  ];
  const others = columns.filter((name) => name !== 'content');
  return `case ${cases.filter(Boolean).join(' ')} when ${others.map(differs).join(' or ')} then 'updated' else 'written' end`;
}
