import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Database as Sqlite } from 'better-sqlite3';
import { logger } from './logging';

const log = logger.child('DB');

/** A numbered SQL file (`0001.sql`). The database stores the number of the last applied one as `user_version`. */
interface Migration {
  version: number;
  statements: string[];
}

interface MigrationResult {
  batches: number;
  statements: number;
}

export function appliedVersion(sqlite: Sqlite): number {
  return sqlite.pragma('user_version', { simple: true }) as number;
}

/**
 * Applies new migrations, each in a transaction. A database from a newer program is refused, since this one could lose
 * data that it does not know.
 */
export function applyMigrations(sqlite: Sqlite, folder: string): MigrationResult {
  const applied = appliedVersion(sqlite);
  const files = migrationFiles(folder);
  if (applied > (files.at(-1)?.version ?? 0))
    throw new Error(
      'This database belongs to a newer version of the program. Update the program to open it.',
    );
  const result: MigrationResult = { batches: 0, statements: 0 };
  for (const { version, path } of files.filter(({ version }) => version > applied)) {
    const statements = readStatements(path);
    result.batches += 1;
    result.statements += statements.length;
    applyMigration(sqlite, { version, statements }, result.batches);
  }
  return result;
}

function migrationFiles(folder: string): { version: number; path: string }[] {
  return readdirSync(folder)
    .filter((name) => /^\d+\.sql$/.test(name))
    .map((name) => ({ version: Number.parseInt(name, 10), path: join(folder, name) }))
    .sort((one, other) => one.version - other.version);
}

/** Reads the statements of a file, which blank lines separate. Blocks that contain only comments are left out. */
function readStatements(file: string): string[] {
  return readFileSync(file, 'utf8')
    .split(/\n\s*\n/)
    .map((block) => block.trim())
    .filter((block) => /^(?!--)./m.test(block));
}

function applyMigration(sqlite: Sqlite, { version, statements }: Migration, batch: number): void {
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
}
