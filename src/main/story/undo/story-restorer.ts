import type { UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import type { Database } from '../../storage/database';
import { invert, join, type RowChange, rowIdOf, withoutPlace } from './row-changes';
import { RowRestorer } from './row-restorer';
import type { Step, StepChange } from './step-rows';
import type { UndoHistoryModel } from './undo-log';

/**
 * Undoes and redoes steps. The outline of a novel follows from all steps that are done. Of everything else, a step is undone by
 * writing back the rows that it has changed.
 */
export class StoryRestorer {
  private readonly rows;
  private readonly restorer: RowRestorer;

  constructor(
    db: Database,
    private readonly undoLog: UndoHistoryModel,
  ) {
    this.rows = undoLog.rows;
    this.restorer = new RowRestorer(db);
  }

  /** Returns everything that was written. */
  restore(direction: UndoDirection, entries: UndoHistoryEntry[]): RowChange[] {
    const ids = entries.map(({ id }) => id);
    const written = this.rows.outlines.restore(ids, () => {
      if (direction === 'undo') this.undoLog.markUndone(...ids);
      else for (const id of ids) this.undoLog.markRedone(id);
    });
    return join([...written, ...this.restoreOthers(direction, ids, isOneGroup(entries))]);
  }

  /**
   * Undoes or redoes what the steps have changed besides the outline, in the order of the history. Later steps that changed the same
   * rows are undone first and redone afterwards, so that they can still be undone exactly.
   */
  private restoreOthers(direction: UndoDirection, ids: string[], isGroup: boolean): RowChange[] {
    const own = ids.filter((id) => this.rows.of(id).some((change) => withoutPlace(change).length));
    if (!own.length) return [];
    const dependent = this.rows.withDependentSteps(own);
    const isAlone = dependent.every(({ isRequested }) => isRequested);
    const steps = isAlone && isGroup ? this.rows.mergeSteps(dependent) : dependent;
    const written: RowChange[] = [];
    const changes = new Map(steps.map(({ id }) => [id, this.rows.of(id).flatMap(withoutPlace)]));
    const restore = (one: UndoDirection, { id, isOfChat }: Step) => {
      const present = changes.get(id)!;
      if (!present.length) return;
      if (one === 'undo') this.restorer.undo(present.filter(({ isApplied }) => isApplied));
      else this.restorer.redo(present, isOfChat);
      const made = this.rows.takeWritten();
      written.push(...made);
      changes.set(id, withMissing(one === 'undo' ? invert(made) : made, present));
    };
    for (const step of steps.toReversed())
      if (!step.isRequested || direction === 'undo') restore('undo', step);
    for (const step of steps) if (!step.isRequested || direction === 'redo') restore('redo', step);
    for (const [id, now] of changes) if (now.length) this.rows.set(id, now);
    return written;
  }
}

/** Adds the changes that could not be made. They are kept for the next redo. */
function withMissing(made: RowChange[], all: StepChange[]): StepChange[] {
  const ids = new Set(made.map(rowIdOf));
  return [
    ...made.map((change) => ({ ...change, isApplied: true })),
    ...all.filter((change) => !ids.has(rowIdOf(change))).map((change) => ({ ...change, isApplied: false })),
  ];
}

const isOneGroup = ([first, ...others]: UndoHistoryEntry[]) =>
  Boolean(first?.groupId) && others.every(({ groupId }) => groupId === first!.groupId);
