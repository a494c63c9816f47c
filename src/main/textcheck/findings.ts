import type { GrammarFinding, WordSuggestion } from '#shared/records/textcheck';
import { buildFindingAnchor } from '#shared/textcheck/anchors';
import { QUOTE_RULE_IDS, UNKNOWN_RULE } from '#shared/textcheck/rules';
import { tokenizeWords } from '#shared/textcheck/words';

const MAX_SUGGESTIONS = 5;

export const byPosition = (a: GrammarFinding, b: GrammarFinding) =>
  a.start - b.start || a.end - b.end || a.ruleId.localeCompare(b.ruleId);

/** Trims the texts and removes duplicates. An empty replacement stays, because it deletes the marked text. */
export function cleanReplacements(value: unknown): string[] {
  if (!Array.isArray(value)) return [];
  const texts = value
    .filter((item): item is string => typeof item === 'string')
    .filter((text) => text === '' || text.trim() !== '')
    .map((text) => text.trim());
  return [...new Set(texts)];
}

type FoundMistake = Pick<
  GrammarFinding,
  'ruleId' | 'kind' | 'start' | 'end' | 'explanation' | 'replacements'
>;

/** Creates a finding with the marked text and the words around it. */
export function toFinding(text: string, mistake: FoundMistake): GrammarFinding {
  const { start, end } = mistake;
  const replacements = cleanReplacements(mistake.replacements);
  return {
    ...mistake,
    text: text.slice(start, end),
    ...buildFindingAnchor(text, start, end),
    replacement: replacements[0] ?? '',
    replacements,
  };
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** Returns the valid findings among those of a check. Stored ones may come from another version of the program. */
export function normalizeGrammarFindings(value: unknown): GrammarFinding[] {
  if (!Array.isArray(value)) return [];
  const findings = value
    .filter((item) => item && item.end > item.start)
    .map(
      (item): GrammarFinding => ({
        ruleId: textOf(item.ruleId).trim() ? item.ruleId : UNKNOWN_RULE,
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
  return findings.filter((finding) => !isDuplicateQuoteFinding(finding, findings)).sort(byPosition);
}

/** Whether another rule has marked the same quotes. The finding about German quotes is not needed then. */
function isDuplicateQuoteFinding(finding: GrammarFinding, all: GrammarFinding[]): boolean {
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

/**
 * Returns the valid entries among the misspelt words of a check, by the normalized words that pages look up. Stored ones
 * may come from another version of the program.
 */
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
      suggestions: [...new Set(suggestions)].slice(0, MAX_SUGGESTIONS),
    });
  }
  return Object.fromEntries(words);
}
