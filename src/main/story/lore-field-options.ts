/*
 * Creates, edits and archives dropdown options and keeps the undo history in step. Each mutation
 * runs in one transaction: it writes the row and passes the states before and after to `record`,
 * which finds the novel through the option's field. Because recording happens inside the
 * transaction, an error there also rolls back the row. Listing is left to `RecordModel`, which the
 * constructor sets up with the condition for active options.
 */
import { and, asc, eq, max } from 'drizzle-orm';
import { GoneError } from '#shared/errors';
import type { MutationOptions } from '#shared/records/common';
import {
  LoreFieldSelectOption,
  LoreFieldSelectOptionInput,
  LoreFieldSelectOptionPatch,
} from '#shared/records/lore';
import type { UndoActionType } from '#shared/records/undo';
import { changesAnything } from '../records/patches';
import { RecordModel } from '../records/record-model';
import type { Database } from '../storage/database';
import { loreFieldsTable, loreFieldSelectOptionsTable as optionsTable } from '../storage/schema';
import { recordChange } from './undo/record-change';
import type { UndoHistoryModel } from './undo/undo-log';

export type OptionRow = typeof optionsTable.$inferSelect;

const active = eq(optionsTable.state, 'active');
/**
 * Positions can repeat: with active options at 0, 1 and 2, archiving the last and creating another
 * gives both position 2. Creation time and then id settle such ties, so queries that include
 * archived options still return a stable order.
 */
export const optionOrder = [asc(optionsTable.position), asc(optionsTable.createdAt), asc(optionsTable.id)];

/** The options of the lore's dropdown fields. Removed options are archived, since entries may still use them. */
export class LoreFieldSelectOptionsModel extends RecordModel<
  LoreFieldSelectOption,
  OptionRow,
  { loreFieldId?: string }
> {
  constructor(
    db: Database,
    private readonly undoLog: UndoHistoryModel,
  ) {
    super(db, {
      table: optionsTable,
      schema: LoreFieldSelectOption,
      name: 'lore field select option',
      listed: active,
      filters: ['loreFieldId'],
      sortable: ['id', 'label', 'position'],
      sort: { field: 'position', order: 'DESC' },
      perPage: 100,
    });
  }

  create(input: LoreFieldSelectOptionInput, options: MutationOptions = {}): LoreFieldSelectOption {
    const { id, loreFieldId, label = 'Untitled Option', color } = LoreFieldSelectOptionInput.parse(input);
    return this.db.transaction(() => {
      const siblings = and(eq(optionsTable.loreFieldId, loreFieldId), active);
      const last = this.db
        .select({ position: max(optionsTable.position) })
        .from(optionsTable)
        .where(siblings)
        .get();
      // Without active options the maximum is null, so the first one gets -1 + 1 = 0. After
      // positions 0, 1 and 4 the next is 5, as gaps are not filled.
      const position = (last?.position ?? -1) + 1;
      const row = { id, loreFieldId, label, color, position };
      const option = this.db.insert(optionsTable).values(row).returning().get();
      this.record(options, 'lore.field.option.create', null, option);
      return LoreFieldSelectOption.parse(option);
    });
  }

  update(
    id: string,
    patch: LoreFieldSelectOptionPatch,
    options: MutationOptions = {},
  ): LoreFieldSelectOption {
    // The undo group travels inside the patch but is not part of the option, so it is split off
    // before the comparison and the update.
    const { __undoGroupId, ...fields } = LoreFieldSelectOptionPatch.parse(patch);
    return this.db.transaction(() => {
      const before = this.find(id);
      if (!before) throw new GoneError('Lore field option to update not found');
      // A patch without effect leaves `updatedAt` alone and adds no undo step.
      if (!changesAnything(fields, before)) return LoreFieldSelectOption.parse(before);
      const after = this.db
        .update(optionsTable)
        .set({ ...fields, updatedAt: new Date().toISOString() })
        .where(eq(optionsTable.id, id))
        .returning()
        .get();
      // A group named in the patch takes precedence over the one in the options.
      const grouped = { ...options, undoGroupId: __undoGroupId ?? options.undoGroupId };
      this.record(grouped, 'lore.field.option.update', before, after);
      return LoreFieldSelectOption.parse(after);
    });
  }

  remove(id: string, options: MutationOptions = {}): LoreFieldSelectOption {
    return this.db.transaction(() => {
      const before = this.find(id);
      if (!before) throw new GoneError('Lore field option to delete not found');
      // A second removal returns the archived option and records nothing.
      if (before.state !== 'active') return LoreFieldSelectOption.parse(before);
      const updatedAt = new Date().toISOString();
      this.db.update(optionsTable).set({ state: 'archived', updatedAt }).where(eq(optionsTable.id, id)).run();
      const archived = { ...before, state: 'archived' as const };
      this.record(options, 'lore.field.option.delete', before, archived);
      return LoreFieldSelectOption.parse(archived);
    });
  }

  private record(
    options: MutationOptions,
    actionType: UndoActionType,
    before: OptionRow | null,
    after: OptionRow,
  ): void {
    // An option row refers to its field but not to a novel, while the undo entry needs the novel's
    // id.
    const novelId = novelIdOfField(this.db, after.loreFieldId);
    const change = { entityType: 'lore_field_option', entityId: after.id, novelId, actionType } as const;
    recordChange(this.undoLog, options, { ...change, before, after });
  }
}

/**
 * Null stands for both a missing field and one without a novel. Archived fields are found too, as
 * the state is not checked.
 */
function novelIdOfField(db: Database, fieldId: string): string | null {
  const field = db
    .select({ novelId: loreFieldsTable.novelId })
    .from(loreFieldsTable)
    .where(eq(loreFieldsTable.id, fieldId))
    .get();
  return field?.novelId ?? null;
}
