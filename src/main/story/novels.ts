/*
 * Stores novels and runs the operations that touch many tables at once: creating a novel with its
 * first scene, changing its structure mode and deleting it. Deletion has two phases: `remove`
 * marks the row as 'leaving' and cuts lore links, then `finishRemovals` deletes the rows in slices
 * and the novel row last. `isShownNovel` keeps that row out of lists and selects meanwhile. A
 * change of mode takes a snapshot first, then converts the rows, updates the novel and records an
 * undo step in one transaction.
 */
import { and, eq, inArray, ne, or, type SQL, sql } from 'drizzle-orm';
import { GoneError } from '#shared/errors';
import type { ListParams, ListResult, MutationOptions } from '#shared/records/common';
import { Novel, NovelInput, NovelPatch, type PointOfView, type StructureMode } from '#shared/records/novels';
import { defaultAutoSummarySettings, defaultDialogueLineSettings } from '#shared/records/preferences';
import { defaultSpellcheckSettings } from '#shared/records/textcheck';
import { defaultChecksFor } from '#shared/textcheck/novel-language';
import { contains } from '../records/listing';
import { RecordModel } from '../records/record-model';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import {
  actsTable,
  chatConversationsTable,
  entitySearchDocumentsTable,
  ignoredGrammarOccurrencesTable,
  loreEntriesRelations,
  loreEntriesTable,
  loreFieldsTable,
  loreFieldsToOptions,
  loreGroupsTable,
  loreMatchesTable,
  notesTable,
  novelPreferencesTable,
  novelRevisionsTable,
  novelSearchDocumentsTable,
  novelsTable,
  novelsToLabels,
  novelViewPositionsTable,
  outlineChangesTable,
  sceneRevisionsTable,
  scenesTable,
  scenesToLoreEntries,
  sceneTextChecksTable,
  undoHistoryTable,
} from '../storage/schema';
import { writeInSlices } from '../storage/slices';
import type { NovelRevisionsModel } from './novel-revisions';
import type { NovelPreferencesModel } from './preferences';
import {
  countStructure,
  flattenToChaptersOnly,
  flattenToScenesOnly,
  insertFirstAct,
  insertFirstChapter,
} from './structure-mode';
import { recordChange } from './undo/record-change';
import type { UndoHistoryModel } from './undo/undo-log';

const log = logger.child('STORY');

interface NovelFilter {
  q?: string;
  sort_by?: string;
}

interface Collaborators {
  undoLog: UndoHistoryModel;
  novelRevisions: NovelRevisionsModel;
  preferences: NovelPreferencesModel;
}

/** The rows of deleted novels stay until the background work has removed what belongs to them. */
export const isShownNovel = ne(novelsTable.state, 'leaving');

export class NovelsModel extends RecordModel<Novel, typeof novelsTable.$inferSelect, NovelFilter> {
  /**
   * The end of a chain of removal runs, already resolved at the start. `removeLeaving` catches its
   * own failures, so one failed run does not keep the later ones from starting.
   */
  private lastRemoval = Promise.resolve();

  constructor(
    db: Database,
    private readonly services: Collaborators,
  ) {
    super(db, {
      table: novelsTable,
      schema: Novel,
      name: 'novel',
      sortable: ['id', 'title', 'createdAt', 'updatedAt'],
      alphabetical: 'title',
      sort: { field: 'updatedAt', order: 'DESC' },
      perPage: 10,
    });
  }

  override list(params: ListParams<NovelFilter> = {}): ListResult<Novel> {
    // `params.sort` is spread last, so a field given there replaces `sort_by`. With `sort_by`
    // 'title' and a sort of `{ order: 'ASC' }`, the result is `{ field: 'title', order: 'ASC' }`.
    return super.list({ ...params, sort: { field: params.filter?.sort_by, ...params.sort } });
  }

  protected override matching({ q }: NovelFilter) {
    return and(isShownNovel, q ? contains(novelsTable.title, q) : undefined);
  }

  /**
   * The state is checked here too, so a `where` that was not built by `matching` cannot bring back
   * a novel that is being removed.
   */
  protected override select(where: SQL) {
    return this.db.query.novelsTable.findMany({
      where: and(where, isShownNovel),
      with: { series: true, viewPosition: true },
    });
  }

  /** Creates a novel with one act, one chapter and one empty scene in any structure mode. */
  create(payload: NovelInput): Novel {
    const { cover: _notStored, ...input } = NovelInput.parse(payload);
    const pov = normalizePov(input.pov ?? { type: 'third_person_limited' });
    // The inserts share one transaction, so a failure at the scene also takes back the novel and
    // its preferences.
    return this.db.transaction(() => {
      const novel = this.db
        .insert(novelsTable)
        .values({ ...input, pov })
        .returning()
        .get();
      // The checks for the language are spread last and win over the general defaults. The
      // language comes from the stored row, not from the input.
      this.db
        .insert(novelPreferencesTable)
        .values({
          novelId: novel.id,
          autoSummarySettings: JSON.stringify(defaultAutoSummarySettings),
          spellcheckSettings: JSON.stringify({
            ...defaultSpellcheckSettings(),
            ...defaultChecksFor(novel.language),
          }),
          dialogueLineSettings: JSON.stringify(defaultDialogueLineSettings),
        })
        .run();
      const chapter = insertFirstChapter(this.db, insertFirstAct(this.db, novel.id).id);
      this.db.insert(scenesTable).values({ chapterId: chapter.id, position: 1 }).run();
      return Novel.parse(novel);
    });
  }

  update(id: string, payload: NovelPatch, options: MutationOptions = {}): Novel {
    const { cover: _notStored, pov, ...patch } = NovelPatch.parse(payload);
    const before = this.find(id);
    if (!before) throw notFound(id);
    // A patch without a mode, or with the present one, leaves `modeChanges` false and skips the
    // snapshot, the conversion and the undo step.
    const mode = patch.structureMode ?? before.structureMode;
    const modeChanges = mode !== before.structureMode;
    // Taken before the transaction, while the rows still have their old structure. A failed
    // snapshot gives null and does not stop the update; the undo step then carries no revision. If
    // the transaction rolls back, the revision stays.
    const revisionId = modeChanges && !options.skipUndo ? this.snapshotStructure(id) : null;
    return this.db.transaction(() => {
      if (modeChanges) this.services.undoLog.rows.outlines.showHidden(id, mode);
      if (modeChanges) convertStructure(this.db, before, mode);
      if (patch.language && patch.language !== before.language)
        this.services.preferences.followLanguage(id, before.language, patch.language);
      // Drizzle leaves out undefined values, so a patch without `pov` keeps the stored one. A null
      // passes through the `&&` and clears it, and an object gets an explicit `characterId`.
      const novel = this.db
        .update(novelsTable)
        .set({
          ...patch,
          pov: pov === undefined ? undefined : pov && normalizePov(pov),
          updatedAt: new Date().toISOString(),
        })
        .where(eq(novelsTable.id, id))
        .returning()
        .get();
      // Inside the transaction, so that an error while recording also takes back the conversion.
      if (modeChanges) {
        recordChange(this.services.undoLog, options, {
          entityType: 'novel',
          entityId: id,
          novelId: id,
          actionType: 'novel.structureMode',
          before: { structureMode: before.structureMode, revisionId },
          after: { structureMode: mode },
        });
      }
      return Novel.parse(novel);
    });
  }

  /** Deletes the novel for good. Its records are deleted later by `finishRemovals`. */
  remove(id: string): Novel {
    return this.db.transaction(() => {
      const ofNovel = eq(novelsTable.id, id);
      // The condition is the id alone, so a second call for a novel that is already leaving
      // returns it again. With an unknown id there is no row, and the error ends the transaction
      // without changes.
      const novel = this.db.update(novelsTable).set({ state: 'leaving' }).where(ofNovel).returning().get();
      if (!novel) throw notFound(id);
      removeLoreLinks(this.db, id);
      return Novel.parse(novel);
    });
  }

  /**
   * Deletes the records of removed novels, including those that the last run of the program did not finish. A
   * failure, such as a full disk, is only logged, since the next deletion or start tries again.
   */
  readonly finishRemovals = (): Promise<void> => {
    // The sample novel always has the same ids. If two removals ran at once, the slower one would delete a new copy.
    this.lastRemoval = this.lastRemoval.then(() => this.removeLeaving());
    return this.lastRemoval;
  };

  private async removeLeaving(): Promise<void> {
    const { id, state } = novelsTable;
    try {
      // The list is read once per run. A novel marked later waits for the next run, and so do the
      // remaining ones when one fails.
      for (const novel of this.db.select({ id }).from(novelsTable).where(eq(state, 'leaving')).all())
        await this.removeRows(novel.id);
    } catch (error) {
      log.warn('What belongs to a deleted novel still takes its room.', error);
    }
  }

  /** Deletes the rows in slices, since a long history would block other requests. */
  private async removeRows(id: string): Promise<void> {
    const entries = this.db
      .select({ id: loreEntriesTable.id })
      .from(loreEntriesTable)
      .where(eq(loreEntriesTable.novelId, id));
    // Matches come first, since they are found through a subquery on the novel's lore entries.
    // Once those rows were gone, it would find nothing.
    const parts = [
      { table: loreMatchesTable, own: inArray(loreMatchesTable.loreEntryId, entries) },
      ...ownedTables.map((table) => ({ table, own: eq(table.novelId, id) })),
    ];
    for (const { table, own } of parts) {
      // SQLite's `rowid` serves as a common key for these tables, so the loop needs no knowledge
      // of their own keys. A row that has gone in the meantime simply matches nothing.
      const rows = this.db.select({ row: sql`rowid` }).from(table).where(own).all();
      await writeInSlices(this.db, rows, ({ row }) => this.db.delete(table).where(eq(sql`rowid`, row)).run());
    }
    this.db.transaction(() => {
      // A model's reply may have added rows in the meantime.
      removeLoreLinks(this.db, id);
      for (const table of ownedTables) this.db.delete(table).where(eq(table.novelId, id)).run();
      // Last, because the 'leaving' row is how a later run finds a removal that was interrupted.
      this.db.delete(novelsTable).where(eq(novelsTable.id, id)).run();
    });
  }

  /** Stores a revision of the structure before a change of structure mode. Returns its id, or null if that failed. */
  snapshotStructure(novelId: string): string | null {
    const request = { novelId, source: 'auto', label: 'Structure change' } as const;
    try {
      return this.services.novelRevisions.createAuto(request).id ?? null;
    } catch (error) {
      log.error('Failed to create structure snapshot before mode change', error);
      return null;
    }
  }
}

/** The tables with rows of a novel, in an order that keeps the references between them valid. */
const ownedTables = [
  novelsToLabels,
  outlineChangesTable,
  undoHistoryTable,
  entitySearchDocumentsTable,
  novelSearchDocumentsTable,
  sceneRevisionsTable,
  ignoredGrammarOccurrencesTable,
  sceneTextChecksTable,
  chatConversationsTable,
  actsTable,
  notesTable,
  novelViewPositionsTable,
  novelRevisionsTable,
  novelPreferencesTable,
  loreGroupsTable,
  loreEntriesTable,
  loreFieldsTable,
];

/** Deletes links to the novel's lore, including those from other novels. The database does not cascade to them. */
function removeLoreLinks(db: Database, novelId: string): void {
  const ids = (table: typeof notesTable | typeof loreEntriesTable | typeof loreFieldsTable) =>
    db.select({ id: table.id }).from(table).where(eq(table.novelId, novelId));
  // Runs as a subquery at the time of each delete, so the entries, notes and fields must still
  // exist when this function is called. Links of rows already gone are not found.
  const entries = ids(loreEntriesTable);
  // Removes matches by their source, a note or an entry of this novel. Those that point to the
  // novel's entries are deleted by `loreEntryId` in `removeRows`.
  for (const sources of [ids(notesTable), entries])
    db.delete(loreMatchesTable).where(inArray(loreMatchesTable.sourceId, sources)).run();
  db.delete(scenesToLoreEntries).where(inArray(scenesToLoreEntries.loreEntryId, entries)).run();
  // A relation can name the novel's entry on either side. One that starts in another novel is
  // found by `relatedId` alone.
  const related = or(
    inArray(loreEntriesRelations.loreEntryId, entries),
    inArray(loreEntriesRelations.relatedId, entries),
  );
  db.delete(loreEntriesRelations).where(related).run();
  db.delete(loreFieldsToOptions)
    .where(inArray(loreFieldsToOptions.loreFieldId, ids(loreFieldsTable)))
    .run();
}

function convertStructure(
  db: Database,
  novel: { id: string; structureMode: StructureMode },
  to: StructureMode,
): void {
  // Counted first, since the flattening changes the rows. A target other than the two below
  // flattens nothing, and both counts are then equal.
  const countsBefore = countStructure(db, novel.id);
  if (to === 'chapters_scenes') flattenToChaptersOnly(db, novel.id);
  if (to === 'scenes_only') flattenToScenesOnly(db, novel.id);
  log.info('[novel-structure] Converted novel structure mode', {
    novelId: novel.id,
    from: novel.structureMode,
    to,
    countsBefore,
    countsAfter: countStructure(db, novel.id),
    ordering: 'act -> chapter -> scene',
  });
}

function normalizePov({ type, characterId }: PointOfView) {
  return { type, characterId: characterId ?? null };
}

function notFound(id: string): GoneError {
  return new GoneError(`Novel with id ${id} not found`);
}
