import { extractIncludeReferences } from '#shared/prompts/includes';
import { Prompt } from '#shared/records/prompts';
import type { Database } from '../storage/database';
import { LIBRARY_PROMPT_ID_PREFIX } from '../storage/seed';
import { readLibraryPrompts } from './prompt-library';
import { readPrompts } from './stored-prompts';

/** Finds prompt components, the writer's own and those of the library. */
class Components {
  private readonly ownPrompts: Prompt[];
  private readonly library: Prompt[];

  constructor(db: Database) {
    this.ownPrompts = readPrompts(db, 'type', ['component']);
    this.library = readLibraryPrompts(db, 'type', ['component']).map((prompt) =>
      Prompt.parse({ ...prompt, libraryPromptId: prompt.id, libraryPromptVersion: prompt.version }),
    );
  }

  /**
   * Finds a component by its library id or its name. The writer's own come first, so that an edited copy replaces the
   * library's component in every prompt. Of several with one name the oldest is meant, whose inputs the pages show.
   */
  find(reference: string): Prompt | null {
    const libraryPromptId = LIBRARY_PROMPT_ID_PREFIX + reference;
    for (const components of [this.ownPrompts, this.library]) {
      const found =
        components.find((component) => component.libraryPromptId === libraryPromptId) ??
        components.find(({ name }) => name === reference);
      if (found) return found;
    }
    return null;
  }
}

export function findComponent(db: Database, reference: string): Prompt | null {
  return new Components(db).find(reference);
}

/** The text that replaces an include; null when the component is missing or has no messages. */
export function componentTemplate(component: Prompt | null): string | null {
  if (!component?.messages?.length) return null;
  return component.messages
    .map(({ content }) => content)
    .filter((content) => content !== '')
    .join('\n\n');
}

/**
 * All components that a prompt includes, directly or through other components, by the name in the include. A missing
 * one is null.
 */
export function findComponents(db: Database, prompt: Prompt | null): Map<string, Prompt | null> {
  const all = new Components(db);
  const components = new Map<string, Prompt | null>();
  const names = new Set(includedBy(prompt));
  // Names added inside the loop are visited too: a set is iterated in the order of insertion.
  for (const name of names) {
    const component = all.find(name);
    components.set(name, component);
    for (const included of includedBy(component)) names.add(included);
  }
  return components;
}

export function missingNames(components: ReadonlyMap<string, Prompt | null>): string[] {
  return [...components].filter(([, component]) => !component).map(([name]) => name);
}

function includedBy(prompt: Prompt | null): string[] {
  return (prompt?.messages ?? []).flatMap(({ content }) => extractIncludeReferences(content));
}
