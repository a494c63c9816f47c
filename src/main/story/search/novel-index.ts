/*
 * Stores the searchable text of scenes, one document for each scope with text, and counts the
 * matches of a query in a novel. Writes go through `syncSceneDocuments`, which compares the
 * current texts of a scene with its stored documents; the batch and the full rebuild call it scene
 * by scene. A search first reads ids and hashes, then loads the texts that its cache lacks. The
 * hash connects both paths: a changed text gets a new hash, so a search does not take the old text
 * from the cache.
 */
import { and, asc, eq, inArray, sql } from 'drizzle-orm';
import type { SQLiteSelect } from 'drizzle-orm/sqlite-core';
import {
  NovelSearchRequest,
  type NovelSearchResult,
  NovelSearchScope,
  type SearchIndexProgress,
} from '#shared/records/search';
import { collapseWhitespace, prepareSearch } from '#shared/text-occurrences';
import type { Database } from '../../storage/database';
import { hashText } from '../../storage/hashes';
import {
  actsTable,
  chaptersTable,
  novelSearchDocumentsTable as documentsTable,
  novelSearchIndexMetaTable,
  novelsTable,
  scenesTable,
} from '../../storage/schema';
import { writeInSlices } from '../../storage/slices';
import { readSceneTexts } from '../scene-texts';
import { storyOrder, visibleScene } from '../structure';
import { SearchIndexState } from './index-state';

const DEFAULT_SCOPES: NovelSearchScope[] = ['manuscript', 'beat', 'subtitle'];

/**
 * Needs the novels table in the query, so it is used together with `inNovels`.
 */
const isIndexed = and(visibleScene, eq(novelsTable.state, 'active'))!;

/** The search index of a novel's visible scenes. */
export class NovelSearchIndexService {
  private readonly state: SearchIndexState;
  private readonly documents;
  /** The texts of the last search, cached because the search runs again while the writer types. */
  private texts = new Map<string, ReturnType<typeof prepareSearch>>();

  constructor(private readonly db: Database) {
    this.state = new SearchIndexState(db, novelSearchIndexMetaTable);
    this.documents = prepareDocuments(db);
  }

  isStartupRebuildRequired(): boolean {
    return this.state.isRebuildRequired();
  }

  /**
   * Lists the matching documents in story order. With 2 matches in the manuscript of a scene and 1
   * in its subtitle, `totalMatches` is 3 and both documents are listed. A blank query or an empty
   * list of scopes returns before the database is read.
   */
  searchNovel(request: NovelSearchRequest): NovelSearchResult {
    const { novelId, query, caseSensitive, wholeWord, ...rest } = NovelSearchRequest.parse(request);
    const { scopes = DEFAULT_SCOPES } = rest;
    const result: NovelSearchResult = { totalMatches: 0, documents: [] };
    if (!query.trim() || !scopes.length) return result;
    const documents = this.documents.ofNovel.all({ novelId }).filter(({ scope }) => scopes.includes(scope));
    const texts = this.readTexts(documents, caseSensitive);
    for (const { sceneId, scope, contentHash } of documents) {
      // The entry exists, since `readTexts` returns one for the key of each document passed to it.
      const matchCount = texts.get(keyOf(contentHash, caseSensitive))!(query, { wholeWord }).length;
      if (!matchCount) continue;
      result.totalMatches += matchCount;
      result.documents.push({ sceneId, scope, matchCount });
    }
    return result;
  }

  /** Reads the documents that are not in the cache, and removes all others from it. */
  private readTexts(documents: { id: number; contentHash: string }[], caseSensitive: boolean) {
    const isUnread = (hash: string) => !this.texts.has(keyOf(hash, caseSensitive));
    // Two documents with equal text share a hash: both ids are read, but they end up as one entry.
    const ids = documents.filter(({ contentHash }) => isUnread(contentHash)).map(({ id }) => id);
    const { id, contentHash, text } = documentsTable;
    const read = this.db.select({ contentHash, text }).from(documentsTable).where(inArray(id, ids)).all();
    for (const { contentHash, text } of read)
      this.texts.set(keyOf(contentHash, caseSensitive), prepareSearch(text, caseSensitive));
    const keys = documents.map(({ contentHash }) => keyOf(contentHash, caseSensitive));
    // Built from the keys of this search alone, so the cache cannot grow from search to search.
    // Another `caseSensitive` changes each key, and all texts are prepared again.
    this.texts = new Map(keys.map((key) => [key, this.texts.get(key)!]));
    return this.texts;
  }

  /** Writes the changed documents of a scene. `texts` are read from the database by default. */
  syncSceneDocuments(
    sceneId: string,
    { texts = readSceneTexts(this.db, sceneId), updatedAt = new Date().toISOString() } = {},
  ): void {
    const { stored, add, change } = this.documents;
    // Starts with the stored documents of the scene. Each scope that still has text takes its own
    // out, and what remains at the end is deleted.
    const unmatched = new Map(stored.all({ sceneId }).map((document) => [document.scope, document]));
    // Without texts, or outside an active novel, no scope is visited, so the scene loses all its
    // documents.
    for (const scope of texts?.isInActiveNovel ? NovelSearchScope.options : []) {
      const text = collapseWhitespace(texts![scope]);
      // Comes before `unmatched.delete`, so that a text that has become empty gets its old
      // document removed.
      if (!text) continue;
      const document = { novelId: texts!.novelId, text, contentHash: hashText(text), updatedAt };
      const old = unmatched.get(scope);
      unmatched.delete(scope);
      // An equal hash in the same novel writes nothing. A scene that moved to another novel is
      // written even with equal text, because searches select by `novelId`.
      if (!old) add.run({ ...document, sceneId, scope });
      else if (old.contentHash !== document.contentHash || old.novelId !== document.novelId)
        change.run({ ...document, id: old.id });
    }
    const removedIds = [...unmatched.values()].map(({ id }) => id);
    if (removedIds.length) this.db.delete(documentsTable).where(inArray(documentsTable.id, removedIds)).run();
  }

  syncSceneDocumentsBatch(sceneIds: string[]): void {
    for (const sceneId of new Set(sceneIds)) this.syncSceneDocuments(sceneId);
  }

  removeSceneDocuments(sceneIds: string[]): void {
    if (!sceneIds.length) return;
    this.db.delete(documentsTable).where(inArray(documentsTable.sceneId, sceneIds)).run();
  }

  async rebuildAllDocuments({ onProgress = (_: SearchIndexProgress) => {} } = {}): Promise<void> {
    const novels = this.db
      .select({ id: novelsTable.id, title: novelsTable.title })
      .from(novelsTable)
      .where(eq(novelsTable.state, 'active'))
      .orderBy(asc(novelsTable.updatedAt), asc(novelsTable.id))
      .all();
    const scenes = inNovels(
      this.db.select({ id: scenesTable.id, novelId: novelsTable.id }).from(scenesTable).$dynamic(),
    )
      .where(isIndexed)
      .orderBy(...storyOrder)
      .all();
    // Changed in place during the rebuild. Listeners get copies, so a report they keep does not
    // change later.
    const progress: SearchIndexProgress = {
      totalNovels: novels.length,
      processedNovels: 0,
      totalScenes: scenes.length,
      processedScenes: 0,
    };
    await this.state.runRebuild(async () => {
      onProgress({ ...progress });
      // The loop below reaches just the listed scenes, so documents of other scenes would stay if
      // they were not deleted here.
      this.db.delete(documentsTable).run();
      for (const { id, title } of novels) {
        progress.currentNovelTitle = title;
        onProgress({ ...progress });
        const updatedAt = new Date().toISOString();
        const ownScenes = scenes.filter((scene) => scene.novelId === id);
        // Texts are read when the turn of a scene comes, not when the list was made, so an edit
        // made in between is included.
        await writeInSlices(this.db, ownScenes, (scene) => this.syncSceneDocuments(scene.id, { updatedAt }));
        progress.processedNovels += 1;
        progress.processedScenes += ownScenes.length;
        onProgress({ ...progress });
      }
    });
  }
}

/**
 * The flag belongs to the key because a text is prepared for one of the two settings: the same
 * hash has one key ending in `true` and one ending in `false`.
 */
const keyOf = (contentHash: string, caseSensitive: boolean) => `${contentHash} ${caseSensitive}`;

/** Prepared once, because building a statement takes longer than running it. */
function prepareDocuments(db: Database) {
  const { id, sceneId, scope, contentHash, novelId } = documentsTable;
  const value = (name: string) => sql.placeholder(name);
  // The columns that `add` and `change` have in common. A change leaves out `sceneId` and `scope`,
  // which stay the same for a stored document.
  const values = {
    novelId: value('novelId'),
    text: value('text'),
    contentHash: value('contentHash'),
    updatedAt: value('updatedAt'),
  };
  return {
    ofNovel: inNovels(
      db
        .select({ id, sceneId, scope, contentHash })
        .from(scenesTable)
        .innerJoin(documentsTable, eq(sceneId, scenesTable.id))
        .$dynamic(),
    )
      .where(and(eq(novelId, value('novelId')), isIndexed))
      .orderBy(...storyOrder, asc(id))
      .prepare(),
    stored: db
      .select({ id, scope, contentHash, novelId })
      .from(documentsTable)
      .where(eq(sceneId, value('sceneId')))
      .prepare(),
    add: db
      .insert(documentsTable)
      .values({ ...values, sceneId: value('sceneId'), scope: value('scope') })
      .prepare(),
    change: db
      .update(documentsTable)
      .set(values as never)
      .where(eq(id, value('id')))
      .prepare(),
  };
}

/** Joins a query of scenes with their chapters, acts and novels. */
function inNovels<Query extends SQLiteSelect>(scenes: Query) {
  // Inner joins: a scene whose chapter, act or novel has no row is left out of the result.
  return scenes
    .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .innerJoin(novelsTable, eq(novelsTable.id, actsTable.novelId));
}
