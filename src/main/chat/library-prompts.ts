/*
 * Finds the stored prompt that was made from a given library prompt, with a shortcut for the one
 * used in character chats.
 */
import { asc, eq } from 'drizzle-orm';
import { CHARACTER_CHAT_PROMPT_LIBRARY_ID } from '#shared/records/chat-defaults';
import type { Database } from '../storage/database';
import { promptsTable } from '../storage/schema';

/** The id of the writer's copy of a library prompt. */
export function resolvePromptIdByLibraryId(db: Database, libraryPromptId: string): string | null {
  // Several copies may exist; ascending creation time makes the oldest one win.
  const copy = db
    .select({ id: promptsTable.id })
    .from(promptsTable)
    .where(eq(promptsTable.libraryPromptId, libraryPromptId))
    .orderBy(asc(promptsTable.createdAt))
    .get();
  return copy?.id ?? null;
}

export function resolveCharacterChatPromptId(db: Database): string | null {
  return resolvePromptIdByLibraryId(db, CHARACTER_CHAT_PROMPT_LIBRARY_ID);
}
