import { and, eq, inArray } from 'drizzle-orm';
import { GoneError } from '#shared/errors';
import type { ListParams, ListResult, MutationOptions } from '#shared/records/common';
import { Act, ActInput, ActPatch } from '#shared/records/structure';
import { type ListRules, listPage, readEach } from '../records/listing';
import type { Connection, Database } from '../storage/database';
import { actsTable, chaptersTable } from '../storage/schema';
import type { LoreMentionService } from './lore-mentions';
import {
  actLevel,
  arrange,
  chapterLevel,
  closeGapOf,
  nextPosition,
  siblingOrder,
  visibleUnder,
} from './positions';
import { SceneVisibility } from './scene-visibility';
import type { NovelSearchIndexService } from './search/novel-index';
import {
  chaptersOfActs,
  forgetViewPositions,
  linkedScenesOfChapters,
  outlinedScenesOfChapters,
  scenesOfChapters,
  visibleSceneIds,
} from './structure';
import { readAct } from './structure-rows';
import { isChangeOfReply, mergingWithin, recordChange } from './undo/record-change';
import type { UndoHistoryModel } from './undo/undo-log';

const { id, title, position, createdAt, updatedAt } = actsTable;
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

export class ActsModel {
  private readonly visibility: SceneVisibility;

  constructor(
    private readonly db: Database,
    private readonly services: Collaborators,
  ) {
    this.visibility = new SceneVisibility(db, services);
  }

  /** Acts with their chapters and scenes, including the labels and lore entries of the scenes. */
  list(params: ListParams<{ novelId?: string }> = {}): ListResult<Act> {
    const novelId = params.filter?.novelId;
    const visible = and(eq(actsTable.state, 'active'), novelId ? eq(actsTable.novelId, novelId) : undefined);
    return listPage(this.db, actsTable, listRules, params, visible, (page) =>
      this.filled(this.db.query.actsTable.findMany(page).sync(), linkedScenesOfChapters),
    );
  }

  /** All acts of a novel with their chapters and scenes, but without the scenes' texts. */
  outline(novelId: string): Act[] {
    const acts = this.db
      .select()
      .from(actsTable)
      .where(visibleUnder(actLevel, novelId))
      .orderBy(...siblingOrder(actLevel))
      .all();
    return this.filled(acts, outlinedScenesOfChapters);
  }

  getOne(id: string): Act | null {
    const act = this.find(this.db, id);
    if (act?.state !== 'active') return null;
    return readAct({ ...act, chapters: chaptersOfActs(this.db, [id], scenesOfChapters) });
  }

  create(payload: ActInput, options: MutationOptions = {}): Act {
    const { title = 'Untitled Act', ...input } = ActInput.parse(payload);
    const now = new Date().toISOString();
    return this.db.transaction((tx) => {
      const position = nextPosition(tx, actLevel, input.novelId);
      const act = tx
        .insert(actsTable)
        .values({ ...input, title, position, createdAt: now, updatedAt: now })
        .returning()
        .get();
      recordChange(this.services.undoLog, options, {
        ...subject(act),
        actionType: 'act.create',
        after: { state: 'active' },
      });
      return Act.parse(act);
    });
  }

  update(id: string, payload: ActPatch, options: MutationOptions = {}): Act {
    const { __undoGroupId, ...patch } = ActPatch.parse(payload);
    return this.db.transaction((tx) => {
      const before = this.find(tx, id);
      if (!before) throw new GoneError('Act to update not found');
      const act = tx
        .update(actsTable)
        .set({ ...patch, updatedAt: new Date().toISOString() })
        .where(eq(actsTable.id, id))
        .returning()
        .get();
      if (act.title !== before.title || isChangeOfReply(options, patch, before)) {
        const rename = {
          ...subject(act),
          actionType: 'act.rename',
          before: { title: before.title },
          after: { title: act.title },
          groupId: __undoGroupId ?? options.undoGroupId,
        } as const;
        recordChange(this.services.undoLog, options, rename, mergingWithin(2000));
      }
      return Act.parse(act);
    });
  }

  /** Hides the act with its visible chapters and scenes. */
  remove(id: string, options: MutationOptions = {}): Act {
    const act = this.find(this.db, id);
    if (!act) throw new GoneError('Act to delete not found');
    if (act.state !== 'active') return Act.parse(act);
    const now = new Date().toISOString();
    this.db.transaction((tx) => {
      closeGapOf(tx, actLevel, act);
      const chapterIds = tx
        .select({ id: chaptersTable.id })
        .from(chaptersTable)
        .where(visibleUnder(chapterLevel, id))
        .all()
        .map((chapter) => chapter.id);
      this.visibility.hide(tx, visibleSceneIds(tx, chapterIds), 'act_deleted', now);
      tx.update(chaptersTable)
        .set({ state: 'act_deleted', updatedAt: now })
        .where(inArray(chaptersTable.id, chapterIds))
        .run();
      tx.update(actsTable).set({ state: 'deleted', updatedAt: now }).where(eq(actsTable.id, id)).run();
      forgetViewPositions(tx, 'chapter', chapterIds);
      forgetViewPositions(tx, 'act', [id]);
      recordChange(this.services.undoLog, options, {
        ...subject(act),
        actionType: 'act.delete',
        before: { state: 'active' },
        after: { state: 'deleted' },
      });
    });
    return Act.parse({ ...act, state: 'deleted', updatedAt: now });
  }

  reorder(novelId: string, order: string[], options: MutationOptions = {}): { success: true } {
    this.db.transaction((tx) => {
      const before = arrange(tx, actLevel, [{ parentId: novelId, order }], visibleUnder(actLevel, novelId));
      if (!before) return;
      const reordering = {
        entityType: 'novel',
        entityId: novelId,
        novelId,
        actionType: 'act.reorder',
        before: { order: before[0] },
        after: { order },
      } as const;
      recordChange(this.services.undoLog, options, reordering, mergingWithin(1500));
    });
    return { success: true };
  }

  private filled(
    acts: (typeof actsTable.$inferSelect)[],
    readScenes: typeof linkedScenesOfChapters | typeof outlinedScenesOfChapters,
  ): Act[] {
    const ids = acts.map((act) => act.id);
    const chapters = chaptersOfActs<{ chapterId: string }>(this.db, ids, readScenes);
    return readEach(acts, (act) =>
      readAct({ ...act, chapters: chapters.filter((chapter) => chapter.actId === act.id) }),
    );
  }

  private find(connection: Connection, id: string) {
    return connection.select().from(actsTable).where(eq(actsTable.id, id)).get();
  }
}

function subject(act: { id: string; novelId: string }) {
  return { entityType: 'act', entityId: act.id, novelId: act.novelId } as const;
}
