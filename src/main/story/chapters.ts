/*
 * Reads, creates, changes, moves and soft-deletes chapters, on top of the shared structure model.
 * Reading loads the scenes of all given chapters in one call and attaches them by chapter id.
 * Payloads are parsed before a transaction opens, and the inherited methods then write the rows.
 * Deleting marks the chapter and its scenes with different states and removes no rows.
 */
import { eq } from 'drizzle-orm';
import type { ChapterMove } from '#shared/channels/structure';
import type { MutationOptions } from '#shared/records/common';
import { Chapter, ChapterInput, ChapterPatch } from '#shared/records/structure';
import { readEach } from '../records/listing';
import type { Database } from '../storage/database';
import { chaptersTable } from '../storage/schema';
import { chapterLevel } from './positions';
import { forgetViewPositions, scenesOfChapters, visibleSceneIds } from './structure';
import { StructureModel, type StructureServices } from './structure-model';
import { readChapter } from './structure-rows';

type ChapterRow = typeof chaptersTable.$inferSelect;

export class ChaptersModel extends StructureModel<ChapterRow, Chapter> {
  constructor(db: Database, services: StructureServices) {
    super(db, services, chapterLevel, Chapter);
  }

  protected override readAll(chapters: ChapterRow[]): Chapter[] {
    // One call for all chapters instead of one for each. A chapter without scenes gets an empty
    // list.
    const ids = chapters.map((chapter) => chapter.id);
    const scenes = scenesOfChapters(this.db, ids);
    return readEach(chapters, (chapter) =>
      readChapter({ ...chapter, scenes: scenes.filter((scene) => scene.chapterId === chapter.id) }),
    );
  }

  override getOne(id: string): Chapter | null {
    const chapter = this.find(id);
    if (chapter?.state !== 'active') return null;
    return readChapter({ ...chapter, scenes: scenesOfChapters(this.db, [id]) });
  }

  create(payload: ChapterInput, options: MutationOptions = {}): Chapter {
    return this.createAll([payload], options)[0]!;
  }

  createAll(payloads: ChapterInput[], options: MutationOptions = {}): Chapter[] {
    // All payloads are parsed before the first write, so one invalid chapter stops the whole
    // batch.
    const inputs = payloads.map((payload) => {
      const { title = 'Untitled Chapter', ...input } = ChapterInput.parse(payload);
      return { ...input, title };
    });
    // One transaction for the batch: either all chapters are inserted or none.
    const chapters = this.db.transaction(() => this.insert(inputs, options));
    return chapters.map((chapter) => Chapter.parse(chapter));
  }

  update(id: string, payload: ChapterPatch, options: MutationOptions = {}): Chapter {
    return this.updateHeading(id, ChapterPatch.parse(payload), options);
  }

  /**
   * The scenes are marked `chapter_deleted` and only the chapter itself `deleted`, so the state of
   * a scene tells why it is hidden. Deleting an act marks its chapters `act_deleted` instead and
   * does not come through here.
   */
  protected hide(id: string, now: string): void {
    this.services.visibility.hide(visibleSceneIds(this.db, [id]), 'chapter_deleted', now);
    const deleted = { state: 'deleted', updatedAt: now } as const;
    this.db.update(chaptersTable).set(deleted).where(eq(chaptersTable.id, id)).run();
    forgetViewPositions(this.db, 'chapter', [id]);
  }

  /**
   * Hands over both the act that the chapter leaves and the one it enters. When they are the same
   * act, the list holds its id twice.
   */
  move({ chapterId, ...place }: ChapterMove, options: MutationOptions = {}): { success: true } {
    return this.moveTo(chapterId, [place.fromActId, place.toActId], place, options);
  }
}
