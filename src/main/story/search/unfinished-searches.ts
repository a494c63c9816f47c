import { inArray } from 'drizzle-orm';
import type { Database } from '../../storage/database';
import { generateUniqueString, unfinishedSearchesTable } from '../../storage/schema';
import { afterWriting, writeInSlices } from '../../storage/slices';
import type { LoreMentionService } from '../lore-mentions';
import { sceneIdsOfNovel } from '../structure';
import type { EntitySearchIndexService } from './entity-index';
import type { NovelSearchIndexService } from './novel-index';

/** An id of the change that made a search necessary. One novel can have several. */
const { cause } = unfinishedSearchesTable;

/**
 * Notes novels whose search index is updated after the current `writeTogether`. The note is deleted when that is
 * done. Call it last, since the follow-up work runs in order.
 */
export function noteUnfinishedSearches(db: Database, novelIds: (string | null)[]): void {
  const rows = [...new Set(novelIds)]
    .filter((id) => id !== null)
    .map((novelId) => ({ novelId, cause: generateUniqueString() }));
  if (!rows.length) return;
  db.insert(unfinishedSearchesTable).values(rows).run();
  const causes = rows.map((row) => row.cause);
  afterWriting(`search ${causes}`, () =>
    db.delete(unfinishedSearchesTable).where(inArray(cause, causes)).run(),
  );
}

interface Indexes {
  novelSearchIndex: NovelSearchIndexService;
  entitySearchIndex: EntitySearchIndexService;
  mentions: LoreMentionService;
}

/** Completes the searches that were not finished when the program last ended. */
export async function resumeSearches(db: Database, indexes: Indexes): Promise<void> {
  const unfinished = db.select().from(unfinishedSearchesTable).all();
  if (!unfinished.length) return;
  for (const id of new Set(unfinished.map((search) => search.novelId))) {
    await writeInSlices(db, sceneIdsOfNovel(db, id), (sceneId) =>
      indexes.novelSearchIndex.syncSceneDocuments(sceneId),
    );
    await indexes.mentions.rescanNovel(id);
  }
  await indexes.entitySearchIndex.rebuildAllDocuments();
  const causes = unfinished.map((search) => search.cause);
  db.delete(unfinishedSearchesTable).where(inArray(cause, causes)).run();
}
