import type { UndoDirection } from '#shared/records/undo';
import type { Database } from '../../storage/database';
import { keepToStructureMode } from '../structure-mode';
import { StructureMerge } from './merge-structure';
import { repairStructure } from './restored-structure';
import { invert, join, type RowChange, rearrangedPart, rowIdOf, withoutPlace } from './row-changes';
import type { RowRestorer } from './row-restorer';
import type { Step, StepChange, StepOfNovel, StepRows } from './step-rows';
import { placeChanges, readStructure, type Structure, withRows, writePlaces } from './structure-snapshot';

/** A step that was taken back. */
interface TakenBack {
  beforeStep?: Structure;
  afterStep?: Structure;
  /** All that it has changed besides places. */
  others: StepChange[];
}

const isPlace = (change: RowChange) => rearrangedPart(change) === 'structure';

/**
 * Takes steps back, newest first, and repeats them after something below them has changed. Places are only reckoned until
 * `finish` writes them, since a hundred steps may each move all scenes of a novel.
 */
export class Replay {
  /** All that was written. */
  readonly written: RowChange[] = [];
  private readonly novels = new Map<string, NovelReplay>();
  private readonly takenBack = new Map<string, TakenBack>();

  constructor(
    private readonly db: Database,
    private readonly rows: StepRows,
    private readonly restorer: RowRestorer,
  ) {}

  takeBack(step: Step): void {
    const taken = this.reckonBack(step);
    taken.others = this.restore('undo', taken.others);
    if (step.isRequested) this.store(step, taken);
  }

  /** Finds out what the step has changed, without taking it back in the database. */
  reckonBack(step: StepOfNovel): TakenBack {
    const rows = this.rows.of(step.id);
    const places = rows.filter((change) => change.isApplied && isPlace(change));
    const novel = places.length ? this.novelOf(step) : null;
    const afterStep = novel?.present;
    if (novel) novel.present = withRows(novel.present, invert(places));
    const beforeStep = novel?.present;
    const taken = { beforeStep, afterStep, others: rows.flatMap(withoutPlace) };
    this.takenBack.set(step.id, taken);
    return taken;
  }

  /** Repeats a step that was taken back. */
  repeat(step: StepOfNovel): void {
    const { beforeStep, afterStep, others } = this.takenBack.get(step.id)!;
    const repeated: TakenBack = { beforeStep, afterStep, others: this.restore('redo', others) };
    if (beforeStep && afterStep) {
      const novel = this.novelOf(step);
      novel.merge ??= new StructureMerge(beforeStep, novel.present);
      repeated.beforeStep = novel.present;
      repeated.afterStep = novel.present = novel.merge.repeat(beforeStep, afterStep);
    }
    this.store(step, repeated);
  }

  /** Notes that a step between the others stays undone. */
  leaveOut({ novelId }: StepOfNovel): void {
    const novel = this.novels.get(novelId ?? '');
    if (novel) novel.merge = null;
  }

  /** Redoes a step of which only the rows are known. */
  redo(step: StepOfNovel): void {
    this.writePlaces();
    const all = this.rows.of(step.id);
    // The chapters of that time may be gone, so a change of structure mode is made anew, from the mode alone.
    const mode = all.filter(({ table }) => table === 'novels');
    const rows = this.restore('redo', mode.length ? mode : all);
    if (step.novelId && rows.some(isPlace)) {
      repairStructure(this.db, step.novelId);
      keepToStructureMode(this.db, step.novelId);
    }
    const repaired = this.takeWritten();
    this.rows.set(step.id, combine([...rows, ...repaired.map((change) => ({ ...change, isApplied: true }))]));
    this.readAgain();
  }

  /** Reads the structures again after others have changed them. */
  readAgain(): void {
    for (const [id, novel] of this.novels) {
      novel.stored = novel.present = readStructure(this.db, id);
      novel.merge = null;
    }
  }

  finish(): RowChange[] {
    this.writePlaces();
    for (const id of this.novels.keys()) repairStructure(this.db, id);
    this.takeWritten();
    return join(this.written);
  }

  private writePlaces(): void {
    for (const novel of this.novels.values()) {
      writePlaces(this.db, placeChanges(novel.stored, novel.present));
      novel.stored = novel.present;
    }
    this.takeWritten();
  }

  /** Stores the rows of a step as it would now be undone or redone. */
  private store({ id }: StepOfNovel, { beforeStep, afterStep, others }: TakenBack): void {
    const places = beforeStep && afterStep ? placeChanges(beforeStep, afterStep) : [];
    const rows = others.flatMap(withoutPlace);
    this.rows.set(id, combine([...places.map((change) => ({ ...change, isApplied: true })), ...rows]));
  }

  /** Returns the changes as they were made. Those that could not be made are kept for the next redo. */
  private restore(direction: UndoDirection, changes: StepChange[]): StepChange[] {
    if (!changes.length) return [];
    if (direction === 'undo') this.restorer.undo(changes.filter(({ isApplied }) => isApplied));
    else this.restorer.redo(changes);
    const written = this.takeWritten();
    const applied = direction === 'undo' ? invert(written) : written;
    const appliedIds = new Set(applied.map(rowIdOf));
    const missing = changes.filter((change) => !appliedIds.has(rowIdOf(change)));
    return [
      ...applied.map((change) => ({ ...change, isApplied: true })),
      ...missing.map((change) => ({ ...change, isApplied: false })),
    ];
  }

  private takeWritten(): RowChange[] {
    const written = this.rows.takeWritten();
    this.written.push(...written);
    if (written.some(isPlace))
      for (const novel of this.novels.values()) novel.stored = withRows(novel.stored, written);
    return written;
  }

  private novelOf({ novelId }: StepOfNovel): NovelReplay {
    const known = this.novels.get(novelId!);
    if (known) return known;
    const stored = readStructure(this.db, novelId!);
    const novel = { stored, present: stored, merge: null };
    this.novels.set(novelId!, novel);
    return novel;
  }
}

interface NovelReplay {
  /** The structure in the database. */
  stored: Structure;
  /** The structure as it will be written. */
  present: Structure;
  merge: StructureMerge | null;
}

/** Joins the changes of the same rows. Of a change that could not be made, only a row of its own is kept. */
function combine(changes: StepChange[]): StepChange[] {
  const applied = join(changes.filter(({ isApplied }) => isApplied));
  const appliedIds = new Set(applied.map(rowIdOf));
  const missing = changes.filter((change) => !change.isApplied && !appliedIds.has(rowIdOf(change)));
  return [...applied.map((change) => ({ ...change, isApplied: true })), ...missing];
}
