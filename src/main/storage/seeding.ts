/*
 * Chooses the seeds that run at a start and turns their failures into log entries and a boolean.
 * The sample comes first, because it brings its own languages and the default ones are added only
 * to an empty table. The result covers languages and prompt library: a failed sample still gives
 * true when both of these succeed.
 */
import type { Database } from './database';
import { isProductionBuild } from './environment';
import { logger } from './logging';

const log = logger.child('DB');

type Seed = (db: Database) => void | Promise<void>;

/** Functions that add initial data. `sampleData` includes the prompt library. */
export interface Seeds {
  sampleData: Seed;
  defaultLanguages: Seed;
  promptLibrary: Seed;
}

/** Adds the initial data. A seed that fails does not stop the start; false then lets the next start repeat it. */
export async function seedDatabase(
  db: Database,
  seeds: Seeds,
  { isNew, isFirstRun }: { isNew: boolean; isFirstRun: boolean },
): Promise<boolean> {
  const isTest = process.env.E2E === '1';
  const hasSample = isNew && !isTest && !isProductionBuild() && (await seedSample(db, seeds));
  if (!isFirstRun) log.info('Not first run: skipping seed.');
  else if (isTest) log.info('Fresh DB in test environment: skipping main seed.');
  else if (isProductionBuild()) log.info('Fresh DB in end-user build: skipping main seed.');

  const needsLanguages = isFirstRun && !isTest;
  const hasLanguages = !needsLanguages || (await runSeed('Default language', db, seeds.defaultLanguages));
  if (needsLanguages && hasLanguages) log.info('Ensured default languages (first run).');
  // The sample has already seeded the library, so this is skipped after a success. Otherwise it
  // runs at each start, even when it is not the first run.
  const hasLibrary = hasSample || (await runSeed('Prompt library', db, seeds.promptLibrary));
  return hasLanguages && hasLibrary;
}

async function runSeed(name: string, db: Database, seed: Seed): Promise<boolean> {
  try {
    // Awaiting inside the `try` catches both a seed that throws at once and one whose promise
    // rejects.
    await seed(db);
    return true;
  } catch (error) {
    log.warn(`${name} seed skipped (non-fatal):`, error);
    return false;
  }
}

async function seedSample(db: Database, seeds: Seeds): Promise<boolean> {
  try {
    await seeds.sampleData(db);
    log.info('Seeded initial data (first run).');
    return true;
  } catch (error) {
    log.error('Seeding failed:', error);
    return false;
  }
}
