/*
 * Walks through arbitrary nested values, such as editor documents, and collects or replaces the
 * prompt ids of the beats inside them. Both walks rely on beatPrompt to recognise a beat by its
 * type and its string prompt, and they go on into a beat's own contents. The values must not
 * contain cycles, because visited objects are not remembered.
 */
import { LIBRARY_PROMPT_ID_PREFIX } from '#shared/prompts/includes';

/** Collects the library prompts that beats anywhere in a value refer to. */
export function collectBeatPromptRefs(value: unknown, promptIds: Set<string>): void {
  const prompt = beatPrompt(value);
  if (prompt?.startsWith(LIBRARY_PROMPT_ID_PREFIX)) promptIds.add(prompt);
  if (typeof value !== 'object' || value === null) return;
  for (const inner of Object.values(value)) collectBeatPromptRefs(inner, promptIds);
}

/** Copies a value and replaces the prompts of its beats according to the map. */
export function rewriteBeatPromptRefs<Value>(value: Value, prompts: ReadonlyMap<string, string>): Value {
  // The walk below assigns to the beats it finds, so it works on a clone and leaves the caller's
  // value unchanged.
  const copy = structuredClone(value);
  rewriteInPlace(copy, prompts);
  return copy;
}

function rewriteInPlace(value: unknown, prompts: ReadonlyMap<string, string>): void {
  if (typeof value !== 'object' || value === null) return;
  const replacement = prompts.get(beatPrompt(value) ?? '');
  // A replacement is not looked up again in the same visit: with a → b and b → c in the map, a
  // becomes b.
  if (replacement !== undefined) (value as Beat).attrs.prompt = replacement;
  for (const inner of Object.values(value)) rewriteInPlace(inner, prompts);
}

interface Beat {
  type: 'beat';
  attrs: { prompt: string };
}

function beatPrompt(value: unknown): string | undefined {
  // The optional access below covers null, whose typeof is also 'object'.
  const beat = value as Partial<Beat> | null;
  if (typeof value !== 'object' || beat?.type !== 'beat') return undefined;
  return typeof beat.attrs?.prompt === 'string' ? beat.attrs.prompt : undefined;
}
