import { z } from 'zod';

/** A time in ISO 8601 format, in UTC. */
export const DateTime = z.iso.datetime();

/**
 * The states of stored records. 'act_deleted' and 'chapter_deleted' are hidden by their deleted parent, and come back
 * only with it.
 */
export type EntityState = 'active' | 'deleted' | 'act_deleted' | 'chapter_deleted' | 'archived';

export type SortOrder = 'ASC' | 'DESC';

/** A request for a list. `page` and `perPage` have precedence over `pagination`, which react-admin sends. */
export interface ListParams<Filter = Record<string, unknown>> {
  page?: number;
  perPage?: number;
  pagination?: { page?: number; perPage?: number };
  sort?: { field?: string; order?: SortOrder };
  filter?: Filter;
}

export interface ListResult<Row> {
  data: Row[];
  /** The number of matching rows on all pages. */
  total: number;
}

export type UndoSource = 'ui' | 'chat_tool' | 'undo' | 'redo';

/** Options of a write in the story. Pages pass none of them. */
export interface MutationOptions {
  skipUndo?: boolean;
  source?: UndoSource;
  /** The undo group, whose changes are undone and redone together. */
  undoGroupId?: string | null;
  /** The novel whose history gets a change of series lore, which belongs to no novel. */
  historyNovelId?: string;
}
