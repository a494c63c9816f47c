/*
 * Passes novel searches to `novelSearchIndex` and entity searches to `entitySearch`, and replies
 * with each result wrapped as `{ data }`.
 */
import * as channels from '#shared/channels/index';
import type { Router } from '../router';
import type { Services } from '../services';
import { answerData } from './records';

export function registerSearch(router: Router, { novelSearchIndex, entitySearch }: Services): void {
  answerData(router, channels.novelSearch.search, (request) => novelSearchIndex.searchNovel(request));
  answerData(router, channels.entitySearch.search, (request) => entitySearch.search(request));
}
