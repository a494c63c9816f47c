import { eq } from 'drizzle-orm';
import { findDefaultPrompt } from '#shared/prompts/default-prompt';
import type { Database } from '../storage/database';
import { promptsTable } from '../storage/schema';

type ChatPromptType = 'chat' | 'character_chat';

/** The writer's prompts of one type, with all that decides which one is the default. */
export function listPromptChoices(db: Database, type: ChatPromptType) {
  const { id, libraryPromptId, createdAt } = promptsTable;
  const choices = { id, type: promptsTable.type, libraryPromptId, createdAt };
  return db.select(choices).from(promptsTable).where(eq(promptsTable.type, type)).all();
}

export const findDefaultPromptId = (db: Database, type: ChatPromptType): string | null =>
  findDefaultPrompt(listPromptChoices(db, type), type)?.id ?? null;
