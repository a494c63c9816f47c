/*
 * Edits the parts of a prompt one at a time while keeping undo at the level of the whole prompt.
 * The base class does the database work, and its subclasses supply the table, the validation and
 * the error for a missing part. Each write runs as a callback of PromptsModel.change, which opens
 * the transaction, reads the whole prompt before and after the callback, and records the
 * difference as an undo step. A write that went to a part table directly would therefore be
 * missing from the undo history. Positions order the parts within their prompt and may have gaps.
 */
import { and, eq, max } from 'drizzle-orm';
import type { SQLiteColumn, SQLiteTable } from 'drizzle-orm/sqlite-core';
import { GoneError } from '#shared/errors';
import { inputKeyOf } from '#shared/prompts/input-keys';
import {
  PromptInput,
  PromptInputPatch,
  PromptInputPayload,
  PromptMessage,
  PromptMessagePatch,
  PromptMessagePayload,
  PromptModel,
  PromptModelClone,
  PromptModelInput,
  PromptModelPatch,
} from '#shared/records/prompts';
import { definedFields } from '../records/patches';
import { type RecordKind, RecordModel } from '../records/record-model';
import type { Database } from '../storage/database';
import { promptInputsTable, promptMessagesTable, promptModelsTable } from '../storage/schema';
import type { PromptsModel, PromptWriteOptions } from './prompts';
import { withKey } from './stored-prompts';

/**
 * What differs between the kinds of parts. The table must have id, promptId and position columns,
 * because the shared queries below address them.
 */
interface Kind<Part> extends Pick<RecordKind<Part>, 'schema' | 'name' | 'sortable'> {
  table: SQLiteTable & Record<'id' | 'promptId' | 'position', SQLiteColumn>;
  /** The position that reordering gives to the first part. */
  firstPosition: number;
}

/**
 * The inputs, messages or models of prompts, which are edited one by one. For undo, each edit is a change of the whole
 * prompt.
 */
abstract class PromptParts<
  Part extends { id: string; promptId: string },
  Payload,
  Patch extends { __undoGroupId?: string | null },
> extends RecordModel<Part, object, { promptId?: string }> {
  constructor(
    db: Database,
    private readonly prompts: PromptsModel,
    private readonly part: Kind<Part>,
  ) {
    super(db, {
      ...part,
      filters: ['promptId'],
      sort: { field: 'position', order: 'DESC' },
      perPage: 100,
    });
  }

  protected abstract valuesOf(payload: Payload): { promptId: string };
  /** The changed columns; undefined for an empty patch. */
  protected abstract editsOf(patch: Patch, stored: Part): object | undefined;
  protected abstract notFound(id: string): Error;

  create(payload: Payload, options: PromptWriteOptions = {}): Part {
    const values = this.valuesOf(payload);
    // The insert runs inside the transaction of change, so a rejected row, such as a model with an
    // unknown connectionId, leaves no undo step.
    return this.prompts.change(values.promptId, options, () =>
      this.read(this.db.insert(this.part.table).values(values).returning().get()),
    );
  }

  update(id: string, patch: Patch, options: PromptWriteOptions = {}): Part {
    // The lookup comes first, so an unknown id is reported as gone even when the patch is empty.
    const stored = this.existing(id);
    const edits = this.editsOf(patch, stored);
    // An empty patch returns the stored part without a write, a new time stamp or an undo step.
    if (!edits) return stored;
    const { table } = this.part;
    // A group id in the patch wins over the one in the options.
    const groupId = patch.__undoGroupId ?? options.groupId;
    return this.prompts.change(stored.promptId, { ...options, groupId }, () =>
      this.read(this.db.update(table).set(edits).where(eq(table.id, id)).returning().get()),
    );
  }

  remove(id: string, options: PromptWriteOptions = {}): Part {
    const stored = this.existing(id);
    const { table } = this.part;
    this.prompts.change(stored.promptId, options, () => this.db.delete(table).where(eq(table.id, id)).run());
    return stored;
  }

  /** Sets the order. Ids that are unknown or belong to another prompt are ignored. */
  reorder(promptId: string, orderedIds: string[], options: PromptWriteOptions = {}): { success: true } {
    const { table, firstPosition } = this.part;
    this.prompts.change(promptId, options, () => {
      // The position comes from the index in the given list, also when an id matches no row. With
      // firstPosition 1 and the ids c, other, a, b, where other belongs to another prompt, c gets
      // 1, a gets 3 and b gets 4. The order is right in spite of the gap. Parts that are not in
      // the list keep their old position.
      orderedIds.forEach((id, index) => {
        this.db
          .update(table)
          .set({ ...this.stamp(), position: firstPosition + index })
          .where(and(eq(table.id, id), eq(table.promptId, promptId)))
          .run();
      });
    });
    return { success: true };
  }

  /** The position after the prompt's last part. */
  nextPosition(promptId: string): number {
    const { table } = this.part;
    const last = this.db
      .select({ position: max(table.position) })
      .from(table)
      .where(eq(table.promptId, promptId))
      .get();
    // The maximum is null for a prompt without parts, so -1 + 1 gives 0 for the first one.
    return Number(last?.position ?? -1) + 1;
  }

  /** Columns that every change writes, such as a time stamp. */
  protected stamp(): object {
    return {};
  }

  protected existing(id: string): Part {
    const part = this.getOne(id);
    // The subclass builds the error and this method throws it, so update, remove and clone fail
    // before they write anything.
    if (!part) throw this.notFound(id);
    return part;
  }
}

/** The inputs that a prompt shows to the writer. */
export class PromptInputsModel extends PromptParts<PromptInput, PromptInputPayload, PromptInputPatch> {
  constructor(db: Database, prompts: PromptsModel) {
    super(db, prompts, {
      table: promptInputsTable,
      schema: PromptInput.transform(withKey),
      name: 'prompt input',
      sortable: ['id', 'name', 'position'],
      firstPosition: 0,
    });
  }

  protected valuesOf(payload: PromptInputPayload) {
    // The default applies only if the position is left out; an explicit 0 is kept.
    const { position = this.nextPosition(payload.promptId) } = payload;
    return withKey(PromptInputPayload.parse({ ...payload, position }));
  }

  /** Keeps the input's key when only the name changes, since templates refer to the key. */
  protected editsOf(patch: PromptInputPatch, stored: PromptInput) {
    const { __undoGroupId, ...fields } = PromptInputPatch.parse(patch);
    const edits = definedFields(fields);
    if (!edits) return undefined;
    // Without a new key the key is worked out from the stored input, so an input "Main hero" that
    // has no key gets "mainHero" even while it is renamed to "Villain". With a new key the edits
    // count: a blank key falls back to the new or stored name. If that gives nothing either, null
    // is stored.
    const keyed = edits.key === undefined ? stored : { ...stored, ...edits };
    return { ...edits, key: inputKeyOf(keyed) || null };
  }

  protected notFound(): Error {
    return new GoneError('Prompt input not found');
  }
}

/** The messages of a prompt. */
export class PromptMessagesModel extends PromptParts<
  PromptMessage,
  PromptMessagePayload,
  PromptMessagePatch
> {
  constructor(db: Database, prompts: PromptsModel) {
    super(db, prompts, {
      table: promptMessagesTable,
      schema: PromptMessage,
      name: 'prompt message',
      sortable: ['id', 'position'],
      // The system message of a new prompt has position 0.
      firstPosition: 1,
    });
  }

  protected valuesOf(payload: PromptMessagePayload) {
    const { position = this.nextPosition(payload.promptId) } = payload;
    return PromptMessagePayload.parse({ ...payload, position });
  }

  protected editsOf(patch: PromptMessagePatch) {
    const { __undoGroupId, ...fields } = PromptMessagePatch.parse(patch);
    return definedFields(fields);
  }

  protected notFound(): Error {
    return new GoneError('Prompt message not found');
  }
}

/** The models that a prompt can be run on; the first is its default. */
export class PromptModelsModel extends PromptParts<PromptModel, PromptModelInput, PromptModelPatch> {
  constructor(db: Database, prompts: PromptsModel) {
    super(db, prompts, {
      table: promptModelsTable,
      schema: PromptModel,
      name: 'prompt model',
      sortable: ['id', 'name', 'position', 'createdAt'],
      firstPosition: 0,
    });
  }

  clone(payload: PromptModelClone, options: PromptWriteOptions = {}): PromptModel {
    const { id, name } = PromptModelClone.parse(payload);
    const { promptId, connectionId, modelId, settings, name: original } = this.existing(id);
    // A missing or blank name becomes the original's name with " Copy" added. No position is
    // passed on, so create puts the copy after the last model.
    const copy = { promptId, connectionId, modelId, settings, name: name?.trim() || `${original} Copy` };
    return this.create(copy, options);
  }

  protected valuesOf(payload: PromptModelInput) {
    const { name = '', modelId = null, settings = {}, ...values } = PromptModelInput.parse(payload);
    // One time stamp serves both columns, so a new model has equal createdAt and updatedAt.
    const { updatedAt } = this.stamp();
    return {
      ...values,
      name: name.trim(),
      modelId,
      settings,
      position: values.position ?? this.nextPosition(values.promptId),
      createdAt: updatedAt,
      updatedAt,
    };
  }

  protected editsOf(patch: PromptModelPatch) {
    const { __undoGroupId, name, ...fields } = PromptModelPatch.parse(patch);
    // A name that is not in the patch stays undefined and is dropped, so the stored name survives.
    const edits = definedFields({ ...fields, name: name?.trim() });
    // The time stamp is added only when something changed; otherwise it would turn an empty patch
    // into a write.
    return edits && { ...edits, ...this.stamp() };
  }

  /**
   * Reordering uses this too, so each model that it moves gets a new updatedAt.
   */
  protected override stamp() {
    return { updatedAt: new Date().toISOString() };
  }

  protected notFound(id: string): Error {
    return new GoneError(`Prompt model ${id} not found.`);
  }
}
