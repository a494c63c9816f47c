import type { Editor } from '@tiptap/core';
import { documentJson } from '../../editor/hosted-document';
import { endParts, takenParts } from '../../editor/model-at-work';
import { announce } from '../../kit/window-events';

/**
 * Makes one step of the story's undo of all parts of a scene that the writer has taken until now, in place of the step
 * that the earlier ones were. Answers the new one, or the same when no part was taken.
 */
export function tellOfParts(editor: Editor, sceneId: string, continues?: string, isGoingOn = false) {
  const taken = takenParts(editor.state);
  if (!taken) return continues;
  if (!isGoingOn) endParts(editor);
  const undoGroupId = crypto.randomUUID();
  announce('tamberlyn:sceneAiApplied', {
    sceneId,
    undoGroupId,
    textBefore: documentJson(taken.textBefore),
    continues,
    isGoingOn,
    appliedProse: taken.prose,
    source: 'rewrite_apply',
  });
  return undoGroupId;
}
