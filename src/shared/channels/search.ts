/*
 * Declares the searches within novels and for entities, and the state of the search index.
 */
import type {
  EntitySearchRequest,
  EntitySearchResult,
  NovelSearchRequest,
  NovelSearchResult,
  SearchIndexStatus,
} from '../records/search';
import { area, type Done, type One, push, request, requestWith } from './define';

/**
 * `getStatus` answers with the bare status, not wrapped in `One`, so it has the same shape as the
 * payload of `onStatus`.
 */
export const searchIndex = area('search-index', {
  getStatus: request<SearchIndexStatus>(),
  retryStartupRebuild: request<Done>(),
  onStatus: push<SearchIndexStatus>('search-index:status'),
});

export const novelSearch = area('novel-search', {
  search: requestWith<NovelSearchRequest, One<NovelSearchResult>>(),
});

export const entitySearch = area('entity-search', {
  search: requestWith<EntitySearchRequest, One<EntitySearchResult>>(),
});
