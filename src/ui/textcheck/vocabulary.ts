import type { QueryClient } from '@tanstack/react-query';
import { formsOf } from '#shared/textcheck/words';
import { saveNovelPreferences } from '../kit/records/novel-preferences';
import { resolveNovelSpellcheckSettings } from './spellcheck-settings';
import { textCheckers } from './text-checker';

/** Adds a word to the vocabulary of a novel. Its marks disappear from every text on the page at once. */
export async function learnWord(client: QueryClient, novelId: string, text: string) {
  const word = text.trim();
  const isWord = (other: string) => other.toLowerCase() === word.toLowerCase();
  const forms = formsOf(word);
  const ofNovel = [...textCheckers].filter(({ context }) => context.novelId === novelId);
  for (const checker of ofNovel) checker.forget({ words: forms });
  try {
    await saveNovelPreferences(client, novelId, (current) => {
      const settings = resolveNovelSpellcheckSettings(current?.spellcheckSettings);
      if (settings.customWords.some(isWord)) return {};
      return { spellcheckSettings: { ...settings, customWords: [...settings.customWords, word] } };
    });
  } catch (error) {
    for (const checker of ofNovel) checker.unlearn(forms);
    throw error;
  }
}
