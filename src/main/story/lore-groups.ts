/*
 * Stores lore groups and checks what goes in and comes out against the shared schemas. Lists are
 * narrowed by the lore filter alone, as there is no archived state to exclude. Changes are single
 * statements that return the affected row, and they are not recorded for undo.
 */
import { eq } from 'drizzle-orm';
import { LoreGroup, LoreGroupInput, LoreGroupPatch } from '#shared/records/lore';
import { RecordModel } from '../records/record-model';
import type { Database } from '../storage/database';
import { loreGroupsTable } from '../storage/schema';
import { type LoreFilter, matchesLoreFilter } from './lore-owners';

/** The groups of the lore, each with a name and a colour. */
export class LoreGroupsModel extends RecordModel<LoreGroup, object, LoreFilter> {
  constructor(db: Database) {
    super(db, {
      table: loreGroupsTable,
      schema: LoreGroup,
      name: 'lore group',
      sortable: ['id', 'name', 'createdAt', 'updatedAt'],
      sort: { field: 'name', order: 'DESC' },
      perPage: 10,
    });
  }

  protected override matching(filter: LoreFilter) {
    return matchesLoreFilter(loreGroupsTable, filter);
  }

  create(input: LoreGroupInput): LoreGroup {
    const group = LoreGroupInput.parse(input);
    return LoreGroup.parse(this.db.insert(loreGroupsTable).values(group).returning().get());
  }

  /**
   * There is no read beforehand: if no row has this id, the statement returns nothing and the
   * error is thrown. Even an empty patch renews `updatedAt`.
   */
  update(id: string, patch: LoreGroupPatch): LoreGroup {
    const group = this.db
      .update(loreGroupsTable)
      .set({ ...LoreGroupPatch.parse(patch), updatedAt: new Date().toISOString() })
      .where(eq(loreGroupsTable.id, id))
      .returning()
      .get();
    if (!group) throw this.goneError('update');
    return LoreGroup.parse(group);
  }

  /**
   * Deletes the row for good and returns its last content.
   */
  remove(id: string): LoreGroup {
    const group = this.db.delete(loreGroupsTable).where(eq(loreGroupsTable.id, id)).returning().get();
    if (!group) throw this.goneError('delete');
    return LoreGroup.parse(group);
  }
}
