import type Sqlite from 'better-sqlite3';

const storyTables = `novels acts chapters scenes labels novels_to_labels scenes_labels notes lore_groups
  lore_entries lore_fields lore_field_select_options lore_entries_to_lore_fields lore_entries_relations
  scenes_to_lore_entries prompts prompt_inputs prompt_messages prompt_models`.split(/\s+/);

/**
 * Reads all rows of the story without timestamps, for comparisons. Rows that belong to others also lose their random
 * ids.
 */
export function readStoryRows(sqlite: Sqlite.Database, visibleOnly = true) {
  const read = (table: string) => {
    const all = sqlite.prepare(`select * from ${table}`).all() as Record<string, unknown>[];
    return all
      .filter((row) => !visibleOnly || !('state' in row) || row.state === 'active')
      .map(({ created_at, updated_at, ...row }) =>
        table === 'lore_entries_to_lore_fields' ? { ...row, id: 0 } : row,
      )
      .map((row) => JSON.stringify(row))
      .sort();
  };
  return Object.fromEntries(storyTables.map((table) => [table, read(table)]));
}
