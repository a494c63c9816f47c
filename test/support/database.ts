import { resolve } from 'node:path';
import { type DatabaseHandles, openDatabase } from '../../src/main/storage/database';
import { applyMigrations } from '../../src/main/storage/migrations';

/** Creates an empty database in memory with all tables. */
export function createTestDatabase(): DatabaseHandles {
  const handles = openDatabase(':memory:');
  applyMigrations(handles.sqlite, resolve(import.meta.dirname, '../../resources/migrations'));
  return handles;
}
