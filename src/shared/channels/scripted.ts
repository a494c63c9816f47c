import { area, ask, askFor, type Done } from './define';

/** Test functions, which exist only in a scripted run. */
export const e2e = area('e2e', {
  resetDb: ask<Done>('reset-db'),
  seedDb: ask<Done>('seed-db'),
  seedGlobalSearch: askFor<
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
