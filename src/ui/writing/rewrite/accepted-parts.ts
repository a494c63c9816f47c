import type { Editor } from '@tiptap/core';
import { documentJson } from '../../editor/editor-value';
import { acceptedParts, endParts } from '../../editor/pending-text-plugin';
import { announce } from '../../kit/window-events';

/**
 * Records all accepted parts of a scene as one step in the undo history of the story. It replaces the step `continues`,
 * which holds the earlier parts. Returns the id of the new step, or `continues` if no part was accepted.
 */
export function recordAcceptedParts(editor: Editor, sceneId: string, continues?: string, isGoingOn = false) {
  const taken = acceptedParts(editor.state);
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
