import { and, eq, or, type SQL } from 'drizzle-orm';
import { contains } from '../records/listing';
import type { loreEntriesTable, loreFieldsTable, loreGroupsTable } from '../storage/schema';

type OwnedTable = typeof loreEntriesTable | typeof loreFieldsTable | typeof loreGroupsTable;

export interface LoreFilter {
  /** A part of the name. */
  q?: string;
  novelId?: string;
  seriesId?: string;
}

/** Lore belongs to a novel or to a series. Who names both asks for what a novel of the series can use. */
export function matchesLoreFilter(
  table: OwnedTable,
  { q, novelId, seriesId }: LoreFilter = {},
): SQL | undefined {
  const ofNovel = novelId ? eq(table.novelId, novelId) : undefined;
  const owned = seriesId ? or(eq(table.seriesId, seriesId), ofNovel) : ofNovel;
  return and(q ? contains(table.name, q) : undefined, owned);
}
