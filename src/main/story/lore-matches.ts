import { and, asc, eq, inArray, sql } from 'drizzle-orm';
import type { ListResult } from '#shared/records/common';
import type { LoreMatchSourceType } from '#shared/records/lore';
import { LoreMatchSyncRequest } from '#shared/records/lore-matches';
import type { Connection, Database } from '../storage/database';
import { generateUniqueString, loreMatchesTable as matchesTable } from '../storage/schema';

export type StoredLoreMatch = typeof matchesTable.$inferSelect;

/** Keeps the mentions that a page has found in the text it shows. */
export class LoreMatchesModel {
  private readonly matches: SourceMatches;

  constructor(private readonly db: Database) {
    this.matches = new SourceMatches(db);
  }

  listAll(loreEntryId?: string): ListResult<StoredLoreMatch> {
    const ofEntry = loreEntryId ? eq(matchesTable.loreEntryId, loreEntryId) : undefined;
    const data = this.db.select().from(matchesTable).where(ofEntry).all();
    return { data, total: data.length };
  }

  sync(request: LoreMatchSyncRequest): { count: number } {
    const { sourceType, matches, ...ids } = LoreMatchSyncRequest.parse(request);
    const sourceId = ids.sourceId || ids.sceneId;
    if (!sourceId) throw new Error('Lore match sync requires a sourceId.');
    const inScene = sourceType === 'manuscript' || sourceType === 'summary';
    const sceneId = ids.sceneId ?? (inScene ? sourceId : null);
    this.db.transaction((tx) => this.matches.replace(tx, { sourceType, sourceId, sceneId }, matches));
    return { count: matches.length };
  }
}

/** The text in which mentions stand. */
interface MentionSource {
  sourceType: LoreMatchSourceType;
  sourceId: string;
  sceneId?: string | null;
}

type Match = Pick<StoredLoreMatch, 'loreEntryId' | 'startIndex' | 'endIndex' | 'matchedText'> & {
  isManual?: boolean;
};

/**
 * The mentions of one text at a time. Every pause in the writing replaces them, and mostly all that has changed
 * are the places of those behind the last keystroke: one statement moves them, and no index is touched.
 */
export class SourceMatches {
  private readonly stored;

  constructor(db: Database) {
    const { id, loreEntryId, matchedText, isManual, startIndex, sourceId, sourceType } = matchesTable;
    this.stored = db
      .select({ id, loreEntryId, matchedText, isManual, startIndex })
      .from(matchesTable)
      .where(and(eq(sourceId, sql.placeholder('sourceId')), eq(sourceType, sql.placeholder('sourceType'))))
      .orderBy(asc(startIndex))
      .prepare();
  }

  replace(connection: Connection, source: MentionSource, found: Match[]): void {
    const left = new Map<string, { id: string; startIndex: number }[]>();
    for (const match of this.stored.all({ ...source })) {
      const alike = left.get(keyOf(match));
      if (alike) alike.push(match);
      else left.set(keyOf(match), [match]);
    }
    const moved: unknown[] = [];
    const added: StoredLoreMatch[] = [];
    for (const match of found) {
      const old = left.get(keyOf(match))?.shift();
      if (!old)
        added.push({ sceneId: null, isManual: false, ...source, ...match, id: generateUniqueString() });
      else if (old.startIndex !== match.startIndex) moved.push([old.id, match.startIndex, match.endIndex]);
    }
    const gone = [...left.values()].flat().map(({ id }) => id);
    if (gone.length) connection.delete(matchesTable).where(inArray(matchesTable.id, gone)).run();
    if (moved.length) connection.run(moveAll(moved));
    if (added.length) connection.run(insertAll(added));
  }
}

const keyOf = ({
  loreEntryId,
  matchedText,
  isManual,
}: Omit<Match, 'startIndex' | 'endIndex' | 'isManual'> & { isManual?: boolean | null }) =>
  `${loreEntryId} ${isManual ? 1 : 0} ${matchedText}`;

// A text can hold more mentions than a statement takes values, so one value carries them all.

const moveAll = (moved: unknown[]) => sql`
  update ${matchesTable} set start_index = place.value ->> 1, end_index = place.value ->> 2
  from json_each(${JSON.stringify(moved)}) place where ${matchesTable.id} = place.value ->> 0`;

const insertAll = (rows: StoredLoreMatch[]) => sql`
  insert into ${matchesTable}
    (id, scene_id, lore_entry_id, source_type, source_id, start_index, end_index, matched_text, is_manual)
  select value ->> 'id', value ->> 'sceneId', value ->> 'loreEntryId', value ->> 'sourceType',
    value ->> 'sourceId', value ->> 'startIndex', value ->> 'endIndex', value ->> 'matchedText',
    value ->> 'isManual'
  from json_each(${JSON.stringify(rows)})`;
