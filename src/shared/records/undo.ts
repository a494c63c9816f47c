import type { UndoSource } from './common';

/** The type of a changed record. 'labels' means all labels together, with the entity id `global`. */
export type UndoEntityType =
  | 'novel'
  | 'act'
  | 'chapter'
  | 'scene'
  | 'note'
  | 'lore_entry'
  | 'lore_field'
  | 'lore_field_option'
  | 'prompt'
  | 'label'
  | 'labels';

export type UndoActionType =
  | `act.${'create' | 'rename' | 'delete' | 'reorder'}`
  | `chapter.${'create' | 'rename' | 'delete' | 'reorder' | 'move'}`
  | `scene.${'create' | 'delete' | 'reorder' | 'move' | 'summary' | 'subtitle' | 'pov'}`
  | 'scene.content.revision'
  | `scene.${'label' | 'lore'}.${'assign' | 'remove'}`
  | `lore.${'entry' | 'field' | 'field.option'}.${'create' | 'update' | 'delete'}`
  | 'lore.field.option.reorder'
  | `label.${'create' | 'update' | 'delete' | 'reorder'}`
  | `note.${'create' | 'rename' | 'content' | 'delete' | 'restore'}`
  | 'novel.structureMode'
  | `prompt.${'create' | 'update' | 'delete'}`;

/** The changed values, which depend on the action. */
export type UndoState = Record<string, unknown> | null;

/**
 * A change that can be undone. `undoneAt` is null while it is in effect. An undone change can be redone until a newer
 * change of the same record invalidates it.
 */
export interface UndoHistoryEntry {
  id: string;
  entityType: UndoEntityType;
  /** The changed record, or for a reordering its parent. */
  entityId: string;
  novelId: string | null;
  actionType: UndoActionType;
  before: UndoState;
  after: UndoState;
  description: string | null;
  source: UndoSource;
  groupId: string | null;
  performedByChatTool: boolean;
  createdAt: string;
  undoneAt: string | null;
  invalidatedAt: string | null;
  /**
   * The number of the request in which the asking page has last made, undone or redone this change. Changes by others
   * have none.
   */
  request?: number;
  /** The current names of the record and its novel. Only history lists have them. */
  entityLabel: string | null;
  novelLabel: string | null;
  /** True after an undo or redo that had no visible effect, because later changes had already replaced everything. */
  hasChangedNothing?: boolean;
}

export type UndoDirection = 'undo' | 'redo';

export type ChangedThing = Pick<UndoHistoryEntry, 'entityType' | 'entityId'>;
export type KindOfChange = ChangedThing & Pick<UndoHistoryEntry, 'actionType'>;

export interface UndoHistoryListParams {
  novelId?: string | null;
  status?: UndoDirection;
  limit?: number;
  /** The number of newest entries to skip. */
  offset?: number;
}

/** The entry to undo or redo, with its group. Without an id it is the latest change of the novel, or of all. */
export interface UndoRedoRequest {
  id?: string | null;
  /**
   * The way in which the writer has chosen the entry. A key undoes only this step, also if others have changed the same
   * record since. A choice from the history menu, which is the default, also undoes later changes of the record.
   */
  by?: 'key' | 'menu';
  novelId?: string | null;
}

/** The text in the editor after an undo or redo of its own. */
export interface SceneRevisionSyncRequest {
  sceneId: string;
  content: unknown;
  direction?: UndoDirection;
}
