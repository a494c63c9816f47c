/*
 * Looks up readable names for history entries in bulk. Entries are grouped by entity type, so a
 * list costs at most one query per type present plus one for the novels, however long it is. The
 * results become maps by id, from which each entry is then copied with its two labels.
 */
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { UndoEntityType, UndoHistoryEntry } from '#shared/records/undo';
import type { Database } from '../../storage/database';
import { isOneOf, prepared, type Value } from '../../storage/prepared';
import {
  actsTable,
  chaptersTable,
  labelsTable,
  loreEntriesTable,
  loreFieldSelectOptionsTable,
  loreFieldsTable,
  notesTable,
  novelsTable,
  promptsTable,
  scenesTable,
} from '../../storage/schema';

/**
 * The query has no condition on deletion: a row merely marked as deleted must still give its name
 * to the entry that deleted it.
 */
const namesIn = (table: SQLiteTable & { id: SQLiteColumn }, name: SQLiteColumn) =>
  prepared((db, ids: Value<string[]>) =>
    db.select({ id: table.id, name }).from(table).where(isOneOf(table.id, ids)),
  );

const novelTitles = namesIn(novelsTable, novelsTable.title);

/**
 * With null no query runs and entityLabel stays null; a novel's title arrives through novelLabel
 * instead.
 */
const entityLabels: Record<UndoEntityType, typeof novelTitles | null> = {
  novel: null,
  act: namesIn(actsTable, actsTable.title),
  chapter: namesIn(chaptersTable, chaptersTable.title),
  scene: namesIn(scenesTable, scenesTable.subtitle),
  note: namesIn(notesTable, notesTable.name),
  lore_entry: namesIn(loreEntriesTable, loreEntriesTable.name),
  lore_field: namesIn(loreFieldsTable, loreFieldsTable.name),
  lore_field_option: namesIn(loreFieldSelectOptionsTable, loreFieldSelectOptionsTable.label),
  prompt: namesIn(promptsTable, promptsTable.name),
  label: namesIn(labelsTable, labelsTable.label),
  labels: null,
};

/** Adds the current names of the records and of their novels, also those of deleted ones. */
export function addLabels(db: Database, entries: UndoHistoryEntry[]): UndoHistoryEntry[] {
  const novelLabels = readLabels(
    db,
    novelTitles,
    entries.map((entry) => entry.novelId),
  );
  const labelsByType = new Map(
    [...new Set(entries.map((entry) => entry.entityType))].map((type) => {
      const ids = entries.filter((entry) => entry.entityType === type).map((entry) => entry.entityId);
      return [type, readLabels(db, entityLabels[type], ids)];
    }),
  );
  return entries.map((entry) => ({
    ...entry,
    entityLabel: labelsByType.get(entry.entityType)?.get(entry.entityId) ?? null,
    novelLabel: novelLabels.get(entry.novelId) ?? null,
  }));
}

/**
 * An id without a row is missing from the map, which callers turn into null, the same as an empty
 * name column.
 */
function readLabels(
  db: Database,
  names: typeof novelTitles | null,
  ids: (string | null)[],
): Map<string | null, string | null> {
  // Entries for s1, s1 and s2 ask for two names.
  const uniqueIds = [...new Set(ids)].filter((id) => id !== null);
  if (!names || uniqueIds.length === 0) return new Map();
  return new Map(names(db, uniqueIds).map((row) => [row.id as string, row.name as string | null]));
}
