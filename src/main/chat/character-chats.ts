/*
 * Decides which lore entry a character chat may talk to, names the chat after it and collects the
 * lore that goes with it. The same validation serves new chats and the automatic attachments, so
 * an entry that stops qualifying later is noticed as well. The database is only read.
 */
import { and, eq, ne, notInArray, or, sql } from 'drizzle-orm';
import type { ChatAttachmentRef, ChatConversation } from '#shared/records/chat';
import type { Database } from '../storage/database';
import { loreEntriesRelations, loreEntriesTable, novelsTable } from '../storage/schema';

/** The character that a character chat talks to. */
interface CharacterTarget {
  id: string;
  name: string;
}

type ChatTarget = Partial<Pick<ChatConversation, 'novelId' | 'characterLoreEntryId'>>;

export function isCharacterConversation({ kind }: Pick<ChatConversation, 'kind'>): boolean {
  return kind === 'character';
}

export function buildCharacterConversationTitle(name: string): string {
  return `Chat with ${name.trim() || 'Character'}`;
}

/** Returns the character that the chat would talk to, or throws an error that says why it cannot. */
export function validateCharacterConversationTarget(db: Database, target: ChatTarget): CharacterTarget {
  if (!target.novelId) throw new Error('Character chats must belong to a novel.');
  const entryId = target.characterLoreEntryId?.trim();
  if (!entryId) throw new Error('Character chat requires a character.');
  const novel = db.select().from(novelsTable).where(eq(novelsTable.id, target.novelId)).get();
  if (!novel) throw new Error('Novel not found.');
  const entry = db.select().from(loreEntriesTable).where(eq(loreEntriesTable.id, entryId)).get();
  // A missing entry gives undefined here, so it ends in the same message as one that is not
  // active.
  if (entry?.state !== 'active') throw new Error('Character not found.');
  if (entry.type !== 'character') throw new Error('Selected lore entry is not a character.');
  if (entry.aiVisibility === 'hidden') {
    throw new Error('Hidden characters cannot be used for character chat.');
  }
  // Without the null check, a novel and an entry that both have no series would count as related,
  // since null equals null, and characters of other novels would pass.
  const isOfSeries = novel.seriesId !== null && entry.seriesId === novel.seriesId;
  if (entry.novelId !== novel.id && !isOfSeries) {
    throw new Error('Character does not belong to this novel.');
  }
  return { id: entry.id, name: entry.name?.trim() || 'Character' };
}

/**
 * The character's own lore entry and the entries related to it, attached to every message of a character chat. A chat
 * whose character was deleted has none.
 */
export function buildAutomaticCharacterAttachments(
  db: Database,
  conversation: ChatConversation,
): ChatAttachmentRef[] {
  if (!isCharacterConversation(conversation) || !conversation.characterLoreEntryId) return [];
  // An entry that was hidden since the chat began makes this throw; it does not lead to an empty
  // list.
  const { id } = validateCharacterConversationTarget(db, conversation);
  const { loreEntryId, relatedId } = loreEntriesRelations;
  // The character can stand on either side of a relation. For Ann, the rows Ann–Bo and Bo–Ann both
  // give Bo, which is why the query below asks for distinct ids.
  const other = sql`case when ${loreEntryId} = ${id} then ${relatedId} else ${loreEntryId} end`;
  const related = db
    .selectDistinct({ id: loreEntriesTable.id })
    .from(loreEntriesRelations)
    .innerJoin(loreEntriesTable, eq(loreEntriesTable.id, other))
    .where(
      and(
        or(eq(loreEntryId, id), eq(relatedId, id)),
        ne(loreEntriesTable.id, id),
        eq(loreEntriesTable.state, 'active'),
        notInArray(loreEntriesTable.aiVisibility, ['hidden', 'manual']),
      ),
    )
    .all();
  return [{ id }, ...related].map((entry) => ({ type: 'loreEntry', entityId: entry.id }));
}
