import type { SpellcheckSettings } from '#shared/records/textcheck';
import {
  defaultSpellcheckLocales,
  offeredSpellcheckLocales,
  SPELLCHECK_LOCALES,
  type SpellcheckLocaleOption,
} from '#shared/textcheck/locales';
import { normalizeSpellcheckSettings } from '#shared/textcheck/settings';

/** Finds a locale, including those that are no longer offered but may be stored. */
export function findSpellcheckLocaleOption(id: string): SpellcheckLocaleOption | undefined {
  return SPELLCHECK_LOCALES.find((option) => option.id === id);
}

/** The check settings of a novel. Missing or invalid values are replaced by the default ones. */
export function resolveNovelSpellcheckSettings(stored: unknown): SpellcheckSettings {
  return normalizeSpellcheckSettings(stored, {
    defaultLocales: defaultSpellcheckLocales,
    allowedLocales: offeredSpellcheckLocales.map(({ id }) => id),
  });
}

/** The check settings that a link can point to. The last one belongs to no single rule. */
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

function spellcheckRuleAnchorFor(ruleId: string | null | undefined): SpellcheckRuleAnchor | undefined {
  return anchors.get((ruleId ?? '').trim().toUpperCase());
}

export function hasSpellcheckSettingsAnchor(ruleId: string | null | undefined): boolean {
  return spellcheckRuleAnchorFor(ruleId) !== undefined;
}

/** The address of the setting for a rule. */
export function spellcheckSettingsPath(novelId: string, ruleId?: string | null): string {
  const anchor = spellcheckRuleAnchorFor(ruleId);
  return `/novels/${novelId}/settings/spellcheck${anchor ? `?focusRule=${anchor}` : ''}`;
}
