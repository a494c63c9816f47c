/*
 * Declares the requests about the undo history and the push that tells of its changes, with the
 * types of what goes in and comes back. Undo, redo and the sync share one packing function, so
 * they can be called without a request.
 */
import type {
  KindOfChange,
  SceneRevisionSyncRequest,
  UndoHistoryEntry,
  UndoHistoryListParams,
  UndoRedoRequest,
} from '../records/undo';
import { area, type One, packedRequest, push, requestWith } from './define';

/**
 * The default stands in only for undefined: a call without an argument gives {}, and a given
 * request goes on as the same object.
 */
const orEmpty = <Request extends object>(request: Partial<Request> = {}) => request;

export const undoHistory = area('undo-history', {
  list: requestWith<UndoHistoryListParams, One<UndoHistoryEntry[]>>(),
  undo: packedRequest<[request?: UndoRedoRequest], UndoRedoRequest, One<UndoHistoryEntry | null>>(orEmpty),
  redo: packedRequest<[request?: UndoRedoRequest], UndoRedoRequest, One<UndoHistoryEntry | null>>(orEmpty),
  onChange: push<undefined>('undo-history:changed'),
  /** Everything that the changes of an undo group affected. */
  listGroup: requestWith<string, One<KindOfChange[]>>('list-group'),
  syncSceneRevision: packedRequest<
    [request?: SceneRevisionSyncRequest],
    Partial<SceneRevisionSyncRequest>,
    One<UndoHistoryEntry | null>
  >(orEmpty, 'sync-scene-revision'),
});
