import { and, eq, sql } from 'drizzle-orm';
import { docToPlainText, findNodes, parseEditorDocument } from '#shared/documents/index';
import type { NovelSearchScope } from '#shared/records/search';
import type { Database } from '../storage/database';
import { manuscriptText } from '../storage/scene-text';
import { actsTable, chaptersTable, novelsTable, scenesTable } from '../storage/schema';
import { visibleScene } from './structure';

/** The plain texts of a scene, from which its mentions and search documents are made. */
export interface SceneTexts extends Record<NovelSearchScope, string | null> {
  novelId: string;
  isInActiveNovel: boolean;
}

/** Returns a function that reads the texts of a scene, or null for a hidden one. */
export function sceneTextReader(db: Database) {
  const { content, summary, subtitle } = scenesTable;
  const statement = db
    .select({ content, summary, subtitle, novelId: novelsTable.id, novelState: novelsTable.state })
    .from(scenesTable)
    .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .innerJoin(novelsTable, eq(novelsTable.id, actsTable.novelId))
    .where(and(eq(scenesTable.id, sql.placeholder('sceneId')), visibleScene))
    .prepare();
  return (sceneId: string): SceneTexts | null => {
    const scene = statement.get({ sceneId });
    if (!scene) return null;
    const { content, novelState, ...texts } = scene;
    const document = parseEditorDocument(content);
    const beats = document ? findNodes(document, 'beat') : [];
    return {
      ...texts,
      isInActiveNovel: novelState === 'active',
      manuscript: manuscriptText(document),
      beat: beats.map((beat) => docToPlainText({ type: 'doc', content: [beat] })).join('\n\n'),
    };
  };
}

/** The stored JSON of a scene's text; undefined when the scene does not exist. */
export function readSceneJson(db: Database, sceneId: string): string | null | undefined {
  const json = sql<string | null>`CAST(${scenesTable.content} AS TEXT)`;
  return db.select({ json }).from(scenesTable).where(eq(scenesTable.id, sceneId)).get()?.json;
}
