import * as channels from '#shared/channels/index';
import type { UndoHistoryEntry } from '#shared/records/undo';
import type { Router } from '../router';
import type { Services } from '../services';
import { refreshLoreWords } from './lore';
import { answerData } from './records';

export function registerUndo(router: Router, services: Services): void {
  const { undoHistory, rechecks } = services;

  const followed = (entry: UndoHistoryEntry | null) => {
    if (entry?.actionType.startsWith('lore.entry.') && entry.novelId)
      refreshLoreWords(services, entry.novelId);
    if (entry?.actionType === 'scene.content.revision') rechecks.refreshSceneTextChecks(entry.entityId);
    return entry;
  };

  answerData(router, channels.undoHistory.list, (params) => undoHistory.list(params));
  answerData(router, channels.undoHistory.undo, async (request) => followed(await undoHistory.undo(request)));
  answerData(router, channels.undoHistory.redo, async (request) => followed(await undoHistory.redo(request)));
  answerData(router, channels.undoHistory.syncSceneRevision, async (request) => {
    const sceneId = typeof request.sceneId === 'string' ? request.sceneId.trim() : '';
    const entry = await undoHistory.syncSceneRevision({ content: null, ...request, sceneId });
    if (sceneId) rechecks.refreshSceneTextChecks(sceneId);
    return entry;
  });
}
