import { eq } from 'drizzle-orm';
import { GoneError } from '#shared/errors';
import type { ListParams, ListResult } from '#shared/records/common';
import { LoreGroup, LoreGroupInput, LoreGroupPatch } from '#shared/records/lore';
import { type ListRules, listPage, readEach, readRow } from '../records/listing';
import type { Database } from '../storage/database';
import { loreGroupsTable } from '../storage/schema';
import { type LoreFilter, matchesLoreFilter } from './lore-owners';

const listRules: ListRules = {
  table: loreGroupsTable,
  sortable: ['id', 'name', 'createdAt', 'updatedAt'],
  sort: { field: 'name', order: 'DESC' },
  perPage: 10,
};

/** The groups of the codex, each with a name and a colour. */
export class LoreGroupsModel {
  constructor(private readonly db: Database) {}

  list(params: ListParams<LoreFilter> = {}): ListResult<LoreGroup> {
    const where = matchesLoreFilter(loreGroupsTable, params.filter);
    return listPage(this.db, listRules, params, where, (page) =>
      readEach(this.db.query.loreGroupsTable.findMany(page).sync(), readGroup),
    );
  }

  getOne(id: string): LoreGroup | null {
    const group = this.db.select().from(loreGroupsTable).where(eq(loreGroupsTable.id, id)).get();
    return group ? readGroup(group) : null;
  }

  create(input: LoreGroupInput): LoreGroup {
    const now = new Date().toISOString();
    const group = { ...LoreGroupInput.parse(input), createdAt: now, updatedAt: now };
    return LoreGroup.parse(this.db.insert(loreGroupsTable).values(group).returning().get());
  }

  update(id: string, patch: LoreGroupPatch): LoreGroup {
    const group = this.db
      .update(loreGroupsTable)
      .set({ ...LoreGroupPatch.parse(patch), updatedAt: new Date().toISOString() })
      .where(eq(loreGroupsTable.id, id))
      .returning()
      .get();
    if (!group) throw new GoneError('Lore group to update not found');
    return LoreGroup.parse(group);
  }

  remove(id: string): LoreGroup {
    const group = this.db.delete(loreGroupsTable).where(eq(loreGroupsTable.id, id)).returning().get();
    if (!group) throw new GoneError('Lore group to delete not found');
    return LoreGroup.parse(group);
  }
}

const readGroup = (row: unknown) => readRow(LoreGroup, 'lore group', row);
