/*
 * Opens a sample novel that is already in the database, or imports it from the data folder. The
 * novel id follows from bundle and locale alone, so a simple lookup decides between the two. An
 * import first reads the bundle and resolves the prompts of its beats, then inserts the rows and
 * derives mentions, search documents and a first revision from them. All writes share one
 * transaction, so a failure at any step leaves no partial novel.
 */
import { and, eq } from 'drizzle-orm';
import { z } from 'zod';
import { findCopy } from '#shared/prompts/default-prompt';
import type { Database } from '../../storage/database';
import { novelsTable, promptsTable } from '../../storage/schema';
import type { LoreMentionService } from '../lore-mentions';
import type { NovelRevisionsModel } from '../novel-revisions';
import type { EntitySearchIndexService } from '../search/entity-index';
import type { NovelSearchIndexService } from '../search/novel-index';
import { readSampleBundle, type SampleBundle } from './bundle';
import { sampleIds } from './ids';
import { SampleNovelRows } from './rows';

const SampleNovelImportRequest = z.object({ bundleId: z.string().min(1), locale: z.string().min(1) });
type SampleNovelImportRequest = z.infer<typeof SampleNovelImportRequest>;

interface SampleNovelImportResult {
  novelId: string;
  /** False if the novel existed already. */
  created: boolean;
}

/** Imports the sample novel, with which the writer can try the program. */
export class SampleNovelImporter {
  constructor(
    private readonly db: Database,
    private readonly dataFolder: string,
    private readonly mentions: LoreMentionService,
    private readonly novelSearchIndex: NovelSearchIndexService,
    private readonly entitySearchIndex: EntitySearchIndexService,
    private readonly novelRevisions: NovelRevisionsModel,
  ) {}

  importOrOpen(request: SampleNovelImportRequest): SampleNovelImportResult {
    const { bundleId, locale } = SampleNovelImportRequest.parse(request);
    const novelId = sampleIds(bundleId, locale)('novel');
    // Only an active novel counts as existing. One in another state is imported again under the
    // same id.
    const novel = this.db
      .select({ id: novelsTable.id })
      .from(novelsTable)
      .where(and(eq(novelsTable.id, novelId), eq(novelsTable.state, 'active')))
      .get();
    if (!novel) this.importBundle(bundleId, locale);
    return { novelId, created: !novel };
  }

  /** Imports the novel with its mentions, search documents and revision in one transaction. */
  importBundle(bundleId: string, locale: string): void {
    // Files and prompts are read before the transaction opens, so a broken bundle or an unknown
    // prompt throws before anything is written.
    const bundle = readSampleBundle(this.dataFolder, bundleId, locale);
    const idOf = sampleIds(bundleId, locale);
    const prompts = this.findPrompts(bundle);
    const idsOf = (kind: 'scene' | 'lore' | 'note', records: { id: string }[]) =>
      records.map(({ id }) => idOf(kind, id));
    const scenes = idsOf('scene', bundle.scenes);
    const entries = idsOf('lore', bundle.lore);
    const notes = idsOf('note', bundle.notes);

    this.db.transaction(() => {
      // The rows must come first, because the steps below get only ids and need the records behind
      // them. The lookup of a prompt cannot miss: findPrompts has an entry for each beat of the
      // bundle or has thrown.
      new SampleNovelRows(this.db, bundle, idOf, (id) => prompts.get(id)!).insertAll();
      for (const id of scenes) this.mentions.syncForScene(id);
      for (const id of entries) this.mentions.syncForLoreEntry(id);
      for (const id of notes) this.mentions.syncForNote(id);
      this.novelSearchIndex.syncSceneDocumentsBatch(scenes);
      this.entitySearchIndex.syncNotes(notes);
      this.entitySearchIndex.syncLoreEntries(entries);
      this.novelRevisions.create({ novelId: idOf('novel'), source: 'import', label: 'Sample import' });
    });
  }

  /** The writer's prompts for the beats, by the id of their library prompt. */
  private findPrompts({ scenes }: SampleBundle): Map<string, string> {
    const beats = scenes.flatMap(({ blocks }) => blocks.filter((block) => block.kind === 'beat'));
    // Many beats can use the same library prompt; the set makes each one be resolved once.
    const libraryPromptIds = new Set(beats.map(({ metadata }) => metadata.promptLibraryId));
    const prompts = this.db.select().from(promptsTable).all();
    const resolvePromptId = (libraryPromptId: string): string => {
      // A beat must refer to a prompt row in the writer's database, not to the library id. Without
      // a matching copy the whole import stops.
      const copy = findCopy(prompts, libraryPromptId);
      if (copy) return copy.id;
      throw new Error(`Missing prompt library id "${libraryPromptId}" required by sample content.`);
    };
    return new Map(Array.from(libraryPromptIds, (id) => [id, resolvePromptId(id)]));
  }
}
