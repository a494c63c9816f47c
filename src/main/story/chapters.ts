import { and, eq } from 'drizzle-orm';
import type { ChapterMove } from '#shared/channels/structure';
import { GoneError } from '#shared/errors';
import type { ListParams, ListResult, MutationOptions } from '#shared/records/common';
import { Chapter, ChapterInput, ChapterPatch } from '#shared/records/structure';
import { type ListRules, listPage, readEach } from '../records/listing';
import type { Connection, Database } from '../storage/database';
import { chaptersTable } from '../storage/schema';
import type { LoreMentionService } from './lore-mentions';
import { arrange, chapterLevel, closeGapOf, placesAtEnd } from './positions';
import { SceneVisibility } from './scene-visibility';
import type { NovelSearchIndexService } from './search/novel-index';
import { forgetViewPositions, novelIdOfAct, scenesOfChapters, visibleSceneIds } from './structure';
import { readChapter } from './structure-rows';
import { isChangeOfReply, mergingWithin, recordChange } from './undo/record-change';
import type { UndoHistoryModel } from './undo/undo-log';

const { id, title, position, createdAt, updatedAt } = chaptersTable;
const listRules: ListRules = {
  sortable: { id, title, position, createdAt, updatedAt },
  sort: { field: 'position', order: 'ASC' },
  perPage: 50,
  maxPerPage: 500,
};

interface Collaborators {
  undoLog: UndoHistoryModel;
  searchIndex: NovelSearchIndexService;
  mentions: LoreMentionService;
}

export class ChaptersModel {
  private readonly visibility: SceneVisibility;

  constructor(
    private readonly db: Database,
    private readonly services: Collaborators,
  ) {
    this.visibility = new SceneVisibility(db, services);
  }

  list(params: ListParams<{ actId?: string }> = {}): ListResult<Chapter> {
    const actId = params.filter?.actId;
    const visible = and(
      eq(chaptersTable.state, 'active'),
      actId ? eq(chaptersTable.actId, actId) : undefined,
    );
    return listPage(this.db, chaptersTable, listRules, params, visible, (page) => {
      const chapters = this.db.query.chaptersTable.findMany(page).sync();
      const ids = chapters.map((chapter) => chapter.id);
      const scenes = scenesOfChapters(this.db, ids);
      return readEach(chapters, (chapter) =>
        readChapter({ ...chapter, scenes: scenes.filter((scene) => scene.chapterId === chapter.id) }),
      );
    });
  }

  getOne(id: string): Chapter | null {
    const chapter = this.find(this.db, id);
    if (chapter?.state !== 'active') return null;
    return readChapter({ ...chapter, scenes: scenesOfChapters(this.db, [id]) });
  }

  create(payload: ChapterInput, options: MutationOptions = {}): Chapter {
    return this.createAll([payload], options)[0]!;
  }

  /** Adds each chapter at the end of its act. */
  createAll(payloads: ChapterInput[], options: MutationOptions = {}): Chapter[] {
    if (payloads.length === 0) return [];
    const now = new Date().toISOString();
    return this.db.transaction((tx) => {
      const nextPlace = placesAtEnd(tx, chapterLevel);
      const rows = payloads.map((payload) => {
        const { title = 'Untitled Chapter', ...input } = ChapterInput.parse(payload);
        return { ...input, title, position: nextPlace(input.actId), createdAt: now, updatedAt: now };
      });
      const chapters = tx.insert(chaptersTable).values(rows).returning().all();
      for (const chapter of chapters) {
        const creation = { actionType: 'chapter.create', after: { state: 'active' } } as const;
        if (!options.skipUndo)
          recordChange(this.services.undoLog, options, { ...subject(tx, chapter), ...creation });
      }
      return chapters.map((chapter) => Chapter.parse(chapter));
    });
  }

  update(id: string, payload: ChapterPatch, options: MutationOptions = {}): Chapter {
    const { __undoGroupId, ...patch } = ChapterPatch.parse(payload);
    return this.db.transaction((tx) => {
      const before = this.find(tx, id);
      if (!before) throw new GoneError('Chapter to update not found');
      const chapter = tx
        .update(chaptersTable)
        .set({ ...patch, updatedAt: new Date().toISOString() })
        .where(eq(chaptersTable.id, id))
        .returning()
        .get();
      if (chapter.title !== before.title || isChangeOfReply(options, patch, before)) {
        const rename = {
          ...subject(tx, before),
          actionType: 'chapter.rename',
          before: { title: before.title },
          after: { title: chapter.title },
          groupId: __undoGroupId ?? options.undoGroupId,
        } as const;
        recordChange(this.services.undoLog, options, rename, mergingWithin(2000));
      }
      return Chapter.parse(chapter);
    });
  }

  /** Hides the chapter with its visible scenes. */
  remove(id: string, options: MutationOptions = {}): Chapter {
    const chapter = this.find(this.db, id);
    if (!chapter) throw new GoneError('Chapter to delete not found');
    if (chapter.state !== 'active') return Chapter.parse(chapter);
    const now = new Date().toISOString();
    this.db.transaction((tx) => {
      closeGapOf(tx, chapterLevel, chapter);
      this.visibility.hide(tx, visibleSceneIds(tx, [id]), 'chapter_deleted', now);
      tx.update(chaptersTable)
        .set({ state: 'deleted', updatedAt: now })
        .where(eq(chaptersTable.id, id))
        .run();
      forgetViewPositions(tx, 'chapter', [id]);
      recordChange(this.services.undoLog, options, {
        ...subject(tx, chapter),
        actionType: 'chapter.delete',
        before: { state: 'active' },
        after: { state: 'deleted' },
      });
    });
    return Chapter.parse({ ...chapter, state: 'deleted', updatedAt: now });
  }

  /** Sorts the chapters of an act. Listed chapters of other acts move to this one. */
  reorder(actId: string, order: string[], options: MutationOptions = {}): { success: true } {
    this.db.transaction((tx) => {
      const before = arrange(tx, chapterLevel, [{ parentId: actId, order }]);
      if (!before) return;
      const reordering = {
        entityType: 'act',
        entityId: actId,
        novelId: novelIdOfAct(tx, actId),
        actionType: 'chapter.reorder',
        before: { order: before[0] },
        after: { order },
      } as const;
      recordChange(this.services.undoLog, options, reordering, mergingWithin(1500));
    });
    return { success: true };
  }

  move(request: ChapterMove, options: MutationOptions = {}): { success: true } {
    const { chapterId, fromActId, toActId, fromOrder, toOrder } = request;
    if (fromActId === toActId) return this.reorder(toActId, toOrder, options);
    this.db.transaction((tx) => {
      const orders = [
        { parentId: fromActId, order: fromOrder },
        { parentId: toActId, order: toOrder },
      ];
      const before = arrange(tx, chapterLevel, orders);
      if (!before) return;
      recordChange(this.services.undoLog, options, {
        entityType: 'chapter',
        entityId: chapterId,
        novelId: novelIdOfAct(tx, fromActId) ?? novelIdOfAct(tx, toActId),
        actionType: 'chapter.move',
        before: { fromActId, toActId, fromOrder: before[0], toOrder: before[1] },
        after: { fromActId, toActId, fromOrder, toOrder },
      });
    });
    return { success: true };
  }

  private find(connection: Connection, id: string) {
    return connection.select().from(chaptersTable).where(eq(chaptersTable.id, id)).get();
  }
}

function subject(connection: Connection, chapter: { id: string; actId: string }) {
  const novelId = novelIdOfAct(connection, chapter.actId);
  return { entityType: 'chapter', entityId: chapter.id, novelId } as const;
}
