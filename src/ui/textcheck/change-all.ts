import type { SpellcheckSettings } from '#shared/records/textcheck';
import { type GrammarItem, isTypographyFinding, suggestionsInPlace, writingCheckItems } from './items';
import { changeText } from './mending';
import type { TextChecker } from './text-checker';

/** Findings that one click mends together, and how the click is called. */
export interface AlikeFindings {
  items: GrammarItem[];
  label: string;
  /** What the label tells. */
  values: { count: number; from?: string; to?: string };
}

const labels: Record<string, string> = {
  EN_QUOTES: 'changeAllQuotesToSmartQuotes',
  TAMBER_TYPOGRAPHIC_QUOTES: 'changeAllQuotesToSmartQuotes',
  TAMBER_STRAIGHT_QUOTES: 'changeAllQuotesToStraightQuotes',
  TAMBER_ANGULAR_QUOTES: 'changeAllQuotesToAngularQuotes',
  TYPOGRAPHICAL_APOSTROPHE: 'changeAllToTypographicApostrophes',
  TYPEWRITER_APOSTROPHE: 'changeAllToTypewriterApostrophes',
};

/** The same words with the same remedy; else all that breaks the same rule. Nothing for a finding that is alone. */
export function findAlike({ editor }: TextChecker, item: GrammarItem): AlikeFindings | undefined {
  const { ruleId, text } = item.finding;
  const [remedy] = item.suggestions;
  const mendable = writingCheckItems(editor.state)
    .filter((other): other is GrammarItem => other.type !== 'spelling')
    .filter(({ suggestions }) => suggestions.length > 0);
  const sameText = mendable.filter(
    (other) => other.text.trim() === text.trim() && other.suggestions[0] === remedy,
  );
  // A quotation has two marks, which look different and belong together.
  if (remedy !== undefined && text.trim() && sameText.length > 1 && !isTypographyFinding(item)) {
    const values = { count: sameText.length, from: text.trim(), to: remedy };
    return { items: sameText, label: 'changeAllFromTo', values };
  }
  const sameRule = mendable.filter(({ finding }) => finding.ruleId === ruleId);
  if (sameRule.length < 2) return undefined;
  // The one rule serves two styles.
  const isLowStyle = sameRule.some(({ suggestions }) => suggestions[0] === '„');
  const label = (!isLowStyle && labels[ruleId]) || 'applyAllSimilar';
  return { items: sameRule, label, values: { count: sameRule.length } };
}

/** One undo takes all of it back. */
export function changeAll(
  { editor }: TextChecker,
  items: readonly GrammarItem[],
  settings?: SpellcheckSettings | null,
) {
  const { doc } = editor.state;
  changeText(
    editor,
    items.map((item) => ({ ...item, text: suggestionsInPlace(item, doc, settings)[0]! })),
  );
}
