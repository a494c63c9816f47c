import { area, ask, askFor, type Done } from './define';

/** Only while the program runs scripted. */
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
