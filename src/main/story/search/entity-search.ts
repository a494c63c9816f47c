/*
 * Finds documents in two stages: a full-text query proposes candidates, then the matcher reads
 * each candidate's own text and decides whether it counts and how well. The records behind the
 * candidates are loaded in bulk before the loop, so a candidate whose record is no longer found is
 * dropped. What remains is grouped into lore, note and chat hits, each list sorted on its own. The
 * same collapsed query must feed both stages, or they would judge different words.
 */
import { plainCharacters } from '#shared/apostrophes';
import {
  type ChatSearchHit,
  type EntitySearchMode,
  EntitySearchRequest,
  type EntitySearchResult,
  type EntitySearchScope,
  type LoreSearchHit,
  type NoteSearchHit,
} from '#shared/records/search';
import { collapseWhitespace } from '#shared/text-occurrences';
import type { Database } from '../../storage/database';
import { type Candidate, HitList, type HitSubject, scoreDocument } from './hits';
import { analyzeSearchMatch, hasChangingEnd } from './matching';

/** The weight of a match by its place in the record. */
const ENTITY_SEARCH_SCOPE_WEIGHTS: Record<EntitySearchScope, number> = {
  'lore.name': 60,
  'lore.alias': 45,
  'lore.tag': 35,
  'lore.description': 25,
  'lore.custom_text_detail': 20,
  'note.title': 60,
  'note.content': 25,
  'chat.title': 55,
  'chat.message': 25,
};
/**
 * Derived from the weights, so a scope becomes searchable as soon as it has a weight. The cast is
 * needed because Object.keys returns plain strings.
 */
const SCOPES = Object.keys(ENTITY_SEARCH_SCOPE_WEIGHTS) as EntitySearchScope[];
/**
 * Maps the requested entity types to the beginnings of their scopes: "notes" selects note.title
 * and note.content.
 */
const SCOPE_PREFIXES = { lore: 'lore.', notes: 'note.', chats: 'chat.' } as const;

/**
 * A null activeBranchId is allowed; placeInChat then falls back to the oldest branch.
 */
interface Conversation {
  id: string;
  title: string;
  updatedAt: string;
  activeBranchId: string | null;
  /** Sorted by date, oldest first. */
  branches: Branch[];
}

interface Branch {
  id: string;
  conversationId: string;
  /** The date of the newest message. */
  updatedAt: string | null;
}

/** Searches the notes and chats of a novel, and the lore entries of the novel and its series. */
export class EntitySearchService {
  constructor(private readonly db: Database) {}

  search(request: EntitySearchRequest): EntitySearchResult {
    // An invalid request throws here, before the database is read. The names taken out steer the
    // lookup and the sorting, while the rest goes to the matcher.
    const { novelId, entityTypes, sort, chatBranchScope, ...options } = EntitySearchRequest.parse(request);
    const query = collapseWhitespace(options.query);
    const scopes = SCOPES.filter((scope) =>
      entityTypes.some((type) => scope.startsWith(SCOPE_PREFIXES[type])),
    );
    // A query of signs alone would leave buildFtsMatchQuery without a word to join, so it ends
    // here with empty lists.
    if (query.length < 2 || !isIndexed(query) || !scopes.length) return { lore: [], notes: [], chats: [] };

    const candidates = this.fetchCandidates(novelId, scopes, buildFtsMatchQuery(query, options.mode));
    const loreEntries = this.fetchTitled('lore_entries', entityIds(candidates, 'lore.'));
    const notes = this.fetchTitled('notes', entityIds(candidates, 'note.'));
    const conversations = this.fetchConversations(candidates);

    const loreHits = new HitList<LoreSearchHit>();
    const noteHits = new HitList<NoteSearchHit>();
    const chatHits = new HitList<ChatSearchHit>();
    for (const candidate of candidates) {
      // The collapsed query comes last in order to replace the raw one. Each document is judged
      // alone: in the all_words mode, one word in a note's title and the other in its content do
      // not make a match.
      const match = analyzeSearchMatch(candidate.text, { ...options, query });
      if (!match.occurrenceCount) continue;
      const { scope, entityId, bm25 } = candidate;
      // For example, a phrase match (4) in lore.name (60) with a rank of -2.5 scores 4,000,000 +
      // 600,000 + 250 = 4,600,250.
      const score = scoreDocument(match.matchBucket, ENTITY_SEARCH_SCOPE_WEIGHTS[scope], bm25);
      const entry = loreEntries.get(entityId);
      const note = notes.get(entityId);
      // Chat hits are grouped by the branch chosen here, so one conversation can yield several
      // hits when all branches are searched.
      const chat = placeInChat(candidate, conversations.get(candidate.conversationId ?? ''), chatBranchScope);
      if (entry) loreHits.add(entityId, { entityType: 'lore', ...entry }, candidate, match, score);
      else if (note) noteHits.add(entityId, { entityType: 'note', ...note }, candidate, match, score);
      else if (chat) chatHits.add(chat.branchId, chat, candidate, match, score);
    }
    return { lore: loreHits.sorted(sort), notes: noteHits.sorted(sort), chats: chatHits.sorted(sort) };
  }

  /**
   * Series lore is found through the entry's own id, since its document need not carry this
   * novel's id. A novel without a series adds nothing, because NULL equals nothing in SQL. The
   * values must follow the order of the placeholders, which is why novelId is passed twice. The
   * scopes travel as one JSON string, so the statement stays the same for any number of them.
   */
  private fetchCandidates(novelId: string, scopes: EntitySearchScope[], matchQuery: string): Candidate[] {
    return this.rows<Candidate>(
      `SELECT document.scope, document.entity_id AS entityId, document.conversation_id AS conversationId,
              document.branch_id AS branchId, document.text, bm25(entity_search_documents_fts) AS bm25
         FROM entity_search_documents_fts
         JOIN entity_search_documents AS document ON document.id = entity_search_documents_fts.rowid
        WHERE entity_search_documents_fts MATCH ?
          AND (document.novel_id = ? OR document.entity_id IN (
                SELECT entry.id FROM lore_entries AS entry JOIN novels ON novels.series_id = entry.series_id
                 WHERE novels.id = ?))
          AND document.scope IN (SELECT value FROM json_each(?))
        ORDER BY bm25, document.id`,
      matchQuery,
      novelId,
      novelId,
      JSON.stringify(scopes),
    );
  }

  /** Leaves out deleted records, whose documents may still exist. */
  private fetchTitled(table: 'notes' | 'lore_entries', ids: string[]) {
    // The table name goes into the SQL text and must stay one of the two literals of its type; the
    // ids are bound as a value.
    const rows = this.rows<{ entityId: string; title: string; updatedAt: string }>(
      `SELECT id AS entityId, coalesce(name, '') AS title, updated_at AS updatedAt
         FROM ${table} WHERE state = 'active' AND id IN (SELECT value FROM json_each(?))`,
      JSON.stringify(ids),
    );
    return new Map(rows.map((row) => [row.entityId, row]));
  }

  private fetchConversations(candidates: Candidate[]): Map<string, Conversation> {
    // Lore and note candidates add a null here. It does no harm, since IN never matches a row
    // through NULL.
    const ids = JSON.stringify([...new Set(candidates.map(({ conversationId }) => conversationId))]);
    const conversations = this.rows<Omit<Conversation, 'branches'>>(
      `SELECT id, title, updated_at AS updatedAt, active_branch_id AS activeBranchId
         FROM chat_conversations WHERE id IN (SELECT value FROM json_each(?))`,
      ids,
    );
    // The LEFT JOIN keeps branches without messages, with a null date. The order by creation gives
    // the branches their numbers in the hit labels.
    const branches = this.rows<Branch>(
      `SELECT branch.id, branch.conversation_id AS conversationId, max(message.updated_at) AS updatedAt
         FROM chat_branches AS branch
         LEFT JOIN chat_messages AS message ON message.branch_id = branch.id
        WHERE branch.conversation_id IN (SELECT value FROM json_each(?))
        GROUP BY branch.id
        ORDER BY branch.created_at, branch.id`,
      ids,
    );
    return new Map(
      conversations.map((conversation) => {
        const ownBranches = branches.filter(({ conversationId }) => conversationId === conversation.id);
        return [conversation.id, { ...conversation, branches: ownBranches }];
      }),
    );
  }

  /**
   * The Row type is only the caller's promise: the column aliases in the SQL have to match its
   * fields, as nothing checks them.
   */
  private rows<Row>(query: string, ...values: string[]): Row[] {
    return this.db.$client.prepare<string[], Row>(query).all(...values);
  }
}

/** The index contains no signs. In a search for "Tom & Jerry", the sign would exclude every text. */
const isIndexed = (word: string) => /[\p{L}\p{N}]/u.test(word);

/**
 * Puts the words in quotes, so that none of them acts as full-text syntax. NUL is removed, since it would end the
 * query.
 */
function buildFtsMatchQuery(query: string, mode: EntitySearchMode): string {
  // A quote inside the text is doubled, so that say "hi" becomes "say ""hi""" and stays one
  // string.
  const literal = (text: string) => `"${text.replaceAll('"', '""').replaceAll('\0', ' ')}"`;
  // The index treats the Ukrainian apostrophe as a letter, but other apostrophes as the end of a word.
  const quote = (text: string) => {
    const plain = plainCharacters(text);
    // Outside the quotes, the star turns the last word into a prefix: "Марко"* also finds
    // "Маркові", while "на" gets no star.
    const end = hasChangingEnd(plain) ? '*' : '';
    // The parentheses hold both spellings together, since AND binds more tightly than OR in a
    // full-text query.
    return `(${literal(plain)}${end} OR ${literal(plain.replaceAll("'", 'ʼ'))}${end})`;
  };
  // Within one pair of quotes, the words must stand next to each other in the given order.
  if (mode === 'exact_phrase') return quote(query);
  return query
    .split(' ')
    .filter(isIndexed)
    .map(quote)
    .join(mode === 'all_words' ? ' AND ' : ' OR ');
}

/**
 * A record can match in several documents, such as its name and its description, but its id is
 * needed only once.
 */
function entityIds(candidates: Candidate[], prefix: string): string[] {
  const ids = candidates.filter(({ scope }) => scope.startsWith(prefix)).map(({ entityId }) => entityId);
  return [...new Set(ids)];
}

/** The branch to which a match in a chat belongs, or null if the search excludes it. */
function placeInChat(
  { scope, branchId }: Candidate,
  conversation: Conversation | undefined,
  branchScope: EntitySearchRequest['chatBranchScope'],
): HitSubject<ChatSearchHit> | null {
  if (!conversation) return null;
  const { branches, activeBranchId, title } = conversation;
  const isMessage = scope === 'chat.message';
  // Only a message in a search of all branches is placed on its own branch. A title belongs to the
  // whole conversation and is shown on the active branch.
  const matchedBranch =
    isMessage && branchScope === 'all' ? branches.find(({ id }) => id === branchId) : undefined;
  const branch = matchedBranch ?? branches.find(({ id }) => id === activeBranchId) ?? branches[0];
  // With the scope "current", a message from another branch is dropped, while a title match stays.
  // A conversation without branches gives no hit.
  if (!branch || (isMessage && branchScope === 'current' && branchId !== branch.id)) return null;
  // The number is the branch's place by age: the second oldest of three is "Branch 2 of 3". A
  // branch without messages takes the date of its conversation.
  return {
    entityType: 'chat',
    conversationId: conversation.id,
    branchId: branch.id,
    branchLabel: `Branch ${branches.indexOf(branch) + 1} of ${branches.length}`,
    title,
    updatedAt: branch.updatedAt ?? conversation.updatedAt,
  };
}
