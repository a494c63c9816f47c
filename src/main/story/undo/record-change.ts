import type { MutationOptions } from '#shared/records/common';
import { changesAnything } from '../../records/patches';
import type { UndoDraft, UndoHistoryModel, UndoRecordOptions } from './undo-log';

/** Records a change for undo, unless it is itself part of an undo or redo. */
export function recordChange(
  undoLog: UndoHistoryModel,
  { skipUndo, source, undoGroupId, historyNovelId }: MutationOptions,
  draft: UndoDraft,
  merging?: UndoRecordOptions,
): void {
  if (skipUndo) return;
  const novelId = draft.novelId ?? historyNovelId;
  undoLog.record({ source, groupId: undoGroupId, ...draft, novelId }, merging);
}

/** Merges changes of the same kind into one entry while each follows the last within this time. */
export function mergingWithin(mergeWindowMs: number): UndoRecordOptions {
  return { allowMerge: true, mergeWindowMs };
}

/**
 * Whether a chat tool has changed the record. Such a change always needs an entry, so that an undo of the model's reply
 * includes it, even if the same change by the writer is not recorded.
 */
export function isChangeOfReply({ source }: MutationOptions, patch: object, stored: object): boolean {
  return source === 'chat_tool' && changesAnything(patch, stored);
}
