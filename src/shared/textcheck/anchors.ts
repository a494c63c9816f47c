import type { IgnoredGrammarOccurrence } from '../records/ignored-grammar';
import type { GrammarFinding } from '../records/textcheck';
import { cutAt } from '../text-occurrences';

/** So much text on either side tells one finding from another of the same words. */
const FINDING_ANCHOR_LENGTH = 30;

export type FindingAnchor = Pick<GrammarFinding, 'prefix' | 'suffix'>;

/** The text around a span. It survives edits elsewhere, and the span's offsets do not. */
export function buildFindingAnchor(text: string, start: number, end: number): FindingAnchor {
  const from = Math.max(0, Math.floor(start));
  const to = Math.max(from, Math.floor(end));
  return {
    prefix: onOneLine(text.slice(cutAt(text, Math.max(0, from - FINDING_ANCHOR_LENGTH)), from)),
    suffix: onOneLine(text.slice(to, cutAt(text, to + FINDING_ANCHOR_LENGTH))),
  };
}

const onOneLine = (text: string) => text.replace(/\s+/g, ' ').trim();

export function hasFindingAnchor(value: unknown): value is FindingAnchor {
  const { prefix, suffix } = (value ?? {}) as Partial<FindingAnchor>;
  return typeof prefix === 'string' && typeof suffix === 'string';
}

export function matchesIgnoredOccurrence(
  finding: Pick<GrammarFinding, 'ruleId' | 'text' | 'prefix' | 'suffix'>,
  occurrence: Pick<IgnoredGrammarOccurrence, 'ruleId' | 'matchedText' | 'prefix' | 'suffix'>,
): boolean {
  return (
    finding.ruleId === occurrence.ruleId &&
    finding.text === occurrence.matchedText &&
    finding.prefix === occurrence.prefix &&
    finding.suffix === occurrence.suffix
  );
}
