import type { ChatMessage, ChatMessageMetadata, ChatToolInvocationInput } from '#shared/records/chat';
import type { TokenUsage, ToolChunk } from '#shared/records/generation';
import { given } from '../records/patches';
import { logger } from '../storage/logging';
import { ABORTED, isOpen } from './done-by-tools';
import { buildGenerationUsageSnapshot } from './generation-info';
import type { ChatStores } from './stores';

const log = logger.child('CHAT_SERVICE');

/** So many milliseconds of an answer may be lost when the machine stops. */
const KEEP_AFTER = 2000;

type ToolCall = Omit<ChatToolInvocationInput, 'messageId' | 'branchId'>;

/** An answer as a model writes it, and the message in which it is kept. */
export class ChatReply {
  readonly messageId: string;
  text = '';
  private reasoning = '';
  private usage: TokenUsage | undefined;
  private keptAt = Date.now();
  /** By the model's id of the call. */
  private readonly calls = new Map<string, { invocationId: string; isOpen: boolean }>();
  private hasCalledTools = false;
  private isInterrupted = false;

  constructor(
    private readonly stores: ChatStores,
    private readonly message: ChatMessage,
  ) {
    this.messageId = message.id;
  }

  get isWorthKeeping(): boolean {
    return this.text.trim() !== '' || this.hasCalledTools;
  }

  get hasReasoning(): boolean {
    return this.reasoning.trim() !== '';
  }

  /** The last report of the model's use did not say how much it can keep in mind. */
  get lacksContextLength(): boolean {
    return this.usage !== undefined && !Number.isFinite(this.usage.contextLength);
  }

  /** Answers how the piece goes on: what a model says after a call is a paragraph of its own. */
  addText(piece: string): string {
    const isStuck = this.isInterrupted && this.text !== '' && !this.text.endsWith('\n');
    const text = isStuck ? `\n\n${piece}` : piece;
    this.isInterrupted = false;
    this.text += text;
    return text;
  }

  get isToBeKept(): boolean {
    return Date.now() - this.keptAt >= KEEP_AFTER;
  }

  /** Stores what there is of the text. */
  keep(): void {
    this.keptAt = Date.now();
    this.stores.messagesModel.update(this.messageId, { content: this.text });
  }

  addReasoning(text: string): void {
    this.reasoning += text;
  }

  noteUsage(usage: TokenUsage): void {
    this.usage = usage;
  }

  /** False when there was nothing to record, or it could not be recorded. */
  recordTool(event: ToolChunk): boolean {
    this.hasCalledTools = true;
    this.isInterrupted = true;
    try {
      if (event.type === 'tool') this.recordCall(event);
      else if (event.type === 'tool_abort') this.recordRefusal(event);
      else return false;
      return true;
    } catch (error) {
      log.error('Failed to persist tool invocation.', error);
      return false;
    }
  }

  /** What a tool did is told also when its answer comes after the end. */
  recordLateTool(event: ToolChunk): void {
    if (event.type === 'tool' && this.calls.has(event.id)) this.recordTool(event);
  }

  store({ isFinished, contextLength }: { isFinished: boolean; contextLength?: number }): void {
    this.endOpenCalls();
    const { isUnfinished, ...metadata } = this.describe(contextLength);
    this.stores.messagesModel.update(this.messageId, {
      content: this.text,
      metadataJson: isFinished ? (given(metadata) ?? null) : { ...metadata, isUnfinished },
    });
  }

  drop(): void {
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
    const record: ToolCall = {
      toolName: name,
      argsJson: call?.params ?? null,
      resultJson: call?.result ?? null,
      status: state,
      error: hasFailed ? (status ?? null) : null,
    };
    const known = this.calls.get(id);
    const invocationId = known?.invocationId ?? this.record(record);
    if (known) this.stores.toolInvocationsModel.update(invocationId, record);
    this.calls.set(id, { invocationId, isOpen: isOpen(record) });
    this.logCall(record);
  }

  private recordRefusal({ name, params, reason }: Extract<ToolChunk, { type: 'tool_abort' }>): void {
    const cause: unknown = reason?.extra?.reason ?? reason ?? ABORTED;
    const error = typeof cause === 'string' ? cause : JSON.stringify(cause);
    const record = { toolName: name, argsJson: params ?? null, resultJson: reason ?? null, error } as const;
    this.record({ ...record, status: 'canceled' });
    this.logCall({ ...record, status: 'canceled' });
  }

  private record(call: ToolCall): string {
    const { id: messageId, branchId } = this.message;
    return this.stores.toolInvocationsModel.create({ ...call, messageId, branchId }).id;
  }

  private endOpenCalls(): void {
    for (const call of this.calls.values()) {
      if (!call.isOpen) continue;
      call.isOpen = false;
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
