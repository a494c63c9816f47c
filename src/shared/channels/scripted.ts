import { area, type Done, request, requestWith } from './define';

/**
 * Test functions, which exist only in a scripted run: the program started with `E2E=1`, so that a test steers it, a
 * mock replaces the models, and the database begins with fixtures.
 */
export const e2e = area('e2e', {
  resetDb: request<Done>('reset-db'),
  seedDb: request<Done>('seed-db'),
  seedGlobalSearch: requestWith<
    { novelId: string },
    Done & {
      data?: {
        noteId: string;
        loreId: string;
        conversationId: string;
        activeBranchId: string;
        alternateBranchId: string;
      };
    }
  >('seed-global-search'),
});
