import type { GrammarFinding, WordSuggestion } from '#shared/records/textcheck';
import { buildFindingAnchor } from '#shared/textcheck/anchors';
import { QUOTE_RULE_IDS, UNKNOWN_RULE } from '#shared/textcheck/rules';
import { tokenizeWords } from '#shared/textcheck/words';

const SUGGESTIONS_KEPT = 5;

export const byPlace = (a: GrammarFinding, b: GrammarFinding) =>
  a.start - b.start || a.end - b.end || a.ruleId.localeCompare(b.ruleId);

/** The texts of a list without repeats. An empty text stays: it deletes what was found. */
export function cleanReplacements(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const texts = value
    .filter((item): item is string => typeof item === 'string')
    .filter((text) => text === '' || text.trim() !== '')
    .map((text) => text.trim());
  return [...new Set(texts)];
}

interface Found {
  ruleId: unknown;
  kind: GrammarFinding['kind'];
  start: number;
  end: number;
  explanation: string;
  replacements: unknown;
}

/** A finding with what the text says at its place and around it. */
export function toFinding(text: string, found: Found): GrammarFinding {
  const start = Math.max(0, Math.floor(found.start));
  const end = Math.max(start, Math.floor(found.end));
  const replacements = cleanReplacements(found.replacements);
  return {
    ruleId: ruleIdOf(found.ruleId),
    kind: found.kind,
    start,
    end,
    text: text.slice(start, end),
    ...buildFindingAnchor(text, start, end),
    explanation: found.explanation,
    replacement: replacements[0] ?? '',
    replacements,
  };
}

const ruleIdOf = (value: unknown) => (typeof value === 'string' && value.trim() ? value : UNKNOWN_RULE);

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** Any value as a clean list of findings, as pages get them. */
export function normalizeGrammarFindings(value: unknown): GrammarFinding[] {
  if (!Array.isArray(value)) return [];
  const findings = value
    .filter((item) => item && item.end > item.start)
    .map(
      (item): GrammarFinding => ({
        ruleId: ruleIdOf(item.ruleId),
        kind: item.kind === 'orthography' ? 'orthography' : 'grammar',
        start: Math.max(0, Math.floor(item.start)),
        end: Math.max(0, Math.floor(item.end)),
        text: textOf(item.text),
        prefix: textOf(item.prefix),
        suffix: textOf(item.suffix),
        explanation: textOf(item.explanation),
        replacement: textOf(item.replacement),
        replacements: cleanReplacements(item.replacements),
      }),
    );
  return findings.filter((finding) => !isToldTwice(finding, findings)).sort(byPlace);
}

/** The German quotes say nothing that another rule on the same quotes does not say. */
function isToldTwice(finding: GrammarFinding, all: GrammarFinding[]): boolean {
  return (
    finding.ruleId === 'GERMAN_QUOTES' &&
    all.some(
      (other) =>
        other !== finding &&
        QUOTE_RULE_IDS.includes(other.ruleId) &&
        other.start <= finding.start &&
        other.end >= finding.end,
    )
  );
}

/** Any value as a clean map of misspelt words, filed as the pages look them up. */
export function normalizeWordSuggestions(value: unknown): Record<string, WordSuggestion> {
  const words = new Map<string, WordSuggestion>();
  for (const [key, item] of Object.entries(value ?? {})) {
    if (typeof item !== 'object' || item === null) continue;
    const normalized = typeof item.normalizedWord === 'string' ? item.normalizedWord : key;
    const written = typeof item.word === 'string' ? item.word : normalized;
    const token = tokenizeWords(normalized)[0] ?? tokenizeWords(written)[0];
    const normalizedWord = (token?.normalized ?? normalized).trim().toLowerCase();
    const word = (tokenizeWords(written)[0]?.word ?? token?.word ?? written).trim();
    if (!normalizedWord || !word) continue;
    const earlier = words.get(normalizedWord);
    const suggestions = [...(earlier?.suggestions ?? []), ...cleanReplacements(item.suggestions)].filter(
      Boolean,
    );
    words.set(normalizedWord, {
      word: earlier?.word ?? word,
      normalizedWord,
      suggestions: [...new Set(suggestions)].slice(0, SUGGESTIONS_KEPT),
    });
  }
  return Object.fromEntries(words);
}
