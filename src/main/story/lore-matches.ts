/*
 * Keeps the stored mentions of lore entries in line with the latest scan of a text. `sync` checks
 * the request, works out which text and scene it concerns, and hands the mentions to
 * `SourceMatches`. That class compares them with the stored rows and writes only the differences,
 * through statements prepared once per instance. `listAll` reads the rows back and uses their
 * scene id to leave out mentions in scenes that are not active.
 */
import { and, asc, eq, getTableColumns, gte, inArray, isNull, or, sql } from 'drizzle-orm';
import { GoneError } from '#shared/errors';
import type { ListResult } from '#shared/records/common';
import type { LoreMatchSourceType } from '#shared/records/lore';
import { LoreMatchSyncRequest } from '#shared/records/lore-matches';
import type { Database } from '../storage/database';
import {
  generateUniqueString,
  loreEntriesTable,
  loreMatchesTable as matchesTable,
  scenesTable,
} from '../storage/schema';

export type StoredLoreMatch = typeof matchesTable.$inferSelect;

/** The stored mentions of lore entries in texts. */
export class LoreMatchesModel {
  private readonly matches: SourceMatches;

  constructor(private readonly db: Database) {
    this.matches = new SourceMatches(db);
  }

  /** Mentions in hidden scenes are left out. */
  listAll(loreEntryId?: string): ListResult<StoredLoreMatch> {
    const ofEntry = loreEntryId ? eq(matchesTable.loreEntryId, loreEntryId) : undefined;
    // Mentions outside scenes have no scene id. The left join keeps them, and this condition lets
    // them through.
    const isVisible = or(isNull(matchesTable.sceneId), eq(scenesTable.state, 'active'));
    const data = this.db
      .select(getTableColumns(matchesTable))
      .from(matchesTable)
      .leftJoin(scenesTable, eq(scenesTable.id, matchesTable.sceneId))
      .where(and(ofEntry, isVisible))
      .all();
    return { data, total: data.length };
  }

  sync(request: LoreMatchSyncRequest): { count: number } {
    const { sourceType, matches, ...ids } = LoreMatchSyncRequest.parse(request);
    // An empty `sourceId` also falls back to the scene.
    const sourceId = ids.sourceId || ids.sceneId;
    if (!sourceId) throw new Error('Lore match sync requires a sourceId.');
    const inScene = sourceType === 'manuscript' || sourceType === 'summary';
    // For manuscripts and summaries the source is the scene itself, so its id fills in for a
    // missing `sceneId`.
    const sceneId = ids.sceneId ?? (inScene ? sourceId : null);
    // The query below returns an entry once however often it is mentioned, so the ids must be
    // distinct for the two counts to be comparable.
    const entryIds = [...new Set(matches.map(({ loreEntryId }) => loreEntryId))];
    const { id } = loreEntriesTable;
    const foundEntries = this.db.select({ id }).from(loreEntriesTable).where(inArray(id, entryIds)).all();
    if (foundEntries.length < entryIds.length) throw new GoneError('Lore entry of a mention not found');
    // The transaction keeps the removing, moving and adding together, so a failure leaves the old
    // mentions in place.
    this.db.transaction(() => this.matches.replace({ sourceType, sourceId, sceneId }, matches));
    return { count: matches.length };
  }
}

/** The text that contains the mentions. */
interface MentionSource {
  sourceType: LoreMatchSourceType;
  sourceId: string;
  sceneId?: string | null;
}

interface Match {
  loreEntryId: string;
  matchedText: string;
  startIndex: number;
  endIndex: number;
  isManual?: boolean | null;
}

type StoredMatch = Omit<Match, 'endIndex'> & { row: number };

/**
 * Replaces the stored mentions of a text. This happens at every pause in the writing, and usually only moves the
 * mentions after the cursor. One statement then updates their positions without touching an index.
 */
export class SourceMatches {
  private readonly statements;

  constructor(db: Database) {
    this.statements = prepareStatements(db);
  }

  /**
   * Say mentions start at 5, 40 and 90, and three characters are typed after the first. The new
   * starts are 5, 43 and 93, so the distance is 3, one mention is the same at the start and two at
   * the end. Nothing is removed or added; the rows from 40 on move by 3. An empty list removes all
   * stored mentions.
   */
  replace(source: MentionSource, matches: Match[]): void {
    const stored = this.read(source);
    const shorterLength = Math.min(stored.length, matches.length);
    let sameAtStart = 0;
    while (sameAtStart < shorterLength && isSame(stored[sameAtStart]!, matches[sameAtStart]!))
      sameAtStart += 1;
    // The mentions after the cursor have all moved as far as the last one.
    const distance = shorterLength && matches.at(-1)!.startIndex - stored.at(-1)!.startIndex;
    // The limit keeps a mention from being counted in both runs. If 5 and 40 become 5, 40 and 80,
    // the first loop takes both stored rows and leaves 2 - 2 = 0 for this one.
    let sameAtEnd = 0;
    while (
      sameAtEnd < shorterLength - sameAtStart &&
      isSame(stored.at(-1 - sameAtEnd)!, matches.at(-1 - sameAtEnd)!, distance)
    )
      sameAtEnd += 1;

    // The order matters, because `move` shifts all rows of the source from a given start on. If 5
    // and 40 become 5, 45 and 50, the last row moves by 10; a mention already added at 45 would
    // wrongly move to 55.
    const { remove, move, add } = this.statements;
    const removedRows = stored.slice(sameAtStart, stored.length - sameAtEnd).map(({ row }) => row);
    if (removedRows.length) remove.run({ gone: JSON.stringify(removedRows) });
    if (sameAtEnd && distance) move.run({ ...source, distance, from: stored.at(-sameAtEnd)!.startIndex });
    // The `add` statement reads these values by index, so their order must match the one there.
    const added = matches
      .slice(sameAtStart, matches.length - sameAtEnd)
      .map(({ loreEntryId, startIndex, endIndex, matchedText, isManual = false }) => [
        generateUniqueString(),
        loreEntryId,
        startIndex,
        endIndex,
        matchedText,
        isManual,
      ]);
    if (added.length) add.run({ sceneId: null, ...source, added: JSON.stringify(added) });
  }

  private read(source: MentionSource): StoredMatch[] {
    // `values` returns raw rows without column names or conversion. The tuple therefore follows
    // the order of the select, and `isManual` arrives as a number.
    const rows = this.statements.stored.values({ ...source }) as [number, string, string, number, number][];
    return rows.map(([row, loreEntryId, matchedText, isManual, startIndex]) => ({
      row,
      loreEntryId,
      matchedText,
      isManual: isManual === 1,
      startIndex,
    }));
  }
}

/**
 * Compares the stored start plus the distance with the new start. A null, missing or false
 * `isManual` counts as the same.
 */
const isSame = (old: StoredMatch, match: Match, distance = 0) =>
  old.startIndex + distance === match.startIndex &&
  old.loreEntryId === match.loreEntryId &&
  old.matchedText === match.matchedText &&
  old.isManual === Boolean(match.isManual);

const rowid = sql`${matchesTable}.rowid`;

/**
 * Prepared once, because building a statement takes longer than running it. All mentions are passed as one JSON
 * value, since the number of parameters of a statement is limited.
 */
function prepareStatements(db: Database) {
  const { loreEntryId, matchedText, isManual, startIndex, endIndex, sourceId, sourceType } = matchesTable;
  const ofSource = and(
    eq(sourceId, sql.placeholder('sourceId')),
    eq(sourceType, sql.placeholder('sourceType')),
  );
  // In `add`, the selected values meet the table's columns by position, so a new or reordered
  // column needs a matching change there.
  return {
    stored: db
      .select({ row: rowid, loreEntryId, matchedText, isManual, startIndex })
      .from(matchesTable)
      .where(ofSource)
      .orderBy(asc(startIndex))
      .prepare(),
    remove: db
      .delete(matchesTable)
      .where(sql`${rowid} in (select value from json_each(${sql.placeholder('gone')}))`)
      .prepare(),
    move: db
      .update(matchesTable)
      .set({
        startIndex: sql`${startIndex} + ${sql.placeholder('distance')}`,
        endIndex: sql`${endIndex} + ${sql.placeholder('distance')}`,
      })
      .where(and(ofSource, gte(startIndex, sql.placeholder('from'))))
      .prepare(),
    add: db
      .insert(matchesTable)
      .select(sql`
        select value ->> 0, ${sql.placeholder('sceneId')}, value ->> 1, ${sql.placeholder('sourceType')},
          ${sql.placeholder('sourceId')}, value ->> 2, value ->> 3, value ->> 4, value ->> 5
        from json_each(${sql.placeholder('added')})`)
      .prepare(),
  };
}
