import { eq } from 'drizzle-orm';
import type { UndoState } from '#shared/records/undo';
import type { Database } from '../../storage/database';
import { logger } from '../../storage/logging';
import { undoHistoryTable } from '../../storage/schema';
import { rowsOfLegacyStep } from './legacy-steps';
import { type Outline, type OutlineChange, WholeOutline } from './outline';
import { invert, type RowChange } from './row-changes';
import type { StepChange, StepRows } from './step-rows';
import type { Present, StoredOutline } from './stored-outline';

const log = logger.child('STORY');

interface OldStep {
  id: string;
  createdAt: string;
  undoneAt: string | null;
}

interface NotedStep {
  /** Null for the outline before all steps. */
  stepId: string | null;
  changes: OutlineChange[];
}

/**
 * Finds what the steps of an older version of the program have changed in an outline. That version has only stored the rows that each
 * step has changed, so the steps are taken back one after another, and repeated from there. The steps in `later` were recorded by this
 * version.
 */
export function changesOfOldSteps(
  db: Database,
  stepRows: StepRows,
  novelId: string,
  stored: StoredOutline,
  later: string[],
): NotedStep[] {
  const found = db.$client
    .prepare(
      `select id, created_at createdAt, undone_at undoneAt from undo_history
      where novel_id = ? and invalidated_at is null and id not in (select value from json_each(?)) and (
        action_type in ('scene.move', 'chapter.move') or exists (
          select 1 from undo_rows where step_id = id and table_name in ('novels', 'acts', 'chapters', 'scenes')
        )
      )
      order by created_at desc, rowid desc`,
    )
    .all(novelId, JSON.stringify(later)) as OldStep[];
  const steps = found.map((step) => ({
    ...step,
    rows: rowsOf(db, stepRows, step.id).filter(({ isApplied }) => isApplied || step.undoneAt),
  }));
  const outlines = [stored.show()];
  for (const { rows, undoneAt } of steps) if (!undoneAt) outlines.push(stored.apply(invert(rows)).show());

  const whole = new WholeOutline(novelId);
  const present = { stored, outline: whole.show(), whole };
  const noted: NotedStep[] = [{ stepId: null, changes: findChanges(present, outlines.pop()!, []) }];
  // An undone step was made in an outline that still had what was undone after it.
  let undone: { undoneAt: string; rows: RowChange[]; changes: OutlineChange[] }[] = [];
  let other: Present | undefined;
  for (const { id, createdAt, undoneAt, rows } of steps.toReversed()) {
    if (!undoneAt) {
      stored.apply(rows);
      noted.push({ stepId: id, changes: findChanges(present, outlines.pop()!, rows) });
      other = undefined;
      continue;
    }
    const earlier = undone.filter((one) => one.undoneAt > createdAt);
    if (!other || earlier.length < undone.length) {
      const then = stored.copy().apply(earlier.flatMap((one) => one.rows));
      other = { stored: then, outline: then.show(), whole: whole.copy() };
      for (const change of earlier.flatMap((one) => one.changes)) other.whole.repeat(change);
    }
    // Something else may be missing in that outline by mistake. The redo must not hide it.
    const named = new Set(rows.map(({ key }) => key));
    const changes = findChanges(other, other.stored.apply(rows).show(), rows).filter(
      ({ id, isHidden }) => !isHidden || named.has(JSON.stringify([id])),
    );
    for (const change of changes) whole.repeat(change, true);
    noted.push({ stepId: id, changes });
    undone = [...earlier, { undoneAt, rows, changes }];
  }
  return noted;
}

/** The changes of a step. The oldest versions of the program have not even stored the rows. */
function rowsOf(db: Database, stepRows: StepRows, stepId: string): StepChange[] {
  try {
    const stored = stepRows.of(stepId);
    if (stored.length || stepRows.has(stepId)) return stored;
    const step = db.select().from(undoHistoryTable).where(eq(undoHistoryTable.id, stepId)).get()!;
    const [before, after] = [step.beforeJson, step.afterJson] as UndoState[];
    const changes = rowsOfLegacyStep(db, { ...step, before: before!, after: after! });
    return (changes ?? []).map((change) => ({ ...change, isApplied: true }));
  } catch (error) {
    log.error(`The old step ${stepId} is damaged. All others can still be undone.`, error);
    return [];
  }
}

/** Finds what leads to the next outline, and what the rows have changed where the writer did not see it then. */
function findChanges(present: Present, to: Outline, rows: RowChange[]): OutlineChange[] {
  const { stored, outline, whole } = present;
  const changes = whole.changeInto(to, outline);
  const isSeen = ({ id, place }: OutlineChange) =>
    changes.some((change) => change.id === id) && (!place || place.parent in to.contents);
  const unseen = stored.changesOf(rows, whole).filter((change) => !isSeen(change));
  for (const change of unseen) whole.repeat(change);
  present.outline = to;
  return [...changes, ...unseen];
}
