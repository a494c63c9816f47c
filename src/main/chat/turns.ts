import type { ChatSendRequest } from '#shared/channels/chat';
import type { ChatConversation } from '#shared/records/chat';
import { definedFields } from '../records/patches';
import { type AskedQuestion, storeAttachments } from './prepare-run';
import { storeQuestion } from './store-question';
import { readBranchTree } from './stores';
import { type Answer, type ChatStreamCallbacks, ChatTurn, type TurnCollaborators } from './turn';

export interface FirstExchange extends Answer {
  conversationId: string;
  question: string;
}

interface Collaborators extends TurnCollaborators {
  /** Called after the first answer of a chat. */
  onFirstAnswer: (exchange: FirstExchange) => void;
}

/** The answers that are being written, at most one in each chat. */
export class ChatTurns {
  private readonly running = new Map<string, ChatTurn>();

  constructor(private readonly collaborators: Collaborators) {}

  isGenerating(conversationId: string): boolean {
    return this.running.has(conversationId);
  }

  isMessageRunning(messageId: string): boolean {
    return [...this.running.values()].some(({ messageId: replyId }) => replyId === messageId);
  }

  /**
   * Resolves when the model has been asked. The question is stored first, so that it is never lost. A question that
   * comes before the previous one is answered ends that answer: the next one replies to both.
   */
  async sendMessage(request: ChatSendRequest, callbacks: ChatStreamCallbacks): Promise<void> {
    const { conversationId } = request;
    const { isFirst, ...asked } = this.receiveQuestion(request);
    const turn = new ChatTurn(this.collaborators, asked, callbacks, (answer) => {
      this.running.delete(conversationId);
      if (isFirst && answer)
        this.collaborators.onFirstAnswer({ conversationId, question: asked.question.content, ...answer });
    });
    this.running.set(conversationId, turn);
    await turn.start();
  }

  /**
   * Stores a question that waits because all models are busy. `sendMessage` reuses it later instead of storing it
   * twice.
   */
  storeWaitingQuestion(request: ChatSendRequest): void {
    const askedQuestion = this.receiveQuestion(request);
    storeAttachments(this.collaborators, askedQuestion);
    this.collaborators.onConversationUpdated(askedQuestion.conversation);
  }

  /** Checks, stores and indexes a question. An answer that is still being written in the chat is ended. */
  private receiveQuestion(request: ChatSendRequest): AskedQuestion & { isFirst: boolean } {
    const { conversationId, branchId, text } = request;
    const { conversationsModel, branchesModel, prompts } = this.collaborators;
    const stored = conversationsModel.getOne(conversationId);
    if (!stored) throw new Error('Chat conversation not found.');
    if (!text?.trim()) throw new Error('Chat message cannot be empty.');
    if (branchesModel.getOne(branchId)?.conversationId !== conversationId) {
      throw new Error('Chat branch not found.');
    }
    this.abort(conversationId);

    const promptId = prompts.resolveConversationPromptId(stored, request.promptId);
    const before = readBranchTree(this.collaborators, conversationId).history(branchId);
    const conversation = before.length > 0 ? stored : this.storeSelection(stored, request, promptId);
    const question = storeQuestion(this.collaborators, request);
    this.collaborators.searchIndex.syncMessageIndex([question.id]);
    const isFirst = before.every(({ id, role }) => role !== 'user' || id === question.id);
    return { conversation, request, question, promptId, isFirst };
  }

  /** Ends an answer because the writer stops it, asks something else or deletes the chat. */
  abort(conversationId: string): void {
    this.running.get(conversationId)?.stop({ byWriter: true });
  }

  /** Ends an answer that nobody reads any more. The page offers to ask for it again. */
  interrupt(conversationId: string): void {
    this.running.get(conversationId)?.stop({ byWriter: false });
  }

  /** Called when the program quits. */
  interruptAll(): void {
    for (const conversationId of [...this.running.keys()]) this.interrupt(conversationId);
  }

  /** Stores the prompt and model of the first question as those of the chat. */
  private storeSelection(
    conversation: ChatConversation,
    { persistSelection = true, modelConfig }: ChatSendRequest,
    promptId: string | null,
  ): ChatConversation {
    const { id, kind } = conversation;
    const choice = definedFields({
      promptId:
        kind === 'standard' && promptId !== conversation.promptId ? (promptId ?? undefined) : undefined,
      providerConnectionId: modelConfig?.connectionId,
      modelId: modelConfig?.modelId,
    });
    return persistSelection && choice
      ? this.collaborators.conversationsModel.update(id, choice)
      : conversation;
  }
}
