import type {
  ChangedThing,
  SceneRevisionSyncRequest,
  UndoHistoryEntry,
  UndoHistoryListParams,
  UndoRedoRequest,
} from '../records/undo';
import { area, askFor, askWith, type One } from './define';

const orEmpty = <Request extends object>(request: Partial<Request> = {}) => request;

export const undoHistory = area('undo-history', {
  list: askFor<UndoHistoryListParams, One<UndoHistoryEntry[]>>(),
  undo: askWith<[request?: UndoRedoRequest], UndoRedoRequest, One<UndoHistoryEntry | null>>(orEmpty),
  redo: askWith<[request?: UndoRedoRequest], UndoRedoRequest, One<UndoHistoryEntry | null>>(orEmpty),
  /** Everything that the changes of an undo group affected. */
  listGroup: askFor<string, One<ChangedThing[]>>('list-group'),
  syncSceneRevision: askWith<
    [request?: SceneRevisionSyncRequest],
    Partial<SceneRevisionSyncRequest>,
    One<UndoHistoryEntry | null>
  >(orEmpty, 'sync-scene-revision'),
});
