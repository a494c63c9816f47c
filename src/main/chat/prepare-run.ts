/*
 * Turns a stored question into what a model run needs. `prepareRun` first has `storeAttachments`
 * render the attachments and replace the stored ones, then builds the prompt messages, picks a
 * model and puts the rendered context pack into the messages. Preparing a run therefore also
 * writes to the database, even if a later step fails.
 */
import type { ChatSendRequest } from '#shared/channels/chat';
import type {
  ChatAttachmentRef,
  ChatConversation,
  ChatGenerationInfo,
  ChatMessage,
} from '#shared/records/chat';
import type { LlmMessage } from '#shared/records/generation';
import type { ModelConfig } from '#shared/records/models';
import type { LlmProvidersModel } from '../llm/connections';
import type { Database } from '../storage/database';
import { logger } from '../storage/logging';
import {
  type ChatAttachmentRenderer,
  mergeAttachments,
  type RenderedAttachments,
} from './attachment-renderer';
import { buildAutomaticCharacterAttachments } from './character-chats';
import { type ChatPrompts, insertContextPackBeforeLatestUser } from './chat-prompts';
import { resolveGenerationInfo } from './generation-info';
import { readMessagesForModel } from './messages-for-model';
import type { ChatStores } from './stores';
import type { ChatToolRegistry } from './tools';
import type { KnownTexts } from './tools/known-texts';

const log = logger.child('CHAT_SERVICE');

/** A stored question with the request that it came with. */
export interface AskedQuestion {
  conversation: ChatConversation;
  request: ChatSendRequest;
  question: ChatMessage;
  promptId: string | null;
}

export interface PreparedRun {
  messages: LlmMessage[];
  /**
   * Null when the request, the conversation and the prompt all name no model.
   */
  model: ModelConfig | null;
  generationInfo: ChatGenerationInfo | undefined;
  knownTexts: KnownTexts;
}

export interface PreparationCollaborators extends ChatStores {
  db: Database;
  attachmentRenderer: ChatAttachmentRenderer;
  llmProvidersModel: LlmProvidersModel;
  prompts: ChatPrompts;
  toolRegistry: ChatToolRegistry;
}

/** Collects everything that the model needs for its answer. */
export async function prepareRun(
  collaborators: PreparationCollaborators,
  askedQuestion: AskedQuestion,
): Promise<PreparedRun> {
  const { conversation, request, promptId } = askedQuestion;
  const { contextPack, knownTexts } = storeAttachments(collaborators, askedQuestion);
  const messages = await collaborators.prompts.buildMessages(
    promptId,
    conversation.novelId,
    readMessagesForModel(collaborators, request),
  );
  // Only a warning: the run goes on without a system message.
  if (!messages.some(({ role }) => role === 'system')) {
    log.warn('Chat system prompt missing; sending without system message.');
  }
  // The first source that names a model wins: the request, then the conversation, then the prompt.
  // With no model in the request and one set on the chat, the prompt is not asked.
  const model =
    request.modelConfig ??
    modelOf(conversation) ??
    collaborators.prompts.resolvePromptModelSelection(promptId);
  return {
    messages: insertContextPackBeforeLatestUser(messages, contextPack),
    model,
    generationInfo: resolveGenerationInfo(collaborators, { promptId, model }),
    knownTexts,
  };
}

/** Renders and stores the attachments of a question. A repeated question that names none keeps those that it had. */
export function storeAttachments(
  { db, attachmentRenderer, attachmentsModel, prompts }: PreparationCollaborators,
  { conversation, request, question, promptId }: AskedQuestion,
): RenderedAttachments {
  const messageId = question.id;
  // Read before anything is deleted, because these rows serve twice: as the fallback when the
  // request names no attachments, and as the list of rows to remove.
  const stored = attachmentsModel.list({ messageId }).data;
  // Only a missing list falls back to the stored attachments. An empty list counts as a choice and
  // drops them. Rendering comes before the transaction, so an error here leaves the stored rows as
  // they were.
  const rendered = attachmentRenderer.renderAttachments({
    novelId: conversation.novelId,
    attachments: collectAttachments(db, conversation, request.attachments ?? stored),
    isNsfw: prompts.isNsfw(promptId),
  });
  // The old rows go and the new ones come in one transaction, so a failed insert does not leave
  // the question without its attachments.
  db.transaction(() => {
    attachmentsModel.deleteMany(stored.map(({ id }) => id));
    // The snapshot is stored twice, spread over the columns and whole in `snapshotJson`.
    // `messageId` comes after the spread, so the row belongs to this question whatever the
    // snapshot contains.
    for (const snapshot of rendered.snapshots)
      attachmentsModel.create({ ...snapshot, messageId, snapshotJson: snapshot });
  });
  return rendered;
}

/** All attachments of a message: its own, those pinned to the chat, and the entries of the chat's character. */
export function collectAttachments(
  db: Database,
  conversation: ChatConversation,
  attached: ChatAttachmentRef[] | undefined,
): ChatAttachmentRef[] {
  const { permanentAttachments } = conversation;
  return mergeAttachments(
    buildAutomaticCharacterAttachments(db, conversation),
    permanentAttachments,
    attached,
  );
}

export function modelOf({ providerConnectionId, modelId }: ChatConversation): ModelConfig | null {
  // Both ids are needed. A chat with a connection but no model id gives null, and `prepareRun`
  // then turns to the prompt's model.
  return providerConnectionId && modelId ? { connectionId: providerConnectionId, modelId } : null;
}
