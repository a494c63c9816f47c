import { eq } from 'drizzle-orm';
import type { EditorDocument } from '#shared/documents/index';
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
import { StructureMerge } from './merge-structure';
import { type IndexServices, indexRestored } from './restored-indexes';
import { repairStructure } from './restored-structure';
import { invert, join, type RowChange, rearrangedPart, rowIdOf, withoutPlace } from './row-changes';
import { RowRestorer } from './row-restorer';
import type { Step } from './step-rows';
import { outlineOf, readStructure, type Structure, withRows, writeStructure } from './structure-snapshot';
import type { UndoHistoryModel } from './undo-log';

export interface StoryServices extends IndexServices {
  scenes: ScenesModel;
  sceneRevisions: SceneRevisionsModel;
}

/** The structure of a novel before and after a step, as it was when the step was made. */
type StructureChange = [before: Structure, after: Structure];

/**
 * The story before and after the undo of a change of structure mode. As long as it still looks as it did after the undo, a redo
 * leads back exactly.
 */
interface Kept {
  /** The visible structure after the undo. */
  outline: string;
  /** The structure before it. */
  structure: Structure;
  /** The change and all later steps, and their rows before the undo. */
  stepIds: string[];
  rows: string;
}

interface RestoreOptions {
  /** Merges acts and chapters that the structure mode does not show. */
  converts?: boolean;
  /** Puts everything in its place, if the places of the step were recorded in another structure. */
  arrange?: () => void;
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
      // A change of structure mode rests on the one before it.
      const parts = entries.every(isConversion) ? entries.map((entry) => [entry]) : [entries];
      const written = join(
        parts.flatMap((part) => {
          const changes = this.writeEntries(direction, part);
          for (const { id } of part) {
            if (direction === 'undo') this.undoLog.markUndone(id);
            else this.undoLog.markRedone(id);
          }
          return changes;
        }),
      );
      hasVisibleChange =
        written.some((change) => this.restorer.isVisible(change)) ||
        textKeys.some((key, index) => shownText(texts[index]) !== shownText(this.readText(key)));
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

  /** Returns everything that was written. */
  private writeEntries(direction: UndoDirection, entries: UndoHistoryEntry[]): RowChange[] {
    const steps = this.rows.withDependentSteps(entries.map(({ id }) => id));
    const isAlone = steps.every(({ isRequested }) => isRequested);
    if (entries.length === 1 && isConversion(entries[0]!))
      return direction === 'undo' ? this.undoConversion(steps) : this.redoConversion(steps);
    return this.writeSteps(direction, isAlone && isOneGroup(entries) ? this.rows.mergeSteps(steps) : steps);
  }

  /**
   * Undoes or redoes the requested steps in the order of the history. Later steps that changed the same rows are undone first
   * and redone afterwards, so that they can still be undone exactly.
   */
  private writeSteps(direction: UndoDirection, steps: Step[]): RowChange[] {
    const changes = new Map<string, StructureChange>();
    const hasOtherMode = steps.some(({ changesMode }) => changesMode);
    const structures = new Map<string, Structure>();
    const undone = steps.toReversed().flatMap((step) => {
      const { id, novelId, isRequested } = step;
      if (isRequested && direction === 'redo') return [];
      if (!hasOtherMode || !novelId || !step.rearranges) return this.restore('undo', step);
      const after = structures.get(novelId) ?? readStructure(this.db, novelId);
      const written = this.restore('undo', step);
      const before = withRows(after, written);
      structures.set(novelId, before);
      changes.set(id, [before, after]);
      return written;
    });
    const novelsWithOtherMode = new Set<string | null>();
    const merges = new Map<string | null, StructureMerge>();
    const redone = steps.flatMap((step) => {
      const { novelId } = step;
      if (step.changesMode) novelsWithOtherMode.add(novelId);
      if (step.isRequested) {
        merges.delete(novelId);
        return direction === 'redo' ? this.restore('redo', step) : [];
      }
      const change = changes.get(step.id);
      if (!change || !novelsWithOtherMode.has(novelId)) return this.restore('redo', step);
      const merge = merges.get(novelId) ?? new StructureMerge(this.db, novelId!, change[0]);
      merges.set(novelId, merge);
      return this.restore('redo', step, { arrange: () => merge.repeat(...change) });
    });
    return [...undone, ...redone];
  }

  /** Undoes a change of structure mode, and keeps what its redo needs to lead back exactly. */
  private undoConversion(steps: Step[]): RowChange[] {
    const { id, novelId } = steps.find(({ isRequested }) => isRequested)!;
    const structure = readStructure(this.db, novelId!);
    const stepIds = steps.map((step) => step.id);
    const rows = this.rows.readAll(stepIds);
    const written = this.writeSteps('undo', steps);
    const outline = outlineOf(readStructure(this.db, novelId!));
    this.rows.keepForRedo(id, { outline, structure, stepIds, rows } satisfies Kept);
    return written;
  }

  /**
   * Redoes a change of structure mode. If others have changed the story since its undo, it becomes the newest step, because it
   * also converts what they have added.
   */
  private redoConversion(steps: Step[]): RowChange[] {
    const step = steps.find(({ isRequested }) => isRequested)!;
    const kept = this.rows.keptForRedo(step.id) as Kept | null;
    const present = readStructure(this.db, step.novelId!);
    if (kept?.outline !== outlineOf(present) || kept.stepIds.join() !== steps.map(({ id }) => id).join()) {
      this.undoLog.moveToTop(step.id);
      return this.restore('redo', step, { converts: true });
    }
    const arrange = () => writeStructure(this.db, present, kept.structure);
    const written = this.restore('redo', step, { arrange });
    this.rows.restoreAll(kept.rows);
    return written;
  }

  /**
   * Undoes or redoes one step and returns what was written. The step then consists of these changes. Those that could
   * not be made are kept with it for the next redo, except places that `arrange` has replaced.
   */
  private restore(
    direction: UndoDirection,
    { id, novelId }: Step,
    { converts = false, arrange }: RestoreOptions = {},
  ): RowChange[] {
    // The acts and chapters of that time may be gone, so a conversion is made anew, from the novel's mode alone.
    const rows = this.rows.of(id).filter(({ table }) => !converts || table === 'novels');
    if (direction === 'undo') this.restorer.undo(rows.filter(({ isApplied }) => isApplied));
    else this.restorer.redo(arrange ? rows.flatMap(withoutPlace) : rows);
    if (arrange) arrange();
    else if (novelId && rows.some(isPlace)) {
      repairStructure(this.db, novelId);
      if (converts) keepToStructureMode(this.db, novelId);
    }
    const written = this.rows.takeWritten();
    const applied = direction === 'undo' ? invert(written) : written;
    const appliedIds = new Set(applied.map(rowIdOf));
    const missing = rows.filter(
      (change) => !appliedIds.has(rowIdOf(change)) && !(arrange && isPlace(change)),
    );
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
