import type { MutationOptions } from '#shared/records/common';
import { changesAnything } from '../../records/patches';
import type { Connection } from '../../storage/database';
import type { UndoDraft, UndoHistoryModel, UndoRecordOptions } from './undo-log';

/** Records a change for undo, unless it is itself part of an undo or redo. */
export function recordChange(
  undoLog: UndoHistoryModel,
  connection: Connection,
  { skipUndo, source, undoGroupId, historyNovelId }: MutationOptions,
  draft: UndoDraft,
  merging?: UndoRecordOptions,
): void {
  if (skipUndo) return;
  const novelId = draft.novelId ?? historyNovelId;
  undoLog.record(connection, { source, groupId: undoGroupId, ...draft, novelId }, merging);
}

/** Changes of one kind that follow one another within the time become one step of undo. */
export function mergingWithin(mergeWindowMs: number): UndoRecordOptions {
  return { allowMerge: true, mergeWindowMs };
}

/** A reply goes back with all that it has changed, also where the writer's own change is no step: it needs an entry there. */
export function isChangeOfReply({ source }: MutationOptions, patch: object, stored: object): boolean {
  return source === 'chat_tool' && changesAnything(patch, stored);
}
