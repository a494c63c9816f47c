import { z } from 'zod';

// The state of the indexes

/** The state of one index, as it is stored. */
export type SearchIndexMetaStatus = 'running' | 'complete' | 'failed';

export interface SearchIndexProgress {
  totalNovels: number;
  processedNovels: number;
  totalScenes: number;
  processedScenes: number;
  currentNovelTitle?: string | null;
}

/** The state of the search index, which may be rebuilt at the start. */
export interface SearchIndexStatus {
  phase: 'booting' | 'reindexing' | 'failed' | 'ready';
  /** The progress of a rebuild. */
  progress: SearchIndexProgress | null;
  error: string | null;
  updatedAt: string;
}

// Find in the manuscript

export const NovelSearchScope = z.enum(['manuscript', 'summary', 'beat', 'subtitle']);
export type NovelSearchScope = z.infer<typeof NovelSearchScope>;

export const NovelSearchRequest = z.object({
  novelId: z.string().min(1),
  query: z.string(),
  caseSensitive: z.boolean().default(false),
  wholeWord: z.boolean().default(false),
  /** The scopes to search, by default all but summaries. */
  scopes: z.array(NovelSearchScope).optional(),
});
export type NovelSearchRequest = z.input<typeof NovelSearchRequest>;

export interface NovelSearchResult {
  totalMatches: number;
  /** Every text with a match, in the order of the story. */
  documents: { sceneId: string; scope: NovelSearchScope; matchCount: number }[];
}

// Search in the lore, the notes and the chats

export type EntitySearchDocumentKind = 'note' | 'lore_entry' | 'chat_conversation' | 'chat_message';

export type EntitySearchScope =
  | 'note.title'
  | 'note.content'
  | 'lore.name'
  | 'lore.alias'
  | 'lore.tag'
  | 'lore.description'
  | 'lore.custom_text_detail'
  | 'chat.title'
  | 'chat.message';

export const EntitySearchMode = z.enum(['exact_phrase', 'all_words', 'any_word']);
export type EntitySearchMode = z.infer<typeof EntitySearchMode>;

export const EntitySearchRequest = z.object({
  novelId: z.string().min(1),
  query: z.string(),
  mode: EntitySearchMode,
  caseSensitive: z.boolean(),
  sort: z.enum(['relevancy', 'updated_at']),
  entityTypes: z.array(z.enum(['lore', 'notes', 'chats'])),
  /** Searches only the active branch of each conversation, or all branches. */
  chatBranchScope: z.enum(['current', 'all']),
});
export type EntitySearchRequest = z.infer<typeof EntitySearchRequest>;

/** A range of UTF-16 offsets, the end exclusive. */
export interface TextRange {
  from: number;
  to: number;
}

export interface SearchExcerpt {
  text: string;
  highlightRanges: TextRange[];
}

export interface SearchSnippet extends SearchExcerpt {
  scope: EntitySearchScope;
}

interface Hit {
  title: string;
  updatedAt: string;
  occurrenceCount: number;
  /** The three best excerpts. */
  snippets: SearchSnippet[];
  score: number;
}

export interface LoreSearchHit extends Hit {
  entityType: 'lore';
  entityId: string;
}

export interface NoteSearchHit extends Hit {
  entityType: 'note';
  entityId: string;
}

export interface ChatSearchHit extends Hit {
  entityType: 'chat';
  conversationId: string;
  branchId: string;
  /** "Branch 2 of 3" */
  branchLabel: string;
}

export type EntitySearchHit = LoreSearchHit | NoteSearchHit | ChatSearchHit;

export interface EntitySearchResult {
  lore: LoreSearchHit[];
  notes: NoteSearchHit[];
  chats: ChatSearchHit[];
}
