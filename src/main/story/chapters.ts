import { and, eq, inArray } from 'drizzle-orm';
import type { ChapterMove } from '#shared/channels/structure';
import { GoneError } from '#shared/errors';
import type { ListParams, ListResult, MutationOptions } from '#shared/records/common';
import { Chapter, ChapterInput, ChapterPatch } from '#shared/records/structure';
import { type ListRules, listPage, readEach } from '../records/listing';
import { isChangeOfReply, mergingWithin, recordChange } from '../records/recording';
import type { UndoHistoryModel } from '../records/undo-log';
import type { Connection, Database } from '../storage/database';
import { logger } from '../storage/logging';
import { chaptersTable } from '../storage/schema';
import type { LoreMentionService } from './lore-mentions';
import {
  type Arrangement,
  arrange,
  chapterLevel,
  isStep,
  placesAtEnd,
  putBack,
  reinsertHidden,
  sceneLevel,
  takeOut,
  wishedOrders,
} from './positions';
import { SceneVisibility } from './scene-visibility';
import type { NovelSearchIndexService } from './search/novel-index';
import {
  forgetViewPositions,
  novelIdOfAct,
  placeForChapter,
  scenesOfChapters,
  visibleSceneIds,
} from './structure';
import { readChapter } from './structure-rows';

const log = logger.child('CHAPTERS_MODEL');

const { id, title, position, createdAt, updatedAt } = chaptersTable;
const listRules: ListRules = {
  sortable: { id, title, position, createdAt, updatedAt },
  sort: { field: 'position', order: 'ASC' },
  perPage: 50,
  maxPerPage: 500,
};

type ChapterRow = typeof chaptersTable.$inferSelect;

interface Collaborators {
  undoLog: UndoHistoryModel;
  searchIndex: NovelSearchIndexService;
  mentions: LoreMentionService;
}

export class ChaptersModel {
  private readonly visibility: SceneVisibility;

  constructor(
    private readonly db: Database,
    private readonly desk: Collaborators,
  ) {
    this.visibility = new SceneVisibility(db, desk);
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

  /** Each comes to the end of its act. */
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
          recordChange(this.desk.undoLog, tx, options, { ...subject(tx, chapter), ...creation });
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
        recordChange(this.desk.undoLog, tx, options, rename, mergingWithin(2000));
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
      this.hide(tx, [chapter], now);
      recordChange(this.desk.undoLog, tx, options, {
        ...subject(tx, chapter),
        actionType: 'chapter.delete',
        before: { state: 'active' },
        after: { state: 'deleted' },
      });
    });
    return Chapter.parse({ ...chapter, state: 'deleted', updatedAt: now });
  }

  /** As if one were removed after the other, without steps of undo: for a step that takes back a long reply. */
  removeAll(ids: string[]): void {
    const chapters = this.readAll(ids).filter(({ state }) => state === 'active');
    this.db.transaction((tx) => this.hide(tx, chapters, new Date().toISOString()));
  }

  private hide(connection: Connection, chapters: ChapterRow[], now: string): void {
    const ids = chapters.map(({ id }) => id);
    takeOut(connection, chapterLevel, chapters);
    this.visibility.hide(connection, visibleSceneIds(connection, ids), 'chapter_deleted', now);
    connection
      .update(chaptersTable)
      .set({ state: 'deleted', updatedAt: now })
      .where(inArray(chaptersTable.id, ids))
      .run();
    forgetViewPositions(connection, 'chapter', ids);
  }

  /** Brings back the chapter with exactly the scenes that its removal had hidden. */
  restore(id: string, _options: MutationOptions = {}): Chapter {
    this.restoreAll([id]);
    const chapter = this.find(this.db, id);
    if (!chapter) throw new GoneError('Chapter to restore not found');
    return Chapter.parse(chapter);
  }

  restoreAll(ids: string[]): void {
    const chapters = this.readAll(ids).filter(({ state }) => state === 'deleted');
    const now = new Date().toISOString();
    this.db.transaction((tx) => {
      putBack(tx, chapterLevel, chapters, (chapter) => this.placeFor(chapter), now);
      const sceneIds = chapters.flatMap(({ id }) =>
        reinsertHidden(tx, sceneLevel, id, 'chapter_deleted', now),
      );
      this.visibility.show(tx, sceneIds);
    });
  }

  private placeFor({ id, actId }: ChapterRow): string {
    const place = placeForChapter(this.db, actId);
    if (place) return place;
    log.error(`Cannot restore chapter ${id}: act ${actId} not found.`);
    throw new Error('Chapter act not found for restore');
  }

  private readAll(ids: string[]): ChapterRow[] {
    return [...new Set(ids)].flatMap((id) => this.find(this.db, id) ?? []);
  }

  /** Puts the chapters in this order under the act; a chapter of another act moves over. */
  reorder(actId: string, order: string[], options: MutationOptions = {}): { success: true } {
    this.db.transaction((tx) => {
      const before = arrange(
        tx,
        chapterLevel,
        wishedOrders(tx, chapterLevel, options, [{ parentId: actId, order }]),
      );
      if (!before) return;
      const reordering = {
        entityType: 'act',
        entityId: actId,
        novelId: novelIdOfAct(tx, actId),
        actionType: 'chapter.reorder',
        before: { order: before[0] },
        after: { order },
      } as const;
      recordChange(this.desk.undoLog, tx, options, reordering, mergingWithin(1500));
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
      if (isStep(options) && !this.isReadyToMove(tx, chapterId, orders)) return;
      const before = arrange(tx, chapterLevel, wishedOrders(tx, chapterLevel, options, orders, chapterId));
      if (!before) return;
      recordChange(this.desk.undoLog, tx, options, {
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

  /**
   * Before an old move: not when the act to which it leads is deleted, because the chapter would go out of sight with it.
   * One that has gone with its act comes back first, with its scenes.
   */
  private isReadyToMove(connection: Connection, id: string, orders: Arrangement[]): boolean {
    const goal = orders.find(({ order }) => order.includes(id))?.parentId;
    if (!goal || placeForChapter(connection, goal) !== goal) return false;
    if (this.find(connection, id)?.state !== 'act_deleted') return true;
    const now = new Date().toISOString();
    connection
      .update(chaptersTable)
      .set({ state: 'active', updatedAt: now })
      .where(eq(chaptersTable.id, id))
      .run();
    this.visibility.show(connection, reinsertHidden(connection, sceneLevel, id, 'act_deleted', now));
    return true;
  }

  private find(connection: Connection, id: string) {
    return connection.select().from(chaptersTable).where(eq(chaptersTable.id, id)).get();
  }
}

function subject(connection: Connection, chapter: { id: string; actId: string }) {
  const novelId = novelIdOfAct(connection, chapter.actId);
  return { entityType: 'chapter', entityId: chapter.id, novelId } as const;
}
