/*
 * Stores one position per novel and reads it back. Both directions go through the shared schemas:
 * bad input makes `upsert` throw before anything is written, whereas a stored row that does not
 * fit is logged and treated like a missing one, so the caller gets null.
 */
import { eq } from 'drizzle-orm';
import { NovelViewPosition, NovelViewPositionInput } from '#shared/records/novels';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { novelViewPositionsTable as positions } from '../storage/schema';

const log = logger.child('STORY');

/** The writer's last position in each novel. */
export class NovelViewPositionsModel {
  constructor(private readonly db: Database) {}

  upsert(input: NovelViewPositionInput): NovelViewPosition {
    const { novelId, ...place } = NovelViewPositionInput.parse(input);
    // An undefined field would leave the scene of the old position in place.
    const position = { ...place, sceneId: place.sceneId ?? null };
    // The novel id is the conflict target, so a second position for the same novel replaces the
    // first instead of adding a row.
    const stored = this.db
      .insert(positions)
      .values({ novelId, ...position })
      .onConflictDoUpdate({ target: positions.novelId, set: position })
      .returning()
      .get();
    return NovelViewPosition.parse(stored);
  }

  getForNovel(novelId: string): NovelViewPosition | null {
    const row = this.db.select().from(positions).where(eq(positions.novelId, novelId)).get();
    if (!row) return null;
    const { data, error } = NovelViewPosition.safeParse(row);
    if (error) log.warn('Invalid novel view position row, ignoring', { novelId, row, error });
    return data ?? null;
  }
}
