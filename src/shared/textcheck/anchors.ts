import type { IgnoredGrammarOccurrence } from '../records/ignored-grammar';
import type { GrammarFinding } from '../records/textcheck';
import { cutAt } from '../text-occurrences';

/** The length of the text on each side that identifies a finding. */
const FINDING_ANCHOR_LENGTH = 30;

type FindingAnchor = Pick<GrammarFinding, 'prefix' | 'suffix'>;

/** The text around a range. Unlike offsets, it stays the same when the text changes elsewhere. */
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

type Anchored = Pick<GrammarFinding, 'ruleId' | 'text' | 'prefix' | 'suffix'>;
type Ignored = Pick<IgnoredGrammarOccurrence, 'ruleId' | 'matchedText' | 'prefix' | 'suffix'>;

/** Finds an ignored finding in a new check. The text on one side of it may have changed. */
export function findIgnored<Finding extends Anchored>(
  findings: readonly Finding[],
  { ruleId, matchedText, prefix, suffix }: Ignored,
): Finding[] {
  const sameText = findings.filter((finding) => finding.ruleId === ruleId && finding.text === matchedText);
  const sameContext = sameText.filter((finding) => finding.prefix === prefix && finding.suffix === suffix);
  if (sameContext.length) return sameContext;
  // An empty side does not identify a place, so it cannot match alone.
  const nearest = sameText.find(
    (finding) => (prefix && finding.prefix === prefix) || (suffix && finding.suffix === suffix),
  );
  return nearest ? [nearest] : [];
}

export function withoutIgnored<Finding extends Anchored>(
  findings: readonly Finding[],
  occurrences: readonly Ignored[],
): Finding[] {
  const ignored = new Set(occurrences.flatMap((occurrence) => findIgnored(findings, occurrence)));
  return findings.filter((finding) => !ignored.has(finding));
}
