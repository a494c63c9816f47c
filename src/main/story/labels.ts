/*
 * Manages the labels and records each change for the undo history. A change runs in a transaction
 * that takes a snapshot of the label, writes the tables and then passes the snapshots to the undo
 * log, so a failure in any step reverts them all. Snapshots include the links to novels and
 * scenes, because deleting a label deletes these too and an undo needs them. Reading and listing
 * come from the base class.
 */
import { asc, eq } from 'drizzle-orm';
import type { MutationOptions } from '#shared/records/common';
import { Label, LabelInput, LabelPatch } from '#shared/records/labels';
import { moveToFront } from '../records/collections';
import { changesAnything } from '../records/patches';
import { RecordModel } from '../records/record-model';
import type { Database } from '../storage/database';
import { labelsTable, novelsToLabels, scenesLabelsTable } from '../storage/schema';
import { recordChange } from './undo/record-change';
import type { UndoHistoryModel } from './undo/undo-log';

/** A label with all links that are deleted with it. */
interface LabelSnapshot {
  id: string;
  label: string;
  color: string | null;
  position: number;
  novelIds: string[];
  /**
   * The state is kept as well, because a link can exist and yet be hidden.
   */
  sceneLinks: { sceneId: string; state: string }[];
}

/** The labels, which all novels share. */
export class LabelsModel extends RecordModel<Label, typeof labelsTable.$inferSelect> {
  constructor(
    db: Database,
    private readonly undoLog: UndoHistoryModel,
  ) {
    super(db, {
      table: labelsTable,
      schema: Label,
      name: 'label',
      sortable: ['id', 'label', 'position'],
      sort: { field: 'position', order: 'DESC' },
      perPage: 100,
    });
  }

  create(input: LabelInput, options: MutationOptions = {}): Label {
    const values = LabelInput.parse(input);
    return this.db.transaction(() => {
      const label = Label.parse(this.db.insert(labelsTable).values(values).returning().get());
      recordChange(this.undoLog, options, {
        entityType: 'label',
        entityId: label.id,
        actionType: 'label.create',
        after: this.buildSnapshot(label.id),
        description: `Created label "${label.label}"`,
      });
      return label;
    });
  }

  update(id: string, patch: LabelPatch, options: MutationOptions = {}): Label {
    // The group id belongs to the history. It is taken out here so that it is neither compared
    // with the stored label nor written to the table.
    const { __undoGroupId, ...fields } = LabelPatch.parse(patch);
    return this.db.transaction(() => {
      const before = this.buildSnapshot(id);
      if (!before) throw this.goneError('update');
      // A patch that repeats the stored values returns the label without a write or an undo entry.
      if (!changesAnything(fields, before)) return Label.parse(before);
      const label = this.db.update(labelsTable).set(fields).where(eq(labelsTable.id, id)).returning().get();
      // The row was found in this same transaction, so the snapshot exists.
      const after = this.buildSnapshot(id)!;
      recordChange(this.undoLog, options, {
        entityType: 'label',
        entityId: id,
        actionType: 'label.update',
        before,
        after,
        description: this.buildUpdateDescription(before, after),
        groupId: __undoGroupId,
      });
      return Label.parse(label);
    });
  }

  buildUpdateDescription(before: LabelSnapshot, after: LabelSnapshot): string {
    const renamed = before.label !== after.label;
    const recolored = before.color !== after.color;
    if (renamed && !recolored) return `Renamed label "${before.label}" to "${after.label}"`;
    if (recolored && !renamed) return `Changed color for label "${after.label}"`;
    // Covers a change of both name and color, and one of neither, such as a new position.
    return `Updated label "${after.label}"`;
  }

  remove(id: string, options: MutationOptions = {}): Label {
    return this.db.transaction(() => {
      // Must come before the deletions, since it reads the links from the tables that are emptied
      // next.
      const before = this.buildSnapshot(id);
      if (!before) throw this.goneError('delete');
      // The links go before the label, so that none of them ever refers to a missing label.
      this.db.delete(scenesLabelsTable).where(eq(scenesLabelsTable.labelId, id)).run();
      this.db.delete(novelsToLabels).where(eq(novelsToLabels.labelId, id)).run();
      this.db.delete(labelsTable).where(eq(labelsTable.id, id)).run();
      recordChange(this.undoLog, options, {
        entityType: 'label',
        entityId: id,
        actionType: 'label.delete',
        before,
        description: `Deleted label "${before.label}"`,
      });
      return Label.parse(before);
    });
  }

  /** Moves the given labels to the front in this order. */
  reorder(orderedIds: string[], options: MutationOptions = {}): { success: true } {
    this.db.transaction(() => {
      // Labels with equal positions are ordered by id, so the starting order is always the same.
      const labels = this.db
        .select()
        .from(labelsTable)
        .orderBy(asc(labelsTable.position), asc(labelsTable.id))
        .all();
      const present = labels.map(({ id }) => id);
      // With a, b, c, d stored and c, a given, the order becomes c, a, b, d.
      const order = moveToFront(present, orderedIds);
      if (order.join() === present.join()) return;
      // Every label is numbered anew from 0, not only the moved ones. This also removes gaps and
      // equal positions.
      for (const [position, id] of order.entries()) {
        this.db.update(labelsTable).set({ position }).where(eq(labelsTable.id, id)).run();
      }
      // The order concerns all labels at once, so the entry has a fixed id instead of that of one
      // label.
      recordChange(this.undoLog, options, {
        entityType: 'labels',
        entityId: 'global',
        actionType: 'label.reorder',
        before: { order: present },
        after: { order },
        description: 'Reordered labels',
      });
    });
    return { success: true };
  }

  /**
   * Returns null for an unknown id, which the callers turn into an error that names their action.
   */
  buildSnapshot(id: string): LabelSnapshot | null {
    const row = this.find(id);
    if (!row) return null;
    const novels = this.db.select().from(novelsToLabels).where(eq(novelsToLabels.labelId, id)).all();
    const scenes = this.db.select().from(scenesLabelsTable).where(eq(scenesLabelsTable.labelId, id)).all();
    return {
      ...row,
      novelIds: novels.map(({ novelId }) => novelId),
      sceneLinks: scenes.map(({ sceneId, state }) => ({ sceneId, state })),
    };
  }
}
