import type { UndoSource } from './common';

/** `labels` stands for all labels together, with the entity id `global`. */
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

/** What an action changed: its members depend on the action. */
export type UndoState = Record<string, unknown> | null;

/**
 * One change that the writer can take back. While `undoneAt` is null the change stands; an undone one can be
 * redone until a newer change of the same thing invalidates it.
 */
export interface UndoHistoryEntry {
  id: string;
  entityType: UndoEntityType;
  /** The changed thing; for a reorder the parent of what was reordered. */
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
  /** What the writer calls the thing and its novel today; filled for the history lists only. */
  entityLabel: string | null;
  novelLabel: string | null;
  /** In the answer to an undo or a redo: there was nothing left of it to take back, or to make again, in anybody's sight. */
  hasChangedNothing?: boolean;
}

export type ChangedThing = Pick<UndoHistoryEntry, 'entityType' | 'entityId'>;

export interface UndoHistoryListParams {
  novelId?: string | null;
  status?: 'undo' | 'redo';
  limit?: number;
  /** How many of the newest to pass over. */
  offset?: number;
}

/** One entry with what belongs to it, or else the latest change of a novel, or of all. */
export interface UndoRedoRequest {
  id?: string | null;
  /** A key means the latest step alone, a choice from the menu also what was done to the same thing since. */
  isOneStep?: boolean;
  novelId?: string | null;
}

/** The document that the editor shows after an undo or redo of its own. */
export interface SceneRevisionSyncRequest {
  sceneId: string;
  content: unknown;
  direction?: 'undo' | 'redo';
}
