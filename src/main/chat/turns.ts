import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatConversation } from '#shared/records/chat';
import { given } from '../records/patches';
import { type AskedQuestion, storeAttachments } from './preparation';
import { storeQuestion } from './questions';
import { readBranchTree } from './stores';
import { type Answer, type ChatStreamCallbacks, ChatTurn, type TurnCollaborators } from './turn';

export interface FirstExchange extends Answer {
  conversationId: string;
  question: string;
}

interface Collaborators extends TurnCollaborators {
  /** A chat has got its first answer. */
  onFirstAnswer?: (exchange: FirstExchange) => void;
}

/** The answers that are being written, one in each chat at the most. */
export class ChatTurns {
  private readonly running = new Map<string, ChatTurn>();

  constructor(private readonly desk: Collaborators) {}

  isGenerating(conversationId: string): boolean {
    return this.running.has(conversationId);
  }

  isBeingWritten(messageId: string): boolean {
    return [...this.running.values()].some(({ messageId: written }) => written === messageId);
  }

  /**
   * Resolves when a model has begun to answer. The question is stored before anything is waited for, and a writer who
   * asks on before there is an answer gets one answer to all of it.
   */
  async sendMessage(request: ChatSendRequest, callbacks: ChatStreamCallbacks): Promise<void> {
    const { conversationId } = request;
    const { isFirst, ...asked } = this.hearQuestion(request);
    const turn = new ChatTurn(this.desk, asked, callbacks, (answer) => {
      this.running.delete(conversationId);
      if (isFirst && answer)
        this.desk.onFirstAnswer?.({ conversationId, question: asked.question.content, ...answer });
    });
    this.running.set(conversationId, turn);
    await turn.start();
  }

  /** What is asked while every model is busy. It is in the chat already when it is sent, and not said twice. */
  keepQuestion(request: ChatSendRequest): void {
    const asked = this.hearQuestion(request);
    storeAttachments(this.desk, asked);
    this.desk.searchIndex.syncMessageIndex([asked.question.id]);
    this.desk.onConversationUpdated?.(asked.conversation);
  }

  /** What is still being answered in the chat ends with it. */
  private hearQuestion(request: ChatSendRequest): AskedQuestion & { isFirst: boolean } {
    const { conversationId, branchId, text } = request;
    const { conversationsModel, branchesModel, prompts } = this.desk;
    const stored = conversationsModel.getOne(conversationId);
    if (!stored) throw new Error('Chat conversation not found.');
    if (!text?.trim()) throw new Error('Chat message cannot be empty.');
    if (branchesModel.getOne(branchId)?.conversationId !== conversationId) {
      throw new Error('Chat branch not found.');
    }
    this.abort(conversationId);

    const promptId = prompts.resolveConversationPromptId(stored, request.promptId);
    const before = readBranchTree(this.desk, conversationId).history(branchId);
    const conversation = before.length > 0 ? stored : this.rememberChoice(stored, request, promptId);
    const question = storeQuestion(this.desk, request);
    const isFirst = before.every(({ id, role }) => role !== 'user' || id === question.id);
    return { conversation, request, question, promptId, isFirst };
  }

  /** Ends the answer that is being written in the chat, and keeps what there is of it. */
  abort(conversationId: string, how = { byWriter: true }): void {
    this.running.get(conversationId)?.stop(how);
  }

  abortAll(): void {
    for (const turn of [...this.running.values()]) turn.stop({ byWriter: false });
  }

  /** A chat goes on with what it was begun with. */
  private rememberChoice(
    conversation: ChatConversation,
    { persistSelection = true, modelConfig }: ChatSendRequest,
    promptId: string | null,
  ): ChatConversation {
    const { id, kind } = conversation;
    const choice = given({
      promptId:
        kind === 'standard' && promptId !== conversation.promptId ? (promptId ?? undefined) : undefined,
      providerConnectionId: modelConfig?.connectionId,
      modelId: modelConfig?.modelId,
    });
    return persistSelection && choice ? this.desk.conversationsModel.update(id, choice) : conversation;
  }
}
