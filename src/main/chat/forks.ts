import {
  type ChatAttachmentRef,
  type ChatBranch,
  type ChatBranchInput,
  ChatEditMessageResult,
  type ChatMessage,
  ChatRegenerationPlan,
} from '#shared/records/chat';
import type { ModelConfig } from '#shared/records/models';
import type { Database } from '../storage/database';
import type { BranchTree } from './branch-tree';
import { isBrokenOff, listEditingCalls } from './messages-for-model';
import { type ChatStores, readBranchTree } from './stores';
import type { ChatToolRegistry } from './tools';

type Fork = Omit<ChatBranchInput, 'conversationId'>;

/** Creates branches and makes them the active ones. The page then sends the first message of the new branch. */
export class ChatForks {
  /** The branch that was shown before each regeneration, to return to if no answer comes. */
  private readonly branchesBefore = new Map<string, string | null>();

  constructor(
    private readonly db: Database,
    private readonly stores: ChatStores & { toolRegistry: ChatToolRegistry },
  ) {}

  forkFromMessage(messageId: string): ChatBranch {
    const { conversationId, branchId } = findMessage(this.stores, messageId);
    const fork = { title: 'Edit', parentBranchId: branchId, forkedFromMessageId: messageId };
    return this.startBranch(conversationId, fork).branch;
  }

  /** Starts a branch for another wording of a question. */
  editMessage(messageId: string): ChatEditMessageResult {
    const message = findMessage(this.stores, messageId);
    if (message.role !== 'user') throw new Error('Only user messages can be edited.');
    const { tree, index } = this.locate(message);
    const before = tree.visibleHistory(message.branchId)[index - 1];
    const started = this.startBranch(message.conversationId, {
      title: 'Edit',
      parentBranchId: before?.branchId ?? message.branchId,
      forkedFromMessageId: before?.id,
    });
    return ChatEditMessageResult.parse({ ...started, attachments: this.attachmentsOf(message) });
  }

  /**
   * Starts a branch for another answer to the same question. An answer that broke off after it had changed the story is
   * continued in its own branch instead, because the change must not be made twice.
   */
  prepareAssistantRegeneration(messageId: string): ChatRegenerationPlan {
    if (!messageId?.trim()) throw new Error('Missing chat message id.');
    const answer = findMessage(this.stores, messageId.trim());
    if (answer.role !== 'assistant') throw new Error('Only assistant messages can be regenerated.');
    const { tree, index } = this.locate(answer);
    const history = tree.visibleHistory(answer.branchId);
    const questionIndex = history.slice(0, index).findLastIndex(({ role }) => role === 'user');
    const question = history[questionIndex];
    if (!question)
      throw new Error('Cannot regenerate an assistant response without a preceding user message.');
    const replyIds = history.slice(questionIndex + 1).map(({ id }) => id);
    const isContinued =
      index === history.length - 1 &&
      isBrokenOff(answer) &&
      listEditingCalls(this.stores, replyIds).length > 0;
    const place = isContinued ? this.showBranch(answer) : this.startRegeneration(question);
    return ChatRegenerationPlan.parse({
      ...place,
      text: question.content,
      attachments: this.attachmentsOf(question),
      promptId: extractOriginalPromptId(answer),
      modelConfig: extractOriginalModelSelection(answer),
      sourceAssistantMessageId: answer.id,
      sourceUserMessageId: question.id,
    });
  }

  /**
   * Deletes a branch that contains only the given messages. If the chat shows it, the previous branch is shown again.
   * Returns false, and keeps the branch, when it contains more.
   */
  removeIfUnanswered(branchId: string, messageIds: (string | undefined)[]): boolean {
    const { branchesModel, messagesModel, conversationsModel } = this.stores;
    const branch = branchesModel.getOne(branchId);
    const isUnanswered = messagesModel.list({ branchId }).data.every(({ id }) => messageIds.includes(id));
    if (!branch?.parentBranchId || !isUnanswered) return false;
    const { conversationId, parentBranchId } = branch;
    // The writer may have gone to another branch, or deleted the previous one, while the model was asked.
    const isShown = conversationsModel.getOne(conversationId)?.activeBranchId === branchId;
    const previous = branchesModel.getOne(this.branchesBefore.get(branchId) ?? parentBranchId);
    this.db.transaction(() => {
      if (isShown) conversationsModel.setActiveBranch(conversationId, previous?.id ?? parentBranchId);
      branchesModel.deleteMany([branchId]);
    });
    this.branchesBefore.delete(branchId);
    return true;
  }

  private startRegeneration({ conversationId, branchId, id }: ChatMessage) {
    const shownBefore = this.stores.conversationsModel.getOne(conversationId)?.activeBranchId ?? null;
    const fork = { title: 'Regenerate', parentBranchId: branchId, forkedFromMessageId: id };
    const started = this.startBranch(conversationId, fork);
    this.branchesBefore.set(started.branch.id, shownBefore);
    return started;
  }

  private showBranch({ conversationId, branchId }: ChatMessage) {
    const { branchesModel, conversationsModel } = this.stores;
    return {
      branch: branchesModel.getOne(branchId),
      conversation: conversationsModel.setActiveBranch(conversationId, branchId),
    };
  }

  private startBranch(conversationId: string, fork: Fork) {
    const { branchesModel, conversationsModel } = this.stores;
    return this.db.transaction(() => {
      const branch = branchesModel.create({ ...fork, conversationId });
      return { branch, conversation: conversationsModel.setActiveBranch(conversationId, branch.id) };
    });
  }

  /** Finds the position of a message in the visible history of its branch. */
  private locate(message: ChatMessage): { tree: BranchTree; index: number } {
    const tree = readBranchTree(this.stores, message.conversationId);
    const index = tree.visibleHistory(message.branchId).findIndex(({ id }) => id === message.id);
    if (index < 0) throw new Error('Chat message not found in branch history.');
    return { tree, index };
  }

  private attachmentsOf({ id: messageId }: ChatMessage): ChatAttachmentRef[] {
    return this.stores.attachmentsModel.list({ messageId }).data;
  }
}

export function findMessage({ messagesModel }: ChatStores, messageId: string): ChatMessage {
  const message = messagesModel.getOne(messageId);
  if (!message) throw new Error('Chat message not found.');
  return message;
}

function extractOriginalPromptId({ metadataJson }: ChatMessage): string | null {
  return metadataJson?.generationInfo?.prompt?.promptId ?? null;
}

function extractOriginalModelSelection({ metadataJson }: ChatMessage): ModelConfig | null {
  const { connectionId, modelId } = metadataJson?.generationInfo?.model ?? {};
  return connectionId && modelId ? { connectionId, modelId } : null;
}
