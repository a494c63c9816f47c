import { and, asc, eq, inArray, sql } from 'drizzle-orm';
import type { SQLiteSelect } from 'drizzle-orm/sqlite-core';
import { docToPlainText, findNodes, parseEditorDocument } from '#shared/documents/index';
import {
  NovelSearchRequest,
  type NovelSearchResult,
  NovelSearchScope,
  type SearchIndexProgress,
} from '#shared/records/search';
import { collapseWhitespace, findTextOccurrences } from '#shared/text-occurrences';
import type { Connection, Database } from '../../storage/database';
import { hashText } from '../../storage/hashes';
import { manuscriptText } from '../../storage/scene-text';
import {
  actsTable,
  chaptersTable,
  novelSearchDocumentsTable as documentsTable,
  novelSearchIndexMetaTable,
  novelsTable,
  scenesTable,
} from '../../storage/schema';
import { writeInSlices } from '../../turns';
import { storyOrder, visibleScene } from '../structure';
import { SearchIndexState } from './index-state';

const DEFAULT_SCOPES: NovelSearchScope[] = ['manuscript', 'beat', 'subtitle'];

const isIndexed = and(visibleScene, eq(novelsTable.state, 'active'))!;

/** Keeps the plain texts of every visible scene and finds words in them. */
export class NovelSearchIndexService {
  private readonly state: SearchIndexState;
  private readonly statements: ReturnType<typeof prepareStatements>;
  /** The texts of the last search by their hashes: a writer who looks for something searches with every few keys. */
  private texts = new Map<string, string>();

  constructor(private readonly db: Database) {
    this.state = new SearchIndexState(db, novelSearchIndexMetaTable);
    this.statements = prepareStatements(db);
  }

  isStartupRebuildRequired(): boolean {
    return this.state.isRebuildRequired();
  }

  searchNovel(request: NovelSearchRequest): NovelSearchResult {
    const { novelId, query, scopes = DEFAULT_SCOPES, ...options } = NovelSearchRequest.parse(request);
    const result: NovelSearchResult = { totalMatches: 0, documents: [] };
    if (!query.trim() || !scopes.length) return result;
    const { id, scope, contentHash } = documentsTable;
    const documents = inNovels(
      this.db
        .select({ id, sceneId: scenesTable.id, scope, contentHash })
        .from(scenesTable)
        .innerJoin(documentsTable, eq(documentsTable.sceneId, scenesTable.id))
        .$dynamic(),
    )
      .where(and(eq(documentsTable.novelId, novelId), inArray(scope, scopes), isIndexed))
      .orderBy(...storyOrder, asc(id))
      .all();
    const texts = this.readTexts(documents);
    for (const { sceneId, scope, contentHash } of documents) {
      const matchCount = findTextOccurrences(texts.get(contentHash)!, { query, ...options }).length;
      if (!matchCount) continue;
      result.totalMatches += matchCount;
      result.documents.push({ sceneId, scope, matchCount });
    }
    return result;
  }

  /** Reads from the database only what the search before did not read. */
  private readTexts(documents: { id: number; contentHash: string }[]): Map<string, string> {
    const unread = documents.filter(({ contentHash }) => !this.texts.has(contentHash)).map(({ id }) => id);
    const { id, contentHash, text } = documentsTable;
    const read = this.db.select({ contentHash, text }).from(documentsTable).where(inArray(id, unread)).all();
    const known = new Map([
      ...this.texts,
      ...read.map((document) => [document.contentHash, document.text] as const),
    ]);
    this.texts = new Map(
      documents.map((document) => [document.contentHash, known.get(document.contentHash)!]),
    );
    return this.texts;
  }

  syncSceneDocuments(connection: Connection, sceneId: string): void {
    this.syncSceneDocumentsBatch(connection, [sceneId]);
  }

  /** Brings the documents in step with the scenes as they are now; what has not changed is not written. */
  syncSceneDocumentsBatch(connection: Connection, sceneIds: string[]): void {
    const now = new Date().toISOString();
    connection.transaction(() => {
      for (const sceneId of new Set(sceneIds)) this.syncScene(sceneId, now);
    });
  }

  private syncScene(sceneId: string, updatedAt: string): void {
    const { readScene, writeDocument, removeDocument } = this.statements;
    const scene = readScene.get({ sceneId });
    const texts = scene && textsOf(scene);
    for (const scope of NovelSearchScope.options) {
      const text = collapseWhitespace(texts?.[scope]);
      if (!scene || !text) removeDocument.run({ sceneId, scope });
      else {
        const { novelId } = scene;
        writeDocument.run({ novelId, sceneId, scope, text, contentHash: hashText(text), updatedAt });
      }
    }
  }

  removeSceneDocuments(connection: Connection, sceneIds: string[]): void {
    if (!sceneIds.length) return;
    connection.delete(documentsTable).where(inArray(documentsTable.sceneId, sceneIds)).run();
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
    const progress: SearchIndexProgress = {
      totalNovels: novels.length,
      processedNovels: 0,
      totalScenes: scenes.length,
      processedScenes: 0,
    };
    await this.state.during(async () => {
      onProgress({ ...progress });
      this.db.delete(documentsTable).run();
      for (const { id, title } of novels) {
        progress.currentNovelTitle = title;
        onProgress({ ...progress });
        const now = new Date().toISOString();
        const ownScenes = scenes.filter((scene) => scene.novelId === id);
        await writeInSlices(this.db, ownScenes, (scene) => this.syncScene(scene.id, now));
        progress.processedNovels += 1;
        progress.processedScenes += ownScenes.length;
        onProgress({ ...progress });
      }
    });
  }
}

/**
 * What the save of a scene runs, built once because building a statement takes longer than running it. The process
 * has one connection, so they take part in whatever transaction is open.
 */
function prepareStatements(db: Database) {
  const { content, summary, subtitle } = scenesTable;
  const { sceneId, scope, contentHash, novelId } = documentsTable;
  const value = (name: string) => sql.placeholder(name);
  const written = (column: string) => sql.raw(`excluded.${column}`);
  return {
    readScene: inNovels(
      db.select({ novelId: novelsTable.id, content, summary, subtitle }).from(scenesTable).$dynamic(),
    )
      .where(and(eq(scenesTable.id, value('sceneId')), isIndexed))
      .prepare(),
    writeDocument: db
      .insert(documentsTable)
      .values({
        novelId: value('novelId'),
        sceneId: value('sceneId'),
        scope: value('scope'),
        text: value('text'),
        contentHash: value('contentHash'),
        updatedAt: value('updatedAt'),
      })
      .onConflictDoUpdate({
        target: [sceneId, scope],
        set: {
          novelId: written('novel_id'),
          text: written('text'),
          contentHash: written('content_hash'),
          updatedAt: written('updated_at'),
        },
        setWhere: sql`${contentHash} <> excluded.content_hash or ${novelId} <> excluded.novel_id`,
      })
      .prepare(),
    removeDocument: db
      .delete(documentsTable)
      .where(and(eq(sceneId, value('sceneId')), eq(scope, value('scope'))))
      .prepare(),
  };
}

/** Completes a query of scenes with the chapters, acts and novels that they stand in. */
function inNovels<Query extends SQLiteSelect>(scenes: Query) {
  return scenes
    .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .innerJoin(novelsTable, eq(novelsTable.id, actsTable.novelId));
}

type SceneTexts = Pick<typeof scenesTable.$inferSelect, 'content' | 'summary' | 'subtitle'>;

function textsOf({ content, summary, subtitle }: SceneTexts): Record<NovelSearchScope, string | null> {
  const beats = findNodes(parseEditorDocument(content) ?? { type: 'doc' }, 'beat');
  return {
    manuscript: manuscriptText(content),
    summary,
    beat: beats.map((beat) => docToPlainText({ type: 'doc', content: [beat] })).join('\n\n'),
    subtitle,
  };
}
