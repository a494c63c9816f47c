import { and, eq, or, type SQL } from 'drizzle-orm';
import { contains } from '../records/listing';
import type { Database } from '../storage/database';
import {
  type loreEntriesTable,
  type loreFieldsTable,
  type loreGroupsTable,
  novelsTable,
} from '../storage/schema';

type OwnedTable = typeof loreEntriesTable | typeof loreFieldsTable | typeof loreGroupsTable;

export interface LoreFilter {
  /** A part of the name. */
  q?: string;
  novelId?: string;
  seriesId?: string;
}

/** Selects the lore of a novel or a series. With both ids, lore of either matches. */
export function matchesLoreFilter(table: OwnedTable, { q, novelId, seriesId }: LoreFilter): SQL | undefined {
  const ofNovel = novelId ? eq(table.novelId, novelId) : undefined;
  const owned = seriesId ? or(eq(table.seriesId, seriesId), ofNovel) : ofNovel;
  return and(q ? contains(table.name, q) : undefined, owned);
}

/** The owner of a lore record, which is a novel or a series. */
export interface LoreOwner {
  novelId?: string | null;
  seriesId?: string | null;
}

/** The filter for all lore that a novel can use, which is its own and that of its series. */
export function loreFilterFor(db: Database, novelId: string): { novelId: string; seriesId?: string } {
  const { seriesId } = novelsTable;
  const novel = db.select({ seriesId }).from(novelsTable).where(eq(novelsTable.id, novelId)).get();
  return { novelId, seriesId: novel?.seriesId ?? undefined };
}

/** The novels that can use lore of this owner. */
export function novelsWithLoreOf(db: Database, { novelId, seriesId }: LoreOwner): string[] {
  const ofSeries = seriesId
    ? db.select({ id: novelsTable.id }).from(novelsTable).where(eq(novelsTable.seriesId, seriesId)).all()
    : [];
  return [...new Set([...(novelId ? [novelId] : []), ...ofSeries.map(({ id }) => id)])];
}
