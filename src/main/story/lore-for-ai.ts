import { and, asc, eq, getTableColumns, sql } from 'drizzle-orm';
import { detailForAi, isEntryKeptFromAi, isFieldKeptFromAi, richTextForAi } from '#shared/kept-from-ai';
import type { LoreFieldValueContent } from '#shared/records/lore';
import type { Database } from '../storage/database';
import {
  loreEntriesTable,
  loreFieldsTable,
  loreFieldSelectOptionsTable as optionsTable,
  loreEntriesToLoreFields as valuesTable,
} from '../storage/schema';
import { optionOrder } from './lore-field-options';
import { type LoreFilter, loreFilterFor, matchesLoreFilter } from './lore-owners';

type EntryRow = Omit<typeof loreEntriesTable.$inferSelect, 'name' | 'notes'>;

/** A lore entry without the parts that the writer hides from models. */
export interface LoreEntryForAi extends EntryRow {
  name: string;
  /** The values of the custom fields, by the field's id. */
  fields: Record<string, LoreFieldValueContent>;
  /** The ids of all fields with a value, including hidden ones. */
  detailIds: string[];
}

export interface LoreForAi {
  entries: LoreEntryForAi[];
  /** The custom fields that are not hidden from models. */
  fields: ReturnType<typeof readFields>;
}

/** The request for which the lore is read. */
export interface Audience {
  /** Whether the prompt is marked NSFW. */
  isNsfw?: boolean;
  /** Entries that the model has just written. They are included even if it has hidden them. */
  writtenEntryIds?: readonly string[];
}

/** Reads the lore of a novel and its series without the parts that are hidden from models. */
export function readLoreForAi(
  db: Database,
  novelId: string,
  { isNsfw = false, writtenEntryIds = [] }: Audience = {},
): LoreForAi {
  const loreFilter = loreFilterFor(db, novelId);
  const fields = readFields(db, loreFilter).filter((field) => !isFieldKeptFromAi(field, isNsfw));
  const { notes: _, ...columns } = getTableColumns(loreEntriesTable);
  const rows = db
    .select(columns)
    .from(loreEntriesTable)
    .where(matchesLoreFilter(loreEntriesTable, loreFilter))
    .orderBy(asc(loreEntriesTable.createdAt), sql`rowid`)
    .all();
  const entries = new Map<string, LoreEntryForAi>();
  for (const entry of rows) {
    if (isEntryKeptFromAi(entry) && !writtenEntryIds.includes(entry.id)) continue;
    const description = richTextForAi(entry.description);
    entries.set(entry.id, { ...entry, name: entry.name ?? '', description, fields: {}, detailIds: [] });
  }
  const fieldIds = new Set(fields.map(({ id }) => id));
  for (const { loreEntryId, loreFieldId, content } of readDetails(db, loreFilter)) {
    const entry = entries.get(loreEntryId);
    if (!entry || !content) continue;
    entry.detailIds.push(loreFieldId);
    if (fieldIds.has(loreFieldId)) entry.fields[loreFieldId] = detailForAi(content, (id) => entries.has(id));
  }
  return { entries: [...entries.values()], fields };
}

function readFields(db: Database, loreFilter: LoreFilter) {
  return db.query.loreFieldsTable
    .findMany({
      where: and(eq(loreFieldsTable.state, 'active'), matchesLoreFilter(loreFieldsTable, loreFilter)),
      with: { selectOptions: { where: eq(optionsTable.state, 'active'), orderBy: optionOrder } },
    })
    .sync();
}

function readDetails(db: Database, loreFilter: LoreFilter) {
  return db
    .select(getTableColumns(valuesTable))
    .from(valuesTable)
    .innerJoin(loreEntriesTable, eq(loreEntriesTable.id, valuesTable.loreEntryId))
    .where(matchesLoreFilter(loreEntriesTable, loreFilter))
    .all();
}
