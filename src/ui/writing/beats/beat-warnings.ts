import { countWords } from '#shared/documents/index';
import type { NamedEntry } from '#shared/lore-mentions';
import type { PromptInput } from '#shared/records/prompts';
import { matcherOf } from '../../editor/lore-highlight';
import { contentItemsOf, type PromptInputValues } from '../../prompts/choices/input-values';

export type BeatWarning = 'empty' | 'short' | 'noPointOfView' | 'noLore';

interface Instructions {
  text: string;
  hasPointOfView: boolean;
  loreEntries: readonly NamedEntry[];
  inputs: PromptInput[];
  values: PromptInputValues;
}

const fewWords = 5;

/** What keeps a model from writing what the writer has in mind. */
export function warningsOf({
  text,
  hasPointOfView,
  loreEntries,
  inputs,
  values,
}: Instructions): BeatWarning[] {
  const words = countWords(text, 'en');
  const addsLore = inputs
    .filter(({ type }) => type === 'content_selection')
    .some(({ id }) => contentItemsOf(values[id]).some(({ type }) => type === 'lore_entry'));
  const namesLore = () => {
    const { regex } = matcherOf(loreEntries);
    return regex !== null && text.search(regex) >= 0;
  };
  return [
    ...(words === 0 ? ['empty' as const] : []),
    ...(words > 0 && words < fewWords ? ['short' as const] : []),
    ...(hasPointOfView ? [] : ['noPointOfView' as const]),
    ...(addsLore || namesLore() ? [] : ['noLore' as const]),
  ];
}
