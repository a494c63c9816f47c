import { findByReference, findIncluded } from '#shared/prompts/includes';
import { Prompt } from '#shared/records/prompts';
import type { Database } from '../storage/database';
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

  /** The writer's own come first, so that an edited copy replaces the library's component in every prompt. */
  find = (reference: string): Prompt | null =>
    findByReference(this.ownPrompts, reference) ?? findByReference(this.library, reference) ?? null;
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

/** The components that a prompt includes, by the name in the include. A missing one is null. */
export const findComponents = (db: Database, prompt: Prompt | null): Map<string, Prompt | null> =>
  findIncluded(prompt, new Components(db).find);

export function missingNames(components: ReadonlyMap<string, Prompt | null>): string[] {
  return [...components].filter(([, component]) => !component).map(([name]) => name);
}
