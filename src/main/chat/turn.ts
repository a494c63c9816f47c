import { setImmediate as nextTurn } from 'node:timers/promises';
import type { ChatConversation } from '#shared/records/chat';
import type { TokenUsage, ToolChunk } from '#shared/records/generation';
import type { ModelConfig } from '#shared/records/models';
import type { GenerationCallbacks, LlmService, ToolProvider } from '../llm/generation';
import { given } from '../records/patches';
import { logger } from '../storage/logging';
import type { ChatForks } from './forks';
import { resolveContextLengthForModel } from './generation-info';
import {
  type AskedQuestion,
  type PreparationCollaborators,
  type PreparedRun,
  prepareRun,
} from './preparation';
import { ChatReply } from './reply';
import type { ChatSearchIndex } from './search-index';
import { type ChatToolRegistry, ChatToolsPlugin } from './tools';

const log = logger.child('CHAT_SERVICE');

/** News for the page that asked, one of the last two at the end. */
export interface ChatStreamCallbacks {
  onData: (chunk: { messageId: string; text: string }) => void;
  onThinking?: (state: { isThinking: boolean }) => void;
  onReasoning?: (chunk: { messageId: string; text: string }) => void;
  onTool?: (event: { messageId: string; tool: ToolChunk }) => void;
  onUsage?: (event: { messageId: string; usage: TokenUsage }) => void;
  onComplete: (result: { messageId: string }) => void;
  onError: (error: unknown) => void;
}

export interface TurnCollaborators extends PreparationCollaborators {
  llmService: LlmService;
  toolRegistry: ChatToolRegistry | null;
  forks: ChatForks;
  searchIndex: ChatSearchIndex;
  onConversationUpdated?: (conversation: ChatConversation) => void;
}

export interface Answer {
  text: string;
  model: ModelConfig | null;
}

/** One answer, from the question to the moment when all that came of it is stored. */
export class ChatTurn {
  private readonly stopping = new AbortController();
  private reply: ChatReply | undefined;
  private isOver = false;
  /** The writer has had enough of the answer: what there is of it counts as the whole. */
  private isStopped = false;

  constructor(
    private readonly desk: TurnCollaborators,
    private readonly asked: AskedQuestion,
    private readonly callbacks: ChatStreamCallbacks,
    /** Called once, when everything is stored. Only a whole answer is handed over. */
    private readonly onOver: (answer?: Answer) => void,
  ) {}

  /** None before a model has begun. */
  get messageId(): string | undefined {
    return this.reply?.messageId;
  }

  /** Resolves when a model has begun to answer. */
  async start(): Promise<void> {
    try {
      const prepared = await prepareRun(this.desk, this.asked);
      this.stopIfGone();
      if (!this.isOver) this.run(prepared);
    } catch (error) {
      if (this.isOver) return;
      this.isOver = true;
      this.takeBackRegeneration();
      this.onOver();
      throw error;
    }
  }

  /** The reply is stored as far as it goes when this returns. */
  stop({ byWriter }: { byWriter: boolean }): void {
    this.isStopped = byWriter;
    this.stopping.abort();
    this.fail(Object.assign(new Error('Chat generation aborted.'), { name: 'AbortError' }));
  }

  /** The chat may have gone with its novel. */
  private stopIfGone(): void {
    if (!this.desk.messagesModel.getOne(this.asked.question.id)) this.stop({ byWriter: true });
  }

  private run(prepared: PreparedRun): void {
    const { messages, model } = prepared;
    const reply = this.beginReply(prepared);
    const tools = this.offerTools(prepared);
    const { reasoningEffort } = this.asked.request;
    const options = {
      abortSignal: this.stopping.signal,
      ...(tools && { tools: true }),
      ...(reasoningEffort && { reasoningEffort }),
    };
    this.desk.llmService
      .generate(messages, this.callbacksFor(reply, model), model, options, tools && { plugins: [tools] })
      .catch((error) => this.fail(error));
  }

  private beginReply({ generationInfo }: PreparedRun): ChatReply {
    const { conversationId, branchId, sourceAssistantMessageId, sourceUserMessageId } = this.asked.request;
    const isAnew = sourceAssistantMessageId || sourceUserMessageId;
    const message = this.desk.messagesModel.create({
      conversationId,
      branchId,
      role: 'assistant',
      content: '',
      metadataJson: {
        ...given({
          generationInfo,
          regeneration: isAnew ? { sourceAssistantMessageId, sourceUserMessageId } : undefined,
        }),
        isUnfinished: true,
      },
    });
    this.desk.searchIndex.syncMessageIndex([this.asked.question.id, message.id]);
    this.reply = new ChatReply(this.desk, message);
    return this.reply;
  }

  private offerTools({ attachedLoreEntryIds, knownTexts }: PreparedRun): ToolProvider | undefined {
    const { toolRegistry: registry, prompts } = this.desk;
    const { conversation, question, promptId } = this.asked;
    if (!conversation.novelId || !registry?.listToolSchemas().length) return undefined;
    const plugin = new ChatToolsPlugin(registry, {
      novelId: conversation.novelId,
      allowHiddenLoreEntryIds: attachedLoreEntryIds.size > 0 ? attachedLoreEntryIds : undefined,
      undoGroupId: `chat_message:${question.id}`,
      undoSource: 'chat_tool',
      isNsfw: prompts.isNsfw(promptId),
      abortSignal: this.stopping.signal,
      knownTexts,
    });
    return {
      getTools: () => plugin.getTools(),
      execute: async (context, call) => {
        // A model may call forty tools in a row. Others have their turns in between: the writer may stop it.
        await nextTurn();
        this.stopIfGone();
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
        if (!this.isOver) take(event);
      };
    return {
      onData: whileRunning(({ text }) => {
        callbacks.onData({ messageId, text: reply.addText(text) });
        if (reply.isToBeKept) this.keep(reply);
      }),
      onThinking: whileRunning((isThinking) => callbacks.onThinking?.({ isThinking })),
      onReasoning: whileRunning(({ text = '' }) => {
        reply.addReasoning(text);
        callbacks.onReasoning?.({ messageId, text });
      }),
      onUsage: whileRunning((usage) => {
        reply.noteUsage(usage);
        callbacks.onUsage?.({ messageId, usage });
      }),
      onTool: (tool) => {
        if (this.isOver) reply.recordLateTool(tool);
        else if (reply.recordTool(tool)) callbacks.onTool?.({ messageId, tool });
      },
      onComplete: () => void this.complete(reply, model),
      onError: (error) => this.fail(error),
    };
  }

  private async complete(reply: ChatReply, model: ModelConfig | null): Promise<void> {
    const contextLength = await this.findContextLength(reply, model);
    if (this.isOver) return;
    this.isOver = true;
    this.tryToStore('Failed to persist assistant message content.', () =>
      reply.store({ isFinished: true, contextLength }),
    );
    this.onOver({ text: reply.text, model });
    this.callbacks.onComplete({ messageId: reply.messageId });
  }

  private async findContextLength(reply: ChatReply, model: ModelConfig | null) {
    if (!reply.lacksContextLength || !model) return undefined;
    return resolveContextLengthForModel(this.desk.llmProvidersModel, model).catch(() => undefined);
  }

  private fail(error: unknown): void {
    if (this.isOver) return;
    this.isOver = true;
    const { conversationId, branchId } = this.asked.request;
    const place = { conversationId, branchId, messageId: this.messageId };
    if (isTurnAborted(error, this.stopping.signal)) {
      log.info('Chat generation aborted.', place);
      this.tryToStore('Failed to finalize aborted assistant message.', () => this.keepWhatIsThere(false));
      this.onOver();
      this.callbacks.onError(namedAbort(error));
    } else {
      log.error('Chat generation failed.', { ...place, error });
      this.tryToStore('Failed to finalize failed assistant message.', () => this.keepWhatIsThere(true));
      this.onOver();
      this.callbacks.onError(error);
    }
  }

  /** An answer of which nothing came leaves nothing behind. */
  private keepWhatIsThere(hasFailed: boolean): void {
    const { reply } = this;
    if (reply?.isWorthKeeping || (hasFailed && reply?.hasReasoning))
      reply.store({ isFinished: this.isStopped });
    else if (!hasFailed || !this.takeBackRegeneration()) reply?.drop();
  }

  /** Other windows than the one that asked may show the chat. */
  private keep(reply: ChatReply): void {
    const { conversationsModel, onConversationUpdated } = this.desk;
    this.stopIfGone();
    if (this.isOver) return;
    reply.keep();
    onConversationUpdated?.(conversationsModel.getOne(this.asked.conversation.id)!);
  }

  private takeBackRegeneration(): boolean {
    const { request, question } = this.asked;
    if (!request.sourceAssistantMessageId) return false;
    const said = [question.id, this.messageId];
    return this.desk.forks.takeBackIfUnanswered(request.branchId, said);
  }

  /** The page hears of the end also when the storing fails. */
  private tryToStore(failure: string, store: () => void): void {
    const { conversationsModel, searchIndex, onConversationUpdated } = this.desk;
    const { conversation } = this.asked;
    if (!conversationsModel.getOne(conversation.id)) return;
    try {
      store();
      if (this.messageId) searchIndex.syncMessageIndex([this.messageId]);
      onConversationUpdated?.(conversationsModel.update(conversation.id, {}));
    } catch (error) {
      log.error(failure, error);
    }
  }
}

/** Some services speak of an abort where the others have a name for it. */
function isTurnAborted(error: unknown, signal: AbortSignal): boolean {
  if (signal.aborted) return true;
  return error instanceof Error && (error.name === 'AbortError' || /abort/i.test(error.message));
}

function namedAbort(thrown: unknown): Error {
  const error = thrown instanceof Error ? thrown : new Error('Chat generation aborted.');
  if (!error.name || error.name === 'Error') error.name = 'AbortError';
  return error;
}
