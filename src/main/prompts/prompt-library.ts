/*
 * Reads the shipped library prompts and turns them into prompts that belong to the writer. Reads
 * run one of two prepared queries, by id or by type, which join inputs, messages and dependencies
 * to each row before it is parsed as a LibraryPrompt. Both ways of copying, for one chosen prompt
 * or for a list of ids, end in findOrCreateCopy. It recognizes an earlier copy by the
 * libraryPromptId stored in the writer's row, so repeating a call gives no second copy, even after
 * the writer has renamed the first.
 */
import { asc, or } from 'drizzle-orm';
import { parseJson } from '#shared/documents/nesting-limit';
import type { ListParams, ListResult } from '#shared/records/common';
import { LibraryPrompt, type Prompt } from '#shared/records/prompts';
import { contains, type ListRules, listPage, readEach, readRow } from '../records/listing';
import type { Database } from '../storage/database';
import { isOneOf, prepared, type Value } from '../storage/prepared';
import {
  promptLibraryDependenciesTable,
  promptLibraryInputsTable,
  promptLibraryMessagesTable,
  promptLibraryTable,
  promptsTable,
} from '../storage/schema';
import { readPrompts, storePrompt, withKey, withoutIds } from './stored-prompts';

const { name, description } = promptLibraryTable;
const listRules: ListRules = {
  table: promptLibraryTable,
  sortable: ['id', 'name', 'createdAt', 'updatedAt', 'version'],
  sort: { field: 'name', order: 'ASC' },
  perPage: 100,
};

const COPY = '... (copy)';

/** The prompts that are shipped with the program. Writers use copies of them. */
export class PromptLibraryModel {
  constructor(private readonly db: Database) {}

  list(params: ListParams<{ q?: string }> = {}): ListResult<LibraryPrompt> {
    const query = String(params.filter?.q ?? '').trim();
    // A search of blanks only is trimmed to nothing and sets no condition, so the whole library is
    // listed.
    const condition = query ? or(contains(name, query), contains(description, query)) : undefined;
    return listPage(this.db, listRules, params, condition, (ids) => readLibraryPrompts(this.db, 'id', ids));
  }

  getOne(libraryPromptId: string): LibraryPrompt | null {
    return readLibraryPrompts(this.db, 'id', [libraryPromptId])[0] ?? null;
  }

  /** Returns the writer's copy of a library prompt, and creates it if necessary. Its components are copied too. */
  addToMyPrompts(libraryPromptId: string): Prompt {
    const prompt = this.getOne(libraryPromptId);
    if (!prompt) throw new Error('Prompt not found in library.');
    const componentIds = prompt.dependencies?.map(({ id }) => id) ?? [];
    // Components and prompt are copied in one transaction, so a failure halfway leaves no
    // components behind without the prompt that needs them.
    return this.db.transaction(() => {
      for (const component of readLibraryPrompts(this.db, 'id', componentIds))
        findOrCreateCopy(this.db, component);
      return findOrCreateCopy(this.db, prompt);
    });
  }
}

const promptsBy = (field: 'id' | 'type') =>
  prepared((db, values: Value<string[]>) =>
    db.query.promptLibraryTable.findMany({
      where: isOneOf(promptLibraryTable[field], values),
      with: {
        inputs: { orderBy: asc(promptLibraryInputsTable.position) },
        messages: { orderBy: asc(promptLibraryMessagesTable.position) },
        dependencies: { orderBy: asc(promptLibraryDependenciesTable.position), with: { dependency: true } },
      },
    }),
  );
/**
 * Both queries are built once when the module loads; the database is passed in with each call.
 */
const queries = { id: promptsBy('id'), type: promptsBy('type') };

export function readLibraryPrompts(
  db: Database,
  field: keyof typeof queries,
  values: string[],
): LibraryPrompt[] {
  return readEach(queries[field](db, values), (row) =>
    readRow(LibraryPrompt, 'prompt library', {
      ...row,
      inputs: row.inputs.map((input) => ({
        ...withKey(input),
        promptId: row.id,
        settings: parseJson(input.settings ?? 'null') ?? null,
      })),
      messages: row.messages.map((message) => ({ ...message, promptId: row.id })),
      dependencies: row.dependencies.map(({ dependency }) => dependency),
    }),
  );
}

/** Creates the writer's missing copies of library prompts, and returns their names. */
export function addMissingCopies(db: Database, libraryPromptIds: string[]): string[] {
  const copied = db
    .select({ id: promptsTable.libraryPromptId })
    .from(promptsTable)
    .all()
    .map((prompt) => prompt.id);
  // Ids that already have a copy drop out here, so their names are not in the result. An id
  // without a library row yields no name either.
  const missing = libraryPromptIds.filter((libraryPromptId) => !copied.includes(libraryPromptId));
  const prompts = readLibraryPrompts(db, 'id', missing);
  return prompts.map((prompt) => findOrCreateCopy(db, prompt).name);
}

function findOrCreateCopy(db: Database, prompt: LibraryPrompt): Prompt {
  const findCopy = () => readPrompts(db, 'libraryPromptId', [prompt.id])[0];
  const existing = findCopy();
  if (existing) return existing;
  const { name, description, type, nsfw, autoAdd, version, inputs, messages } = prompt;
  // A component keeps its name because includes can refer to it by name: "Tone" stays "Tone",
  // while a chat prompt "Scene" becomes "Scene... (copy)". A name that already ends with the
  // suffix does not get it twice.
  const keepsName = autoAdd || type === 'component' || name.endsWith(COPY);
  storePrompt(db, {
    name: keepsName ? name : `${name}${COPY}`,
    description,
    type,
    nsfw,
    libraryPromptId: prompt.id,
    libraryPromptVersion: version,
    inputs: withoutIds(inputs),
    messages: withoutIds(messages),
  });
  // Reads the copy back to return it with its stored parts. It must exist, since the row was just
  // stored with this libraryPromptId.
  return findCopy()!;
}
