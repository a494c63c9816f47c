import { and, asc, eq } from 'drizzle-orm';
import type { ChatConversation, ChatMessage } from '#shared/records/chat';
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
import {
  CHAT_SYSTEM_PROMPT_LIBRARY_ID,
  resolveCharacterChatPromptId,
  resolvePromptIdByLibraryId,
} from './library-prompts';
import { renderPromptTexts } from './prompt-rendering';
import { buildChatPromptContext } from './prompt-scope';

/** What a model is told in a talk, besides the talk itself. */
export class ChatPrompts {
  constructor(private readonly db: Database) {}

  /** `asked` is null for none, and undefined when the request leaves it to the chat. */
  resolveConversationPromptId(
    conversation: ChatConversation,
    asked: string | null | undefined,
  ): string | null {
    const { promptId = null } = conversation;
    // It cannot be chosen there, so that a removed one gives way to the standard one.
    if (isCharacterConversation(conversation))
      return this.find(promptId)?.id ?? resolveCharacterChatPromptId(this.db);
    return asked === undefined ? promptId : asked;
  }

  nameOf(promptId: string): string | null {
    return this.find(promptId)?.name.trim() || null;
  }

  /** Such a prompt may be told more of the story. */
  isNsfw(promptId: string | null): boolean {
    return this.find(promptId)?.nsfw ?? false;
  }

  /** The model that the prompt names first. */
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

  /** The prompt, then the talk. One without a system message gets the standard one. */
  async buildMessages(
    promptId: string | null,
    novelId: string | null,
    talk: LlmMessage[],
  ): Promise<LlmMessage[]> {
    const prompt = this.listPromptMessages(promptId);
    const hasSystem = [...prompt, ...talk].some(({ role }) => role === 'system');
    const standard = hasSystem ? null : this.findDefaultSystemMessage();
    const asked: LlmMessage[] = standard ? [{ role: 'system', content: standard }, ...prompt] : prompt;
    const scope = buildChatPromptContext(this.db, novelId, { isNsfw: this.isNsfw(promptId) });
    const texts = asked.map(({ content }) => content);
    const rendered = await renderPromptTexts(this.db, texts, scope);
    const told = asked.map(({ role }, index) => ({ role, content: rendered[index]! }));
    return [...told.filter(({ content }) => content.trim()), ...talk];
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

  /** The writer's own copy of it, if there is one with something in it. */
  private findDefaultSystemMessage(): string | null {
    const own = resolvePromptIdByLibraryId(this.db, CHAT_SYSTEM_PROMPT_LIBRARY_ID);
    const ownMessage = this.db
      .select({ content: messagesTable.content })
      .from(messagesTable)
      .where(and(eq(messagesTable.promptId, own ?? ''), eq(messagesTable.role, 'system')))
      .orderBy(asc(messagesTable.position))
      .get();
    if (ownMessage?.content.trim()) return ownMessage.content;
    const { promptLibraryId, role, content, position } = libraryMessagesTable;
    const standard = this.db
      .select({ content })
      .from(libraryMessagesTable)
      .where(and(eq(promptLibraryId, CHAT_SYSTEM_PROMPT_LIBRARY_ID), eq(role, 'system')))
      .orderBy(asc(position))
      .get();
    return standard?.content || null;
  }
}

/** A service may refuse a message without text, and with it everything that follows. */
export function talkOf(history: ChatMessage[]): LlmMessage[] {
  return history.flatMap(({ role, content }) =>
    role === 'tool' || !content.trim() ? [] : { role, content },
  );
}

/** What is attached stands right before the question that it belongs to. */
export function insertContextPackBeforeLatestUser(messages: LlmMessage[], contextPack: string): LlmMessage[] {
  if (!contextPack) return messages;
  const latest = messages.findLastIndex(({ role }) => role === 'user');
  return messages.toSpliced(latest < 0 ? messages.length : latest, 0, { role: 'user', content: contextPack });
}
