import { and, asc, eq, sql } from 'drizzle-orm';
import { LoreMatchSyncRequest } from '#shared/records/chat';
import type { ListResult } from '#shared/records/common';
import type { LoreMatchSourceType } from '#shared/records/lore';
import type { Connection, Database } from '../storage/database';
import { generateUniqueString, loreMatchesTable } from '../storage/schema';

export type StoredLoreMatch = typeof loreMatchesTable.$inferSelect;

/** The text in which mentions stand. */
export interface MentionSource {
  sourceType: LoreMatchSourceType;
  sourceId: string;
  sceneId?: string | null;
}

interface Match {
  loreEntryId: string;
  startIndex: number;
  endIndex: number;
  matchedText: string;
  isManual?: boolean;
}

/** Keeps the mentions that a page has found in the text it shows. */
export class LoreMatchesModel {
  constructor(private readonly db: Database) {}

  listAll(loreEntryId?: string): ListResult<StoredLoreMatch> {
    const ofEntry = loreEntryId ? eq(loreMatchesTable.loreEntryId, loreEntryId) : undefined;
    const data = this.db.select().from(loreMatchesTable).where(ofEntry).all();
    return { data, total: data.length };
  }

  sync(request: LoreMatchSyncRequest): { count: number } {
    const { sourceType, matches, ...ids } = LoreMatchSyncRequest.parse(request);
    const sourceId = ids.sourceId || ids.sceneId;
    if (!sourceId) throw new Error('Lore match sync requires a sourceId.');
    const inScene = sourceType === 'manuscript' || sourceType === 'summary';
    const sceneId = ids.sceneId ?? (inScene ? sourceId : null);
    this.db.transaction((tx) => replaceMatches(tx, { sourceType, sourceId, sceneId }, matches));
    return { count: matches.length };
  }
}

/** Stores what was found in a text in place of what was found there before; an unchanged text writes nothing. */
export function replaceMatches(connection: Connection, source: MentionSource, found: Match[]): void {
  const { sourceType, sourceId, sceneId = null } = source;
  const ofSource = and(eq(loreMatchesTable.sourceId, sourceId), eq(loreMatchesTable.sourceType, sourceType));
  const stored = connection
    .select()
    .from(loreMatchesTable)
    .where(ofSource)
    .orderBy(asc(loreMatchesTable.startIndex))
    .all();
  const rows = found.map(({ loreEntryId, startIndex, endIndex, matchedText, isManual = false }) => ({
    id: generateUniqueString(),
    sceneId,
    loreEntryId,
    sourceType,
    sourceId,
    startIndex,
    endIndex,
    matchedText,
    isManual,
  }));
  if (rows.length === stored.length && rows.every((row, index) => sameMatch(row, stored[index]!))) return;
  if (stored.length > 0) connection.delete(loreMatchesTable).where(ofSource).run();
  if (rows.length > 0) connection.run(insertAll(rows));
}

function sameMatch(one: StoredLoreMatch, other: StoredLoreMatch): boolean {
  return (
    one.loreEntryId === other.loreEntryId &&
    one.startIndex === other.startIndex &&
    one.matchedText === other.matchedText &&
    one.isManual === other.isManual &&
    one.sceneId === other.sceneId
  );
}

/** One bound value carries all rows: a scene can hold more mentions than a statement takes values. */
function insertAll(rows: StoredLoreMatch[]) {
  return sql`
    insert into ${loreMatchesTable}
      (id, scene_id, lore_entry_id, source_type, source_id, start_index, end_index, matched_text, is_manual)
    select value ->> 'id', value ->> 'sceneId', value ->> 'loreEntryId', value ->> 'sourceType',
      value ->> 'sourceId', value ->> 'startIndex', value ->> 'endIndex', value ->> 'matchedText',
      value ->> 'isManual'
    from json_each(${JSON.stringify(rows)})`;
}
