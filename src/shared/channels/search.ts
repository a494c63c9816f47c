import type {
  EntitySearchRequest,
  EntitySearchResult,
  NovelSearchRequest,
  NovelSearchResult,
  SearchIndexStatus,
} from '../records/search';
import { area, ask, askFor, type Done, type One, push } from './define';

export const searchIndex = area('search-index', {
  getStatus: ask<SearchIndexStatus>(),
  retryStartupRebuild: ask<Done>(),
  onStatus: push<SearchIndexStatus>('search-index:status'),
});

export const novelSearch = area('novel-search', {
  search: askFor<NovelSearchRequest, One<NovelSearchResult>>(),
});

export const entitySearch = area('entity-search', {
  search: askFor<EntitySearchRequest, One<EntitySearchResult>>(),
});
