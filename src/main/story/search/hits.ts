import type {
  EntitySearchHit,
  EntitySearchRequest,
  EntitySearchScope,
  SearchSnippet,
} from '#shared/records/search';
import { buildSearchSnippets, type SearchMatchAnalysis } from './matching';

const SNIPPETS = 3;

/** The fields of a hit that describe its record. */
export type HitSubject<Hit extends EntitySearchHit> = Omit<Hit, 'occurrenceCount' | 'snippets' | 'score'>;

/** A document found by the full-text table. Its text then decides whether it matches. */
export interface Candidate {
  scope: EntitySearchScope;
  entityId: string;
  conversationId: string | null;
  branchId: string | null;
  text: string;
  /** The full-text rank. Lower is better. */
  bm25: number;
}

/** A record with all matches in its documents. */
interface MatchedRecord<Hit extends EntitySearchHit> {
  subject: HitSubject<Hit>;
  occurrenceCount: number;
  documentScore: number;
  scopes: Set<EntitySearchScope>;
  snippets: (SearchSnippet & { documentScore: number })[];
}

/** Combines the matching documents of each record into one hit. */
export class HitList<Hit extends EntitySearchHit> {
  private readonly records = new Map<string, MatchedRecord<Hit>>();

  add(
    id: string,
    subject: HitSubject<Hit>,
    { scope, text }: Candidate,
    match: SearchMatchAnalysis,
    score: number,
  ) {
    const record = this.records.get(id) ?? {
      subject,
      occurrenceCount: 0,
      documentScore: score,
      scopes: new Set(),
      snippets: [],
    };
    this.records.set(id, record);
    record.occurrenceCount += match.occurrenceCount;
    record.documentScore = Math.max(record.documentScore, score);
    record.scopes.add(scope);
    for (const excerpt of buildSearchSnippets(text, match.matches, { maxSnippets: SNIPPETS })) {
      record.snippets.push({ scope, ...excerpt, documentScore: score });
    }
  }

  sorted(sort: EntitySearchRequest['sort']): Hit[] {
    const hits = [...this.records.values()].map(
      (record) =>
        ({
          ...record.subject,
          occurrenceCount: record.occurrenceCount,
          snippets: pickSnippets(record),
          score: finalizeScore(record),
        }) as unknown as Hit,
    );
    return hits.sort(
      (one, other) => (sort === 'relevancy' && other.score - one.score) || newestFirst(one, other),
    );
  }
}

/** Scores a document by the kind of match first, then by its place and then by the full-text rank. */
export function scoreDocument(matchBucket: number, scopeWeight: number, bm25: number): number {
  return Math.round(matchBucket * 1_000_000 + scopeWeight * 10_000 - bm25 * 100);
}

/** Ranks a record by its best document, and a little higher for matches in several places. */
function finalizeScore({ documentScore, scopes, occurrenceCount }: MatchedRecord<EntitySearchHit>): number {
  return documentScore + 500 * (scopes.size - 1) + 10 * Math.min(occurrenceCount, 20);
}

function pickSnippets({ snippets }: MatchedRecord<EntitySearchHit>): SearchSnippet[] {
  return snippets
    .sort((one, other) => other.documentScore - one.documentScore || one.text.localeCompare(other.text))
    .slice(0, SNIPPETS)
    .map(({ scope, text, highlightRanges }) => ({ scope, text, highlightRanges }));
}

function newestFirst(one: EntitySearchHit, other: EntitySearchHit): number {
  return Date.parse(other.updatedAt) - Date.parse(one.updatedAt) || idOf(one).localeCompare(idOf(other));
}

function idOf(hit: EntitySearchHit): string {
  return hit.entityType === 'chat' ? hit.conversationId : hit.entityId;
}
