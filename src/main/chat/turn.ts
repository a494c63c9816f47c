import { setImmediate as nextTurn } from 'node:timers/promises';
import type { RunCallbacks } from '#shared/channels/define';
import type { ChatConversation } from '#shared/records/chat';
import type { AnswerPieces } from '#shared/records/generation';
import type { ModelConfig } from '#shared/records/models';
import type { GenerationCallbacks, LlmService, ToolProvider } from '../llm/generation';
import { definedFields } from '../records/patches';
import { logger } from '../storage/logging';
import type { ChatForks } from './forks';
import { resolveContextLengthForModel } from './generation-info';
import { undoGroupOf } from './messages-for-model';
import {
  type AskedQuestion,
  type PreparationCollaborators,
  type PreparedRun,
  prepareRun,
} from './prepare-run';
import { ChatReply } from './reply';
import type { ChatSearchIndex } from './search-index';
import { ChatToolsPlugin } from './tools';

const log = logger.child('CHAT_SERVICE');

/** Sends the events of an answer to the page. The last one is either `onComplete` or `onError`. */
export type ChatStreamCallbacks = RunCallbacks<AnswerPieces>;

export interface TurnCollaborators extends PreparationCollaborators {
  llmService: LlmService;
  forks: ChatForks;
  searchIndex: ChatSearchIndex;
  savePages: (deletedIds?: string[]) => Promise<void>;
  onConversationUpdated: (conversation: ChatConversation) => void;
}

export interface Answer {
  text: string;
  model: ModelConfig | null;
}

/** One answer, from the question until everything is stored. */
export class ChatTurn {
  private readonly abortController = new AbortController();
  private reply: ChatReply | undefined;
  private hasEnded = false;
  private isStoppedByWriter = false;

  constructor(
    private readonly collaborators: TurnCollaborators,
    private readonly askedQuestion: AskedQuestion,
    private readonly callbacks: ChatStreamCallbacks,
    /** Called once, when everything is stored. Receives the answer only if it is complete. */
    private readonly onEnd: (answer?: Answer) => void,
  ) {}

  /** Undefined until the model is asked. */
  get messageId(): string | undefined {
    return this.reply?.messageId;
  }

  /** Resolves when the model has been asked, or when the answer was stopped before. */
  async start(): Promise<void> {
    try {
      await this.collaborators.savePages();
      const prepared = await prepareRun(this.collaborators, this.askedQuestion);
      this.stopIfChatDeleted();
      if (!this.hasEnded) this.run(prepared);
    } catch (error) {
      if (this.hasEnded) return;
      this.hasEnded = true;
      this.tryToStore('Failed to remove the branch of an unanswered regeneration.', () =>
        this.removeRegenerationBranch(),
      );
      this.onEnd();
      throw error;
    }
  }

  /** Aborts the answer. Its text so far is stored before this returns. */
  stop({ byWriter }: { byWriter: boolean }): void {
    this.isStoppedByWriter = byWriter;
    this.abortController.abort();
    this.fail(Object.assign(new Error('Chat generation aborted.'), { name: 'AbortError' }));
  }

  /** The writer may delete the novel with its chats while an answer is being written. */
  private stopIfChatDeleted(): void {
    if (!this.collaborators.messagesModel.getOne(this.askedQuestion.question.id))
      this.stop({ byWriter: true });
  }

  private run(prepared: PreparedRun): void {
    const { messages, model } = prepared;
    const reply = this.beginReply(prepared);
    const tools = this.offerTools(prepared);
    const { reasoningEffort } = this.askedQuestion.request;
    const options = {
      abortSignal: this.abortController.signal,
      ...(tools && { tools: true }),
      ...(reasoningEffort && { reasoningEffort }),
    };
    this.collaborators.llmService
      .generate(messages, this.callbacksFor(reply, model), model, options, tools && { plugins: [tools] })
      .catch((error) => this.fail(error));
  }

  private beginReply({ generationInfo }: PreparedRun): ChatReply {
    const { conversationId, branchId, sourceAssistantMessageId, sourceUserMessageId } =
      this.askedQuestion.request;
    const isRegeneration = sourceAssistantMessageId || sourceUserMessageId;
    const message = this.collaborators.messagesModel.create({
      conversationId,
      branchId,
      role: 'assistant',
      content: '',
      metadataJson: {
        ...definedFields({
          generationInfo,
          regeneration: isRegeneration ? { sourceAssistantMessageId, sourceUserMessageId } : undefined,
        }),
        isUnfinished: true,
      },
    });
    this.reply = new ChatReply(this.collaborators, message);
    return this.reply;
  }

  private offerTools({ knownTexts }: PreparedRun): ToolProvider | undefined {
    const { toolRegistry: registry, prompts } = this.collaborators;
    const { conversation, question, promptId } = this.askedQuestion;
    if (!conversation.novelId || !registry.listToolSchemas().length) return undefined;
    const plugin = new ChatToolsPlugin(registry, {
      novelId: conversation.novelId,
      undoGroupId: undoGroupOf(question),
      isNsfw: prompts.isNsfw(promptId),
      abortSignal: this.abortController.signal,
      knownTexts,
      savePages: async (deletedIds) => {
        await this.collaborators.savePages(deletedIds);
        this.stopIfChatDeleted();
      },
    });
    return {
      getTools: () => plugin.getTools(),
      execute: async (context, call) => {
        // A model may call forty tools in a row. Without this pause, a click on Stop would only be handled after the
        // last one.
        await nextTurn();
        return plugin.execute(context, call);
      },
    };
  }

  private callbacksFor(reply: ChatReply, model: ModelConfig | null): GenerationCallbacks {
    const { messageId } = reply;
    const { callbacks } = this;
    const whileRunning =
      <Event>(take: (event: Event) => void) =>
      (event: Event) => {
        if (!this.hasEnded) take(event);
      };
    return {
      onData: whileRunning(({ text }) => {
        callbacks.onData({ messageId, text: reply.addText(text) });
        if (reply.isSaveDue) this.saveProgress(reply);
      }),
      onThinking: whileRunning((isThinking) => callbacks.onThinking({ isThinking })),
      onReasoning: whileRunning((piece) => {
        reply.addReasoning(piece);
        callbacks.onReasoning({ messageId, ...piece });
      }),
      onUsage: whileRunning((usage) => {
        reply.setUsage(usage);
        callbacks.onUsage({ messageId, usage });
      }),
      onTool: (tool) => {
        if (this.hasEnded) reply.recordLateTool(tool);
        else if (reply.recordTool(tool)) callbacks.onTool({ messageId, tool });
      },
      onComplete: () => void this.complete(reply, model),
      onError: (error) => this.fail(error),
    };
  }

  private async complete(reply: ChatReply, model: ModelConfig | null): Promise<void> {
    const contextLength = await this.findContextLength(reply, model);
    // The service may take long to tell the length. The writer can stop the answer meanwhile.
    if (this.hasEnded) return;
    this.hasEnded = true;
    this.tryToStore('Failed to persist assistant message content.', () =>
      reply.store({ endedBy: 'model', contextLength }),
    );
    this.onEnd({ text: reply.text, model });
    this.callbacks.onComplete({ messageId: reply.messageId });
  }

  /** An unknown length is no error: the answer is then stored without the share of the context window that it fills. */
  private async findContextLength(reply: ChatReply, model: ModelConfig | null) {
    if (!reply.lacksContextLength || !model) return undefined;
    return resolveContextLengthForModel(this.collaborators.llmProvidersModel, model).catch(() => undefined);
  }

  private fail(error: unknown): void {
    if (this.hasEnded) return;
    this.hasEnded = true;
    const { conversationId, branchId } = this.askedQuestion.request;
    const ids = { conversationId, branchId, messageId: this.messageId };
    // The words of an error say nothing: a server that has crashed may also call that an abort.
    if (this.abortController.signal.aborted) {
      log.info('Chat generation aborted.', ids);
      this.tryToStore('Failed to finalize aborted assistant message.', () =>
        this.storePartialReply({ hasFailed: false }),
      );
      this.onEnd();
      this.callbacks.onError(toAbortError(error));
    } else {
      log.error('Chat generation failed.', { ...ids, error });
      this.tryToStore('Failed to finalize failed assistant message.', () =>
        this.storePartialReply({ hasFailed: true }),
      );
      this.onEnd();
      this.callbacks.onError(error);
    }
  }

  /**
   * Stores the answer so far, or deletes its message if there is nothing to store. A regeneration that fails without an
   * answer is deleted with its branch, so that the previous answer shows again. A stopped one keeps its branch.
   */
  private storePartialReply({ hasFailed }: { hasFailed: boolean }): void {
    const { reply, isStoppedByWriter } = this;
    if (!reply?.hasOutput && hasFailed && this.removeRegenerationBranch()) return;
    if (reply?.hasOutput || (hasFailed && reply?.hasReasoning))
      reply.store({ endedBy: isStoppedByWriter ? 'writer' : undefined });
    else reply?.delete();
  }

  /** Saves the text so far and notifies the other windows that may show the chat. */
  private saveProgress(reply: ChatReply): void {
    const { conversationsModel, onConversationUpdated } = this.collaborators;
    this.stopIfChatDeleted();
    if (this.hasEnded) return;
    reply.savePartialText();
    onConversationUpdated(conversationsModel.getOne(this.askedQuestion.conversation.id)!);
  }

  private removeRegenerationBranch(): boolean {
    const { request, question } = this.askedQuestion;
    if (!request.sourceAssistantMessageId) return false;
    const messageIds = [question.id, this.messageId];
    return this.collaborators.forks.removeIfUnanswered(request.branchId, messageIds);
  }

  /** Errors are only logged, so that the page always learns that the answer has ended. */
  private tryToStore(failure: string, store: () => void): void {
    const { conversationsModel, searchIndex, onConversationUpdated } = this.collaborators;
    const { conversation } = this.askedQuestion;
    if (!conversationsModel.getOne(conversation.id)) return;
    try {
      store();
      if (this.messageId) searchIndex.syncMessageIndex([this.messageId]);
      onConversationUpdated(conversationsModel.markChanged(conversation.id));
    } catch (error) {
      log.error(failure, error);
    }
  }
}

function toAbortError(thrown: unknown): Error {
  const error = thrown instanceof Error ? thrown : new Error('Chat generation aborted.');
  if (!error.name || error.name === 'Error') error.name = 'AbortError';
  return error;
}
