import type { ChatMessage, ChatMessageMetadata, ChatToolInvocationInput } from '#shared/records/chat';
import type { ReasoningChunk, TokenUsage, ToolChunk } from '#shared/records/generation';
import { definedFields } from '../records/patches';
import { logger } from '../storage/logging';
import { buildGenerationUsageSnapshot } from './generation-info';
import { ABORTED, isRunning } from './list-tool-invocations';
import type { ChatStores } from './stores';

const log = logger.child('CHAT_SERVICE');

/** The interval at which a growing answer is saved. A crash loses no more than this. */
const SAVE_INTERVAL_MS = 2000;

type ToolCall = Omit<ChatToolInvocationInput, 'messageId' | 'branchId'>;

/** An answer that a model is writing, and the message in which it is stored. */
export class ChatReply {
  readonly messageId: string;
  text = '';
  private reasoning = '';
  private usage: TokenUsage | undefined;
  private savedAt = Date.now();
  /** The stored invocations by the model's id of the call. */
  private readonly calls = new Map<string, { invocationId: string; isRunning: boolean }>();
  private hasCalledTools = false;
  private followsToolCall = false;

  constructor(
    private readonly stores: ChatStores,
    private readonly message: ChatMessage,
  ) {
    this.messageId = message.id;
  }

  get hasOutput(): boolean {
    return this.text.trim() !== '' || this.hasCalledTools;
  }

  get hasReasoning(): boolean {
    return this.reasoning.trim() !== '';
  }

  /** Whether the service reported the used tokens, but not the size of the context window. */
  get lacksContextLength(): boolean {
    return this.usage !== undefined && !Number.isFinite(this.usage.contextLength);
  }

  /** Adds a piece of text and returns it as added: text that follows a tool call starts a new paragraph. */
  addText(piece: string): string {
    const needsParagraph = this.followsToolCall && this.text !== '' && !this.text.endsWith('\n');
    const text = needsParagraph ? `\n\n${piece}` : piece;
    this.followsToolCall = false;
    this.text += text;
    return text;
  }

  get isSaveDue(): boolean {
    return Date.now() - this.savedAt >= SAVE_INTERVAL_MS;
  }

  savePartialText(): void {
    this.savedAt = Date.now();
    this.stores.messagesModel.update(this.messageId, { content: this.text });
  }

  addReasoning({ text, wasAnswer }: ReasoningChunk): void {
    if (wasAnswer) this.text = this.text.slice(0, -text.length);
    this.reasoning += text;
  }

  setUsage(usage: TokenUsage): void {
    this.usage = usage;
  }

  /** Returns false when the event is not to be recorded, or could not be. */
  recordTool(event: ToolChunk): boolean {
    this.hasCalledTools = true;
    this.followsToolCall = true;
    try {
      if (event.type === 'tool') this.recordCall(event);
      else if (event.type === 'tool_abort') this.recordAbortedCall(event);
      else return false;
      return true;
    } catch (error) {
      log.error('Failed to persist tool invocation.', error);
      return false;
    }
  }

  /** A tool may finish after the answer has ended. Its result is still recorded. */
  recordLateTool(event: ToolChunk): void {
    if (event.type === 'tool' && this.calls.has(event.id)) this.recordTool(event);
  }

  /** The message was created as unfinished, and stays so unless the model or the writer has ended the reply. */
  store({ endedBy, contextLength }: { endedBy?: 'model' | 'writer'; contextLength?: number }): void {
    this.cancelRunningCalls();
    const metadata = this.describe(contextLength);
    if (endedBy) metadata.isUnfinished = undefined;
    if (endedBy === 'writer') metadata.isStopped = true;
    this.stores.messagesModel.update(this.messageId, {
      content: this.text,
      metadataJson: definedFields(metadata) ?? null,
    });
  }

  delete(): void {
    this.stores.messagesModel.deleteMany([this.messageId]);
  }

  private describe(contextLength?: number): ChatMessageMetadata {
    const { metadataJson } = this.message;
    const tokenUsage = this.usage && { ...this.usage, ...(this.lacksContextLength && { contextLength }) };
    return {
      ...metadataJson,
      ...(this.hasReasoning && { reasoningText: this.reasoning }),
      ...(tokenUsage && {
        tokenUsage,
        generationInfo: { ...metadataJson?.generationInfo, usage: buildGenerationUsageSnapshot(tokenUsage) },
      }),
    };
  }

  private recordCall({ id, name, state, status, call }: Extract<ToolChunk, { type: 'tool' }>): void {
    const hasFailed = state === 'error' || state === 'canceled';
    const invocation: ToolCall = {
      toolName: name,
      argsJson: call?.params ?? null,
      resultJson: call?.result ?? null,
      status: state,
      error: hasFailed ? (status ?? null) : null,
    };
    const earlierEvent = this.calls.get(id);
    const invocationId = earlierEvent?.invocationId ?? this.createInvocation(invocation);
    if (earlierEvent) this.stores.toolInvocationsModel.update(invocationId, invocation);
    this.calls.set(id, { invocationId, isRunning: isRunning(invocation) });
    this.logCall(invocation);
  }

  private recordAbortedCall({ name, params, reason }: Extract<ToolChunk, { type: 'tool_abort' }>): void {
    const cause: unknown = reason?.extra?.reason ?? reason ?? ABORTED;
    const error = typeof cause === 'string' ? cause : JSON.stringify(cause);
    const results = { argsJson: params ?? null, resultJson: reason ?? null, error };
    const invocation: ToolCall = { toolName: name, ...results, status: 'canceled' };
    this.createInvocation(invocation);
    this.logCall(invocation);
  }

  private createInvocation(call: ToolCall): string {
    const { id: messageId, branchId } = this.message;
    return this.stores.toolInvocationsModel.create({ ...call, messageId, branchId }).id;
  }

  private cancelRunningCalls(): void {
    for (const call of this.calls.values()) {
      if (!call.isRunning) continue;
      call.isRunning = false;
      this.stores.toolInvocationsModel.update(call.invocationId, { status: 'canceled', error: ABORTED });
    }
  }

  private logCall({ toolName, status, argsJson, resultJson, error }: ToolCall): void {
    const { conversationId, branchId } = this.message;
    const call = { conversationId, branchId, messageId: this.messageId, toolName, status, argsJson };
    if (status === 'running') log.debug('Tool invocation started.', call);
    if (status === 'completed') log.info('Tool invocation completed.', { ...call, resultJson });
    if (status === 'error') log.warn('Tool invocation failed.', { ...call, error });
    if (status === 'canceled') log.warn('Tool invocation canceled.', { ...call, error });
  }
}
