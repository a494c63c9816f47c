import { eq } from 'drizzle-orm';
import { extractIncludeReferences } from '#shared/prompts/includes';
import { Prompt } from '#shared/records/prompts';
import type { Connection } from '../storage/database';
import { promptLibraryTable, promptsTable } from '../storage/schema';
import { LIBRARY_PROMPT_ID_PREFIX } from '../storage/seed';
import { readLibraryPrompts } from './prompt-library';
import { readPrompts } from './stored-prompts';

/** The components of the writer and of the library. */
class Components {
  private readonly own: Prompt[];
  private readonly library: Prompt[];

  constructor(connection: Connection) {
    this.own = readPrompts(connection, { where: eq(promptsTable.type, 'component') });
    this.library = readLibraryPrompts(connection, { where: eq(promptLibraryTable.type, 'component') }).map(
      (prompt) =>
        Prompt.parse({ ...prompt, libraryPromptId: prompt.id, libraryPromptVersion: prompt.version }),
    );
  }

  /**
   * An include names a component by its id in the library, or by its name. The writer's own come first, so that a copy
   * takes the place of the library's component everywhere.
   */
  find(reference: string): Prompt | null {
    const libraryPromptId = LIBRARY_PROMPT_ID_PREFIX + reference;
    for (const components of [this.own, this.library]) {
      const found =
        components.find((component) => component.libraryPromptId === libraryPromptId) ??
        components.find(({ name }) => name === reference);
      if (found) return found;
    }
    return null;
  }
}

export function findComponent(connection: Connection, reference: string): Prompt | null {
  return new Components(connection).find(reference);
}

/** The text that takes the place of an include. Null when there is no component, or nothing in it. */
export function componentTemplate(component: Prompt | null): string | null {
  if (!component?.messages?.length) return null;
  return component.messages
    .map(({ content }) => content)
    .filter((content) => content !== '')
    .join('\n\n');
}

/** The components that a prompt includes, directly or through others, by the names it gives them; null for a missing one. */
export function findComponents(connection: Connection, prompt: Prompt | null): Map<string, Prompt | null> {
  const known = new Components(connection);
  const components = new Map<string, Prompt | null>();
  const names = new Set(includedBy(prompt));
  // The set grows while it is walked: what is new comes after what is there.
  for (const name of names) {
    const component = known.find(name);
    components.set(name, component);
    for (const included of includedBy(component)) names.add(included);
  }
  return components;
}

export function missingOf(components: ReadonlyMap<string, Prompt | null>): string[] {
  return [...components].filter(([, component]) => !component).map(([name]) => name);
}

function includedBy(prompt: Prompt | null): string[] {
  return (prompt?.messages ?? []).flatMap(({ content }) => extractIncludeReferences(content));
}
