/** Events that tell windows about changes in the story. */

/** 'batch' stands for several different changes. */
type ChangeAction = 'created' | 'updated' | 'moved' | 'reordered' | 'deleted' | 'batch';

export interface LoreChangedEvent {
  novelId: string | null;
  seriesId: string | null;
  /** 'lore_match' means that mentions of the entries have changed. */
  entity: 'lore_entry' | 'lore_field' | 'lore_field_option' | 'lore_match';
  action: ChangeAction;
  ids: string[];
}

export interface NoteChangedEvent {
  novelId: string | null;
  entity: 'note';
  action: ChangeAction;
  ids: string[];
}

export interface PromptChangedEvent {
  entity: 'prompt';
  action: ChangeAction;
  ids: string[];
}

export interface NovelStructureChangedEvent {
  novelId: string;
  entity: 'novel' | 'act' | 'chapter' | 'scene';
  action: ChangeAction;
  ids: string[];
}

export interface LlmProvidersChangedEvent {
  reason:
    | 'created'
    | 'updated'
    | 'deleted'
    | 'reordered'
    | 'tested'
    | 'model-overrides'
    | 'model-availability';
  providerId?: string;
}
