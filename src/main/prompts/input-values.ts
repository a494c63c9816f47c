/*
 * Resolves the given values in a fixed order for each input: deleted options are dropped, an empty
 * value takes the default, and option ids become labels. Values whose id belongs to no input pass
 * through unchanged.
 */
import { withoutDeletedOptions } from '#shared/prompts/deleted-options';
import type { PromptInput } from '#shared/records/prompts';

interface InputSettings {
  defaultValue?: unknown;
  allowDropdown?: boolean;
  options?: { id?: unknown; label?: unknown }[];
}

/** The values of a prompt's inputs, by input id. An empty input takes its default, and a chosen option its label. */
export function resolveInputValues(
  inputs: readonly PromptInput[],
  givenValues: Readonly<Record<string, unknown>>,
): Map<string, unknown> {
  const values = new Map(Object.entries(givenValues));
  for (const { id, type, settings } of inputs) {
    const { defaultValue, allowDropdown, options: all } = (settings ?? {}) as InputSettings;
    // With the menu off, the list is empty, so `o1` finds no label and remains plain text.
    const options = allowDropdown === true && Array.isArray(all) ? all : [];
    if (values.has(id)) values.set(id, withoutDeletedOptions(values.get(id), options));
    // This runs after the clean-up, so a value emptied there still gets the default. `false` and 0
    // are not empty and stay.
    if (isEmpty(values.get(id)) && !isEmpty(defaultValue)) values.set(id, defaultValue);
    if (type !== 'custom_content') continue;
    const labelOf = (chosen: unknown) => options.find((option) => option?.id === chosen)?.label ?? chosen;
    const value = values.get(id);
    if (!isEmpty(value)) values.set(id, Array.isArray(value) ? value.map(labelOf) : labelOf(value));
  }
  return values;
}

function isEmpty(value: unknown): boolean {
  if (typeof value === 'string') return !value.trim();
  return value === undefined || value === null || (Array.isArray(value) && value.length === 0);
}
