import { inArray } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import type { UndoEntityType, UndoHistoryEntry } from '#shared/records/undo';
import type { Database } from '../../storage/database';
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

interface LabelSource {
  table: SQLiteTable & { id: SQLiteColumn };
  label: SQLiteColumn;
}

const novelTitles: LabelSource = { table: novelsTable, label: novelsTable.title };

const entityLabels: Record<UndoEntityType, LabelSource | null> = {
  novel: null,
  act: { table: actsTable, label: actsTable.title },
  chapter: { table: chaptersTable, label: chaptersTable.title },
  scene: { table: scenesTable, label: scenesTable.subtitle },
  note: { table: notesTable, label: notesTable.name },
  lore_entry: { table: loreEntriesTable, label: loreEntriesTable.name },
  lore_field: { table: loreFieldsTable, label: loreFieldsTable.name },
  lore_field_option: { table: loreFieldSelectOptionsTable, label: loreFieldSelectOptionsTable.label },
  prompt: { table: promptsTable, label: promptsTable.name },
  label: { table: labelsTable, label: labelsTable.label },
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

function readLabels(
  db: Database,
  source: LabelSource | null,
  ids: (string | null)[],
): Map<string | null, string | null> {
  const known = [...new Set(ids)].filter((id) => id !== null);
  if (!source || known.length === 0) return new Map();
  const { table, label } = source;
  const rows = db.select({ id: table.id, label }).from(table).where(inArray(table.id, known)).all();
  return new Map(rows.map((row) => [row.id as string, row.label as string | null]));
}
