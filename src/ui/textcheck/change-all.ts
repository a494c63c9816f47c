import type { EditorDocument } from '#shared/documents/index';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { documentJson, forgetHistory } from '../editor/editor-value';
import { endParts, writersDocument } from '../editor/pending-text-plugin';
import { announce } from '../kit/window-events';
import { type GrammarItem, grammarItems, isTypographyFinding, suggestionsInPlace } from './items';
import { writeOver } from './mending';
import type { TextChecker } from './text-checker';
import { textsAround } from './walk';

/** Findings that one click mends together, and how the click is called. */
export interface AlikeFindings {
  places: { checker: TextChecker; item: GrammarItem }[];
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

/**
 * The same words with the same remedy, in this scene and all others on the page; else all that breaks the same rule.
 * Nothing for a finding that is alone.
 */
export function findAlike(checker: TextChecker, item: GrammarItem): AlikeFindings | undefined {
  const { ruleId, text } = item.finding;
  const [remedy] = item.suggestions;
  const mendable = textsAround(checker).flatMap((other) =>
    grammarItems(other.editor.state)
      .filter(({ suggestions }) => suggestions.length > 0)
      .map((found) => ({ checker: other, item: found })),
  );
  const sameText = mendable.filter(
    ({ item: other }) => other.text.trim() === text.trim() && other.suggestions[0] === remedy,
  );
  // A quotation has two marks, which look different and belong together.
  if (remedy !== undefined && text.trim() && sameText.length > 1 && !isTypographyFinding(item)) {
    const values = { count: sameText.length, from: text.trim(), to: remedy };
    return { places: sameText, label: 'changeAllFromTo', values };
  }
  const sameRule = mendable.filter(({ item: { finding } }) => finding.ruleId === ruleId);
  if (sameRule.length < 2) return undefined;
  // The one rule serves two styles.
  const isLowStyle = sameRule.some(({ item: { suggestions } }) => suggestions[0] === '„');
  const label = (!isLowStyle && labels[ruleId]) || 'applyAllSimilar';
  return { places: sameRule, label, values: { count: sameRule.length } };
}

/** One undo takes all of it back: the text's own, or the story's where several scenes have changed. */
export function changeAll(
  { editor }: TextChecker,
  places: AlikeFindings['places'],
  settings?: SpellcheckSettings | null,
) {
  const checkers = [...new Set(places.map(({ checker }) => checker))];
  const isOneText = checkers.length === 1;
  const textsBefore = new Map<string, EditorDocument>();
  for (const checker of checkers) {
    const { state } = checker.editor;
    const changes = places
      .filter((place) => place.checker === checker)
      .map(({ item }) => ({ ...item, text: suggestionsInPlace(item, state.doc, settings)[0]! }));
    writeOver(checker.editor, changes);
    if (isOneText) continue;
    endParts(checker.editor);
    textsBefore.set(checker.thing.targetRef!.targetId, documentJson(writersDocument(state)));
    forgetHistory(checker.editor);
  }
  if (!isOneText)
    announce('tamberlyn:scenesChangedTogether', { undoGroupId: crypto.randomUUID(), textsBefore });
  editor.view.focus();
}
