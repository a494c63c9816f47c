import { asc, eq } from 'drizzle-orm';
import type { Connection } from '../storage/database';
import { promptsTable } from '../storage/schema';

export const CHAT_SYSTEM_PROMPT_LIBRARY_ID = 'prompt_lib_chat_system_default';
const CHARACTER_CHAT_PROMPT_LIBRARY_ID = 'prompt_lib_chat_character_default';

/** The id of the writer's copy of a library prompt. */
export function resolvePromptIdByLibraryId(connection: Connection, libraryPromptId: string): string | null {
  const copy = connection
    .select({ id: promptsTable.id })
    .from(promptsTable)
    .where(eq(promptsTable.libraryPromptId, libraryPromptId))
    .orderBy(asc(promptsTable.createdAt))
    .get();
  return copy?.id ?? null;
}

export function resolveCharacterChatPromptId(connection: Connection): string | null {
  return resolvePromptIdByLibraryId(connection, CHARACTER_CHAT_PROMPT_LIBRARY_ID);
}
