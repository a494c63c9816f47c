import { asc, eq, inArray, or } from 'drizzle-orm';
import { parseJson } from '#shared/documents/nesting-limit';
import type { ListParams, ListResult } from '#shared/records/common';
import { LibraryPrompt, type Prompt } from '#shared/records/prompts';
import { contains, type ListRules, listPage, type RowQuery, readRow } from '../records/listing';
import type { Connection, Database } from '../storage/database';
import {
  promptLibraryDependenciesTable,
  promptLibraryInputsTable,
  promptLibraryMessagesTable,
  promptLibraryTable,
  promptsTable,
} from '../storage/schema';
import { readPrompts, storePrompt, withKey, withoutIds } from './stored-prompts';

const { id, name, description } = promptLibraryTable;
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
    const wanted = String(params.filter?.q ?? '').trim();
    const found = wanted ? or(contains(name, wanted), contains(description, wanted)) : undefined;
    return listPage(this.db, listRules, params, found, (page) => readLibraryPrompts(this.db, page));
  }

  getOne(libraryPromptId: string): LibraryPrompt | null {
    return readLibraryPrompts(this.db, { where: eq(id, libraryPromptId) })[0] ?? null;
  }

  /** Returns the writer's copy of a library prompt, and creates it if necessary. Its components are copied too. */
  addToMyPrompts(libraryPromptId: string): Prompt {
    const prompt = this.getOne(libraryPromptId);
    if (!prompt) throw new Error('Prompt not found in library.');
    return this.db.transaction((tx) => {
      const components = (prompt.dependencies ?? []).map((dependency) => this.getOne(dependency.id));
      for (const component of components) if (component) findOrCreateCopy(tx, component);
      return findOrCreateCopy(tx, prompt);
    });
  }
}

export function readLibraryPrompts(connection: Connection, query: RowQuery): LibraryPrompt[] {
  return connection.query.promptLibraryTable
    .findMany({
      ...query,
      with: {
        inputs: { orderBy: asc(promptLibraryInputsTable.position) },
        messages: { orderBy: asc(promptLibraryMessagesTable.position) },
        dependencies: {
          orderBy: asc(promptLibraryDependenciesTable.position),
          with: { dependency: true },
        },
      },
    })
    .sync()
    .map((row) =>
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
export function addMissingCopies(connection: Connection, libraryPromptIds: string[]): string[] {
  const copied = connection
    .select({ id: promptsTable.libraryPromptId })
    .from(promptsTable)
    .all()
    .map((prompt) => prompt.id);
  const missing = libraryPromptIds.filter((libraryPromptId) => !copied.includes(libraryPromptId));
  const prompts = readLibraryPrompts(connection, { where: inArray(id, missing) });
  return prompts.map((prompt) => findOrCreateCopy(connection, prompt).name);
}

function findOrCreateCopy(connection: Connection, prompt: LibraryPrompt): Prompt {
  const copy = () =>
    readPrompts(connection, { where: eq(promptsTable.libraryPromptId, prompt.id), limit: 1 })[0];
  const existing = copy();
  if (existing) return existing;
  const { name, description, type, nsfw, autoAdd, version, inputs, messages } = prompt;
  const keepsName = autoAdd || type === 'component' || name.endsWith(COPY);
  storePrompt(connection, {
    name: keepsName ? name : `${name}${COPY}`,
    description,
    type,
    nsfw,
    libraryPromptId: prompt.id,
    libraryPromptVersion: version,
    inputs: withoutIds(inputs),
    messages: withoutIds(messages),
  });
  return copy()!;
}
