import * as channels from '#shared/channels/index';
import type { LoreEntry } from '#shared/records/lore';
import type { UndoHistoryEntry } from '#shared/records/undo';
import type { Router } from '../router';
import type { Services } from '../services';
import { tellOfLoreEntry } from './lore';
import { answerData } from './records';

export function registerUndo(router: Router, services: Services): void {
  const { undoHistory, loreEntries, rechecks } = services;

  const followed = (entry: UndoHistoryEntry | null) => {
    if (entry?.actionType.startsWith('lore.entry.')) {
      const { entityId: id, novelId, before, after } = entry;
      const { seriesId } = { ...before, ...after } as Pick<LoreEntry, 'seriesId'>;
      const action = loreEntries.getOne(id) ? 'updated' : 'deleted';
      tellOfLoreEntry(services, action, { id, novelId, seriesId });
    }
    if (entry?.actionType === 'scene.content.revision') rechecks.refreshSceneTextChecks(entry.entityId);
    return entry;
  };

  answerData(router, channels.undoHistory.list, (params) => undoHistory.list(params));
  answerData(router, channels.undoHistory.listGroup, (groupId) => undoHistory.listGroup(groupId));
  answerData(router, channels.undoHistory.undo, async (request) => followed(await undoHistory.undo(request)));
  answerData(router, channels.undoHistory.redo, async (request) => followed(await undoHistory.redo(request)));
  answerData(router, channels.undoHistory.syncSceneRevision, async (request) => {
    const sceneId = typeof request.sceneId === 'string' ? request.sceneId.trim() : '';
    const entry = await undoHistory.syncSceneRevision({ content: null, ...request, sceneId });
    if (sceneId) rechecks.refreshSceneTextChecks(sceneId);
    return entry;
  });
}
