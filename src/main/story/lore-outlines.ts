import { and, eq, getTableColumns, type SQL, sql } from 'drizzle-orm';
import { lineToPlainText, richTextToPlainText } from '#shared/documents/index';
import type { LoreEntryOutline, LoreFieldValueContent } from '#shared/records/lore';
import type { Database } from '../storage/database';
import {
  loreEntriesTable,
  loreFieldsTable,
  loreFieldSelectOptionsTable as optionsTable,
  loreEntriesToLoreFields as valuesTable,
} from '../storage/schema';
import { loreFilterFor, matchesLoreFilter } from './lore-owners';

/** The number of characters of a description that the largest card shows. */
const PREVIEW_LENGTH = 200;

/** Reads a novel's lore entries for lists, with previews instead of their long texts. */
export class LoreOutlines {
  /** The previews of the descriptions by entry, cached because pages read the list after every change. */
  private readonly previews = new Map<string, { stored: string; plain: string }>();

  constructor(private readonly db: Database) {}

  read(novelId: string): LoreEntryOutline[] {
    const loreFilter = matchesLoreFilter(loreEntriesTable, loreFilterFor(this.db, novelId));
    const { id, name, type, color, aiVisibility, aliases, tags, state, updatedAt, description } =
      loreEntriesTable;
    const entries = this.db
      .select({ id, name, type, color, aiVisibility, aliases, tags, state, updatedAt, description })
      .from(loreEntriesTable)
      .where(loreFilter)
      // The same order as in the search for mentions, where the older of two entries with the same name counts.
      .orderBy(loreEntriesTable.createdAt, sql`rowid`)
      .all();
    const details = readShownDetails(this.db, loreFilter);
    return entries.map(({ description, name, ...entry }) => ({
      ...entry,
      name: name ?? '',
      description: this.previewOf(entry.id, description ?? ''),
      shownDetails: details.get(entry.id) ?? [],
    }));
  }

  private previewOf(entryId: string, stored: string): string {
    const cached = this.previews.get(entryId);
    if (cached?.stored === stored) return cached.plain;
    const plain = richTextToPlainText(stored)
      .replace(/[\r\n]+/g, ' ')
      .slice(0, PREVIEW_LENGTH);
    this.previews.set(entryId, { stored, plain });
    return plain;
  }
}

type ShownDetails = LoreEntryOutline['shownDetails'];

/** The values of the fields that the writer has chosen to show in lists, by entry. */
function readShownDetails(db: Database, loreFilter: SQL | undefined): Map<string, ShownDetails> {
  const rows = db
    .select({ ...getTableColumns(valuesTable), type: loreFieldsTable.type })
    .from(valuesTable)
    .innerJoin(loreFieldsTable, eq(loreFieldsTable.id, valuesTable.loreFieldId))
    .innerJoin(loreEntriesTable, eq(loreEntriesTable.id, valuesTable.loreEntryId))
    .where(and(loreFilter, eq(loreFieldsTable.showInList, true), eq(loreFieldsTable.state, 'active')))
    .orderBy(loreFieldsTable.name)
    .all();
  const options = rows.some(({ type }) => type === 'dropdown') ? readOptions(db) : new Map();
  const details = new Map<string, ShownDetails>();
  for (const { loreEntryId, loreFieldId: fieldId, type, content } of rows) {
    const shownValue = type === 'dropdown' ? options.get(chosenIn(content)) : { value: lineIn(content) };
    if (!shownValue?.value) continue;
    details.set(loreEntryId, [...(details.get(loreEntryId) ?? []), { fieldId, ...shownValue }]);
  }
  return details;
}

function readOptions(db: Database) {
  const { id, label: value, color } = optionsTable;
  const active = eq(optionsTable.state, 'active');
  const options = db.select({ id, value, color }).from(optionsTable).where(active).all();
  return new Map(options.map(({ id, ...shown }) => [id, shown]));
}

const chosenIn = (content: LoreFieldValueContent) =>
  (content && 'select' in content && content.select.values[0]) || '';

const lineIn = (content: LoreFieldValueContent) =>
  content && 'textarea' in content ? lineToPlainText(content.textarea.contents).trim() : '';
