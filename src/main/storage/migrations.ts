import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Database as Sqlite } from 'better-sqlite3';
import { logger } from './logging';

const log = logger.child('DB');

/** A numbered SQL file (`0001.sql`). The database keeps the number of the last one applied as its user version. */
interface Migration {
  version: number;
  statements: string[];
}

export interface MigrationResult {
  batches: number;
  statements: number;
}

export function appliedVersion(sqlite: Sqlite): number {
  return sqlite.pragma('user_version', { simple: true }) as number;
}

/** Each migration applies whole or not at all. */
export function applyMigrations(sqlite: Sqlite, folder: string): MigrationResult {
  const result: MigrationResult = { batches: 0, statements: 0 };
  for (const migration of pendingMigrations(sqlite, folder)) {
    result.batches += 1;
    result.statements += applyMigration(sqlite, migration, result.batches);
  }
  return result;
}

function pendingMigrations(sqlite: Sqlite, folder: string): Migration[] {
  const applied = appliedVersion(sqlite);
  return readdirSync(folder)
    .filter((name) => /^\d+\.sql$/.test(name))
    .map((name) => ({ version: Number.parseInt(name, 10), name }))
    .filter(({ version }) => version > applied)
    .sort((one, other) => one.version - other.version)
    .map(({ version, name }) => ({ version, statements: readStatements(join(folder, name)) }));
}

function readStatements(file: string): string[] {
  return readFileSync(file, 'utf8')
    .split(/\n\s*\n/)
    .map((block) => block.trim())
    .filter((block) => /^(?!--)./m.test(block));
}

function applyMigration(sqlite: Sqlite, { version, statements }: Migration, batch: number): number {
  log.info(`Applying migration batch #${batch} (${statements.length} statement(s))…`);
  try {
    sqlite
      .transaction(() => {
        for (const statement of statements) sqlite.exec(statement);
        sqlite.pragma(`user_version = ${version}`);
      })
      .immediate();
  } catch (error) {
    log.error(`Batch #${batch} failed. Rolled back.`, error);
    throw error;
  }
  log.info(`Batch #${batch} committed.`);
  return statements.length;
}
