import type { Editor } from '@tiptap/core';
import type { EditorDocument } from '#shared/documents/index';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { forgetHistory, textBeforeLastStep } from '../editor/editor-value';
import { endRewritingInParts } from '../editor/pending-text-plugin';
import { announce } from '../kit/window-events';
import { textsToStepThrough } from './finding-navigation';
import { replaceFindings } from './replace-findings';
import type { TextChecker } from './text-checker';
import {
  type GrammarItem,
  grammarItems,
  isTypographyFinding,
  suggestionsInPlace,
} from './writing-check-items';

/** Similar findings that one click changes together, and the text of that button. */
interface AlikeFindings {
  places: { checker: TextChecker; item: GrammarItem }[];
  label: string;
  /** The values in the label. */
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
 * Finds the same words with the same suggestion, in this scene and all others on the page, or else all findings of the
 * same rule. Returns undefined if the finding is the only one.
 */
export function findAlike(checker: TextChecker, item: GrammarItem): AlikeFindings | undefined {
  const { ruleId, text } = item.finding;
  const [suggestion] = item.suggestions;
  const replaceable = textsToStepThrough(checker).flatMap((other) =>
    grammarItems(other.editor.state)
      .filter(({ suggestions }) => suggestions.length > 0)
      .map((found) => ({ checker: other, item: found })),
  );
  const sameText = replaceable.filter(
    ({ item: other }) => other.text.trim() === text.trim() && other.suggestions[0] === suggestion,
  );
  // Quotation marks are excluded: the opening and the closing one differ, but must change together.
  if (suggestion !== undefined && text.trim() && sameText.length > 1 && !isTypographyFinding(item)) {
    const values = { count: sameText.length, from: text.trim(), to: suggestion };
    return { places: sameText, label: 'changeAllFromTo', values };
  }
  const sameRule = replaceable.filter(({ item: { finding } }) => finding.ruleId === ruleId);
  if (sameRule.length < 2) return undefined;
  // One rule is used for two styles of quotation marks.
  const isLowStyle = sameRule.some(({ item: { suggestions } }) => suggestions[0] === '„');
  const label = (!isLowStyle && labels[ruleId]) || 'applyAllSimilar';
  return { places: sameRule, label, values: { count: sameRule.length } };
}

/** Changes all findings as one undo step: of the editor if one text changes, or of the story if several scenes do. */
export function changeAll(places: AlikeFindings['places'], settings?: SpellcheckSettings | null) {
  const checkers = [...new Set(places.map(({ checker }) => checker))];
  const isOneText = checkers.length === 1;
  const textsBefore = new Map<Editor, EditorDocument>();
  for (const checker of checkers) {
    const { state } = checker.editor;
    const changes = places
      .filter((place) => place.checker === checker)
      .map(({ item }) => ({ ...item, text: suggestionsInPlace(item, state.doc, settings)[0]! }));
    replaceFindings(checker.editor, changes);
    if (isOneText) continue;
    endRewritingInParts(checker.editor);
    textsBefore.set(checker.editor, textBeforeLastStep(checker.editor));
    // The story undoes all scenes together. An editor that still knew the change could undo it in one of them alone.
    forgetHistory(checker.editor);
  }
  if (!isOneText)
    announce('tamberlyn:textsChangedTogether', { undoGroupId: crypto.randomUUID(), textsBefore });
}
