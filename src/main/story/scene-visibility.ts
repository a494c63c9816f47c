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
import { readSceneTexts } from './scene-texts';
import type { NovelSearchIndexService } from './search/novel-index';
import { showLinks } from './shown-links';

/**
 * Hides and shows scenes together with their links and search documents. Mentions are too many to be rewritten each
 * time, so lists of mentions skip those in hidden scenes instead.
 */
export class SceneVisibility {
  constructor(
    private readonly db: Database,
    private readonly services: { mentions: LoreMentionService; searchIndex: NovelSearchIndexService },
  ) {}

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

  /** Updates the mentions and search documents of a scene. `written` is its text if it was just saved. */
  indexTexts(sceneId: string, written?: unknown): void {
    const texts = readSceneTexts(this.db, sceneId, written);
    this.services.mentions.syncForScene(sceneId, texts);
    this.services.searchIndex.syncSceneDocuments(sceneId, { texts });
  }
}
