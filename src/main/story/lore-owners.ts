import { and, eq, or, type SQL } from 'drizzle-orm';
import { contains } from '../records/listing';
import type { Connection } from '../storage/database';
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

/** Lore belongs to a novel or to a series. Who names both asks for what a novel of the series can use. */
export function matchesLoreFilter(
  table: OwnedTable,
  { q, novelId, seriesId }: LoreFilter = {},
): SQL | undefined {
  const ofNovel = novelId ? eq(table.novelId, novelId) : undefined;
  const owned = seriesId ? or(eq(table.seriesId, seriesId), ofNovel) : ofNovel;
  return and(q ? contains(table.name, q) : undefined, owned);
}

/** Whose a piece of lore is. */
export interface Owned {
  novelId?: string | null;
  seriesId?: string | null;
}

/** For all lore that a novel can use, its own and that of its series. */
export function ownersFor(connection: Connection, novelId: string): { novelId: string; seriesId?: string } {
  const { seriesId } = novelsTable;
  const novel = connection.select({ seriesId }).from(novelsTable).where(eq(novelsTable.id, novelId)).get();
  return { novelId, seriesId: novel?.seriesId ?? undefined };
}

/** The novels that can use it. */
export function novelsUsing(connection: Connection, { novelId, seriesId }: Owned): string[] {
  const ofSeries = seriesId
    ? connection
        .select({ id: novelsTable.id })
        .from(novelsTable)
        .where(eq(novelsTable.seriesId, seriesId))
        .all()
    : [];
  return [...new Set([...(novelId ? [novelId] : []), ...ofSeries.map(({ id }) => id)])];
}
