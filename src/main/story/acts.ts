/*
 * Reads, creates, changes and soft-deletes the acts of a novel, on top of the shared structure
 * model. Both lists go through one helper, which loads the chapters of all given acts in one call
 * and then deals them out by act id; the scene reader passed to it decides how much of each scene
 * comes along. Writes parse their payload first and leave the row work to inherited methods.
 * Deleting only marks rows with a state, so the content stays in the database.
 */
import { eq, inArray } from 'drizzle-orm';
import type { MutationOptions } from '#shared/records/common';
import { Act, ActInput, ActPatch } from '#shared/records/structure';
import { readEach } from '../records/listing';
import type { Database } from '../storage/database';
import { actsTable, chaptersTable } from '../storage/schema';
import { actLevel, chapterLevel, visibleIds } from './positions';
import {
  actsOfNovel,
  chaptersOfActs,
  forgetViewPositions,
  linkedScenesOfChapters,
  outlinedScenesOfChapters,
  scenesOfChapters,
  visibleSceneIds,
} from './structure';
import { StructureModel, type StructureServices } from './structure-model';
import { readAct } from './structure-rows';

type ActRow = typeof actsTable.$inferSelect;

export class ActsModel extends StructureModel<ActRow, Act> {
  constructor(db: Database, services: StructureServices) {
    super(db, services, actLevel, Act);
  }

  /** Lists acts with their chapters and scenes, including the labels and lore entries of the scenes. */
  protected override readAll(acts: ActRow[]): Act[] {
    return this.withChapters(acts, linkedScenesOfChapters);
  }

  /** All acts of a novel with their chapters and scenes, but without the scenes' texts. */
  outline(novelId: string): Act[] {
    return this.withChapters(actsOfNovel(this.db, novelId), outlinedScenesOfChapters);
  }

  /**
   * Null also for an act that exists but is in another state than active.
   */
  override getOne(id: string): Act | null {
    const act = this.find(id);
    if (act?.state !== 'active') return null;
    return readAct({ ...act, chapters: chaptersOfActs(this.db, [id], scenesOfChapters) });
  }

  create(payload: ActInput, options: MutationOptions = {}): Act {
    // Only an omitted title gets the default. The export looks for exactly this text to translate
    // it, so the two must stay the same.
    const { title = 'Untitled Act', ...input } = ActInput.parse(payload);
    // Parsing inside the transaction means that a row which fails it is rolled back.
    return this.db.transaction(() => Act.parse(this.insert([{ ...input, title }], options)[0]));
  }

  update(id: string, payload: ActPatch, options: MutationOptions = {}): Act {
    return this.updateHeading(id, ActPatch.parse(payload), options);
  }

  /**
   * The chapter ids are read before any state changes, and the same list then serves the scenes,
   * the chapter rows and the view positions. Chapters get `act_deleted` and not `deleted`, which
   * keeps them apart from chapters that were deleted on their own.
   */
  protected hide(id: string, now: string): void {
    const chapterIds = visibleIds(this.db, chapterLevel, id);
    this.services.visibility.hide(visibleSceneIds(this.db, chapterIds), 'act_deleted', now);
    this.db
      .update(chaptersTable)
      .set({ state: 'act_deleted', updatedAt: now })
      .where(inArray(chaptersTable.id, chapterIds))
      .run();
    this.db.update(actsTable).set({ state: 'deleted', updatedAt: now }).where(eq(actsTable.id, id)).run();
    forgetViewPositions(this.db, 'chapter', chapterIds);
    forgetViewPositions(this.db, 'act', [id]);
  }

  private withChapters(
    acts: ActRow[],
    readScenes: typeof linkedScenesOfChapters | typeof outlinedScenesOfChapters,
  ): Act[] {
    const ids = acts.map((act) => act.id);
    const chapters = chaptersOfActs<{ chapterId: string }>(this.db, ids, readScenes);
    // Filtering keeps the order in which the chapters were loaded, and an act without chapters
    // gets an empty list.
    return readEach(acts, (act) =>
      readAct({ ...act, chapters: chapters.filter((chapter) => chapter.actId === act.id) }),
    );
  }
}
