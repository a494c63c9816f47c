/*
 * Manages lore entries together with the values of their custom fields, which are stored in a
 * table of their own. A change runs in one transaction: it takes a snapshot, writes the entry and
 * its values, records the change for undo, and then brings the mentions and the search index up to
 * date. These steps depend on their order, because the later ones work with what the earlier ones
 * wrote. The result of creating or updating is read again after the transaction, so that it
 * includes the field values.
 */
import { and, eq, inArray, or, type SQL } from 'drizzle-orm';
import type { MutationOptions } from '#shared/records/common';
import {
  LoreEntry,
  LoreEntryInput,
  type LoreEntryOutline,
  LoreEntryPatch,
  type LoreFieldValueContent,
} from '#shared/records/lore';
import { dateOfChange } from '../records/dates';
import { mergeWithStored } from '../records/merge-documents';
import { RecordModel } from '../records/record-model';
import type { Database } from '../storage/database';
import {
  loreEntriesRelations,
  loreEntriesTable,
  scenesToLoreEntries,
  loreEntriesToLoreFields as valuesTable,
} from '../storage/schema';
import type { LoreMentionService } from './lore-mentions';
import { LoreOutlines } from './lore-outlines';
import { type LoreFilter, matchesLoreFilter } from './lore-owners';
import type { EntitySearchIndexService } from './search/entity-index';
import { showLinks } from './shown-links';
import { recordChange } from './undo/record-change';
import type { UndoHistoryModel } from './undo/undo-log';

type EntryRow = typeof loreEntriesTable.$inferSelect;
type EntryFilter = LoreFilter & { type?: string };

/** A lore entry as it is stored in the undo history. */
type LoreEntrySnapshot = EntryRow & {
  /** The values of the custom fields, by the field's id. */
  fields: Record<string, unknown>;
};

/**
 * Loads the field values of an entry along with the name and type of each field, in the same
 * query.
 */
const fieldValues = {
  loreEntriesToLoreFields: {
    columns: { id: true, content: true, loreFieldId: true },
    with: { loreField: { columns: { id: true, name: true, type: true } } },
  },
} as const;

/** The services that lore entries and notes need. */
export interface EntityServices {
  undoLog: UndoHistoryModel;
  mentions: LoreMentionService;
  searchIndex: EntitySearchIndexService;
}

/** The entries of the lore, such as characters, places and objects. */
export class LoreEntriesModel extends RecordModel<LoreEntry, EntryRow, EntryFilter> {
  /**
   * Field initialisers run after super() has returned, so the database is already set here.
   */
  private readonly outlines = new LoreOutlines(this.db);

  constructor(
    db: Database,
    private readonly services: EntityServices,
  ) {
    super(db, {
      table: loreEntriesTable,
      schema: LoreEntry,
      name: 'lore entry',
      sortable: ['id', 'name', 'type', 'createdAt', 'updatedAt'],
      sort: { field: 'name', order: 'DESC' },
      perPage: 50,
    });
  }

  protected override matching({ type, ...filter }: EntryFilter) {
    // A missing or empty type sets no condition, and entries of all types match.
    const ofType = type ? eq(loreEntriesTable.type, type) : undefined;
    return and(ofType, matchesLoreFilter(loreEntriesTable, filter));
  }

  protected override select(where: SQL) {
    return this.db.query.loreEntriesTable.findMany({ where, with: fieldValues });
  }

  outline(novelId: string): LoreEntryOutline[] {
    return this.outlines.read(novelId);
  }

  create(input: LoreEntryInput, options: MutationOptions = {}): LoreEntry {
    // The custom fields are split off because they go to another table, and can be written only
    // once the entry has its id.
    const { fields, name, ...values } = LoreEntryInput.parse(input);
    const created = this.db.transaction(() => {
      const entry = this.db
        .insert(loreEntriesTable)
        .values({ ...values, name: name || 'Untitled Entry' })
        .returning()
        .get();
      writeValues(this.db, entry.id, fields);
      // Taken after the values are written, as they would otherwise be missing from the history.
      const after = this.buildSnapshot(entry.id);
      const { id, novelId } = entry;
      recordChange(this.services.undoLog, options, {
        ...changeOf(id, novelId),
        actionType: 'lore.entry.create',
        after,
      });
      // A new entry without a description has no text to search and no earlier mentions to clear.
      if (entry.description) this.services.mentions.syncForLoreEntry(id);
      this.services.searchIndex.syncLoreEntries([id]);
      return entry;
    });
    // The inserted row has no custom field values, so the entry is loaded again.
    return this.getOne(created.id)!;
  }

  /**
   * After a change of names, the texts are searched again for mentions. `whenMentionsUpdated` resolves when that is
   * done.
   */
  update(id: string, patch: LoreEntryPatch, options: MutationOptions = {}): LoreEntry | null {
    const { edit, __undoGroupId, ...sent } = LoreEntryPatch.parse(patch);
    // Stays undefined unless the merge reports that it displaced text. The caller gets it with the
    // result.
    let hasDisplacedText: boolean | undefined;
    const onDisplaced = () => {
      hasDisplacedText = true;
    };
    this.db.transaction(() => {
      const before = this.buildSnapshot(id);
      // An unknown id changes nothing, and the method then returns null, whereas removing an
      // unknown entry throws.
      if (!before) return;
      const { fields, changedFields, removedFields, ...values } = mergeWithStored(
        sent,
        { ...edit, onDisplaced },
        // The sent `changedFields` are merged with the stored fields of the same ids.
        { ...before, changedFields: before.fields },
      );
      // A patch with nothing but custom fields skips this write to the entry's own row.
      if (Object.values(values).some((value) => value !== undefined)) {
        const updatedAt = dateOfChange(before);
        this.db
          .update(loreEntriesTable)
          .set({ ...values, updatedAt })
          .where(eq(loreEntriesTable.id, id))
          .run();
      }
      // `fields` contains all values that the entry has from now on.
      const missing = fields ? Object.keys(before.fields).filter((fieldId) => !(fieldId in fields)) : [];
      // If a, b and c are stored and `fields` holds a and b, then c is deleted. A patch without
      // `fields` deletes only what `removedFields` names.
      removeValues(this.db, id, [...missing, ...(removedFields ?? [])]);
      // For an id in both, the value from `changedFields` wins, because it is spread last.
      writeValues(this.db, id, { ...fields, ...changedFields });
      const after = this.buildSnapshot(id)!;
      // Links that were hidden while the entry was archived are shown again.
      if (isInUseAgain(before, after)) showLinks(this.db, { entryId: id });
      const change = {
        ...changeOf(id, after.novelId),
        actionType: 'lore.entry.update',
        before,
        after: edit?.step ? withoutDate(after) : after,
        groupId: __undoGroupId,
      } as const;
      recordChange(this.services.undoLog, options, change, edit?.step);
      // An emptied description counts too, since the mentions found in the old text have to go.
      if (values.description !== undefined) this.services.mentions.syncForLoreEntry(id);
      this.services.searchIndex.syncLoreEntries([id]);
    });
    const entry = this.getOne(id);
    return entry && { ...entry, hasDisplacedText };
  }

  /**
   * An arrow function, so it can be passed on alone without losing `this`.
   */
  readonly whenMentionsUpdated = () => this.services.mentions.whenMentionsUpdated();

  /** The mentions of the entry are deleted in slices by the search that follows a change of names. */
  remove(id: string, options: MutationOptions = {}): LoreEntry {
    return this.db.transaction(() => {
      // Everything that an undo needs must be read before the deletions below.
      const snapshot = this.buildSnapshot(id);
      if (!snapshot) throw this.goneError('delete');
      recordChange(this.services.undoLog, options, {
        ...changeOf(id, snapshot.novelId),
        actionType: 'lore.entry.delete',
        before: snapshot,
      });
      this.db.delete(scenesToLoreEntries).where(eq(scenesToLoreEntries.loreEntryId, id)).run();
      // The entry can be on either side of a relation, so both columns are checked.
      this.db
        .delete(loreEntriesRelations)
        .where(or(eq(loreEntriesRelations.loreEntryId, id), eq(loreEntriesRelations.relatedId, id)))
        .run();
      // These are the mentions found in the entry's own text, not those of the entry in other
      // texts.
      this.services.mentions.removeMentionsForSource(id);
      this.db.delete(loreEntriesTable).where(eq(loreEntriesTable.id, id)).run();
      // Comes after the deletion, so that the index is synced with a table that no longer has the
      // entry.
      this.services.searchIndex.syncLoreEntries([id]);
      return LoreEntry.parse(snapshot);
    });
  }

  buildSnapshot(id: string): LoreEntrySnapshot | null {
    const entry = this.find(id);
    if (!entry) return null;
    // The fixed order by field makes snapshots with equal content list their values alike.
    const values = this.db
      .select()
      .from(valuesTable)
      .where(eq(valuesTable.loreEntryId, id))
      .orderBy(valuesTable.loreFieldId)
      .all();
    const fields = Object.fromEntries(values.map(({ loreFieldId, content }) => [loreFieldId, content]));
    return { ...entry, fields };
  }
}

/** Leaves out the date, so that an undo in the editor can be recognised as a return to an earlier state. */
const withoutDate = ({ updatedAt: _, ...snapshot }: LoreEntrySnapshot) => snapshot;

/**
 * True only for the step out of the archive. An entry that was never archived, or still is, gives
 * false.
 */
const isInUseAgain = (before: LoreEntrySnapshot, after: LoreEntrySnapshot) =>
  before.state === 'archived' && after.state !== 'archived';

const changeOf = (id: string, novelId: string | null) =>
  ({ entityType: 'lore_entry', entityId: id, novelId }) as const;

/**
 * An update calls this even when no field is to go, so an empty list must match no row.
 */
function removeValues(db: Database, entryId: string, fieldIds: string[]): void {
  const { loreEntryId, loreFieldId } = valuesTable;
  const named = and(eq(loreEntryId, entryId), inArray(loreFieldId, fieldIds));
  db.delete(valuesTable).where(named).run();
}

/** Updates existing rows instead of replacing them, since undo tracks the changes of each row. */
function writeValues(db: Database, entryId: string, fields: Record<string, unknown> = {}): void {
  // A value is identified by its entry and field together. SQLite accepts this target only if a
  // unique index covers exactly these two columns.
  const target = [valuesTable.loreEntryId, valuesTable.loreFieldId];
  for (const [loreFieldId, value] of Object.entries(fields)) {
    const content = value as LoreFieldValueContent;
    const row = { loreEntryId: entryId, loreFieldId, content };
    // A field without a row gets one. For an existing row only the content changes, and its id
    // stays.
    db.insert(valuesTable).values(row).onConflictDoUpdate({ target, set: { content } }).run();
  }
}
