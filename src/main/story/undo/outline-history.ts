import type { StructureMode } from '#shared/records/novels';
import type { Database } from '../../storage/database';
import { logger } from '../../storage/logging';
import { inSlices } from '../../storage/slices';
import { changesOfOldSteps } from './old-outlines';
import { type Outline, type OutlineChange, shownLevels, WholeOutline } from './outline';
import { invert, isOfOutline, type RowChange } from './row-changes';
import type { StepRows } from './step-rows';
import { type Present, StoredOutline } from './stored-outline';

const log = logger.child('STORY');

/**
 * After so many steps, the whole outline is stored. Farther back, where few steps are undone, it is stored less often: at 1, 2, 4, 8
 * and so on of these distances from the end.
 */
const storedEvery = 100;

/**
 * The outline of each novel as a function of the steps that are done. What a step changes is noted when it is recorded. After an undo
 * or a redo, the changes of all steps that are done then are repeated from the beginning.
 */
export class OutlineHistory {
  private readonly sqlite;
  /** The outlines that only steps have changed since they were read. */
  private readonly presents = new Map<string, Present>();

  constructor(
    private readonly db: Database,
    private readonly rows: StepRows,
  ) {
    this.sqlite = db.$client;
  }

  /** Notes what the steps of a transaction have changed. */
  note(steps: Map<string, RowChange[]>): void {
    const novelOf = this.sqlite.prepare('select novel_id from undo_history where id = ?').pluck();
    for (const [id, changes] of steps) {
      const novelId = changes.some(isOfOutline) && (novelOf.get(id) as string | null);
      if (!novelId) continue;
      this.attempt(novelId, () => {
        const present = this.presents.get(novelId) ?? this.read(novelId, steps);
        this.presents.set(novelId, present);
        this.noteDifference(present, present.stored.apply(changes).show(), id);
      });
    }
  }

  /** Forgets what was read, because it may have changed without a step. */
  forget(): void {
    this.presents.clear();
  }

  /**
   * Notes the histories that older versions of the program have left, so that no undo has to wait for that. The latest novel is noted at
   * once, since the writer will probably go on there. If the program ends meanwhile, its next start does the rest.
   */
  async noteOldHistories(): Promise<void> {
    const novels = this.sqlite.prepare(
      `select id from novels where state <> 'leaving'
        and not exists (select 1 from outline_changes where novel_id = novels.id)
      order by updated_at desc`,
    );
    await inSlices(novels.pluck().all() as string[], (id) => this.attempt(id, () => this.read(id)));
  }

  /** Notes something. A failure must neither keep the writer from their change nor the program from starting. */
  private attempt(novelId: string, note: () => void): void {
    try {
      note();
    } catch (error) {
      log.error(`The outline of novel ${novelId} is not noted.`, error);
      this.forget();
    }
  }

  /** Changes the outlines of the steps' novels into what the steps make that are done after `mark`. Returns what was written. */
  restore(stepIds: string[], mark: () => void): RowChange[] {
    const ids = JSON.stringify(stepIds);
    // The steps of a novel without any noted changes are from an older version. Each of them may have changed its outline.
    const novels = this.sqlite.prepare(
      `select distinct novel_id from undo_history steps where id in (select value from json_each(?)) and (
        exists (select 1 from outline_changes where step_id = steps.id)
        or not exists (select 1 from outline_changes where novel_id = steps.novel_id)
      ) and novel_id in (select id from novels)`,
    );
    const novelIds = novels.pluck().all(ids) as string[];
    const outlines = novelIds.map((id) => [id, (this.presents.get(id) ?? this.read(id)).stored] as const);
    mark();
    // The stored outlines that contain a change of these steps, or are missing it, are no longer valid.
    const invalidate = this.sqlite.prepare(
      `update outline_changes set outline = null where novel_id = ? and outline is not null and id >= (
        select min(id) from outline_changes where step_id in (select value from json_each(?))
      )`,
    );
    return outlines.flatMap(([novelId, stored]) => {
      invalidate.run(novelId, ids);
      const whole = this.repeat(novelId);
      stored.write(whole);
      const written = this.rows.takeWritten();
      this.presents.set(novelId, { stored, outline: stored.apply(written).show(), whole });
      return written;
    });
  }

  /** Shows the acts and chapters that an undo has hidden, if the writer now chooses a mode with these. */
  showHidden(novelId: string, mode: StructureMode): void {
    const { stored, whole } = this.read(novelId);
    if (shownLevels[mode] <= shownLevels[whole.mode]) return;
    whole.mode = mode;
    stored.write(whole);
  }

  /** Reads an outline as it was before the given steps, and notes what has changed in it without a step. */
  private read(novelId: string, later = new Map<string, RowChange[]>()): Present {
    const undone = invert([...later.values()].flat());
    const readStored = () => new StoredOutline(this.sqlite, novelId).apply(undone);
    const isNoted = this.sqlite.prepare('select 1 from outline_changes where novel_id = ? limit 1');
    if (!isNoted.get(novelId))
      this.db.transaction(() => {
        const old = changesOfOldSteps(this.db, this.rows, novelId, readStored(), [...later.keys()]);
        for (const { stepId, changes } of old) this.add(novelId, stepId, changes);
      });
    const whole = this.repeat(novelId);
    const present = { stored: readStored(), outline: whole.show(), whole };
    this.noteDifference(present, present.stored.show());
    return present;
  }

  /** Notes what leads from the present outline to the next one, and makes these changes. */
  private noteDifference(present: Present, to: Outline, stepId: string | null = null): void {
    this.add(to.novelId, stepId, present.whole.changeInto(to, present.outline));
    present.outline = to;
  }

  private add(novelId: string, stepId: string | null, changes: OutlineChange[]): void {
    const insert = this.sqlite.prepare(
      'insert into outline_changes (novel_id, step_id, change) values (?, ?, ?)',
    );
    if (changes.length) insert.run(novelId, stepId, JSON.stringify(changes));
  }

  /** Repeats the changes since the last outline that is stored, and stores another one here and there. */
  private repeat(novelId: string): WholeOutline {
    const last = this.sqlite
      .prepare(
        'select id, outline from outline_changes where novel_id = ? and outline is not null order by id desc limit 1',
      )
      .get(novelId) as { id: number; outline: string } | undefined;
    const changes = this.sqlite
      .prepare(
        `select changes.id, change, undone_at is not null isUndone
        from outline_changes changes left join undo_history steps on steps.id = step_id
        where changes.novel_id = ? and changes.id > ? order by changes.id`,
      )
      .all(novelId, last?.id ?? 0) as { id: number; change: string; isUndone: number }[];
    const store = this.sqlite.prepare('update outline_changes set outline = ? where id = ?');
    const whole = new WholeOutline(novelId, last && JSON.parse(last.outline));
    for (const [at, { id, change, isUndone }] of changes.entries()) {
      for (const one of JSON.parse(change)) whole.repeat(one, Boolean(isUndone));
      const distance = Math.floor((changes.length - at) / storedEvery) || 1;
      if (at % storedEvery === storedEvery - 1 && Number.isInteger(Math.log2(distance)))
        store.run(JSON.stringify(whole), id);
    }
    return whole;
  }
}
