import { inArray } from 'drizzle-orm';
import type { EntityState } from '#shared/records/common';
import type { Connection, Database } from '../storage/database';
import {
  novelViewPositionsTable,
  scenesLabelsTable,
  scenesTable,
  scenesToLoreEntries,
} from '../storage/schema';
import { afterWriting } from '../storage/slices';
import type { LoreMentionService } from './lore-mentions';
import { sceneTextReader } from './scene-text-reader';
import type { NovelSearchIndexService } from './search/novel-index';
import { showLinks } from './shown-links';

/**
 * Hides and shows scenes together with their links and search documents. Mentions are too many to be rewritten each
 * time, so lists of mentions skip those in hidden scenes instead.
 */
export class SceneVisibility {
  private readonly readTexts;

  constructor(
    private readonly db: Database,
    private readonly services: { mentions: LoreMentionService; searchIndex: NovelSearchIndexService },
  ) {
    this.readTexts = sceneTextReader(db);
  }

  hide(connection: Connection, sceneIds: string[], state: EntityState, now: string): void {
    if (sceneIds.length === 0) return;
    connection
      .update(scenesTable)
      .set({ state, updatedAt: now })
      .where(inArray(scenesTable.id, sceneIds))
      .run();
    this.hideLinks(connection, sceneIds);
  }

  /** Hides the links of scenes that are hidden already, and removes their search documents. */
  hideLinks(connection: Connection, sceneIds: string[]): void {
    for (const links of [scenesLabelsTable, scenesToLoreEntries]) {
      connection.update(links).set({ state: 'deleted' }).where(inArray(links.sceneId, sceneIds)).run();
    }
    connection
      .update(novelViewPositionsTable)
      .set({ sceneId: null })
      .where(inArray(novelViewPositionsTable.sceneId, sceneIds))
      .run();
    this.services.searchIndex.removeSceneDocuments(connection, sceneIds);
  }

  /** Restores the links and search documents of scenes that are active again. */
  show(connection: Connection, sceneIds: string[]): void {
    if (sceneIds.length === 0) return;
    showLinks(connection, { sceneIds });
    for (const id of sceneIds) afterWriting(`scene ${id}`, () => this.indexTexts(this.db, id));
  }

  /** Updates the mentions and search documents of a scene. `written` is its text if it was just saved. */
  indexTexts(connection: Connection, sceneId: string, written?: unknown): void {
    const texts = this.readTexts(sceneId, written);
    this.services.mentions.syncForScene(connection, sceneId, texts);
    this.services.searchIndex.syncSceneDocuments(connection, sceneId, { texts });
  }
}
