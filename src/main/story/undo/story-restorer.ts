import type { UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import type { Database } from '../../storage/database';
import { findNearestState, type NearestState } from './nearest-state';
import { Replay } from './replay';
import { repairStructure } from './restored-structure';
import { join, type RowChange } from './row-changes';
import { RowRestorer } from './row-restorer';
import type { Step } from './step-rows';
import { belongsToState, type Route, StoryStates } from './story-states';
import type { UndoHistoryModel } from './undo-log';

/** The steps of a novel that are to be undone or redone. */
interface PlannedChange {
  novelId: string;
  /** The name of the present state. */
  present: string;
  ids: string[];
  /** Whether they are all that a group has changed. */
  isGroup: boolean;
  /** Steps that are marked as undone too, but will only be taken back afterwards. */
  appliedIds: string[];
  nearest?: NearestState;
}

/**
 * Undoes and redoes steps by writing the rows that they have changed. The structure of a novel depends only on the steps that are
 * done: a state that was there before returns exactly, and any other is reached from the nearest of these.
 */
export class StoryRestorer {
  private readonly rows;
  private readonly restorer: RowRestorer;
  private readonly states: StoryStates;

  constructor(
    private readonly db: Database,
    private readonly undoLog: UndoHistoryModel,
  ) {
    this.rows = undoLog.rows;
    this.restorer = new RowRestorer(db);
    this.states = new StoryStates(db, this.rows);
  }

  /** Returns everything that was written. */
  restore(direction: UndoDirection, entries: UndoHistoryEntry[]): RowChange[] {
    const placed = entries.filter(belongsToState);
    const others = idsOf(entries.filter((entry) => !belongsToState(entry)));
    const isGroup = isOneGroup(entries);
    const appliedIds = direction === 'undo' ? others : [];
    const change = placed[0]?.novelId
      ? this.planChange({ novelId: placed[0].novelId, ids: idsOf(placed), isGroup, appliedIds })
      : null;
    if (direction === 'undo') this.undoLog.markUndone(...idsOf(entries));
    else this.markRedone(idsOf(placed));
    const written = this.restorePlaces(direction, change);
    if (direction === 'redo') this.markRedone(others);
    return join([...written, ...this.restoreOthers(direction, others, isGroup)]);
  }

  private planChange(change: Omit<PlannedChange, 'present' | 'nearest'>): PlannedChange {
    const { novelId, ids: changedIds } = change;
    const present = this.states.present(novelId);
    return {
      ...change,
      present,
      nearest: findNearestState(this.db, this.states, { novelId, present, changedIds }),
    };
  }

  private markRedone(ids: string[]): void {
    for (const id of ids) this.undoLog.markRedone(id);
  }

  /** Undoes or redoes steps that have changed no places, such as those of the lore. */
  private restoreOthers(direction: UndoDirection, ids: string[], isGroup: boolean): RowChange[] {
    if (!ids.length) return [];
    return this.replay(direction, this.rows.withDependentSteps(ids), isGroup);
  }

  private restorePlaces(direction: UndoDirection, change: PlannedChange | null): RowChange[] {
    if (!change) return [];
    if (change.nearest) return this.reach(change, change.nearest);
    // The history is from an older version, or too long.
    return this.changeState(direction, change);
  }

  /** Goes to a known state, undoes steps there and repeats what was made since. */
  private reach(change: PlannedChange, { state, route, made, undoneIds }: NearestState): RowChange[] {
    const { novelId } = change;
    const replay = new Replay(this.db, this.rows, this.restorer);
    for (const step of made.toReversed()) replay.reckonBack(step);
    const written = this.follow(novelId, route);
    if (undoneIds.length) {
      const isGroup = change.isGroup && undoneIds.length === change.ids.length;
      const undone = { ...change, present: state, ids: undoneIds, isGroup };
      written.push(...this.changeState('undo', undone, idsOf(made)));
    }
    if (!made.length) return written;
    const base = this.states.present(novelId);
    replay.readAgain();
    for (const step of made) replay.repeat(step);
    written.push(...replay.finish());
    this.states.add(novelId, base, idsOf(made));
    return written;
  }

  /** Restores an earlier state of the novel. */
  private follow(novelId: string, route: Route): RowChange[] {
    const changes = this.states.follow(route);
    const written = changes.map((change) => change.written);
    // Many steps may have moved the same scenes. Only rows that were added or removed have to be written one after another.
    const isMove = written.flat().every(({ before, after }) => before && after);
    for (const rows of isMove ? [join(written.flat())] : written) this.restorer.returnTo(rows);
    for (const { rows } of changes) this.rows.restoreAll(rows);
    repairStructure(this.db, novelId);
    return this.rows.takeWritten();
  }

  /** Undoes or redoes steps below the later ones, except those that are repeated afterwards, and keeps what leads back. */
  private changeState(
    direction: UndoDirection,
    { novelId, present, ids, isGroup, appliedIds }: PlannedChange,
    exceptIds: string[] = [],
  ): RowChange[] {
    const steps = this.rows.withDependentSteps(ids, appliedIds).filter(({ id }) => !exceptIds.includes(id));
    // Steps without a place lead back by themselves.
    const placedIds = idsOf(steps.filter(({ isOfState }) => isOfState));
    const rowsBefore = this.rows.readAll(placedIds);
    const written = this.replay(direction, steps, isGroup);
    const change = { written, rowsBefore, rowsAfter: this.rows.readAll(placedIds) };
    this.states.keep(novelId, { from: present, stepIds: ids }, change);
    return written;
  }

  /**
   * Undoes or redoes the requested steps in the order of the history. Later steps that changed the same rows are undone first
   * and redone afterwards, so that they can still be undone exactly.
   */
  private replay(direction: UndoDirection, dependent: Step[], isGroup: boolean): RowChange[] {
    const isAlone = dependent.every(({ isRequested }) => isRequested);
    const steps = isAlone && isGroup ? this.rows.mergeSteps(dependent) : dependent;
    const replay = new Replay(this.db, this.rows, this.restorer);
    for (const step of steps.toReversed())
      if (!step.isRequested || direction === 'undo') replay.takeBack(step);
    for (const step of steps)
      if (!step.isRequested) replay.repeat(step);
      else if (direction === 'redo') replay.redo(step);
      else replay.leaveOut(step);
    return replay.finish();
  }
}

const idsOf = (steps: { id: string }[]) => steps.map(({ id }) => id);

const isOneGroup = ([first, ...others]: UndoHistoryEntry[]) =>
  Boolean(first?.groupId) && others.every(({ groupId }) => groupId === first!.groupId);
