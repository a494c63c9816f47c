import type { MutationOptions } from '#shared/records/common';
import type { TextEdit } from '#shared/records/text-edit';
import type { UndoActionType } from '#shared/records/undo';
import { changesAnything } from '../../records/patches';
import { recordEditorStep } from './editor-steps';
import type { UndoDraft, UndoHistoryModel } from './undo-log';

/**
 * Records a change for undo, unless it is itself part of an undo or redo. `editorStep` is set for a text that the writer
 * has reached by undo or redo in its editor.
 */
export function recordChange(
  undoLog: UndoHistoryModel,
  { skipUndo, source, undoGroupId, historyNovelId }: MutationOptions,
  draft: UndoDraft,
  editorStep?: TextEdit['step'],
): void {
  // The steps of an editor are undone one by one, although all that was typed there has the same group.
  if (editorStep) recordEditorStep(undoLog, { ...draft, groupId: null }, editorStep);
  if (editorStep || skipUndo) return;
  const change = {
    ...draft,
    groupId: draft.groupId ?? undoGroupId,
    novelId: draft.novelId ?? historyNovelId,
  };
  const mergeWindowMs = mergeWindowOf(draft.actionType);
  undoLog.record({ source, ...change }, { allowMerge: mergeWindowMs > 0, mergeWindowMs });
}

/**
 * The time within which a change is merged into the entry of the last one, if that was of the same kind. 0 for changes
 * that are never merged.
 */
function mergeWindowOf(actionType: UndoActionType): number {
  if (actionType === 'scene.summary') return 8000;
  if (/^\w+\.reorder$/.test(actionType)) return 1500;
  return /\.(update|rename|subtitle|pov|content)$/.test(actionType) ? 2000 : 0;
}

/**
 * Whether a chat tool has changed the record. Such a change always needs an entry, so that an undo of the model's reply
 * includes it, even if the same change by the writer is not recorded.
 */
export function isChangedByChatTool({ source }: MutationOptions, patch: object, stored: object): boolean {
  return source === 'chat_tool' && changesAnything(patch, stored);
}
