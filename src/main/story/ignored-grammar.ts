/*
 * Keeps the findings of the grammar check that a writer has dismissed, so that a later check can
 * leave them out. An entry is tied to a scene and one of its surfaces, and is found again by its
 * rule, its matched text and the words before and after it. Those words shift while the writer
 * edits, so each check should hand its findings to the pruning method, which refreshes or deletes
 * the stored entries. Rows leave the database through one parsing helper, and lists are wrapped
 * together with their length.
 */
import { and, desc, eq, inArray, ne, or, sql } from 'drizzle-orm';
import { z } from 'zod';
import { IgnoredGrammarOccurrence, IgnoredGrammarOccurrenceInput } from '#shared/records/ignored-grammar';
import type { GrammarFinding } from '#shared/records/textcheck';
import { findIgnored } from '#shared/textcheck/anchors';
import type { Database } from '../storage/database';
import { ignoredGrammarOccurrencesTable as ignoredTable } from '../storage/schema';

/** The checked text of a scene: 'default' is its manuscript. */
type Surface = IgnoredGrammarOccurrence['surface'];

/**
 * Nothing is paged here, so `total` is the length of `data`.
 */
interface Answer<Item = IgnoredGrammarOccurrence> {
  data: Item[];
  total: number;
}

/**
 * An empty id is refused with an error before any query runs.
 */
const OfNovel = z.object({ novelId: z.string().min(1) });
const OfId = z.object({ id: z.string().min(1) });

/** The findings of the grammar check that the writer ignores. They are recognised by the words around them. */
export class IgnoredGrammarOccurrencesModel {
  constructor(private readonly db: Database) {}

  list(request: { novelId: string }): Answer {
    const { novelId } = OfNovel.parse(request);
    const rows = this.db
      .select()
      .from(ignoredTable)
      .where(eq(ignoredTable.novelId, novelId))
      .orderBy(desc(ignoredTable.createdAt))
      .all();
    return answer(rows.map(read));
  }

  listForScene(sceneId: string, surface: Surface): IgnoredGrammarOccurrence[] {
    return this.db
      .select()
      .from(ignoredTable)
      .where(and(eq(ignoredTable.sceneId, sceneId), eq(ignoredTable.surface, surface)))
      .orderBy(desc(ignoredTable.createdAt))
      .all()
      .map(read);
  }

  /** Deletes entries that the newest check no longer finds, and updates the surrounding words of the others. */
  pruneStaleForSceneSurface(
    sceneId: string,
    surface: Surface,
    findings: readonly GrammarFinding[],
  ): Answer<{ id: string }> {
    // If A and B are stored and only A is found again, A gets its new surroundings, and the answer
    // is the id of B with a total of 1.
    const stale: { id: string }[] = [];
    // All rows are read before the loop starts. An entry that an update replaces is therefore
    // still visited, but its own update then matches no row.
    for (const { id, ...ignored } of this.listForScene(sceneId, surface)) {
      const [finding] = findIgnored(findings, ignored);
      if (finding) this.updateSurroundings(id, finding);
      else stale.push({ id });
    }
    if (stale.length > 0) {
      const ids = stale.map(({ id }) => id);
      this.db.delete(ignoredTable).where(inArray(ignoredTable.id, ids)).run();
    }
    return answer(stale);
  }

  private updateSurroundings(id: string, { prefix, suffix }: GrammarFinding) {
    const { prefix: before, suffix: after } = ignoredTable;
    // Rows whose surroundings are the same are not written at all.
    const hasChanged = and(eq(ignoredTable.id, id), or(ne(before, prefix), ne(after, suffix)));
    // Two entries may now have the same surroundings. One of them is then deleted.
    this.db.run(
      sql`update or replace ${ignoredTable} set prefix = ${prefix}, suffix = ${suffix} where ${hasChanged}`,
    );
  }

  /** Returns the existing entry if the finding is already ignored. */
  create(input: IgnoredGrammarOccurrenceInput): IgnoredGrammarOccurrence {
    const values = IgnoredGrammarOccurrenceInput.parse(input);
    // On a conflict nothing is inserted and no row comes back, which leads to the lookup below.
    const added = this.db.insert(ignoredTable).values(values).onConflictDoNothing().returning().get();
    if (added) return read(added);
    const { sceneId, surface, ruleId, matchedText, prefix, suffix } = values;
    const stored = this.db
      .select()
      .from(ignoredTable)
      .where(
        and(
          eq(ignoredTable.sceneId, sceneId),
          eq(ignoredTable.surface, surface),
          eq(ignoredTable.ruleId, ruleId),
          eq(ignoredTable.matchedText, matchedText),
          eq(ignoredTable.prefix, prefix),
          eq(ignoredTable.suffix, suffix),
        ),
      )
      .get();
    // Reached when the insert met a conflict, but no row has the same scene, surface, rule, text
    // and surroundings.
    if (!stored) throw new Error('Ignored grammar occurrence could not be created');
    return read(stored);
  }

  remove(request: { id: string }): IgnoredGrammarOccurrence | null {
    const { id } = OfId.parse(request);
    // The deleted row itself is returned. An unknown id gives null instead of an error.
    const removed = this.db.delete(ignoredTable).where(eq(ignoredTable.id, id)).returning().get();
    return removed ? read(removed) : null;
  }

  clearForNovel(request: { novelId: string }): Answer {
    const { novelId } = OfNovel.parse(request);
    const removed = this.db.delete(ignoredTable).where(eq(ignoredTable.novelId, novelId)).returning().all();
    return answer(removed.map(read));
  }
}

/**
 * Throws if a stored row does not fit the schema.
 */
const read = (row: unknown) => IgnoredGrammarOccurrence.parse(row);

const answer = <Item>(data: Item[]): Answer<Item> => ({ data, total: data.length });
