/*
 * Manages the custom fields together with their dropdown options, and reports changes to the undo
 * history and the search index. A mutation reads the field, writes inside a transaction and
 * records snapshots or id lists of the states before and after. Changing or removing a field then
 * syncs the entries that use it in the index; creating a field or reordering its options does not.
 * Lists load only active options, whereas `findWithOptions` loads archived ones as well, because
 * the snapshots need them.
 */
import { and, eq, type SQL } from 'drizzle-orm';
import type { MutationOptions } from '#shared/records/common';
import { LoreField, LoreFieldInput, LoreFieldPatch } from '#shared/records/lore';
import { moveToFront } from '../records/collections';
import { changesAnything } from '../records/patches';
import { RecordModel } from '../records/record-model';
import type { Database } from '../storage/database';
import { loreFieldsTable, loreFieldSelectOptionsTable as optionsTable } from '../storage/schema';
import { type OptionRow, optionOrder } from './lore-field-options';
import { type LoreFilter, matchesLoreFilter } from './lore-owners';
import type { EntitySearchIndexService } from './search/entity-index';
import { recordChange } from './undo/record-change';
import type { UndoHistoryModel } from './undo/undo-log';

type FieldRow = typeof loreFieldsTable.$inferSelect;

/** A field as it is stored in the undo history. */
type LoreFieldSnapshot = FieldRow & {
  /** All options, including archived ones. Missing if the change does not concern them. */
  selectOptions?: Omit<OptionRow, 'loreFieldId'>[];
};

const activeOptions = { where: eq(optionsTable.state, 'active'), orderBy: optionOrder };

interface Collaborators {
  undoLog: UndoHistoryModel;
  searchIndex: EntitySearchIndexService;
}

/** The custom fields of the lore. Removed fields are archived, so that the entries keep their values. */
export class LoreFieldsModel extends RecordModel<LoreField, FieldRow, LoreFilter> {
  constructor(
    db: Database,
    private readonly services: Collaborators,
  ) {
    super(db, {
      table: loreFieldsTable,
      schema: LoreField,
      name: 'lore field',
      sortable: ['id', 'name', 'type', 'createdAt', 'updatedAt'],
      sort: { field: 'name', order: 'DESC' },
      perPage: 50,
    });
  }

  /**
   * Archived fields drop out of lists here, although they can still be found by id through
   * `findWithOptions`.
   */
  protected override matching(filter: LoreFilter) {
    return and(eq(loreFieldsTable.state, 'active'), matchesLoreFilter(loreFieldsTable, filter));
  }

  /**
   * A relational query nests the options in each field, which a plain select of the table would
   * not do.
   */
  protected override select(where: SQL) {
    return this.db.query.loreFieldsTable.findMany({ where, with: { selectOptions: activeOptions } });
  }

  create(input: LoreFieldInput, options: MutationOptions = {}): LoreField {
    const values = LoreFieldInput.parse(input);
    return this.db.transaction(() => {
      const field = this.db.insert(loreFieldsTable).values(values).returning().get();
      // A new field cannot have options yet, so the snapshot gets an empty list instead of a
      // second query.
      recordChange(this.services.undoLog, options, {
        ...changeOf(field),
        actionType: 'lore.field.create',
        after: this.toSnapshot({ ...field, selectOptions: [] }),
      });
      return LoreField.parse(field);
    });
  }

  update(id: string, patch: LoreFieldPatch, options: MutationOptions = {}): LoreField {
    const { __undoGroupId, ...fields } = LoreFieldPatch.parse(patch);
    return this.db.transaction(() => {
      // An update never touches the options, so both snapshots leave them out. The patch is
      // compared with this snapshot, in which a null `showInList` already reads as false.
      const before = this.buildSnapshot(id, { withOptions: false });
      if (!before) throw this.goneError('update');
      if (changesAnything(fields, before)) {
        const changed = { ...fields, updatedAt: new Date().toISOString() };
        this.db.update(loreFieldsTable).set(changed).where(eq(loreFieldsTable.id, id)).run();
        const after = this.buildSnapshot(id, { withOptions: false })!;
        const change = { actionType: 'lore.field.update', before, after, groupId: __undoGroupId } as const;
        recordChange(this.services.undoLog, options, { ...changeOf(after), ...change });
        // Comes after the row is written and is skipped for a patch without effect.
        this.services.searchIndex.syncLoreEntriesByFieldIds([id]);
      }
      // The snapshots above carry no options, so the returned field is read again.
      return this.getOne(id)!;
    });
  }

  remove(id: string, options: MutationOptions = {}): LoreField {
    return this.db.transaction(() => {
      // Must be read before the two updates below, since it becomes the undo state.
      const field = findWithOptions(this.db, id);
      if (!field) throw this.goneError('delete');
      if (field.state !== 'active') return LoreField.parse(field);
      const archived = { state: 'archived', updatedAt: new Date().toISOString() } as const;
      this.db.update(loreFieldsTable).set(archived).where(eq(loreFieldsTable.id, id)).run();
      // Covers options that were archived earlier too. With A active and B archived, both end up
      // archived, and only the snapshot from before still tells that A alone was active.
      this.db.update(optionsTable).set(archived).where(eq(optionsTable.loreFieldId, id)).run();
      recordChange(this.services.undoLog, options, {
        ...changeOf(field),
        actionType: 'lore.field.delete',
        before: this.toSnapshot(field),
        after: this.buildSnapshot(id),
      });
      this.services.searchIndex.syncLoreEntriesByFieldIds([id]);
      return LoreField.parse({ ...field, state: 'archived' });
    });
  }

  /** Moves the given options to the front in this order. */
  reorderOptions(fieldId: string, optionIds: string[], options: MutationOptions = {}): { success: true } {
    this.db.transaction(() => {
      const field = findWithOptions(this.db, fieldId);
      if (!field) return;
      // Archived options take no part in the order and keep their old positions.
      const present = idsOf(field.selectOptions.filter(({ state }) => state === 'active'));
      const order = moveToFront(present, optionIds);
      // If the order stays the same, no position is written and no undo step is added.
      if (order.join() === present.join()) return;
      const updatedAt = new Date().toISOString();
      // Renumbers all active options from 0, not just the moved ones. Moving c to the front of a,
      // b, c gives c 0, a 1 and b 2, and closes any gaps.
      for (const [position, id] of order.entries()) {
        this.db.update(optionsTable).set({ position, updatedAt }).where(eq(optionsTable.id, id)).run();
      }
      recordChange(this.services.undoLog, options, {
        ...changeOf(field),
        actionType: 'lore.field.option.reorder',
        before: { order: present },
        after: { order },
      });
    });
    // Also returned if the field does not exist or the order was already right.
    return { success: true };
  }

  /**
   * Stores a null `showInList` as false. The options lose their `loreFieldId`, because the id of
   * the surrounding field already says it.
   */
  toSnapshot(
    field: FieldRow & { selectOptions: OptionRow[] },
    { withOptions = true } = {},
  ): LoreFieldSnapshot {
    const { selectOptions, ...row } = field;
    const snapshot = { ...row, showInList: row.showInList ?? false };
    if (!withOptions) return snapshot;
    return { ...snapshot, selectOptions: selectOptions.map(({ loreFieldId: _, ...option }) => option) };
  }

  /**
   * Reads the current row, so the result depends on whether it is called before or after a write.
   * Options are included unless `withOptions` is false.
   */
  buildSnapshot(id: string, options?: { withOptions: boolean }): LoreFieldSnapshot | null {
    const field = findWithOptions(this.db, id);
    return field ? this.toSnapshot(field, options) : null;
  }
}

const idsOf = (options: OptionRow[]) => options.map(({ id }) => id);

const changeOf = ({ id, novelId }: FieldRow) =>
  ({ entityType: 'lore_field', entityId: id, novelId }) as const;

/**
 * Finds archived fields and options as well, which lets `remove` recognise a field that is already
 * archived. The call to `sync` yields the row at once, as the synchronous transactions need it.
 */
function findWithOptions(db: Database, id: string) {
  return db.query.loreFieldsTable
    .findFirst({ where: eq(loreFieldsTable.id, id), with: { selectOptions: { orderBy: optionOrder } } })
    .sync();
}
