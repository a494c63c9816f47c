/*
 * Turns whatever was stored of the search settings into a valid state. Each field is checked by
 * the rule of the search request itself and falls back on its own, so one bad value does not reset
 * the others.
 */
import { z } from 'zod';
import { EntitySearchRequest } from '#shared/records/search';

const { shape } = EntitySearchRequest;

/** The search settings of a novel. Stored values that are invalid are replaced by defaults. */
const GlobalSearchUiState = z.object({
  query: shape.query.catch(''),
  mode: shape.mode.catch('all_words'),
  caseSensitive: shape.caseSensitive.catch(false),
  entityTypes: shape.entityTypes.catch(['lore', 'notes', 'chats']),
  chatBranchScope: shape.chatBranchScope.catch('current'),
  sort: shape.sort.catch('relevancy'),
});
export type GlobalSearchUiState = z.infer<typeof GlobalSearchUiState>;

/**
 * Null, undefined and plain values such as strings are read as an empty object, which yields all
 * the defaults.
 */
export const readSearchState = (stored: unknown): GlobalSearchUiState =>
  GlobalSearchUiState.parse(typeof stored === 'object' ? (stored ?? {}) : {});

export const DEFAULT_GLOBAL_SEARCH_STATE = readSearchState({});
export const searchStateKey = (novelId: string) => `novel-global-search.ui:${novelId}`;
