import Sqlite from 'better-sqlite3';
import { type BetterSQLite3Database, drizzle } from 'drizzle-orm/better-sqlite3';
import { logger } from './logging';
import { databaseSchema } from './schema/index';

const log = logger.child('DB');

export type Database = BetterSQLite3Database<typeof databaseSchema>;
export type Transaction = Parameters<Parameters<Database['transaction']>[0]>[0];
/** What an operation writes to when it may stand in its caller's transaction. */
export type Connection = Database | Transaction;

/** Two handles of the one connection that the whole process shares. */
export interface DatabaseHandles {
  db: Database;
  sqlite: Sqlite.Database;
}

export function openDatabase(path: string): DatabaseHandles {
  log.info(`Opening SQLite at: ${path}`);
  const sqlite = new Sqlite(path);
  try {
    sqlite.pragma('journal_mode = WAL');
  } catch (error) {
    log.warn('SQLite pragmas failed (non-fatal):', error);
  }
  sqlite.pragma('foreign_keys = ON');
  if (sqlite.pragma('foreign_keys', { simple: true }) !== 1) {
    sqlite.close();
    throw new Error('The database cannot enforce foreign keys.');
  }
  return { sqlite, db: drizzle(sqlite, { schema: databaseSchema }) };
}
