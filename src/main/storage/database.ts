import { chmodSync, closeSync, existsSync, mkdirSync, openSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import Sqlite from 'better-sqlite3';
import { type BetterSQLite3Database, drizzle } from 'drizzle-orm/better-sqlite3';
import { foldText } from '#shared/text-occurrences';
import { isNumbered, removeUnusedNumber, renumberDatabase } from './log-number';
import { logger } from './logging';
import { appliedVersion, applyMigrations } from './migrations';
import { repairStoredRows } from './repairs';
import { backfillSceneRevisions } from './revision-backfill';
import { databaseSchema } from './schema/index';
import { type Seeds, seedDatabase } from './seeding';
import { withStatementCache } from './statement-cache';

const log = logger.child('DB');

/**
 * The program's only connection to its database. All that is written through it while the function of a
 * `transaction` runs belongs to that transaction.
 */
export type Database = BetterSQLite3Database<typeof databaseSchema> & { $client: Sqlite.Database };

/** Two handles of the same connection, which the whole process shares. */
export interface DatabaseHandles {
  db: Database;
  sqlite: Sqlite.Database;
}

interface DatabaseSetup {
  /** The program's data folder; by default `.data` in the working directory. */
  dataFolder?: string;
  migrationsFolder: string;
  seeds: Seeds;
}

/** Opens the program's database, applies new migrations and adds missing initial data. */
export async function initializeDatabase(setup: DatabaseSetup): Promise<DatabaseHandles> {
  const path = resolveDatabasePath(setup.dataFolder);
  const handles = openDatabase(path);
  try {
    const isNew = appliedVersion(handles.sqlite) === 0;
    // An interrupted first run is repeated at the next start, since only a complete one gives the database a number.
    const isFirstRun = !isNumbered(handles.sqlite);
    log.info(`${isFirstRun ? 'First run' : 'Existing DB'} → ${path}`);
    migrate(handles.sqlite, setup.migrationsFolder, isFirstRun);
    const isFilled = await seedDatabase(handles.db, setup.seeds, { isNew, isFirstRun });
    if (isFirstRun && isFilled && !handles.sqlite.memory) renumberDatabase(handles.sqlite);
    backfillSceneRevisions(handles.db);
    return handles;
  } catch (error) {
    handles.sqlite.close();
    throw error;
  }
}

function resolveDatabasePath(dataFolder = resolve('.data')): string {
  if (process.env.E2E === '1') return ':memory:';
  mkdirSync(dataFolder, { recursive: true });
  return join(dataFolder, 'app.db');
}

export function openDatabase(path: string): DatabaseHandles {
  log.info(`Opening SQLite at: ${path}`);
  if (path !== ':memory:') makePrivate(path);
  const sqlite = new Sqlite(path);
  try {
    // `auto_vacuum` must come first: it has no effect once the file has tables.
    sqlite.pragma('auto_vacuum = INCREMENTAL');
    sqlite.pragma('journal_mode = WAL');
    // A save that was confirmed to a page must survive a power cut.
    sqlite.pragma('synchronous = FULL');
    if (isNumbered(sqlite)) renumberDatabase(sqlite);
  } catch (error) {
    // Another program has held the file for five seconds. Each later step would wait as long again.
    if ((error as { code?: string }).code?.startsWith('SQLITE_BUSY')) {
      sqlite.close();
      throw error;
    }
    // The database also works without these settings, only less safely.
    log.warn('SQLite pragmas failed (non-fatal):', error);
  }
  sqlite.pragma('foreign_keys = ON');
  if (sqlite.pragma('foreign_keys', { simple: true }) !== 1) {
    sqlite.close();
    throw new Error('The database cannot enforce foreign keys.');
  }
  // SQLite's own functions ignore case only for A to Z, and know only one kind of apostrophe.
  sqlite.function('folded', { deterministic: true }, (text) =>
    typeof text === 'string' ? foldText(text) : text,
  );
  sqlite.function('present_time', () => new Date().toISOString());
  return { sqlite, db: drizzle(withStatementCache(sqlite), { schema: databaseSchema }) };
}

/** Closes the database. If its file was deleted meanwhile, it is written again with all changes. */
export function closeDatabase(sqlite: Sqlite.Database): void {
  try {
    if (sqlite.memory || existsSync(sqlite.name)) return;
    log.warn('The database was removed while it was open, and is put back.');
    mkdirSync(dirname(sqlite.name), { recursive: true });
    writeFileSync(sqlite.name, sqlite.serialize(), { mode: 0o600 });
  } finally {
    sqlite.close();
  }
}

/** The time limit for shrinking. A writer who starts the program again at once has to wait for it. */
const SHRINK_TIMEOUT_MS = 2000;

/**
 * Returns the space of deleted rows to the disk after the last window has closed. After a long novel, the rest follows
 * next time. An old file without `auto_vacuum` is rewritten once.
 */
export function shrinkDatabase(dataFolder: string): void {
  const sqlite = new Sqlite(join(dataFolder, 'app.db'), { fileMustExist: true });
  try {
    const isOlder = sqlite.pragma('auto_vacuum', { simple: true }) === 0;
    sqlite.pragma('auto_vacuum = INCREMENTAL');
    if (isOlder) sqlite.exec('VACUUM');
    const hasFreePages = () => sqlite.pragma('freelist_count', { simple: true }) !== 0;
    const end = Date.now() + SHRINK_TIMEOUT_MS;
    while (hasFreePages() && Date.now() < end) sqlite.exec('PRAGMA incremental_vacuum(2000)');
  } catch (error) {
    log.warn('What was deleted still takes its room (non-fatal):', error);
  } finally {
    sqlite.close();
    removeUnusedNumber(sqlite.name);
  }
}

/**
 * Makes the files private to the writer's account. SQLite creates new ones with the same rights, but a killed program
 * may have left older ones.
 */
function makePrivate(path: string): void {
  closeSync(openSync(path, 'a', 0o600));
  const files = [path, `${path}-wal`, `${path}-shm`];
  for (const file of files.filter(existsSync)) chmodSync(file, 0o600);
}

function migrate(sqlite: Sqlite.Database, migrationsFolder: string, isFirstRun: boolean): void {
  log.info(`Looking for migrations in: ${migrationsFolder}`);
  const start = Date.now();
  const { batches, statements } = applyMigrations(sqlite, migrationsFolder);
  repairStoredRows(sqlite, isFirstRun);
  log.info(
    statements === 0
      ? 'No migrations to apply (database is up-to-date).'
      : `Applied ${batches} migration batch(es), ${statements} statement(s) in ${Date.now() - start}ms.`,
  );
}
