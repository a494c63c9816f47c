import { z } from 'zod';

/** ISO 8601 in UTC, as every service writes it. */
export const DateTime = z.iso.datetime();

/** The states of structure rows, notes, lore and links. A hidden row comes back only with the parent that hid it. */
export type EntityState = 'active' | 'deleted' | 'act_deleted' | 'chapter_deleted' | 'archived';

export type SortOrder = 'ASC' | 'DESC';

/** A list request. Paging at the top level wins over `pagination`, the form in which the pages' frame sends it. */
export interface ListParams<Filter = Record<string, unknown>> {
  page?: number;
  perPage?: number;
  pagination?: { page?: number; perPage?: number };
  sort?: { field?: string; order?: SortOrder };
  filter?: Filter;
}

export interface ListResult<Row> {
  data: Row[];
  /** The rows that meet the same conditions, whatever the page. */
  total: number;
}

export type UndoSource = 'ui' | 'chat_tool' | 'undo' | 'redo';

/** What accompanies a write of the story. A page passes none of it. */
export interface MutationOptions {
  skipUndo?: boolean;
  source?: UndoSource;
  /** Entries of one group are undone and redone together. */
  undoGroupId?: string | null;
  /** In whose history a change stands that belongs to no novel, such as one of a series' lore. */
  historyNovelId?: string;
}
