import { inArray } from 'drizzle-orm';
import type { EntityState } from '#shared/records/common';
import type { Database } from '../storage/database';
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

  hide(sceneIds: string[], state: EntityState, now: string): void {
    if (sceneIds.length === 0) return;
    this.db.update(scenesTable).set({ state, updatedAt: now }).where(inArray(scenesTable.id, sceneIds)).run();
    this.hideLinks(sceneIds);
  }

  /** Hides the links of scenes that are hidden already, and removes their search documents. */
  hideLinks(sceneIds: string[]): void {
    for (const links of [scenesLabelsTable, scenesToLoreEntries]) {
      this.db.update(links).set({ state: 'deleted' }).where(inArray(links.sceneId, sceneIds)).run();
    }
    this.db
      .update(novelViewPositionsTable)
      .set({ sceneId: null })
      .where(inArray(novelViewPositionsTable.sceneId, sceneIds))
      .run();
    this.services.searchIndex.removeSceneDocuments(sceneIds);
  }

  /** Restores the links and search documents of scenes that are active again. */
  show(sceneIds: string[]): void {
    if (sceneIds.length === 0) return;
    showLinks(this.db, { sceneIds });
    for (const id of sceneIds) afterWriting(`scene ${id}`, () => this.indexTexts(id));
  }

  /** Updates the mentions and search documents of a scene. */
  indexTexts(sceneId: string): void {
    const texts = this.readTexts(sceneId);
    this.services.mentions.syncForScene(sceneId, texts);
    this.services.searchIndex.syncSceneDocuments(sceneId, { texts });
  }
}
