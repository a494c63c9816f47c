import type { SearchIndexMetaStatus } from '#shared/records/search';
import type { Database } from '../../storage/database';
import type { entitySearchIndexMetaTable, novelSearchIndexMetaTable } from '../../storage/schema';

/** Increase this when the documents change their form. All indexes are then rebuilt at the next start. */
const INDEX_VERSION = 1;

/** The stored state of an index, which tells whether its last rebuild was completed. */
export class SearchIndexState {
  constructor(
    private readonly db: Database,
    private readonly table: typeof novelSearchIndexMetaTable | typeof entitySearchIndexMetaTable,
  ) {}

  isRebuildRequired(): boolean {
    const state = this.db.select().from(this.table).get();
    return state?.version !== INDEX_VERSION || state.status !== 'complete';
  }

  /** Runs a rebuild and stores its result. If the program ends before, the next start repeats it. */
  async runRebuild(rebuild: () => Promise<void>): Promise<void> {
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
