import { z } from 'zod';

/** A time in ISO 8601 format, in UTC. */
export const DateTime = z.iso.datetime();

/** The fields that every stored record has. */
export const stored = { id: z.string(), createdAt: DateTime, updatedAt: DateTime };

/** An id chosen by the page, which can then show a new record before the program has answered. */
export const chosenId = { id: z.string().optional() };

/**
 * The states of stored records. 'act_deleted' and 'chapter_deleted' are hidden by their deleted parent, and come back
 * only with it.
 */
export type EntityState = 'active' | 'deleted' | 'act_deleted' | 'chapter_deleted' | 'archived';

/** The undo group of a change. All changes of a group are undone together. */
export const undoGroup = { __undoGroupId: z.string().nullish() };

/** The schema for a change of any of the fields. */
export const patchOf = <Fields extends z.ZodRawShape>(fields: Fields) =>
  z.object({ ...fields, ...undoGroup }).partial();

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
