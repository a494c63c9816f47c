import { and, eq, sql } from 'drizzle-orm';
import { docToPlainText, findNodes, parseEditorDocument } from '#shared/documents/index';
import type { NovelSearchScope } from '#shared/records/search';
import type { Database } from '../storage/database';
import { manuscriptText } from '../storage/scene-text';
import { actsTable, chaptersTable, novelsTable, scenesTable } from '../storage/schema';
import { visibleScene } from './structure';

/** What a scene says, read once for everything that is kept about it. */
export interface SceneTexts extends Record<NovelSearchScope, string | null> {
  novelId: string;
  isInActiveNovel: boolean;
}

/**
 * Reads a visible scene; null for a hidden one. `written` is the document that was just written, if any: to read it back
 * would take longer than all the rest. The statement is built once, for the same reason, and reads within whatever
 * transaction is open: the process has one connection.
 */
export function sceneTextReader(db: Database) {
  const { content, summary, subtitle } = scenesTable;
  const unwritten = sql`iif(${sql.placeholder('isWritten')}, null, ${content})`.mapWith(content);
  const statement = db
    .select({ stored: unwritten, summary, subtitle, novelId: novelsTable.id, novelState: novelsTable.state })
    .from(scenesTable)
    .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .innerJoin(novelsTable, eq(novelsTable.id, actsTable.novelId))
    .where(and(eq(scenesTable.id, sql.placeholder('sceneId')), visibleScene))
    .prepare();
  return (sceneId: string, written?: unknown): SceneTexts | null => {
    const scene = statement.get({ sceneId, isWritten: written === undefined ? 0 : 1 });
    if (!scene) return null;
    const { stored, novelState, ...texts } = scene;
    const document = parseEditorDocument(written === undefined ? stored : written);
    const beats = document ? findNodes(document, 'beat') : [];
    return {
      ...texts,
      isInActiveNovel: novelState === 'active',
      manuscript: manuscriptText(document),
      beat: beats.map((beat) => docToPlainText({ type: 'doc', content: [beat] })).join('\n\n'),
    };
  };
}
