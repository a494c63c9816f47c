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
  let isFilled = true;
  const isTest = process.env.E2E === '1';
  const isSampled = isNew && !isTest && !isProductionBuild() && (await seedSample(db, seeds));
  if (!isFirstRun) log.info('Not first run: skipping seed.');
  else if (isTest) log.info('Fresh DB in test environment: skipping main seed.');
  else if (isProductionBuild()) log.info('Fresh DB in end-user build: skipping main seed.');

  if (isFirstRun && !isTest) {
    try {
      await seeds.defaultLanguages(db);
      log.info('Ensured default languages (first run).');
    } catch (error) {
      log.warn('Default language seed skipped (non-fatal):', error);
      isFilled = false;
    }
  }
  if (isSampled) return isFilled;
  try {
    await seeds.promptLibrary(db);
  } catch (error) {
    log.warn('Prompt library seed skipped (non-fatal):', error);
    isFilled = false;
  }
  return isFilled;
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
