import type { SpellcheckSettings } from '#shared/records/textcheck';
import {
  defaultSpellcheckLocales,
  offeredSpellcheckLocales,
  SPELLCHECK_LOCALES,
  type SpellcheckLocaleOption,
} from '#shared/textcheck/locales';
import { normalizeSpellcheckSettings } from '#shared/textcheck/settings';

/** Also finds locales that are not offered: a language may have been stored under one. */
export function findSpellcheckLocaleOption(id: string): SpellcheckLocaleOption | undefined {
  return SPELLCHECK_LOCALES.find((option) => option.id === id);
}

/** The check settings of a novel, complete whatever is stored. */
export function resolveNovelSpellcheckSettings(stored: unknown): SpellcheckSettings {
  return normalizeSpellcheckSettings(stored, {
    defaultLocales: defaultSpellcheckLocales,
    allowedLocales: offeredSpellcheckLocales.map(({ id }) => id),
  });
}

export const defaultNovelSpellcheckSettings = () => resolveNovelSpellcheckSettings(null);

/** The places of the check settings that another screen can lead to. The last belongs to no rule. */
export type SpellcheckRuleAnchor =
  | 'too-long-sentence'
  | 'english-word-repeat-beginning'
  | 'comma-before-and'
  | 'plain-english-replace'
  | 'english-ngrams';

const anchors = new Map<string, SpellcheckRuleAnchor>([
  ['TOO_LONG_SENTENCE', 'too-long-sentence'],
  ['ENGLISH_WORD_REPEAT_BEGINNING_RULE', 'english-word-repeat-beginning'],
  ['COMMA_BEFORE_AND', 'comma-before-and'],
  ['EN_PLAIN_ENGLISH_REPLACE', 'plain-english-replace'],
]);

export function spellcheckRuleAnchorFor(ruleId: string | null | undefined): SpellcheckRuleAnchor | undefined {
  return anchors.get((ruleId ?? '').trim().toUpperCase());
}

export function hasSpellcheckSettingsAnchor(ruleId: string | null | undefined): boolean {
  return spellcheckRuleAnchorFor(ruleId) !== undefined;
}

/** Where the writer changes the setting of a rule. */
export function spellcheckSettingsPath(novelId: string, ruleId?: string | null): string {
  const anchor = spellcheckRuleAnchorFor(ruleId);
  return `/novels/${novelId}/settings/spellcheck${anchor ? `?focusRule=${anchor}` : ''}`;
}
