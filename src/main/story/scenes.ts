import { and, eq, getTableColumns, inArray, sql } from 'drizzle-orm';
import type { SceneMove, SceneText } from '#shared/channels/structure';
import { unpackKnownText } from '#shared/documents/changed-blocks';
import type { EditorDocument } from '#shared/documents/index';
import { GoneError } from '#shared/errors';
import type { MutationOptions } from '#shared/records/common';
import { Scene, SceneInput, ScenePatch } from '#shared/records/structure';
import type { TextEdit } from '#shared/records/text-edit';
import { groupBy } from '../records/collections';
import { dateOfChange } from '../records/dates';
import { mergePlainText } from '../records/merge-documents';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import {
  actsTable,
  chaptersTable,
  novelsTable,
  scenesLabelsTable,
  scenesTable,
  scenesToLoreEntries,
} from '../storage/schema';
import { afterWriting, writeInSlices } from '../storage/slices';
import { sceneLevel } from './positions';
import { novelIdOf, storyOrder, visibleScene } from './structure';
import { StructureModel, type StructureServices } from './structure-model';
import type { SceneTextKeeper } from './text-keeper';
import { isChangedByChatTool } from './undo/record-change';

const log = logger.child('SCENES_MODEL');

/** All columns except the text, which is long and often known already. */
const { content: _, ...columnsBesideContent } = getTableColumns(scenesTable);

type Pov = Scene['pov'];
export type SceneRow = typeof scenesTable.$inferSelect;

/** The scenes of the manuscript. */
export class ScenesModel extends StructureModel<SceneRow, Scene> {
  private readonly saving;

  constructor(
    db: Database,
    services: StructureServices,
    private readonly textKeeper: SceneTextKeeper,
  ) {
    super(db, services, sceneLevel, Scene);
    this.saving = prepareSaving(db);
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

  /** The scene with its mentions, labels and linked lore, and with the lore of its novel. */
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
    return this.db.transaction(() => {
      const [scene] = this.insert([readInput(payload)], options);
      this.services.visibility.indexTexts(scene!.id);
      return Scene.parse(scene);
    });
  }

  /**
   * Creates many scenes at once, as for an outline. The caller then runs `indexTexts`, which adds mentions and search
   * documents in slices.
   */
  createAll(payloads: SceneInput[], options: MutationOptions = {}) {
    const scenes = this.db.transaction(() => this.insert(payloads.map(readInput), options));
    const index = (id: string) => this.services.visibility.indexTexts(id);
    const ids = scenes.map(({ id }) => id);
    return { ids, indexTexts: () => writeInSlices(this.db, ids, index) };
  }

  update(id: string, payload: ScenePatch, options: MutationOptions = {}): Scene {
    const { __undoGroupId, edit = {}, pov, ...patch } = unpackKnownText(ScenePatch.parse(payload));
    const content = patch.content as EditorDocument | null | undefined;
    const fields = { ...patch, content: undefined, pov: pov === undefined ? undefined : normalizePov(pov) };
    const isTextOnly = content !== undefined && Object.values(fields).every((value) => value === undefined);
    return this.db.transaction(() => {
      const before = this.saving.read.get({ id });
      if (!before) throw new GoneError('Scene to update not found');
      const text = content === undefined ? null : this.textKeeper.prepareText(before, content, edit, options);
      const { summary } = patch;
      // If the text is sent too, `edit` is about that.
      if (summary && !text) fields.summary = mergePlainText(summary, edit, before.summary);
      const updatedAt = text ? this.textKeeper.dateText(before) : dateOfChange(before);
      if (text) this.saving.writeText.run({ id, content: text.content, updatedAt });
      const scene = isTextOnly
        ? { ...before, updatedAt }
        : this.db
            .update(scenesTable)
            .set({ ...fields, updatedAt })
            .where(eq(scenesTable.id, id))
            .returning(columnsBesideContent)
            .get();
      // The group may have begun before the change of another author, which would be undone with it.
      const isMerged = fields.summary !== summary;
      const undoGroupId = isMerged ? undefined : (__undoGroupId ?? options.undoGroupId);
      const grouped = { ...options, undoGroupId };
      this.recordEdits(before, scene, grouped, edit);
      // Later, the text may have changed again, so it is read from the database.
      afterWriting(`scene ${id}`, ({ isLater }) => this.indexTexts(id, isLater ? undefined : text?.content));
      this.saving.dateNovel.run({ id, updatedAt });
      if (text) this.textKeeper.addToHistory(id, text.content, { ...edit, ...text }, options);
      return Scene.parse({ ...scene, ...(text ?? { content: this.find(id)?.content }) });
    });
  }

  /**
   * Writes the text of a revision back for an undo or redo, which has kept the present text already. An undo can restore
   * many long texts in one transaction, so their JSON is copied without being parsed.
   */
  restoreText(id: string, revisionId: string): void {
    const { textKeeper } = this;
    const scene = this.saving.read.get({ id });
    if (!scene) throw new GoneError('Scene to update not found');
    const json = textKeeper.readRevision(id, revisionId);
    if (json === undefined) return;
    const updatedAt = textKeeper.dateText(scene);
    this.saving.writeJson.run({ id, json, updatedAt });
    this.saving.dateNovel.run({ id, updatedAt });
    afterWriting(`scene ${id}`, () => this.indexTexts(id));
  }

  /** Updates mentions and search. A failure is only logged, so that the text is saved in any case. */
  private indexTexts(id: string, written?: unknown): void {
    try {
      this.db.transaction(() => this.services.visibility.indexTexts(id, written));
    } catch (error) {
      log.error(`Mentions and search of scene ${id} do not follow its text.`, error);
    }
  }

  /** Records all changes except that of the text, whose revisions are recorded by `SceneRevisionsModel`. */
  private recordEdits(
    before: Omit<SceneRow, 'content'>,
    after: Omit<SceneRow, 'content'>,
    options: MutationOptions,
    { step, isLate }: TextEdit,
  ): void {
    const record = (field: 'summary' | 'subtitle' | 'pov', old: unknown, now: unknown) => {
      const states = { before: { [field]: old }, after: { [field]: now } };
      const change = { entityId: before.id, actionType: `scene.${field}`, ...states, isLate } as const;
      this.record(options, change, field === 'summary' ? step : null);
    };
    const { includeInContext } = after;
    if (after.summary !== before.summary) record('summary', before.summary, after.summary);
    // `includeInContext` has no action of its own. If a tool has changed it, the undo of the reply needs an entry.
    if (after.subtitle !== before.subtitle || isChangedByChatTool(options, { includeInContext }, before))
      record('subtitle', before.subtitle, after.subtitle);
    if (!samePov(after.pov, before.pov)) record('pov', normalizePov(before.pov), normalizePov(after.pov));
  }

  protected hide(id: string, now: string): void {
    this.services.visibility.hide([id], 'deleted', now);
  }

  move({ sceneId, ...place }: SceneMove, options: MutationOptions = {}): { success: true } {
    return this.moveTo(sceneId, [place.fromChapterId, place.toChapterId], place, options);
  }

  /** The nearest visible scene before or after this one for which `fits` returns true. */
  private neighbour(id: string, step: 1 | -1, fits: (one: Pov, other: Pov) => boolean): SceneRow | null {
    const novelId = novelIdOf(this.db, sceneLevel, id);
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
    const others = step === 1 ? story.slice(start + 1) : story.slice(0, start).toReversed();
    const nearest = others.find(({ pov }) => fits(pov, story[start]!.pov));
    return (nearest && this.find(nearest.id)) ?? null;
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

function readInput(payload: SceneInput) {
  const { pov, ...input } = SceneInput.parse(payload);
  return { ...input, pov: normalizePov(pov) };
}

function normalizePov(pov: Pov) {
  return pov ? { type: pov.type, characterId: pov.characterId ?? null } : null;
}

function samePov(one: Pov, other: Pov): boolean {
  return JSON.stringify(normalizePov(one)) === JSON.stringify(normalizePov(other));
}
