import { and, eq, sql } from 'drizzle-orm';
import { docToPlainText, findNodes, parseEditorDocument } from '#shared/documents/index';
import type { NovelSearchScope } from '#shared/records/search';
import type { Database } from '../storage/database';
import { prepared, type Value } from '../storage/prepared';
import { manuscriptText } from '../storage/scene-text';
import { actsTable, chaptersTable, novelsTable, scenesTable } from '../storage/schema';
import { visibleScene } from './structure';

/** The plain texts of a scene, from which its mentions and search documents are made. */
export interface SceneTexts extends Record<NovelSearchScope, string | null> {
  novelId: string;
  isInActiveNovel: boolean;
}

const { content, summary, subtitle } = scenesTable;

const visibleSceneWithId = prepared((db, id: Value<string>, isWritten: Value<number>) =>
  db
    .select({
      content: sql`iif(${isWritten}, null, ${content})`.mapWith(content),
      summary,
      subtitle,
      novelId: novelsTable.id,
      novelState: novelsTable.state,
    })
    .from(scenesTable)
    .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .innerJoin(novelsTable, eq(novelsTable.id, actsTable.novelId))
    .where(and(eq(scenesTable.id, id), visibleScene)),
);

/**
 * Returns null for a hidden scene. A document that was just saved is passed as `written`: to read it back would add a
 * tenth to every save.
 */
export function readSceneTexts(db: Database, sceneId: string, written?: unknown): SceneTexts | null {
  const scene = visibleSceneWithId(db, sceneId, written === undefined ? 0 : 1).at(0);
  if (!scene) return null;
  const { content, novelState, ...texts } = scene;
  const document = parseEditorDocument(written === undefined ? content : written);
  const beats = document ? findNodes(document, 'beat') : [];
  return {
    ...texts,
    isInActiveNovel: novelState === 'active',
    manuscript: manuscriptText(document),
    beat: beats.map((beat) => docToPlainText({ type: 'doc', content: [beat] })).join('\n\n'),
  };
}

/** The stored JSON of a scene's text; undefined when the scene does not exist. */
export function readSceneJson(db: Database, sceneId: string): string | null | undefined {
  const json = sql<string | null>`CAST(${content} AS TEXT)`;
  return db.select({ json }).from(scenesTable).where(eq(scenesTable.id, sceneId)).get()?.json;
}
