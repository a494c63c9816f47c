import { useTranslate } from 'react-admin';
import type { Language } from '#shared/records/languages';

import { useWholeList } from '../kit/records/whole-list';
import { findSpellcheckLocaleOption } from '../textcheck/spellcheck-settings';

type Translate = ReturnType<typeof useTranslate>;

/** In the writer's own order, which every choice of a language follows. */
export const languageOrder = { sort: { field: 'position', order: 'ASC' } } as const;

/** A language that the program knows is named as the interface names it. */
export function localizeLanguageChoice<Choice extends Pick<Language, 'id' | 'name'>>(
  language: Choice,
  translate: Translate,
): Choice {
  const known = findSpellcheckLocaleOption(language.id);
  return known ? { ...language, name: translate(known.labelKey) } : language;
}

/** The languages in which a novel can be written; that of the novel too, when it was deleted since. */
export function useLanguageChoices(ofNovel?: string) {
  const translate = useTranslate();
  const { data: languages = [], isPending } = useWholeList('languages', languageOrder);
  const choices: Pick<Language, 'id' | 'name'>[] = languages.map((language) =>
    localizeLanguageChoice(language, translate),
  );
  if (ofNovel && !languages.some(({ id }) => id === ofNovel)) choices.unshift({ id: ofNovel, name: ofNovel });
  return { choices, isPending };
}
