/** What the program tells its windows when the story changed elsewhere. */

export interface LoreChangedEvent {
  novelId: string | null;
  seriesId: string | null;
  entity: 'lore_entry' | 'lore_field' | 'lore_field_option';
  action: 'created' | 'updated' | 'deleted' | 'reordered' | 'batch';
  ids: string[];
}

export interface NoteChangedEvent {
  novelId: string | null;
  entity: 'note';
  action: 'created' | 'updated' | 'deleted' | 'batch';
  ids: string[];
}

export interface NovelStructureChangedEvent {
  novelId: string;
  entity: 'act' | 'chapter' | 'scene' | 'novel' | 'structure';
  action: 'created' | 'updated' | 'deleted' | 'moved' | 'reordered' | 'batch' | 'progress';
  ids?: string[];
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
