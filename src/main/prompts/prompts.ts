/*
 * Stores the writer's prompts and records their changes for undo. Reads return prompts together
 * with their parts, while create and remove return the bare prompt. New prompts, whether created,
 * duplicated or imported, pass through store; updates of a prompt or its parts pass through
 * change. Both take full snapshots and hand them to record, inside the transaction that writes the
 * data, so that data and history succeed or fail together. Includes, missing context and the
 * import format are handled by helper modules that receive the database or a loaded prompt.
 */
import { eq } from 'drizzle-orm';
import { GoneError } from '#shared/errors';
import type { ListParams, ListResult, MutationOptions } from '#shared/records/common';
import { Prompt, type PromptNeed, PromptPatch, PromptPayload } from '#shared/records/prompts';
import { type ListRules, listPage } from '../records/listing';
import { definedFields } from '../records/patches';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import { promptLibraryTable, promptsTable } from '../storage/schema';
import { recordChange } from '../story/undo/record-change';
import type { UndoDraft, UndoHistoryModel } from '../story/undo/undo-log';
import { componentTemplate, findComponent, findComponents, missingNames } from './components';
import { decodePrompt, encodePrompt, toImportedPrompt } from './import-export';
import { findMissingContext } from './missing-context';
import { readPrompt, readPrompts, storePrompt, type WholePrompt, withoutIds } from './stored-prompts';

const log = logger.child('PROMPTS_MODEL');

/** The first message of a new prompt. */
export const DEFAULT_SYSTEM_MESSAGE =
  "You are an expert novelist. Your task is to write the next part of a story based on the user's request and the provided context. Maintain a consistent tone, style, and point of view. Use the provided information about characters, locations, and lore to enrich the narrative.";

const { id } = promptsTable;
const listRules: ListRules = {
  table: promptsTable,
  sortable: ['id', 'name', 'createdAt', 'updatedAt'],
  alphabetical: 'name',
  sort: { field: 'name', order: 'DESC' },
  perPage: 100,
};

export interface PromptWriteOptions extends Pick<MutationOptions, 'skipUndo' | 'source'> {
  /**
   * Updates with the same id merge into one undo step even if they are 2.5 seconds apart; a
   * different id starts a new step at once.
   */
  groupId?: string | null;
}

/** The writer's own prompts. Every undo step holds the whole prompt with its inputs, messages and models. */
export class PromptsModel {
  constructor(
    private readonly db: Database,
    private readonly undoLog: UndoHistoryModel,
  ) {}

  list(params: ListParams = {}): ListResult<Prompt> {
    return listPage(this.db, listRules, params, undefined, (ids) => readPrompts(this.db, 'id', ids));
  }

  getOne(promptId: string): Prompt | null {
    return readPrompt(this.db, promptId);
  }

  /** Returns the new prompt without its inputs, messages and models. */
  create(payload: PromptPayload, options: PromptWriteOptions = {}): Prompt {
    const values = PromptPayload.parse(payload);
    const first = { role: 'system', content: DEFAULT_SYSTEM_MESSAGE } as const;
    // A component starts empty because its text is inserted into other prompts, where a default
    // message would turn up as well.
    const messages = values.type === 'component' ? [] : [first];
    // The stored row has no parts attached, so parsing it yields the bare prompt that the comment
    // above describes.
    return this.db.transaction(() => Prompt.parse(this.store({ ...values, messages }, options)));
  }

  duplicate(promptId: string, { name, ...options }: PromptWriteOptions & { name?: string } = {}): Prompt {
    const original = this.getOne(promptId);
    if (!original) throw new GoneError('Prompt not found.');
    // The link to the library is copied too, so more than one prompt can carry the same
    // libraryPromptId.
    const { description, type, nsfw, libraryPromptId, libraryPromptVersion } = original;
    const copy = {
      name: name ?? `${original.name} (Copy)`,
      description,
      type,
      nsfw,
      libraryPromptId,
      libraryPromptVersion,
      inputs: withoutIds(original.inputs),
      messages: withoutIds(original.messages),
      models: withoutIds(original.models).map(({ createdAt: _, updatedAt: __, ...model }) => model),
    };
    return this.db.transaction(() => this.getOne(this.store(copy, options).id)!);
  }

  update(promptId: string, patch: PromptPatch, options: PromptWriteOptions = {}): Prompt {
    const { __undoGroupId, ...fields } = PromptPatch.parse(patch);
    const edits = definedFields(fields);
    // The group id of the patch wins over the one in the options, as it does for the parts.
    return this.change(promptId, { ...options, groupId: __undoGroupId ?? options.groupId }, () => {
      // An empty patch skips the write, so updatedAt stays as it is, but the lookup below still
      // reports a missing prompt.
      if (edits) {
        const updatedAt = new Date().toISOString();
        this.db
          .update(promptsTable)
          .set({ ...edits, updatedAt })
          .where(eq(id, promptId))
          .run();
      }
      const prompt = this.getOne(promptId);
      // An update that matches no row is no error in SQL, so this read is what detects an unknown
      // id. Throwing here also ends the transaction of change.
      if (!prompt) throw new GoneError('Prompt not found after update.');
      return prompt;
    });
  }

  remove(promptId: string, options: PromptWriteOptions = {}): Prompt {
    return this.db.transaction(() => {
      // The snapshot has to be taken before the delete, which removes the parts as well;
      // afterwards there would be nothing to restore them from. It is not needed when no step is
      // recorded.
      const before = options.skipUndo ? null : this.getOne(promptId);
      const removed = this.db.delete(promptsTable).where(eq(id, promptId)).returning().get();
      if (!removed) throw new GoneError('Prompt not found.');
      this.record(options, { entityId: promptId, actionType: 'prompt.delete', before });
      return Prompt.parse(removed);
    });
  }

  /** Changes a prompt or one of its parts, as one undo step. Changes within two seconds are merged into one step. */
  change<Result>(promptId: string, options: PromptWriteOptions, write: () => Result): Result {
    return this.db.transaction(() => {
      // The write must run between the two reads and must be synchronous, since after is read as
      // soon as it returns.
      const before = this.getOne(promptId);
      const result = write();
      const after = this.getOne(promptId);
      // The page may still reorder the parts of a prompt that was deleted in another window.
      if (after) this.record(options, { entityId: promptId, actionType: 'prompt.update', before, after });
      return result;
    });
  }

  getComponentByReference(reference: string): Prompt | null {
    return findComponent(this.db, reference);
  }

  getComponentTemplateByReference(reference: string): string | null {
    return componentTemplate(findComponent(this.db, reference));
  }

  /** The names of included components that do not exist, also those included through other components. */
  findMissingComponents(promptId: string): string[] {
    return missingNames(findComponents(this.db, this.getOne(promptId)));
  }

  /** The subject of the request that no message of the prompt mentions, such as the text to rewrite. */
  findMissingContext(promptId: string): PromptNeed[] {
    const prompt = this.getOne(promptId);
    return prompt ? findMissingContext(prompt, findComponents(this.db, prompt).values()) : [];
  }

  exportToEncoded(promptId: string): { encoded: string } {
    const prompt = this.getOne(promptId);
    if (!prompt) throw new GoneError('Prompt not found.');
    // The export carries the library's libraryId and not the row id that the prompt stores. It is
    // null if the prompt has no row in the library.
    const library = this.db
      .select({ id: promptLibraryTable.libraryId })
      .from(promptLibraryTable)
      .where(eq(promptLibraryTable.id, prompt.libraryPromptId ?? ''))
      .get();
    return { encoded: encodePrompt(prompt, library?.id ?? null) };
  }

  importFromEncoded(payload: string | { encoded: string }, options: PromptWriteOptions = {}): Prompt {
    // Decoding comes before the transaction, so a malformed string is refused without touching the
    // database.
    const document = decodePrompt(typeof payload === 'string' ? payload : payload.encoded);
    const prompt = this.db.transaction(() => {
      // The conversion looks things up in the database, such as names already taken and
      // connections. Running it in the same transaction as the insert keeps those answers valid.
      const { id } = this.store(toImportedPrompt(this.db, document), options);
      return this.getOne(id)!;
    });
    log.info(`Imported prompt "${prompt.name}" of type "${prompt.type}".`);
    return prompt;
  }

  /**
   * Call this inside a transaction: it inserts the prompt and then records the step, and the two
   * must not be separated by a failure.
   */
  private store(prompt: WholePrompt, options: PromptWriteOptions) {
    const row = storePrompt(this.db, prompt);
    // The prompt is read back so that the step holds the ids given to its parts, which a redo
    // needs to restore the same records.
    this.record(options, { entityId: row.id, actionType: 'prompt.create', after: this.getOne(row.id) });
    return row;
  }

  private record(
    { skipUndo, source, groupId }: PromptWriteOptions,
    change: Pick<UndoDraft, 'entityId' | 'actionType' | 'before' | 'after'>,
  ): void {
    // The undo log knows the group under the name undoGroupId, so the option is renamed here.
    const options = { skipUndo, source, undoGroupId: groupId };
    recordChange(this.undoLog, options, { entityType: 'prompt', ...change });
  }
}
