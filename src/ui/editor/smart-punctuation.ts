import type {
  ApostrophePolicy,
  AutocorrectContext,
  DashPunctuationPolicy,
  QuoteStyle,
  SpellcheckSettings,
} from '#shared/records/textcheck';

export interface TypographyConfig {
  quoteStyle: QuoteStyle;
  apostrophePolicy: ApostrophePolicy;
  dashPunctuationPolicy: DashPunctuationPolicy;
  applyQuotes: boolean;
  applyApostrophes: boolean;
  applyDashes: boolean;
}

export interface TypographySwitches {
  quotes?: boolean;
  apostrophes?: boolean;
  dashes?: boolean;
}

type Policies = Pick<TypographyConfig, 'quoteStyle' | 'apostrophePolicy' | 'dashPunctuationPolicy'>;

type Pair = readonly [opening: string, closing: string];

const quotePairs: Record<QuoteStyle, Pair> = {
  typographic: ['“', '”'],
  angular: ['«', '»'],
  german: ['„', '“'],
  straight: ['"', '"'],
};

/** Inside guillemets another quotation has marks of its own. */
const innerQuotes: Partial<Record<QuoteStyle, Pair>> = { angular: ['„', '“'] };

const apostrophes: Partial<Record<ApostrophePolicy, string>> = { typographic: '’', typewriter: "'" };

const isDoubleQuote = (character: string) => /^["“”„‟«»]$/.test(character);
const isApostrophe = (character: string) => /^['’‘‛ʼ]$/.test(character);
const isLetterOrDigit = (character: string | undefined) => !!character && /^[\p{L}\p{N}]/u.test(character);

/** The mark that opens or closes a quotation behind this text. */
function quoteAfter(text: string, style: QuoteStyle, opens: boolean): string {
  const line = text.slice(text.lastIndexOf('\n') + 1);
  const isOpen = ([opening, closing]: Pair) => line.lastIndexOf(opening) > line.lastIndexOf(closing);
  const outer = quotePairs[style] ?? quotePairs.typographic;
  const inner = innerQuotes[style];
  const [opening, closing] = inner && isOpen(opens ? outer : inner) ? inner : outer;
  return opens ? opening : closing;
}

const policiesOf = ({
  quoteStyle,
  apostrophePolicy,
  dashPunctuationPolicy,
}: SpellcheckSettings): Policies => ({
  quoteStyle,
  apostrophePolicy,
  dashPunctuationPolicy,
});

export function buildTypographyConfig(
  settings: SpellcheckSettings,
  context: AutocorrectContext,
): TypographyConfig {
  const { autocorrect, dashAutocorrect, apostrophePolicy, dashPunctuationPolicy } = settings;
  return {
    ...policiesOf(settings),
    applyQuotes: !!autocorrect?.quotes?.[context],
    applyApostrophes: !!autocorrect?.apostrophes?.[context] && apostrophePolicy in apostrophes,
    applyDashes:
      dashPunctuationPolicy === 'editorial' && context !== 'typedInput' && !!dashAutocorrect?.[context],
  };
}

/** For text that is always smartened: the settings say how, not whether. */
export const typographyConfigWithOverrides = (
  settings: SpellcheckSettings,
  { quotes = true, apostrophes: withApostrophes = true, dashes = false }: TypographySwitches = {},
): TypographyConfig => ({
  ...policiesOf(settings),
  applyQuotes: quotes,
  applyApostrophes: withApostrophes && settings.apostrophePolicy in apostrophes,
  applyDashes: dashes,
});

/** Whether a double quote between these characters opens a quotation. */
export function isOpeningQuoteContext(previous: string | undefined, next: string | undefined): boolean {
  if (!previous || /^[\s([{</\\]$/.test(previous)) return true;
  return !isLetterOrDigit(previous) && isLetterOrDigit(next);
}

export interface Surroundings {
  before?: string;
  after?: string;
}

/** `around` is what stands before and after the text, for a piece of a longer one. */
export function applySmartPunctuation(
  text: string,
  config: TypographyConfig,
  around: Surroundings = {},
): string {
  const { applyQuotes, applyApostrophes, applyDashes, quoteStyle, apostrophePolicy } = config;
  if (!text || !(applyQuotes || applyApostrophes || applyDashes)) return text;
  const apostrophe = applyApostrophes ? apostrophes[apostrophePolicy] : undefined;
  let result = '';
  for (let at = 0; at < text.length; at++) {
    const unit = text[at]!;
    const next = text[at + 1] ?? around.after;
    if (applyQuotes && isDoubleQuote(unit)) {
      const opens = isOpeningQuoteContext(result.at(-1) ?? around.before, next);
      result += quoteAfter(result, quoteStyle, opens);
    } else if (
      apostrophe &&
      isApostrophe(unit) &&
      isLetterOrDigit(text[at - 1] ?? around.before) &&
      isLetterOrDigit(next)
    ) {
      result += apostrophe;
    } else {
      result += unit;
    }
  }
  return applyDashes ? result.replaceAll('--', '—') : result;
}

/** A suggestion or a line of dialogue in the novel's own punctuation. */
export const smartenText = (
  text: string,
  settings: SpellcheckSettings | null | undefined,
  switches?: TypographySwitches,
  around?: Surroundings,
): string =>
  settings ? applySmartPunctuation(text, typographyConfigWithOverrides(settings, switches), around) : text;

export interface TypedCharacter {
  typedText: string;
  previousCharacter?: string;
  previousPreviousCharacter?: string;
  nextCharacter?: string;
  /** What stands before it in its paragraph; a quotation mark depends on all of it. */
  textBefore?: string;
  config: TypographyConfig;
}

/**
 * What to insert in place of the typed character, or null to let it through. A result of two characters replaces
 * the straight apostrophe before the caret as well.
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
    return quoteAfter(textBefore, quoteStyle, isOpeningQuoteContext(previousCharacter, nextCharacter));
  }
  const apostrophe = applyApostrophes ? apostrophes[apostrophePolicy] : undefined;
  if (!apostrophe) return null;
  if (typedText === "'") return isLetterOrDigit(previousCharacter) ? apostrophe : null;
  const completesContraction =
    previousCharacter === "'" && isLetterOrDigit(previousPreviousCharacter) && isLetterOrDigit(typedText);
  return completesContraction ? apostrophe + typedText : null;
}
