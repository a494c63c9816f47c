import { eq } from 'drizzle-orm';
import type { EditorDocument } from '#shared/documents/index';
import type { StructureMode } from '#shared/records/novels';
import type { UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { dateOfChange } from '../../records/dates';
import type { Database } from '../../storage/database';
import { notesTable } from '../../storage/schema';
import { afterWriting, writeTogether } from '../../storage/slices';
import type { SceneRevisionsModel } from '../scene-revisions';
import type { ScenesModel } from '../scenes';
import { noteUnfinishedSearches } from '../search/unfinished-searches';
import { keepToStructureMode } from '../structure-mode';
import { shownText } from './editor-steps';
import { rowsOfLegacyStep } from './legacy-steps';
import { type IndexServices, indexRestored } from './restored-indexes';
import { arrangeStory, readStoryOrder, repairStructure, type StoryOrder } from './restored-structure';
import { invert, join, type RowChange, rearrangedPart, rowIdOf } from './row-changes';
import { RowRestorer } from './row-restorer';
import type { Step } from './step-rows';
import type { UndoHistoryModel } from './undo-log';

export interface StoryServices extends IndexServices {
  scenes: ScenesModel;
  sceneRevisions: SceneRevisionsModel;
}

interface RestoreOptions {
  /** Whether acts and chapters that the structure mode does not show are merged. */
  converts?: boolean;
  /** The order of the story after the step, if its positions were recorded in another structure mode. */
  order?: StoryOrder;
  /** The mode that merges acts or chapters. The default is the present one. */
  flatMode?: StructureMode;
}

const isPlace = (change: RowChange) => rearrangedPart(change) === 'structure';
const isConversion = ({ actionType }: UndoHistoryEntry) => actionType === 'novel.structureMode';

/** Undoes and redoes steps of the history by writing the rows that they have changed, all in one transaction. */
export class StepWriter {
  private readonly rows;
  private readonly restorer: RowRestorer;

  constructor(
    private readonly db: Database,
    private readonly undoLog: UndoHistoryModel,
    private readonly services: StoryServices,
  ) {
    this.rows = undoLog.rows;
    this.restorer = new RowRestorer(db);
  }

  /** Returns whether the writer can see a difference. */
  async write(direction: UndoDirection, entries: UndoHistoryEntry[]): Promise<boolean> {
    for (const entry of entries) this.requireRows(direction, entry);
    let hasVisibleChange = false;
    await writeTogether(this.db, () => {
      const textKeys = this.visibleTextsOf(entries);
      const texts = textKeys.map(this.readText);
      for (const entry of entries) this.writeDocument(direction, entry);
      const written = join(this.writeRows(direction, entries));
      hasVisibleChange =
        written.some((change) => this.restorer.isVisible(change)) ||
        textKeys.some((key, index) => shownText(texts[index]) !== shownText(this.readText(key)));
      for (const { id } of entries) {
        if (direction === 'undo') this.undoLog.markUndone(id);
        else this.undoLog.markRedone(id);
      }
      indexRestored(this.db, this.services, written);
      noteUnfinishedSearches(
        this.db,
        entries.map(({ novelId }) => novelId),
      );
      // `writeTogether` waits for the mentions too.
      return [this.services.mentions.whenMentionsUpdated()];
    });
    return hasVisibleChange;
  }

  /** The tables and ids of the documents that the entries change, if the writer can see them. */
  private visibleTextsOf(entries: UndoHistoryEntry[]): string[] {
    const tables = { 'scene.content.revision': 'scenes', 'note.content': 'notes' } as Record<string, string>;
    const textKeys = entries.flatMap(({ actionType, entityId }) => {
      const row = { table: tables[actionType] ?? '', key: JSON.stringify([entityId]) };
      return row.table && this.restorer.isVisible(row) ? [`${row.table} ${entityId}`] : [];
    });
    return [...new Set(textKeys)];
  }

  private readonly readText = (textKey: string) => {
    const [table, id] = textKey.split(' ');
    return String(this.db.$client.prepare(`select content from ${table} where id = ?`).pluck().get(id));
  };

  /**
   * Undoes or redoes the entries in the order of the history. Later steps that changed the same rows are undone first
   * and redone afterwards, so that they can still be undone exactly. If the structure mode changes, each of them leads
   * to the same order of the story as in the other mode. Returns everything that was written.
   */
  private writeRows(direction: UndoDirection, entries: UndoHistoryEntry[]): RowChange[] {
    const steps = this.rows.withDependentSteps(entries.map(({ id }) => id));
    const isAlone = steps.every(({ isRequested }) => isRequested);
    const conversion = entries.find(isConversion);
    const undoneAt = direction === 'redo' && conversion?.undoneAt;
    if (undoneAt && steps.some((step) => !step.isRequested && step.createdAt >= undoneAt))
      return this.redoConversion(steps, entries);
    const merged = isAlone && isOneGroup(entries) ? this.rows.mergeSteps(steps) : steps;
    const toUndo = merged.filter(({ isRequested }) => direction === 'undo' || !isRequested);
    const toRedo = merged.filter(({ isRequested }) => direction === 'redo' || !isRequested);
    const orders = new Map<string, StoryOrder>();
    const undone = toUndo.toReversed().flatMap((step) => {
      if (conversion && step.novelId === conversion.entityId && this.rows.of(step.id).some(isPlace))
        orders.set(step.id, readStoryOrder(this.db, step.novelId));
      return this.restore('undo', step);
    });
    const redone = toRedo.flatMap((step) => {
      const order = orders.get(step.id);
      const flatMode = direction === 'undo' ? order?.mode : undefined;
      return this.restore('redo', step, { order, flatMode });
    });
    return [...undone, ...redone];
  }

  /**
   * Redoes a change of structure mode after other changes were made. It becomes the newest step, since it also
   * converts what was added since its undo.
   */
  private redoConversion(steps: Step[], entries: UndoHistoryEntry[]): RowChange[] {
    for (const { id } of entries) this.undoLog.moveToTop(id);
    const conversionIds = entries.filter(isConversion).map(({ id }) => id);
    return steps
      .filter(({ isRequested }) => isRequested)
      .flatMap((step) => this.restore('redo', step, { converts: conversionIds.includes(step.id) }));
  }

  /**
   * Undoes or redoes one step and returns what was written. The step then consists of these changes. Those that could
   * not be made are kept with it for the next redo, except places that `order` has replaced.
   */
  private restore(
    direction: UndoDirection,
    { id, novelId }: Step,
    { converts = false, order, flatMode }: RestoreOptions = {},
  ): RowChange[] {
    // The acts and chapters of that time may be gone, so a conversion is made anew, from the novel's mode alone.
    const rows = this.rows.of(id).filter(({ table }) => !converts || table === 'novels');
    const before = novelId && order && readStoryOrder(this.db, novelId);
    if (direction === 'undo') this.restorer.undo(rows.filter(({ isApplied }) => isApplied));
    else this.restorer.redo(rows);
    if (novelId && rows.some(isPlace)) {
      repairStructure(this.db, novelId);
      if (converts) keepToStructureMode(this.db, novelId);
      if (before) arrangeStory(this.db, novelId, { before, after: order, flatMode });
    }
    const written = this.rows.takeWritten();
    const applied = direction === 'undo' ? invert(written) : written;
    const appliedIds = new Set(applied.map(rowIdOf));
    const missing = rows.filter((change) => !appliedIds.has(rowIdOf(change)) && !(order && isPlace(change)));
    this.rows.set(id, [...applied, ...missing.map((change) => ({ ...change, isApplied: false }))]);
    return written;
  }

  /** Derives the rows of a step that an old version of the program has recorded without them. */
  private requireRows(direction: UndoDirection, entry: UndoHistoryEntry): void {
    const { id, actionType } = entry;
    if (actionType === 'scene.content.revision' || this.rows.has(id)) return;
    const rows = rowsOfLegacyStep(this.db, entry);
    if (!rows) throw new Error(`Unsupported ${direction} action: ${actionType}`);
    this.rows.set(id, rows);
  }

  /** Documents are not among the rows of a step: scene texts are stored as revisions, notes in the history entries. */
  private writeDocument(direction: UndoDirection, entry: UndoHistoryEntry): void {
    if (entry.actionType === 'scene.content.revision') this.writeSceneText(direction, entry);
    if (entry.actionType === 'note.content') this.writeNoteText(direction, entry);
  }

  private writeSceneText(direction: UndoDirection, entry: UndoHistoryEntry): void {
    const state = direction === 'undo' ? entry.before : entry.after;
    this.services.scenes.restoreText(entry.entityId, String(state?.revisionId));
  }

  private writeNoteText(direction: UndoDirection, entry: UndoHistoryEntry): void {
    const { entityId: id, before, after } = entry;
    const note = this.db.select().from(notesTable).where(eq(notesTable.id, id)).get();
    if (!note) return;
    const state = direction === 'undo' ? before : after;
    const content = (state?.content ?? null) as EditorDocument | null;
    this.db
      .update(notesTable)
      .set({ content, updatedAt: dateOfChange(note) })
      .where(eq(notesTable.id, id))
      .run();
    afterWriting(`mentions in note ${id}`, () => this.services.mentions.syncForNote(id));
    this.services.entitySearchIndex.syncNotes([id]);
  }
}

const isOneGroup = ([first, ...others]: UndoHistoryEntry[]) =>
  Boolean(first?.groupId) && others.every(({ groupId }) => groupId === first!.groupId);
