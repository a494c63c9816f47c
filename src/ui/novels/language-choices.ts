import type { Language } from '#shared/records/languages';
import { useTexts } from '../i18n/use-texts';
import { useWholeList } from '../kit/records/whole-list';
import { findSpellcheckLocaleOption } from '../textcheck/spellcheck-settings';

type Translate = ReturnType<typeof useTexts>;

/** The order of languages in all lists, which the writer can change. */
export const languageOrder = { sort: { field: 'position', order: 'ASC' } } as const;

/** Translates the name of a language that the program has added, unless the writer has renamed it. */
export function localizeLanguageChoice<Choice extends Pick<Language, 'id' | 'name'>>(
  language: Choice,
  translate: Translate,
): Choice {
  const localeOption = findSpellcheckLocaleOption(language.id);
  return localeOption?.name === language.name
    ? { ...language, name: translate(localeOption.labelKey) }
    : language;
}

/** The languages that a novel can have. The current one of the novel is included even if it was deleted. */
export function useLanguageChoices(ofNovel?: string) {
  const translate = useTexts();
  const { data: languages = [], isPending } = useWholeList('languages', languageOrder);
  const choices: Pick<Language, 'id' | 'name'>[] = languages.map((language) =>
    localizeLanguageChoice(language, translate),
  );
  if (ofNovel && !languages.some(({ id }) => id === ofNovel)) choices.unshift({ id: ofNovel, name: ofNovel });
  return { choices, isPending };
}
