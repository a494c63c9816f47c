import { eq } from 'drizzle-orm';
import type { z } from 'zod';
import { GoneError } from '#shared/errors';
import type { MutationOptions } from '#shared/records/common';
import type { ActPatch, ChapterPatch } from '#shared/records/structure';
import type { TextEdit } from '#shared/records/text-edit';
import { groupBy } from '../records/collections';
import { RecordModel } from '../records/record-model';
import type { Database } from '../storage/database';
import { arrange, closeGapOf, type Level, placesAtEnd, visibleUnder } from './positions';
import type { SceneVisibility } from './scene-visibility';
import { novelIdOf } from './structure';
import { isChangedByChatTool, recordChange } from './undo/record-change';
import type { UndoDraft, UndoHistoryModel } from './undo/undo-log';

export interface StructureServices {
  undoLog: UndoHistoryModel;
  visibility: SceneVisibility;
}

/** The parent whose acts, chapters or scenes are listed. */
type PartFilter = { [Field in Level['parentField']]?: string };

type Row = { id: string; state: string; position: number; title?: string };

/** The new order of both parents after a move. */
interface Orders {
  fromOrder: string[];
  toOrder: string[];
}

/** The common part of acts, chapters and scenes: each of them has a place under a parent, and is hidden when deleted. */
export abstract class StructureModel<Stored extends Row, Part extends { id: string }> extends RecordModel<
  Part,
  Stored,
  PartFilter
> {
  constructor(
    db: Database,
    protected readonly services: StructureServices,
    protected readonly level: Level,
    private readonly schema: z.ZodType<Part>,
  ) {
    const heading = level.name === 'scene' ? 'subtitle' : 'title';
    super(db, {
      ...level,
      schema,
      listed: eq(level.table.state, 'active'),
      filters: [level.parentField],
      sortable: ['id', heading, 'position', 'createdAt', 'updatedAt'],
      sort: { field: 'position', order: 'ASC' },
      perPage: level.name === 'scene' ? 100 : 50,
    });
  }

  override getOne(id: string): Part | null {
    const row = this.find(id);
    return row?.state === 'active' ? this.read(row) : null;
  }

  /** Adds each row at the end of its parent. */
  protected insert(inputs: object[], options: MutationOptions): Stored[] {
    if (inputs.length === 0) return [];
    const { table, name, parentField } = this.level;
    const nextPlace = placesAtEnd(this.db, this.level);
    const parentOf = (row: object) => (row as Record<string, string>)[parentField]!;
    const values = inputs.map((input) => ({ ...input, position: nextPlace(parentOf(input)) }));
    const rows = this.db
      .insert(table)
      .values(values as never)
      .returning()
      .all() as unknown[] as Stored[];
    const creation = { actionType: `${name}.create`, after: { state: 'active' } } as const;
    for (const siblings of options.skipUndo ? [] : groupBy(rows, parentOf).values()) {
      const novelId = novelIdOf(this.db, this.level, siblings[0]!.id);
      for (const { id } of siblings) this.record(options, { entityId: id, novelId, ...creation });
    }
    return rows;
  }

  /**
   * Changes an act or a chapter. An undo takes back a new title; other changes only when a chat tool made them,
   * together with the rest of the model's reply.
   */
  protected updateHeading(
    id: string,
    { __undoGroupId: groupId, ...patch }: ActPatch & ChapterPatch,
    options: MutationOptions,
  ): Part {
    const { table, name } = this.level;
    return this.db.transaction(() => {
      const before = this.require(id, 'update');
      const values = { ...patch, updatedAt: new Date().toISOString() } as object;
      const row = this.db
        .update(table)
        .set(values)
        .where(eq(table.id, id))
        .returning()
        .get() as unknown as Stored;
      if (row.title !== before.title || isChangedByChatTool(options, patch, before)) {
        const titles = { before: { title: before.title }, after: { title: row.title } };
        const actionType = `${name as 'act' | 'chapter'}.rename` as const;
        this.record(options, { entityId: id, actionType, ...titles, groupId });
      }
      return this.schema.parse(row);
    });
  }

  /** Hides the row with everything visible in it. */
  remove(id: string, options: MutationOptions = {}): Part {
    const row = this.require(id, 'delete');
    if (row.state !== 'active') return this.schema.parse(row);
    const now = new Date().toISOString();
    this.db.transaction(() => {
      closeGapOf(this.db, this.level, row);
      this.hide(id, now);
      const states = { before: { state: 'active' }, after: { state: 'deleted' } };
      this.record(options, { entityId: id, actionType: `${this.level.name}.delete`, ...states });
    });
    return this.schema.parse({ ...row, state: 'deleted', updatedAt: now });
  }

  protected abstract hide(id: string, now: string): void;

  /** Sorts the rows under a parent. Listed chapters and scenes of other parents move to this one. */
  reorder(parentId: string, order: string[], options: MutationOptions = {}): { success: true } {
    const { name, above } = this.level;
    this.db.transaction(() => {
      // An act always stays in its novel.
      const movable = above ? undefined : visibleUnder(this.level, parentId);
      const before = arrange(this.db, this.level, [{ parentId, order }], movable);
      // Nothing has moved.
      if (!before) return;
      recordChange(this.services.undoLog, options, {
        entityType: above?.name ?? 'novel',
        entityId: parentId,
        novelId: above ? novelIdOf(this.db, above, parentId) : parentId,
        actionType: `${name}.reorder`,
        before: { order: before[0] },
        after: { order },
      });
    });
    return { success: true };
  }

  /** Moves a chapter or a scene to another parent. `place` is stored with the undo step. */
  protected moveTo(
    id: string,
    [from, to]: [string, string],
    place: Orders,
    options: MutationOptions,
  ): { success: true } {
    const { fromOrder, toOrder } = place;
    if (from === to) return this.reorder(to, toOrder, options);
    this.db.transaction(() => {
      this.requireVisibleParent(to);
      const novelId = novelIdOf(this.db, this.level, id);
      const orders = [
        { parentId: from, order: fromOrder },
        { parentId: to, order: toOrder },
      ];
      const before = arrange(this.db, this.level, orders);
      // Nothing has moved.
      if (!before) return;
      const actionType = `${this.level.name as 'chapter' | 'scene'}.move` as const;
      const placeBefore = { ...place, fromOrder: before[0], toOrder: before[1] };
      this.record(options, { entityId: id, novelId, actionType, before: placeBefore, after: place });
    });
    return { success: true };
  }

  /** Another author may delete a chapter while the writer drags a scene into it. The scene would disappear there. */
  private requireVisibleParent(parentId: string): void {
    const { name, above } = this.level;
    const { id, state } = above!.table;
    const parent = this.db.select({ state }).from(above!.table).where(eq(id, parentId)).get();
    if (parent?.state !== 'active') throw new GoneError(`New ${above!.name} of the ${name} not found`);
  }

  protected record(
    options: MutationOptions,
    change: Omit<UndoDraft, 'entityType'>,
    editorStep?: TextEdit['step'],
  ): void {
    const novelId = change.novelId ?? novelIdOf(this.db, this.level, change.entityId);
    const draft = { entityType: this.level.name, ...change, novelId };
    recordChange(this.services.undoLog, options, draft, editorStep);
  }
}
