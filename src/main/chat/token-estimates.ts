/*
 * Works out how many tokens a chat request would take, for an existing conversation or for a draft
 * that has none yet. Both public methods turn their request into the same draft shape, and one
 * private method renders the attachments, builds the messages and passes them to the LLM service
 * together with the separate parts. The answer is null when there is nothing to send or no usable
 * model is configured. The tool schemas are turned into text once and kept for later estimates.
 */
import type {
  ChatAttachmentRef,
  ChatDraftTokenEstimateRequest,
  ChatTokenEstimateRequest,
  TokenEstimate,
} from '#shared/records/chat';
import type { LlmMessage } from '#shared/records/generation';
import type { ModelConfig } from '#shared/records/models';
import type { LlmService } from '../llm/generation';
import { isMissingProviderConfigError } from '../llm/missing-settings';
import { logger } from '../storage/logging';
import { insertContextPackBeforeLatestUser } from './chat-prompts';
import { readMessagesForModel } from './messages-for-model';
import { collectAttachments, modelOf, type PreparationCollaborators } from './prepare-run';

const log = logger.child('CHAT_SERVICE');

interface Collaborators extends PreparationCollaborators {
  llmService: LlmService;
}

/** The message that the writer is typing, with everything that would be sent along. */
interface Draft {
  novelId: string | null;
  promptId: string | null;
  history: LlmMessage[];
  text: string;
  attachments: ChatAttachmentRef[];
  model: ModelConfig | null;
}

/** Estimates the size of the next request while the writer is still typing. */
export class TokenEstimates {
  /** The schemas of all tools, which stay the same while the program runs. Undefined before the first estimate. */
  private toolText: string | null | undefined;

  constructor(private readonly collaborators: Collaborators) {}

  /**
   * Not an async method: an unknown conversation throws at once instead of rejecting the returned
   * promise.
   */
  estimateTokens(request: ChatTokenEstimateRequest): Promise<TokenEstimate | null> {
    const { conversationsModel, prompts, db } = this.collaborators;
    const conversation = conversationsModel.getOne(request.conversationId);
    if (!conversation) throw new Error('Chat conversation not found.');
    // Must be resolved before the model, because the prompt's own model is the last fallback,
    // after those of the request and the conversation.
    const promptId = prompts.resolveConversationPromptId(conversation, request.promptId);
    return this.estimate({
      novelId: conversation.novelId,
      promptId,
      history: readMessagesForModel(this.collaborators, request),
      text: request.text.trim(),
      attachments: collectAttachments(db, conversation, request.attachments),
      model: request.modelConfig ?? modelOf(conversation) ?? prompts.resolvePromptModelSelection(promptId),
    });
  }

  estimateDraftTokens(request: ChatDraftTokenEstimateRequest): Promise<TokenEstimate | null> {
    const { novelId = null, promptId = null, attachments = [] } = request;
    return this.estimate({
      novelId,
      promptId,
      history: [],
      text: request.text.trim(),
      attachments,
      model: request.modelConfig ?? this.collaborators.prompts.resolvePromptModelSelection(promptId),
    });
  }

  private async estimate({ novelId, promptId, history, text, attachments, model }: Draft) {
    const { prompts, attachmentRenderer, llmService } = this.collaborators;
    const { contextPack } = attachmentRenderer.renderAttachments({
      novelId,
      attachments,
      isNsfw: prompts.isNsfw(promptId),
    });
    // Text of nothing but spaces was trimmed to an empty string by the callers, so it adds no user
    // message and the history is estimated alone.
    const conversation: LlmMessage[] = text ? [...history, { role: 'user', content: text }] : history;
    const messages = insertContextPackBeforeLatestUser(
      await prompts.buildMessages(promptId, novelId, conversation),
      contextPack,
    );
    if (messages.length === 0) return null;
    const systemTexts = messages.flatMap(({ role, content }) => (role === 'system' ? content : []));
    // The `await` in the return is needed: without it, a rejected estimate would leave this method
    // without passing through the catch block.
    try {
      return await llmService.estimateTokens({
        messages,
        messageText: text,
        attachmentText: contextPack,
        systemText: systemTexts.join('\n').trim() || null,
        toolText: novelId ? this.resolveEstimateToolText() : null,
        modelSelection: model,
      });
    } catch (error) {
      // Only missing settings are turned into null, since the writer may type before setting up a
      // model. Any other error reaches the caller.
      if (!isMissingProviderConfigError(error)) throw error;
      log.info('Chat token estimation skipped because no usable AI model is configured.', error);
      return null;
    }
  }

  private resolveEstimateToolText(): string | null {
    // Compares with undefined because null is a result too: it means that there are no tools, and
    // it is kept just like a text. Drafts without a novel do not get here, so they leave the field
    // as it is.
    if (this.toolText === undefined) {
      const schemas = this.collaborators.toolRegistry.listToolSchemas();
      this.toolText = schemas.length > 0 ? JSON.stringify(schemas) : null;
    }
    return this.toolText;
  }
}
