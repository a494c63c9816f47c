import type { Node } from '@tiptap/pm/model';
import type { EditorState } from '@tiptap/pm/state';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { type DecoratedGrammarFinding, grammarFindingsIn } from '../editor/grammar-marks';
import { smartenText } from '../editor/smart-punctuation';
import { misspeltIn, type SpellcheckFinding } from '../editor/spelling-marks';
import type { DocumentRange } from '../editor/transactions';

interface Item extends DocumentRange {
  /** The marked text. */
  text: string;
  /** The suggestions of the check. An empty one removes the text. */
  suggestions: string[];
}
export type SpellingItem = Item & { type: 'spelling' };
export type GrammarItem = Item & { type: 'grammar_orthography'; finding: DecoratedGrammarFinding };

/** One finding of the writing checks, in the form for its card. */
export type WritingCheckItem = SpellingItem | GrammarItem;

/** The limit for suggestions. The most similar ones come first. */
const offeredSpellings = 5;

function spellingCheckItem({ from, to, word, entry }: SpellcheckFinding): SpellingItem {
  const suggestions = unique(entry.suggestions.map((suggestion) => inCaseOf(word, suggestion, entry.word)));
  return { type: 'spelling', from, to, text: word, suggestions: suggestions.slice(0, offeredSpellings) };
}

const grammarCheckItem = (finding: DecoratedGrammarFinding): GrammarItem => ({
  type: 'grammar_orthography',
  from: finding.from,
  to: finding.to,
  text: finding.text,
  suggestions: uniqueSuggestions(finding),
  finding,
});

export const grammarItems = (state: EditorState): GrammarItem[] =>
  grammarFindingsIn(state).map(grammarCheckItem);

/** Everything that is marked in an editor, in the order of the text. */
export const writingCheckItems = (state: EditorState): WritingCheckItem[] =>
  [...misspeltIn(state).map(spellingCheckItem), ...grammarItems(state)].sort(compareWritingCheckItems);

/** The shortest finding around a place, such as a word instead of the long sentence around it. */
export const itemAt = (state: EditorState, from: number, to: number): WritingCheckItem | undefined =>
  writingCheckItems(state)
    .filter((item) => item.from <= from && item.to >= to)
    .toSorted((one, other) => one.to - one.from - (other.to - other.from))[0];

export type ItemPosition = DocumentRange & { type?: WritingCheckItem['type'] };

/** Orders findings as their words stand in the text. Of two for the same words, the spelling comes first. */
export const compareWritingCheckItems = (one: ItemPosition, other: ItemPosition) =>
  one.from - other.from ||
  one.to - other.to ||
  Number(other.type === 'spelling') - Number(one.type === 'spelling');

const ruleOf = (item: WritingCheckItem) => (item.type === 'spelling' ? null : item.finding.ruleId);

export const isSameItem = (one: WritingCheckItem, other: WritingCheckItem): boolean =>
  compareWritingCheckItems(one, other) === 0 && one.text === other.text && ruleOf(one) === ruleOf(other);

/** The same finding in a range to which its words may have moved. */
export const findAgain = (state: EditorState, item: WritingCheckItem, { from, to }: DocumentRange) =>
  writingCheckItems(state).find((other) => isSameItem(other, { ...item, from, to }));

const unique = (texts: string[]) => [...new Set(texts)];

/** The replacements of a finding, without its own text. */
function uniqueSuggestions({ text, replacement, replacements }: DecoratedGrammarFinding): string[] {
  const isOther = (suggestion: string) =>
    suggestion === '' || (suggestion.trim() !== '' && suggestion.trim() !== text.trim());
  // A finding that another version has stored may have only `replacement`.
  const offered = replacements.length || !replacement ? replacements : [replacement];
  return unique(offered.filter(isOther));
}

const isUpperCase = (text: string) => text !== text.toLowerCase() && text === text.toUpperCase();
const startsWithCapital = (text: string) => isUpperCase(text.charAt(0));

/** Gives a suggestion the capitals of the marked word. The check may have read the word at the start of a sentence. */
function inCaseOf(word: string, suggestion: string, checkedWord: string): string {
  const [first, rest] = [suggestion.charAt(0), suggestion.slice(1)];
  if (word.length > 1 && isUpperCase(word)) return suggestion.toUpperCase();
  if (startsWithCapital(word)) return first.toUpperCase() + rest;
  return startsWithCapital(checkedWord) ? first.toLowerCase() + rest : suggestion;
}

/** The suggestions in the punctuation of the novel, for their place in the sentence. */
export function suggestionsInPlace(
  { from, to, suggestions }: WritingCheckItem,
  doc: Node,
  settings: SpellcheckSettings | null | undefined,
): string[] {
  const around = { before: textBefore(doc, from), after: textAfter(doc, to)[0] };
  const smarten = (suggestion: string) =>
    smartenText(withUsualApostrophes(suggestion, doc), settings, around);
  return unique(suggestions.map(smarten));
}

const apostrophesInWords = /(?<=\p{L})['’ʼ](?=\p{L})/gu;
const usualApostrophes = new WeakMap<Node, string | undefined>();

/** Uses the most frequent apostrophe of the text, for novels whose settings do not choose one. */
function withUsualApostrophes(suggestion: string, doc: Node): string {
  if (suggestion.search(apostrophesInWords) < 0) return suggestion;
  if (!usualApostrophes.has(doc)) usualApostrophes.set(doc, findUsualApostrophe(doc));
  return suggestion.replace(apostrophesInWords, (own) => usualApostrophes.get(doc) ?? own);
}

function findUsualApostrophe(doc: Node): string | undefined {
  const found = doc.textBetween(0, doc.content.size, '\n', '\n').match(apostrophesInWords) ?? [];
  const count = (mark: string) => found.filter((other) => other === mark).length;
  return unique(found).sort((one, other) => count(other) - count(one))[0];
}

/** The text before a position in the same block. A hard break is a line feed. */
export function textBefore(doc: Node, position: number): string {
  const { parent, parentOffset } = doc.resolve(position);
  return parent.textBetween(0, parentOffset, undefined, '\n');
}

export function textAfter(doc: Node, position: number): string {
  const { parent, parentOffset } = doc.resolve(position);
  return parent.textBetween(parentOffset, parent.content.size, undefined, '\n');
}

const quotationRules = [
  'EN_QUOTES',
  'EN_UNPAIRED_QUOTES',
  'TAMBER_ANGULAR_QUOTES',
  'TAMBER_STRAIGHT_QUOTES',
  'TAMBER_TYPOGRAPHIC_QUOTES',
];

export const isTypographyFinding = (item: WritingCheckItem): boolean =>
  item.type !== 'spelling' && quotationRules.includes(item.finding.ruleId);
