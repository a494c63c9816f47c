import type {
  ApostrophePolicy,
  AutocorrectContext,
  QuoteStyle,
  SpellcheckSettings,
} from '#shared/records/textcheck';

export interface TypographyConfig extends Pick<SpellcheckSettings, 'quoteStyle' | 'apostrophePolicy'> {
  applyQuotes: boolean;
  applyApostrophes: boolean;
  applyDashes: boolean;
}

type Pair = readonly [opening: string, closing: string];

const quotePairs: Record<QuoteStyle, Pair> = {
  typographic: ['“', '”'],
  angular: ['«', '»'],
  german: ['„', '“'],
  straight: ['"', '"'],
};

/** The marks for a quotation inside another one, where they differ. */
const innerQuotes: Partial<Record<QuoteStyle, Pair>> = { angular: ['„', '“'] };

const apostrophes: Partial<Record<ApostrophePolicy, string>> = { typographic: '’', typewriter: "'" };

const isDoubleQuote = (character: string) => /^["“”„‟«»]$/.test(character);
const isApostrophe = (character: string) => /^['’‘‛ʼ]$/.test(character);
const isLetterOrDigit = (character: string | undefined) => !!character && /^[\p{L}\p{N}]/u.test(character);

/** Whether a quotation with these marks is open at the end of a text. */
function isOpenIn(text: string, [opening, closing]: Pair): boolean {
  const line = text.slice(text.lastIndexOf('\n') + 1);
  return line.lastIndexOf(opening) > line.lastIndexOf(closing);
}

/** The mark that opens or closes a quotation after this text. */
function quoteAfter(text: string, style: QuoteStyle, opens: boolean): string {
  const outer = quotePairs[style];
  const inner = innerQuotes[style];
  const [opening, closing] = inner && isOpenIn(text, opens ? outer : inner) ? inner : outer;
  return opens ? opening : closing;
}

export function buildTypographyConfig(
  settings: SpellcheckSettings,
  context: AutocorrectContext,
): TypographyConfig {
  const { autocorrect, dashAutocorrect, quoteStyle, apostrophePolicy, dashPunctuationPolicy } = settings;
  return {
    quoteStyle,
    apostrophePolicy,
    applyQuotes: autocorrect.quotes[context],
    applyApostrophes: autocorrect.apostrophes[context] && apostrophePolicy in apostrophes,
    applyDashes:
      dashPunctuationPolicy === 'editorial' && context !== 'typedInput' && dashAutocorrect[context],
  };
}

/** The settings for text that is always corrected: the novel's style counts, its on/off switches do not. */
const typographyConfigWithOverrides = ({
  quoteStyle,
  apostrophePolicy,
}: SpellcheckSettings): TypographyConfig => ({
  quoteStyle,
  apostrophePolicy,
  applyQuotes: true,
  applyApostrophes: apostrophePolicy in apostrophes,
  applyDashes: false,
});

/** Whether a double quote between these characters opens a quotation. */
function isOpeningQuoteContext(previous: string | undefined, next: string | undefined): boolean {
  if (!previous || /^[\s([{</\\]$/.test(previous)) return true;
  return !isLetterOrDigit(previous) && isLetterOrDigit(next);
}

interface Surroundings {
  /** The text before in the same paragraph, since a quotation may be open there. */
  before?: string;
  /** The next character. */
  after?: string;
}

/** Corrects the punctuation of a text. `around` has the text next to it when it is part of a paragraph. */
export function applySmartPunctuation(
  text: string,
  config: TypographyConfig,
  { before = '', after }: Surroundings = {},
): string {
  const { applyQuotes, applyApostrophes, applyDashes, quoteStyle, apostrophePolicy } = config;
  if (!text || !(applyQuotes || applyApostrophes || applyDashes)) return text;
  const apostrophe = applyApostrophes ? apostrophes[apostrophePolicy] : undefined;
  const paragraph = before + text;
  let result = '';
  for (let at = 0; at < paragraph.length; at++) {
    const unit = paragraph[at]!;
    const next = paragraph[at + 1] ?? after;
    if (applyQuotes && isDoubleQuote(unit)) {
      const opens = isOpeningQuoteContext(result.at(-1), next);
      result += quoteAfter(result, quoteStyle, opens);
    } else if (
      apostrophe &&
      isApostrophe(unit) &&
      isLetterOrDigit(paragraph[at - 1]) &&
      isLetterOrDigit(next)
    ) {
      result += apostrophe;
    } else {
      result += unit;
    }
  }
  const corrected = result.slice(before.length);
  return applyDashes ? corrected.replaceAll('--', '—') : corrected;
}

/** Adapts a suggestion or a line of dialogue to the punctuation of the novel. */
export const smartenText = (
  text: string,
  settings: SpellcheckSettings | null | undefined,
  around?: Surroundings,
): string => (settings ? applySmartPunctuation(text, typographyConfigWithOverrides(settings), around) : text);

interface TypedCharacter {
  typedText: string;
  previousCharacter?: string;
  previousPreviousCharacter?: string;
  nextCharacter?: string;
  /** The text before the character in its paragraph. The kind of quotation mark depends on all of it. */
  textBefore?: string;
  config: TypographyConfig;
}

/**
 * The replacement for a typed character; null leaves it as it is. A result of two characters also replaces the straight
 * apostrophe before the caret.
 */
export function smartPunctuationForTypedChar({
  typedText,
  previousCharacter,
  previousPreviousCharacter,
  nextCharacter,
  textBefore = '',
  config: { applyQuotes, applyApostrophes, quoteStyle, apostrophePolicy },
}: TypedCharacter): string | null {
  if (typedText.length !== 1) return null;
  if (typedText === '"' && applyQuotes) {
    if (quoteStyle === 'straight') return null;
    // After a dash, a speech may break off or go on.
    const goesOn = /[—–]$/.test(textBefore) && !isOpenIn(textBefore, quotePairs[quoteStyle]);
    const opens = goesOn || isOpeningQuoteContext(previousCharacter, nextCharacter);
    return quoteAfter(textBefore, quoteStyle, opens);
  }
  const apostrophe = applyApostrophes ? apostrophes[apostrophePolicy] : undefined;
  if (!apostrophe) return null;
  if (typedText === "'") return isLetterOrDigit(previousCharacter) ? apostrophe : null;
  // A straight apostrophe is still there if it was pasted or typed before the setting was switched on.
  const completesContraction =
    previousCharacter === "'" && isLetterOrDigit(previousPreviousCharacter) && isLetterOrDigit(typedText);
  return completesContraction ? apostrophe + typedText : null;
}
