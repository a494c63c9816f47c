import type { Prompt } from '../records/prompts';
import { TAG } from './names';

/** Begins the ids of the prompts in the library. */
export const LIBRARY_PROMPT_ID_PREFIX = 'prompt_lib_';

/** Matches an include with its component's name, or any other string, whose content must be skipped. */
const INCLUDE_OR_STRING =
  /\binclude(?<!\.\s*include)\s*\(\s*(?:"([^"\r\n]*)"|'([^'\r\n]*)')\s*\)|"[^"]*"?|'[^']*'?/g;

/** The components that a template includes, without duplicates. */
export function extractIncludeReferences(template: string | null | undefined): string[] {
  const names = new Set<string>();
  for (const [, tag] of (template ?? '').matchAll(TAG)) {
    for (const [, quoted, single] of tag!.matchAll(INCLUDE_OR_STRING)) {
      const name = quoted ?? single;
      if (name !== undefined) names.add(name);
    }
  }
  return [...names];
}

/**
 * Finds the component that an include means: the one with this library id, or else with this name. Of several, the first
 * counts.
 */
export function findByReference<Component extends Pick<Prompt, 'name' | 'libraryPromptId'>>(
  components: readonly Component[],
  reference: string,
): Component | undefined {
  const libraryPromptId = LIBRARY_PROMPT_ID_PREFIX + reference;
  return (
    components.find((component) => component.libraryPromptId === libraryPromptId) ??
    components.find(({ name }) => name === reference)
  );
}

/**
 * All components that a prompt includes, directly or through other components, by the name in the include. A missing
 * one is null.
 */
export function findIncluded<Included extends Pick<Prompt, 'messages'>>(
  prompt: Included | null | undefined,
  find: (reference: string) => Included | null | undefined,
): Map<string, Included | null> {
  const includedBy = (part: Included | null | undefined) =>
    (part?.messages ?? []).flatMap(({ content }) => extractIncludeReferences(content));
  const components = new Map<string, Included | null>();
  const names = new Set(includedBy(prompt));
  // Names added inside the loop are visited too: a set is iterated in the order of insertion.
  for (const name of names) {
    const component = find(name) ?? null;
    components.set(name, component);
    for (const included of includedBy(component)) names.add(included);
  }
  return components;
}
