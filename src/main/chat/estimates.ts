/*
 * Builds the messages that sending would give to a model and lets the LLM service count their
 * tokens. One public method starts from a stored conversation, the other from a chat that has no
 * history yet. Both reduce their request to a Draft and hand it to the same private method, so the
 * two counts are made alike. The result is null when there is nothing to count or no usable model
 * is configured.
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
import { insertContextPackBeforeLatestUser, talkOf } from './chat-prompts';
import { attachmentsOf, modelOf, type PreparationCollaborators } from './preparation';
import { readBranchTree } from './stores';
import type { ChatToolRegistry } from './tools';

const log = logger.child('CHAT_SERVICE');

interface Collaborators extends PreparationCollaborators {
  llmService: LlmService;
  toolRegistry: ChatToolRegistry | null;
}

/** What would be sent if the writer sent now. */
interface Draft {
  novelId: string | null;
  promptId: string | null;
  talk: LlmMessage[];
  /**
   * Trimmed by both callers; it may be empty while the writer has typed nothing.
   */
  text: string;
  attachments: ChatAttachmentRef[];
  model: ModelConfig | null;
}

/** How much the next message would give a model to read, told while the writer still writes it. */
export class TokenEstimates {
  /** The tools are the same for as long as the program runs. */
  private toolText: string | null | undefined;

  constructor(private readonly desk: Collaborators) {}

  /**
   * The model is taken from the request first, then from the conversation, then from the prompt.
   * The prompt is resolved before that, because the last fallback needs it.
   */
  estimateTokens(request: ChatTokenEstimateRequest): Promise<TokenEstimate | null> {
    const { conversationsModel, prompts, db } = this.desk;
    const conversation = conversationsModel.getOne(request.conversationId);
    if (!conversation) throw new Error('Chat conversation not found.');
    const promptId = prompts.resolveConversationPromptId(conversation, request.promptId);
    return this.estimate({
      novelId: conversation.novelId,
      promptId,
      talk: talkOf(readBranchTree(this.desk, conversation.id).history(request.branchId)),
      text: request.text.trim(),
      attachments: attachmentsOf(db, conversation, request.attachments),
      model: request.modelConfig ?? modelOf(conversation) ?? prompts.resolvePromptModelSelection(promptId),
    });
  }

  /**
   * Missing fields become null or an empty list, and the talk is empty, so only the prompt, the
   * attachments and the typed text can contribute.
   */
  estimateDraftTokens(request: ChatDraftTokenEstimateRequest): Promise<TokenEstimate | null> {
    const { novelId = null, promptId = null, attachments = [] } = request;
    return this.estimate({
      novelId,
      promptId,
      talk: [],
      text: request.text.trim(),
      attachments,
      model: request.modelConfig ?? this.desk.prompts.resolvePromptModelSelection(promptId),
    });
  }

  private async estimate({ novelId, promptId, talk, text, attachments, model }: Draft) {
    const { prompts, attachmentRenderer, llmService } = this.desk;
    const { contextPack } = attachmentRenderer.renderAttachments({
      novelId,
      attachments,
      isNsfw: prompts.isNsfw(promptId),
    });
    // With no text the talk is counted as it stands; an empty user message is not added.
    const said: LlmMessage[] = text ? [...talk, { role: 'user', content: text }] : talk;
    const messages = insertContextPackBeforeLatestUser(
      await prompts.buildMessages(promptId, novelId, said),
      contextPack,
    );
    // Without a prompt's messages, talk or text there may be nothing to send, and the service is
    // then not asked at all.
    if (messages.length === 0) return null;
    const systemMessages = messages.filter(({ role }) => role === 'system');
    try {
      // The await matters: without it a rejected promise would leave this method past the catch
      // below. The separate texts accompany the complete messages, and blank system text becomes
      // null. Tools are counted only for a chat that belongs to a novel.
      return await llmService.estimateTokens({
        messages,
        messageText: text,
        attachmentText: contextPack,
        systemText:
          systemMessages
            .map(({ content }) => content)
            .join('\n')
            .trim() || null,
        toolText: novelId ? this.resolveEstimateToolText() : null,
        modelSelection: model,
      });
    } catch (error) {
      // Having no configured model is an ordinary state while someone is typing, so it gives null.
      // Other errors go on to the caller.
      if (!isMissingProviderConfigError(error)) throw error;
      log.info('Chat token estimation skipped because no usable AI model is configured.', error);
      return null;
    }
  }

  private resolveEstimateToolText(): string | null {
    // Undefined means not yet built, while null means built and found to be without tools. A
    // truthiness test would list the schemas again each time in the second case.
    if (this.toolText === undefined) {
      const schemas = this.desk.toolRegistry?.listToolSchemas() ?? [];
      this.toolText = schemas.length > 0 ? JSON.stringify(schemas) : null;
    }
    return this.toolText;
  }
}
