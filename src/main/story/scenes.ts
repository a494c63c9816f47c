import { and, eq, getTableColumns, inArray, sql } from 'drizzle-orm';
import type { SceneMove, SceneText } from '#shared/channels/structure';
import { withKnownText } from '#shared/documents/changed-blocks';
import type { EditorDocument } from '#shared/documents/index';
import { GoneError } from '#shared/errors';
import type { ListParams, ListResult, MutationOptions } from '#shared/records/common';
import { Scene, SceneInput, ScenePatch } from '#shared/records/structure';
import { groupBy } from '../records/collections';
import { dateOfChange } from '../records/dates';
import { type ListRules, listPage, readEach, readRow } from '../records/listing';
import { afterWriting, writeInSlices } from '../slices';
import type { Connection, Database } from '../storage/database';
import { logger } from '../storage/logging';
import {
  actsTable,
  chaptersTable,
  novelsTable,
  scenesLabelsTable,
  scenesTable,
  scenesToLoreEntries,
} from '../storage/schema';
import type { LoreMentionService } from './lore-mentions';
import { arrange, closeGapOf, placesAtEnd, sceneLevel } from './positions';
import { SceneVisibility } from './scene-visibility';
import type { NovelSearchIndexService } from './search/novel-index';
import { novelIdOfChapter, storyOrder, visibleScene } from './structure';
import type { SceneTextKeeper } from './text-keeper';
import { recordEditorStep } from './undo/editor-steps';
import { isChangeOfReply, mergingWithin, recordChange } from './undo/record-change';
import type { UndoDraft, UndoHistoryModel } from './undo/undo-log';

const log = logger.child('SCENES_MODEL');

const { id, subtitle, position, createdAt, updatedAt } = scenesTable;
const listRules: ListRules = {
  sortable: { id, subtitle, position, createdAt, updatedAt },
  sort: { field: 'position', order: 'ASC' },
  perPage: 100,
  maxPerPage: 500,
};

/** All columns except the text, which is long and often known already. */
const { content: _, ...columnsBesideContent } = getTableColumns(scenesTable);

type Pov = Scene['pov'];
export type SceneRow = typeof scenesTable.$inferSelect;

interface Collaborators {
  undoLog: UndoHistoryModel;
  searchIndex: NovelSearchIndexService;
  mentions: LoreMentionService;
  textKeeper: SceneTextKeeper;
}

/** The scenes of the manuscript. */
export class ScenesModel {
  private readonly visibility: SceneVisibility;
  private readonly saving;

  constructor(
    private readonly db: Database,
    private readonly services: Collaborators,
  ) {
    this.visibility = new SceneVisibility(db, services);
    this.saving = prepareSaving(db);
  }

  list(params: ListParams<{ chapterId?: string }> = {}): ListResult<Scene> {
    const chapterId = params.filter?.chapterId;
    const visible = and(
      eq(scenesTable.state, 'active'),
      chapterId ? eq(scenesTable.chapterId, chapterId) : undefined,
    );
    return listPage(this.db, scenesTable, listRules, params, visible, (page) =>
      readEach(this.db.query.scenesTable.findMany(page).sync(), (scene) => readRow(Scene, 'scene', scene)),
    );
  }

  getOne(id: string): Scene | null {
    const scene = this.find(this.db, id);
    return scene?.state === 'active' ? readRow(Scene, 'scene', scene) : null;
  }

  texts(ids: string[]): SceneText[] {
    const { id, content, updatedAt } = scenesTable;
    return this.db.select({ id, content, updatedAt }).from(scenesTable).where(inArray(id, ids)).all();
  }

  /** The visible scenes of a novel in story order, with chapter, act and labels but without the texts. */
  getAllWithDetailsForNovel(novelId: string) {
    const scenes = this.db
      .select({ scene: columnsBesideContent, chapter: chaptersTable, act: actsTable })
      .from(scenesTable)
      .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
      .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
      .where(and(eq(actsTable.novelId, novelId), visibleScene))
      .orderBy(...storyOrder)
      .all();
    const { sceneId, state } = scenesLabelsTable;
    const ids = scenes.map(({ scene }) => scene.id);
    const links = this.db.query.scenesLabelsTable
      .findMany({
        where: and(inArray(sceneId, ids), eq(state, 'active')),
        orderBy: sql`rowid`,
        with: { label: true },
      })
      .sync();
    const linksOf = groupBy(links, (link) => link.sceneId);
    return scenes.map(({ scene, chapter, act }) => ({
      ...scene,
      chapter: { ...chapter, act },
      scenesLabels: linksOf.get(scene.id) ?? [],
    }));
  }

  /** The scene with its mentions, labels and linked lore, and with the codex of its novel. */
  getWithNovelAndLore(id: string) {
    const withFields = {
      loreEntriesToLoreFields: { with: { loreField: { with: { selectOptions: true } } } },
    } as const;
    const scene = this.db.query.scenesTable
      .findFirst({
        where: and(eq(scenesTable.id, id), eq(scenesTable.state, 'active')),
        with: {
          loreMatches: true,
          scenesToLoreEntries: {
            where: eq(scenesToLoreEntries.state, 'active'),
            with: { loreEntry: { with: withFields } },
          },
          scenesLabels: { where: eq(scenesLabelsTable.state, 'active'), with: { label: true } },
          chapter: {
            with: { act: { with: { novel: { with: { loreEntries: { with: withFields } } } } } },
          },
        },
      })
      .sync();
    return scene ?? null;
  }

  getPreviousScene(id: string): SceneRow | null {
    return this.neighbour(id, -1, () => true);
  }

  getNextScene(id: string): SceneRow | null {
    return this.neighbour(id, 1, () => true);
  }

  getPreviousSceneWithSamePov(id: string): SceneRow | null {
    return this.neighbour(id, -1, samePov);
  }

  getNextSceneWithSamePov(id: string): SceneRow | null {
    return this.neighbour(id, 1, samePov);
  }

  create(payload: SceneInput, options: MutationOptions = {}): Scene {
    return this.db.transaction((tx) => {
      const [scene] = this.insert(tx, [payload], options);
      this.visibility.indexTexts(tx, scene!.id);
      return Scene.parse(scene);
    });
  }

  /**
   * Creates many scenes at once, as for an outline. The caller then runs `indexTexts`, which adds mentions and search
   * documents in slices.
   */
  createAll(payloads: SceneInput[], options: MutationOptions = {}) {
    const scenes = payloads.length ? this.db.transaction((tx) => this.insert(tx, payloads, options)) : [];
    const index = (id: string) => this.visibility.indexTexts(this.db, id);
    const ids = scenes.map(({ id }) => id);
    return { ids, indexTexts: () => writeInSlices(this.db, ids, index) };
  }

  /** Adds each scene at the end of its chapter. */
  private insert(tx: Connection, payloads: SceneInput[], options: MutationOptions): SceneRow[] {
    const now = new Date().toISOString();
    const nextPlace = placesAtEnd(tx, sceneLevel);
    const rows = payloads.map((payload) => {
      const { content, pov, ...input } = SceneInput.parse(payload);
      return {
        ...input,
        content: content as EditorDocument,
        pov: normalizePov(pov),
        position: nextPlace(input.chapterId),
        createdAt: now,
        updatedAt: now,
      };
    });
    const scenes = tx.insert(scenesTable).values(rows).returning().all();
    const creation = { actionType: 'scene.create', after: { state: 'active' } } as const;
    for (const [chapterId, own] of groupBy(options.skipUndo ? [] : scenes, (scene) => scene.chapterId)) {
      const novelId = novelIdOfChapter(tx, chapterId);
      for (const { id } of own)
        recordChange(this.services.undoLog, options, {
          entityType: 'scene',
          entityId: id,
          novelId,
          ...creation,
        });
    }
    return scenes;
  }

  update(id: string, payload: ScenePatch, options: MutationOptions = {}): Scene {
    const {
      __undoGroupId,
      __basedOn,
      __isAhead,
      __known,
      __stepped,
      __applied,
      __forRevision,
      content,
      pov,
      ...patch
    } = withKnownText(ScenePatch.parse(payload));
    const edits = { ...patch, pov: pov === undefined ? undefined : normalizePov(pov) };
    const isTextOnly = content !== undefined && Object.values(edits).every((value) => value === undefined);
    const sent = {
      content: content as EditorDocument | null,
      basedOn: __basedOn,
      isAhead: __isAhead,
      known: __known as EditorDocument | null | undefined,
      stepped: __stepped,
      applied: __applied,
      forRevision: __forRevision as EditorDocument | undefined,
    };
    return this.db.transaction((tx) => {
      const before = this.saving.read.get({ id });
      if (!before) throw new GoneError('Scene to update not found');
      const text = content === undefined ? null : this.services.textKeeper.prepareText(before, sent, options);
      const updatedAt = text ? this.services.textKeeper.dateText(before) : dateOfChange(before);
      if (text) this.saving.writeText.run({ id, content: text.content, updatedAt });
      const scene = isTextOnly
        ? { ...before, updatedAt }
        : tx
            .update(scenesTable)
            .set({ ...edits, updatedAt })
            .where(eq(scenesTable.id, id))
            .returning(columnsBesideContent)
            .get();
      const grouped = { ...options, undoGroupId: __undoGroupId ?? options.undoGroupId };
      this.recordEdits(tx, before, scene, grouped, __stepped);
      afterWriting(`scene ${id}`, (isLater) => this.indexTexts(id, isLater ? undefined : text?.content));
      this.saving.dateNovel.run({ id, updatedAt });
      if (text) this.services.textKeeper.addToHistory(id, { ...sent, ...text }, options);
      return Scene.parse({ ...scene, ...(text ?? { content: this.find(tx, id)?.content }) });
    });
  }

  /**
   * Writes the text of a revision back for an undo or redo, which has kept the present text already. An undo can restore
   * many long texts in one transaction, so their JSON is copied without being parsed.
   */
  restoreText(id: string, revisionId: string): void {
    const { textKeeper } = this.services;
    const scene = this.saving.read.get({ id });
    if (!scene) throw new GoneError('Scene to update not found');
    const json = textKeeper.readRevision(id, revisionId);
    if (json === undefined) return;
    const updatedAt = textKeeper.dateText(scene);
    this.saving.writeJson.run({ id, json, updatedAt });
    this.saving.dateNovel.run({ id, updatedAt });
    afterWriting(`scene ${id}`, () => this.indexTexts(id, undefined));
  }

  /** Updates mentions and search. A failure is only logged, so that the text is saved in any case. */
  private indexTexts(id: string, content: unknown): void {
    try {
      this.db.transaction((part) => this.visibility.indexTexts(part, id, content));
    } catch (error) {
      log.error(`Mentions and search of scene ${id} do not follow its text.`, error);
    }
  }

  /** Records all changes except that of the text, whose revisions are recorded by `SceneRevisionsModel`. */
  private recordEdits(
    connection: Connection,
    before: Omit<SceneRow, 'content'>,
    after: Omit<SceneRow, 'content'>,
    options: MutationOptions,
    stepped?: 'undo' | 'redo' | null,
  ): void {
    const record = (draft: Pick<UndoDraft, 'actionType' | 'before' | 'after'>, mergeWindowMs: number) =>
      recordChange(
        this.services.undoLog,
        options,
        { ...subject(connection, before), ...draft },
        mergingWithin(mergeWindowMs),
      );
    if (after.summary !== before.summary) {
      const change = { before: { summary: before.summary }, after: { summary: after.summary } };
      const summary = { actionType: 'scene.summary', ...change } as const;
      if (stepped)
        recordEditorStep(this.services.undoLog, { ...subject(connection, before), ...summary }, stepped);
      else record(summary, 8000);
    }
    const { includeInContext } = after;
    if (after.subtitle !== before.subtitle || isChangeOfReply(options, { includeInContext }, before)) {
      const change = { before: { subtitle: before.subtitle }, after: { subtitle: after.subtitle } };
      record({ actionType: 'scene.subtitle', ...change }, 2000);
    }
    if (!samePov(after.pov, before.pov)) {
      const change = { before: { pov: normalizePov(before.pov) }, after: { pov: normalizePov(after.pov) } };
      record({ actionType: 'scene.pov', ...change }, 2000);
    }
  }

  remove(id: string, options: MutationOptions = {}): Scene {
    const scene = this.find(this.db, id);
    if (!scene) throw new GoneError('Scene to delete not found');
    if (scene.state !== 'active') return Scene.parse(scene);
    const now = new Date().toISOString();
    this.db.transaction((tx) => {
      closeGapOf(tx, sceneLevel, scene);
      this.visibility.hide(tx, [id], 'deleted', now);
      recordChange(this.services.undoLog, options, {
        ...subject(tx, scene),
        actionType: 'scene.delete',
        before: { state: 'active' },
        after: { state: 'deleted' },
      });
    });
    return Scene.parse({ ...scene, state: 'deleted', updatedAt: now });
  }

  /** Sorts the scenes of a chapter. Listed scenes of other chapters move to this one. */
  reorder(chapterId: string, order: string[], options: MutationOptions = {}): { success: true } {
    this.db.transaction((tx) => {
      const before = arrange(tx, sceneLevel, [{ parentId: chapterId, order }]);
      if (!before) return;
      const reordering = {
        entityType: 'chapter',
        entityId: chapterId,
        novelId: novelIdOfChapter(tx, chapterId),
        actionType: 'scene.reorder',
        before: { order: before[0] },
        after: { order },
      } as const;
      recordChange(this.services.undoLog, options, reordering, mergingWithin(1500));
    });
    return { success: true };
  }

  move(request: SceneMove, options: MutationOptions = {}): { success: true } {
    const { sceneId, fromChapterId, toChapterId, fromOrder, toOrder } = request;
    if (fromChapterId === toChapterId) return this.reorder(toChapterId, toOrder, options);
    this.db.transaction((tx) => {
      const orders = [
        { parentId: fromChapterId, order: fromOrder },
        { parentId: toChapterId, order: toOrder },
      ];
      const before = arrange(tx, sceneLevel, orders);
      if (!before) return;
      recordChange(this.services.undoLog, options, {
        entityType: 'scene',
        entityId: sceneId,
        novelId: novelIdOfChapter(tx, fromChapterId) ?? novelIdOfChapter(tx, toChapterId),
        actionType: 'scene.move',
        before: { fromChapterId, toChapterId, fromOrder: before[0], toOrder: before[1] },
        after: { fromChapterId, toChapterId, fromOrder, toOrder },
      });
    });
    return { success: true };
  }

  private find(connection: Connection, id: string): SceneRow | undefined {
    return connection.select().from(scenesTable).where(eq(scenesTable.id, id)).get();
  }

  /** The nearest visible scene before or after this one for which `fits` returns true. */
  private neighbour(id: string, step: 1 | -1, fits: (one: Pov, other: Pov) => boolean): SceneRow | null {
    const chapter = this.db
      .select({ id: scenesTable.chapterId })
      .from(scenesTable)
      .where(eq(scenesTable.id, id))
      .get();
    const novelId = chapter && novelIdOfChapter(this.db, chapter.id);
    if (!novelId) return null;
    const story = this.db
      .select({ id: scenesTable.id, pov: scenesTable.pov, novelPov: novelsTable.pov })
      .from(scenesTable)
      .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
      .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
      .innerJoin(novelsTable, eq(novelsTable.id, actsTable.novelId))
      .where(and(eq(novelsTable.id, novelId), visibleScene))
      .orderBy(...storyOrder)
      .all()
      .map((scene) => ({ id: scene.id, pov: scene.pov ?? scene.novelPov }));
    const start = story.findIndex((scene) => scene.id === id);
    if (start < 0) return null;
    for (let at = start + step; story[at]; at += step) {
      if (fits(story[at]!.pov, story[start]!.pov)) return this.find(this.db, story[at]!.id) ?? null;
    }
    return null;
  }
}

/** Prepared, because saves are frequent and building these statements takes longer than running them. */
function prepareSaving(db: Database) {
  const isScene = eq(scenesTable.id, sql.placeholder('id'));
  const updatedAt = sql.placeholder('updatedAt');
  const novelId = db
    .select({ id: actsTable.novelId })
    .from(scenesTable)
    .innerJoin(chaptersTable, eq(chaptersTable.id, scenesTable.chapterId))
    .innerJoin(actsTable, eq(actsTable.id, chaptersTable.actId))
    .where(isScene);
  const writeText = (content: unknown) =>
    db
      .update(scenesTable)
      .set({ content, updatedAt } as never)
      .where(isScene)
      .prepare();
  return {
    read: db.select(columnsBesideContent).from(scenesTable).where(isScene).prepare(),
    writeText: writeText(sql.placeholder('content')),
    writeJson: writeText(sql`${sql.placeholder('json')}`),
    /** Updates the date of the novel, which the list of novels shows. */
    dateNovel: db
      .update(novelsTable)
      .set({ updatedAt } as never)
      .where(eq(novelsTable.id, novelId))
      .prepare(),
  };
}

function normalizePov(pov: Pov) {
  return pov ? { type: pov.type, characterId: pov.characterId ?? null } : null;
}

function samePov(one: Pov, other: Pov): boolean {
  return JSON.stringify(normalizePov(one)) === JSON.stringify(normalizePov(other));
}

function subject(connection: Connection, scene: { id: string; chapterId: string }) {
  const novelId = novelIdOfChapter(connection, scene.chapterId);
  return { entityType: 'scene', entityId: scene.id, novelId } as const;
}
