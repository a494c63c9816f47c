import { asc } from 'drizzle-orm';
import { ProviderConnection } from '#shared/records/models';
import type { Database } from '../storage/database';
import { llmProvidersTable } from '../storage/schema';
import { readRow } from '../story/listing';

/** The writer's connections to the servers and services that run models. */
export class LlmProvidersModel {
  readonly #db: Database;

  constructor(db: Database) {
    this.#db = db;
  }

  list(): ProviderConnection[] {
    const { position, createdAt } = llmProvidersTable;
    const rows = this.#db.select().from(llmProvidersTable).orderBy(asc(position), asc(createdAt)).all();
    return rows.map((row) => readRow(ProviderConnection, 'provider connection', row));
  }
}
