import { and, asc, eq } from 'drizzle-orm';
import { DEFAULT_LIBRARY_PROMPTS, findCopy } from '#shared/prompts/default-prompt';
import type { ChatConversation } from '#shared/records/chat';
import type { LlmMessage } from '#shared/records/generation';
import type { ModelConfig } from '#shared/records/models';
import type { Database } from '../storage/database';
import {
  promptLibraryMessagesTable as libraryMessagesTable,
  promptMessagesTable as messagesTable,
  promptModelsTable as modelsTable,
  promptsTable,
} from '../storage/schema';
import { isCharacterConversation } from './character-chats';
import { findDefaultPromptId, listPromptChoices } from './default-prompts';
import { renderPromptTexts } from './prompt-rendering';
import { buildChatPromptContext } from './prompt-scope';

/** The prompts of the chats: which one a chat uses, and the messages that it adds before the conversation. */
export class ChatPrompts {
  constructor(private readonly db: Database) {}

  /** `requested` is null for no prompt, and undefined for the prompt of the chat. */
  resolveConversationPromptId(
    conversation: ChatConversation,
    requested: string | null | undefined,
  ): string | null {
    const { promptId = null } = conversation;
    // The writer cannot choose another prompt in a character chat. If its prompt was deleted, the standard one is used.
    if (isCharacterConversation(conversation))
      return this.find(promptId)?.id ?? findDefaultPromptId(this.db, 'character_chat');
    return requested === undefined ? promptId : requested;
  }

  nameOf(promptId: string): string | null {
    return this.find(promptId)?.name.trim() || null;
  }

  /** Whether the prompt may contain lore details that the writer allows in NSFW prompts only. */
  isNsfw(promptId: string | null): boolean {
    return this.find(promptId)?.nsfw ?? false;
  }

  /** The first model in the prompt's list. */
  resolvePromptModelSelection(promptId: string | null): ModelConfig | null {
    const first = this.db
      .select()
      .from(modelsTable)
      .where(eq(modelsTable.promptId, promptId ?? ''))
      .orderBy(asc(modelsTable.position), asc(modelsTable.createdAt))
      .get();
    const [connectionId, modelId] = [first?.connectionId.trim(), first?.modelId?.trim()];
    return connectionId && modelId ? { connectionId, modelId } : null;
  }

  /** The messages of the prompt, then the conversation. Without any system message, the standard one is added. */
  async buildMessages(
    promptId: string | null,
    novelId: string | null,
    conversation: LlmMessage[],
  ): Promise<LlmMessage[]> {
    const prompt = this.listPromptMessages(promptId);
    const hasSystem = [...prompt, ...conversation].some(({ role }) => role === 'system');
    const standard = hasSystem ? null : this.findDefaultSystemMessage();
    const templates: LlmMessage[] = standard ? [{ role: 'system', content: standard }, ...prompt] : prompt;
    const scope = buildChatPromptContext(this.db, novelId, { isNsfw: this.isNsfw(promptId) });
    const texts = templates.map(({ content }) => content);
    const rendered = await renderPromptTexts(this.db, texts, scope);
    const promptMessages = templates.map(({ role }, index) => ({ role, content: rendered[index]! }));
    return [...promptMessages.filter(({ content }) => content.trim()), ...conversation];
  }

  private find(promptId: string | null) {
    return this.db
      .select()
      .from(promptsTable)
      .where(eq(promptsTable.id, promptId ?? ''))
      .get();
  }

  private listPromptMessages(promptId: string | null): LlmMessage[] {
    return this.db
      .select({ role: messagesTable.role, content: messagesTable.content })
      .from(messagesTable)
      .where(eq(messagesTable.promptId, promptId ?? ''))
      .orderBy(asc(messagesTable.position))
      .all()
      .filter(({ content }) => content.trim());
  }

  /**
   * The standard system message: the writer's copy of the library prompt, or the original if the copy is missing or
   * empty.
   */
  private findDefaultSystemMessage(): string | null {
    const ownPrompt = findCopy(listPromptChoices(this.db, 'chat'), DEFAULT_LIBRARY_PROMPTS.chat);
    const ownMessage = this.db
      .select({ content: messagesTable.content })
      .from(messagesTable)
      .where(and(eq(messagesTable.promptId, ownPrompt?.id ?? ''), eq(messagesTable.role, 'system')))
      .orderBy(asc(messagesTable.position))
      .get();
    if (ownMessage?.content.trim()) return ownMessage.content;
    const { promptLibraryId, role, content, position } = libraryMessagesTable;
    const standard = this.db
      .select({ content })
      .from(libraryMessagesTable)
      .where(and(eq(promptLibraryId, DEFAULT_LIBRARY_PROMPTS.chat), eq(role, 'system')))
      .orderBy(asc(position))
      .get();
    return standard?.content || null;
  }
}

/** Puts the attachments right before the question that they belong to. */
export function insertContextPackBeforeLatestUser(messages: LlmMessage[], contextPack: string): LlmMessage[] {
  if (!contextPack) return messages;
  const latest = messages.findLastIndex(({ role }) => role === 'user');
  return messages.toSpliced(latest < 0 ? messages.length : latest, 0, { role: 'user', content: contextPack });
}
