import { createHash } from 'node:crypto';
import type { SearchIndexMetaStatus } from '#shared/records/search';
import type { Connection, Database } from '../../storage/database';
import type { entitySearchIndexMetaTable, novelSearchIndexMetaTable } from '../../storage/schema';

/** Raise it when documents are made differently: every index is then rebuilt at the next start. */
const INDEX_VERSION = 1;

/** Whether a whole index was last rebuilt to its end, kept with the index. */
export class SearchIndexState {
  constructor(
    private readonly db: Database,
    private readonly table: typeof novelSearchIndexMetaTable | typeof entitySearchIndexMetaTable,
  ) {}

  isRebuildRequired(): boolean {
    const state = this.db.select().from(this.table).get();
    return state?.version !== INDEX_VERSION || state.status !== 'complete';
  }

  /** Runs a rebuild and keeps how it ended; a program that ends meanwhile leaves it to be done again. */
  async during(rebuild: () => Promise<void>): Promise<void> {
    this.write('running');
    try {
      await rebuild();
      this.write('complete');
    } catch (error) {
      this.write('failed');
      throw error;
    }
  }

  private write(status: SearchIndexMetaStatus) {
    const now = new Date().toISOString();
    const lastCompletedAt = status === 'complete' ? now : null;
    const state = { version: INDEX_VERSION, status, lastCompletedAt, updatedAt: now };
    this.db
      .insert(this.table)
      .values({ id: 1, ...state })
      .onConflictDoUpdate({ target: this.table.id, set: state })
      .run();
  }
}

export function hashText(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}

/** The longest stretch of a rebuild before other requests get their turn, in milliseconds. */
const SLICE = 10;

/** One transaction for each slice: every commit costs the full-text table a piece of its own. */
export async function writeInSlices<Item>(
  db: Database,
  items: Item[],
  write: (connection: Connection, item: Item) => void,
): Promise<void> {
  const left = items.values();
  let next = left.next();
  while (!next.done) {
    db.transaction((tx) => {
      const end = performance.now() + SLICE;
      for (; !next.done && performance.now() < end; next = left.next()) write(tx, next.value);
    });
    await new Promise((resolve) => setImmediate(resolve));
  }
}
