import { chmodSync, closeSync, existsSync, mkdirSync, openSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import Sqlite from 'better-sqlite3';
import { type BetterSQLite3Database, drizzle } from 'drizzle-orm/better-sqlite3';
import { foldText } from '#shared/text-occurrences';
import { withKeptStatements } from './kept-statements';
import { logger } from './logging';
import { appliedVersion, applyMigrations } from './migrations';
import { repairStoredRows } from './repairs';
import { backfillSceneRevisions } from './revision-backfill';
import { databaseSchema } from './schema/index';
import { type Seeds, seedDatabase } from './seeding';
import { beginLog, keepLog, setForeignLogAside } from './write-ahead-log';

const log = logger.child('DB');

export type Database = BetterSQLite3Database<typeof databaseSchema> & { $client: Sqlite.Database };
export type Transaction = Parameters<Parameters<Database['transaction']>[0]>[0];
/** What an operation writes to when it may stand in its caller's transaction. */
export type Connection = Database | Transaction;

/** Two handles of the one connection that the whole process shares. */
export interface DatabaseHandles {
  db: Database;
  sqlite: Sqlite.Database;
}

export interface DatabaseSetup {
  /** Where the program keeps its data; without one, `.data` in the working directory. */
  dataFolder?: string;
  migrationsFolder: string;
  seeds: Seeds;
}

/** The mark of a database that has got what a new one starts with. A first start that broke off is made up for. */
const FILLED = 0x54616d62;

/** Opens the program's database, brings its tables up to date and fills what a new or older one lacks. */
export async function initializeDatabase(setup: DatabaseSetup): Promise<DatabaseHandles> {
  const path = resolveDatabasePath(setup.dataFolder);
  const handles = openDatabase(path);
  try {
    const isNew = appliedVersion(handles.sqlite) === 0;
    const isFirstRun = isNew || handles.sqlite.pragma('application_id', { simple: true }) !== FILLED;
    log.info(`${isFirstRun ? 'First run' : 'Existing DB'} → ${path}`);
    bringUpToDate(handles.sqlite, setup.migrationsFolder, isFirstRun);
    const isFilled = await seedDatabase(handles.db, setup.seeds, { isNew, isFirstRun });
    if (isFilled) handles.sqlite.pragma(`application_id = ${FILLED}`);
    backfillSceneRevisions(handles.db);
    return handles;
  } catch (error) {
    handles.sqlite.close();
    throw error;
  }
}

function resolveDatabasePath(dataFolder = resolve('.data'), fileName = 'app.db'): string {
  if (process.env.E2E === '1') return ':memory:';
  mkdirSync(dataFolder, { recursive: true });
  return join(dataFolder, fileName);
}

export function openDatabase(path: string): DatabaseHandles {
  log.info(`Opening SQLite at: ${path}`);
  if (path !== ':memory:') {
    if (setForeignLogAside(path)) log.warn('The log beside the database belonged to another file.');
    keepToOwner(path);
  }
  const sqlite = new Sqlite(path);
  try {
    // A new file only heeds this first.
    sqlite.pragma('auto_vacuum = INCREMENTAL');
    sqlite.pragma('journal_mode = WAL');
    // What a page is told is saved outlives a power cut too.
    sqlite.pragma('synchronous = FULL');
    if (!sqlite.memory)
      keepLog(sqlite, (error) => log.warn('The log of the database grows on (non-fatal):', error));
  } catch (error) {
    log.warn('SQLite pragmas failed (non-fatal):', error);
  }
  sqlite.pragma('foreign_keys = ON');
  if (sqlite.pragma('foreign_keys', { simple: true }) !== 1) {
    sqlite.close();
    throw new Error('The database cannot enforce foreign keys.');
  }
  // By itself the database knows capitals only from A to Z, and takes every apostrophe for a letter of its own.
  sqlite.function('folded', { deterministic: true }, (text) =>
    typeof text === 'string' ? foldText(text, false) : text,
  );
  return { sqlite, db: drizzle(withKeptStatements(sqlite), { schema: databaseSchema }) };
}

/** A file that was removed under the running program comes back, with all that was written since. */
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

/** In milliseconds. Who starts the program again at once waits for it. */
const LONGEST_CLEANING = 2000;

/**
 * Gives the room of what was deleted back to the disk, when the windows have closed. After a long novel some of it is left
 * for the next time. A file from before this could be done is written anew once.
 */
export function giveRoomBack(dataFolder: string): void {
  const sqlite = new Sqlite(join(dataFolder, 'app.db'), { fileMustExist: true });
  try {
    beginLog(sqlite);
    const isOlder = sqlite.pragma('auto_vacuum', { simple: true }) === 0;
    sqlite.pragma('auto_vacuum = INCREMENTAL');
    if (isOlder) sqlite.exec('VACUUM');
    const isRoomLeft = () => sqlite.pragma('freelist_count', { simple: true }) !== 0;
    for (const end = Date.now() + LONGEST_CLEANING; isRoomLeft() && Date.now() < end; )
      sqlite.exec('PRAGMA incremental_vacuum(2000)');
  } catch (error) {
    log.warn('What was deleted still takes its room (non-fatal):', error);
  } finally {
    sqlite.close();
  }
}

/** No other account of the machine reads a novel. New files beside it take over who may; a killed program left old ones. */
function keepToOwner(path: string): void {
  closeSync(openSync(path, 'a', 0o600));
  const files = [path, `${path}-wal`, `${path}-shm`];
  for (const file of files.filter(existsSync)) chmodSync(file, 0o600);
}

function bringUpToDate(sqlite: Sqlite.Database, migrationsFolder: string, isFirstRun: boolean): void {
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
