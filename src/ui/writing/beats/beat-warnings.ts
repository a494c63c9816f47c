/*
 * Checks the instruction of a beat and the choices around it, and returns the warnings that apply,
 * in a fixed order.
 */
import { countWhitespaceWords } from '#shared/documents/index';
import { isEntryKeptFromAi } from '#shared/kept-from-ai';
import { findMentions } from '#shared/lore-mentions';
import type { LoreEntryOutline } from '#shared/records/lore';
import type { PromptInput } from '#shared/records/prompts';
import { matcherOf } from '../../editor/lore-highlight';
import { contentItemsOf, type PromptInputValues } from '../../prompts/choices/input-values';

type BeatWarning = 'empty' | 'short' | 'noPointOfView' | 'noLore';

interface Instructions {
  text: string;
  hasPointOfView: boolean;
  loreEntries: readonly LoreEntryOutline[];
  inputs: PromptInput[];
  values: PromptInputValues;
}

const fewWords = 5;

/** The reasons why a model might not write what the writer has in mind. */
export function warningsOf({
  text,
  hasPointOfView,
  loreEntries,
  inputs,
  values,
}: Instructions): BeatWarning[] {
  const wordCount = countWhitespaceWords(text);
  // An id that is not among `loreEntries` counts as not sent, just like an entry that is kept from
  // the AI.
  const isSent = (id: string) => loreEntries.some((entry) => entry.id === id && !isEntryKeptFromAi(entry));
  const addsLore = inputs
    .filter(({ type }) => type === 'content_selection')
    .some(({ id }) => contentItemsOf(values[id]).some(({ type, id }) => type === 'lore_entry' && isSent(id)));
  // This is a function so that the text is not searched when an input already adds a lore entry.
  const namesLore = () =>
    findMentions(text, matcherOf(loreEntries)).some(({ loreEntryId }) => isSent(loreEntryId));
  // 'empty' and 'short' exclude each other; the other two are independent. "She runs away" has 3
  // words and gives 'short', while 5 words give neither. An empty text without point of view or
  // lore gives 'empty', 'noPointOfView', 'noLore'.
  return [
    ...(wordCount === 0 ? ['empty' as const] : []),
    ...(wordCount > 0 && wordCount < fewWords ? ['short' as const] : []),
    ...(hasPointOfView ? [] : ['noPointOfView' as const]),
    ...(addsLore || namesLore() ? [] : ['noLore' as const]),
  ];
}
