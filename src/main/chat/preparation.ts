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
import type { ChatAttachmentRenderer, RenderedAttachments } from './attachment-renderer';
import { mergeAttachments } from './attachments';
import { buildAutomaticCharacterAttachments } from './character-chats';
import { type ChatPrompts, insertContextPackBeforeLatestUser, talkOf } from './chat-prompts';
import { resolveGenerationInfo } from './generation-info';
import { type ChatStores, readBranchTree } from './stores';
import type { KnownTexts } from './tools/known-texts';

const log = logger.child('CHAT_SERVICE');

/** A question as it was asked, and stored. */
export interface AskedQuestion {
  conversation: ChatConversation;
  request: ChatSendRequest;
  question: ChatMessage;
  promptId: string | null;
}

export interface PreparedRun {
  messages: LlmMessage[];
  model: ModelConfig | null;
  generationInfo: ChatGenerationInfo | undefined;
  /** Entries that the writer has attached may be read by the tools, hidden or not. */
  attachedLoreEntryIds: ReadonlySet<string>;
  knownTexts: KnownTexts;
}

export interface PreparationCollaborators extends ChatStores {
  db: Database;
  attachmentRenderer: ChatAttachmentRenderer;
  llmProvidersModel: LlmProvidersModel;
  prompts: ChatPrompts;
}

/** All that a model is to know for its answer. */
export async function prepareRun(desk: PreparationCollaborators, asked: AskedQuestion): Promise<PreparedRun> {
  const { conversation, request, question, promptId } = asked;
  const history = readBranchTree(desk, conversation.id).history(request.branchId);
  // Messages after the question are no part of it: an answer that failed half-way is written from the beginning.
  const end = history.findIndex(({ id }) => id === question.id) + 1 || history.length;
  const { snapshots, contextPack, knownTexts } = storeAttachments(desk, asked);
  const talk = talkOf(history.slice(0, end));
  const messages = await desk.prompts.buildMessages(promptId, conversation.novelId, talk);
  if (!messages.some(({ role }) => role === 'system')) {
    log.warn('Chat system prompt missing; sending without system message.');
  }
  const model =
    request.modelConfig ?? modelOf(conversation) ?? desk.prompts.resolvePromptModelSelection(promptId);
  return {
    messages: insertContextPackBeforeLatestUser(messages, contextPack),
    model,
    generationInfo: await resolveGenerationInfo(desk, { promptId, model }),
    knownTexts,
    attachedLoreEntryIds: new Set(
      snapshots.filter(({ type }) => type === 'loreEntry').map(({ entityId }) => entityId),
    ),
  };
}

/** Attachments of a question. One that names none is asked once more, with those that it had before. */
export function storeAttachments(
  { db, attachmentRenderer, attachmentsModel, prompts }: PreparationCollaborators,
  { conversation, request, question, promptId }: AskedQuestion,
): RenderedAttachments {
  const attached = request.attachments ?? attachmentsModel.list({ messageId: question.id }).data;
  const rendered = attachmentRenderer.renderAttachments({
    novelId: conversation.novelId,
    attachments: attachmentsOf(db, conversation, attached),
    isNsfw: prompts.isNsfw(promptId),
  });
  attachmentsModel.replace(question.id, rendered.snapshots);
  return rendered;
}

/** A character brings along who they are, and a chat what is pinned to it. */
export function attachmentsOf(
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
  return providerConnectionId && modelId ? { connectionId: providerConnectionId, modelId } : null;
}
