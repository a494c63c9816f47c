/*
 * Fills the database with test data on request. Both handlers work directly on the given `db`, and
 * the search fixtures also receive the entity search index. The first replies with a fixed
 * success, the second with whatever the seeding returns.
 */
import * as channels from '#shared/channels/index';
import { seedGlobalSearchFixtures } from '../../scripted/global-search';
import { seedTestDatabase } from '../../scripted/seed';
import type { Database } from '../../storage/database';
import type { Router } from '../router';
import type { Services } from '../services';

/** Channels that insert test data, for scripted runs only. */
export function registerScripted(router: Router, db: Database, { entitySearchIndex }: Services): void {
  router.answer(channels.e2e.seedDb, () => {
    seedTestDatabase(db);
    return { success: true };
  });
  router.answer(channels.e2e.seedGlobalSearch, (request) =>
    seedGlobalSearchFixtures(db, entitySearchIndex, request),
  );
}
