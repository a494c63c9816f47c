/*
 * Connects the channels for the undo history to `undoHistory`. Syncing a scene revision also asks
 * for new checks of the text of that scene.
 */
import * as channels from '#shared/channels/index';
import type { Router } from '../router';
import type { Services } from '../services';
import { answerData } from './records';

export function registerUndo(router: Router, services: Services): void {
  const { undoHistory, rechecks } = services;

  answerData(router, channels.undoHistory.list, (params) => undoHistory.list(params));
  answerData(router, channels.undoHistory.listGroup, (groupId) => undoHistory.listGroup(groupId));
  answerData(router, channels.undoHistory.undo, (request) => undoHistory.undo(request));
  answerData(router, channels.undoHistory.redo, (request) => undoHistory.redo(request));
  answerData(router, channels.undoHistory.syncSceneRevision, async (request) => {
    // An id such as ' s1 ' becomes 's1', and anything but a string becomes an empty one, which
    // skips the recheck below.
    const sceneId = typeof request.sceneId === 'string' ? request.sceneId.trim() : '';
    // The order of the fields matters: a `content` in the request replaces the null, and the
    // trimmed id replaces the one in the request.
    const entry = await undoHistory.syncSceneRevision({ content: null, ...request, sceneId });
    if (sceneId) rechecks.refreshSceneTextChecks(sceneId);
    return entry;
  });
}
