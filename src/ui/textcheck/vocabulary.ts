import type { QueryClient } from '@tanstack/react-query';
import { formsOf } from '#shared/textcheck/words';
import { saveNovelPreferences } from '../kit/records/novel-preferences';
import { textCheckers } from './text-checker';

/** Adds a word to the vocabulary of a novel. Its marks disappear from every text on the page at once. */
export async function learnWord(client: QueryClient, novelId: string, text: string) {
  const word = text.trim();
  const forms = formsOf(word);
  const ofNovel = [...textCheckers].filter(({ context }) => context.novelId === novelId);
  for (const checker of ofNovel) checker.forget({ words: forms });
  try {
    await saveNovelPreferences(client, novelId, { spellcheckSettings: { learntWords: [word] } });
  } catch (error) {
    for (const { checkSoon } of ofNovel) checkSoon();
    throw error;
  } finally {
    for (const checker of ofNovel) checker.endLearning(forms);
  }
}
