import { setTimeout as wait } from 'node:timers/promises';
import type { WebSocketConnection } from '@copilotkit/aimock';
import { type Asked, answerTo, inPieces, objectionTo, type Setting } from './play';

// biome-ignore lint/suspicious/noExplicitAny: whatever the client sends
type Message = any;

const CONTEXT = 'llm.load.contextLength';

/** The loaded models of the simulated LM Studio, each with the context length that was requested for it. */
export class LoadedModels {
  private readonly models = new Map<string, { contextLength?: number; reference: string }>();
  private count = 0;

  /** A model gets another reference each time that it is loaded. */
  load = (id: string, contextLength?: number): unknown =>
    this.models.set(id, { contextLength, reference: `instance-${++this.count}` });
  unload = (id: string) => this.models.delete(id);
  list = () => [...this.models.keys()];
  contextOf = (id: string) => this.models.get(id)?.contextLength;
  referenceTo = (id: string) => this.models.get(id)?.reference ?? 'none';
  find = (reference: string) => this.list().find((id) => this.referenceTo(id) === reference);
}

const UNLOADED = 'The model has been unloaded: invalid instance reference';

const countTokens = (text: string) => text.match(/[\p{L}\p{N}]+/gu)?.length ?? 0;

/** The objection to a prompt that is too long. Only what follows the first question can be left out of it. */
export function objectionToLength(messages: Asked['messages'], tools: object[], context: number) {
  const kept = messages.slice(0, messages.findIndex(({ role }) => role === 'user') + 1);
  const length = countTokens(JSON.stringify([kept.map(({ content }) => content), tools]));
  return length >= context ? { length, context } : undefined;
}

/** A socket with LM Studio's own protocol, limited to the messages that the program uses. */
export class LmStudioLine {
  private readonly socket: WebSocketConnection;
  private readonly setting: Setting;
  private readonly loaded: LoadedModels;
  private readonly cancelled = new Set<number>();
  private isGreeted = false;

  constructor(socket: WebSocketConnection, setting: Setting, loaded: LoadedModels) {
    this.socket = socket;
    this.setting = setting;
    this.loaded = loaded;
    socket.on('message', (data: string) => this.hear(JSON.parse(data)));
    // Clients that cancel may reset the connection. Without a listener, that would end the tests.
    socket.on('error', () => socket.destroy());
  }

  private send(message: object) {
    if (!this.socket.isClosed) this.socket.send(JSON.stringify(message));
  }

  private hear(message: Message) {
    if (!this.isGreeted) {
      this.isGreeted = true;
      return this.send(this.setting.fault === 'nonsense' ? { hello: 'there' } : { success: true });
    }
    if (this.setting.fault === 'silent') return;
    if (this.setting.fault === 'endless line') return this.send({ endless: 'On and on. '.repeat(2_000_000) });
    const { type, endpoint, callId, channelId } = message;
    if (type === 'rpcCall') this.answerCall(callId, message);
    if (type === 'channelSend' && message.message.type === 'cancel') this.cancelled.add(channelId);
    if (type !== 'channelCreate') return;
    if (endpoint === 'getOrLoad') this.getOrLoad(channelId, message.creationParameter);
    if (endpoint === 'predict') void this.predict(channelId, message.creationParameter);
  }

  private answerCall(callId: number, message: Message) {
    try {
      this.send({ type: 'rpcResult', callId, result: this.answer(message) });
    } catch (error) {
      this.send({ type: 'rpcError', callId, error: describeError((error as Error).message) });
    }
  }

  private answer({ endpoint, parameter }: Message): unknown {
    const { models } = this.setting;
    switch (endpoint) {
      case 'listDownloadedModels':
        return models.map((id) => this.describe(id));
      case 'listLoaded':
        return this.loaded.list().map((id) => this.describe(id));
      case 'getModelInfo':
        return this.describeInstance(parameter);
      case 'getLoadConfig':
        return { fields: [{ key: CONTEXT, value: this.describeInstance(parameter).contextLength }] };
      case 'unloadModel':
        if (!this.loaded.unload(parameter.identifier)) throw new Error('Cannot find a model to unload.');
        return undefined;
      case 'applyPromptTemplate': {
        const messages = readHistory(parameter.history);
        const objection = objectionTo(messages, this.setting);
        if (objection) throw new Error(objection);
        const turns = messages.map(({ role, content }) => `<${role}> ${content} `);
        return { formatted: turns.join('') + JSON.stringify(parameter.opts.toolDefinitions ?? []) };
      }
      case 'countTokens':
        return { tokenCount: countTokens(parameter.inputString) };
    }
  }

  private getOrLoad(channelId: number, { identifier: id, loadConfigStack }: Message) {
    if (!this.setting.models.includes(id)) return this.fail(channelId, `Model not found: ${id}`);
    if (this.loaded.list().includes(id))
      return this.tell(channelId, { type: 'alreadyLoaded', info: this.describe(id) });
    const requested = fieldsOf(loadConfigStack).find(({ key }) => key === CONTEXT)?.value;
    if (requested > this.setting.memory)
      return this.fail(channelId, 'Model loading was stopped due to insufficient system resources.');
    this.loaded.load(id, requested);
    this.tell(channelId, { type: 'loadSuccess', info: this.describe(id) });
  }

  private async predict(channelId: number, { modelSpecifier, history, predictionConfigStack }: Message) {
    const model = this.loaded.find(modelSpecifier.instanceReference);
    if (!model) return this.fail(channelId, UNLOADED);
    const { value } =
      fieldsOf(predictionConfigStack).findLast(({ key }) => key === 'llm.prediction.tools') ?? {};
    const schemas: Message[] = value?.tools ?? [];
    const messages = readHistory(history);
    const tooLong = objectionToLength(messages, schemas, this.describe(model).contextLength);
    if (tooLong)
      return this.fail(
        channelId,
        `Trying to keep the first ${tooLong.length} tokens when context the overflows. However, the model is loaded with context length of only ${tooLong.context} tokens, which is not enough. Try to load the model with a larger context length, or provide a shorter input`,
      );
    const tools = schemas.map((tool) => tool.function.name);
    const answer = answerTo({ model, messages, tools }, this.setting);
    if (answer.refusal) return this.fail(channelId, answer.refusal.message);

    const pieces = [
      ...inPieces(answer.reasoning).map((content) => ({ content, reasoningType: 'reasoning' })),
      ...inPieces(answer.text).map((content) => ({ content, reasoningType: 'none' })),
    ];
    for (const piece of pieces) {
      await wait(this.setting.pace);
      if (this.cancelled.has(channelId) || this.socket.isClosed) break;
      const fragment = { ...piece, tokensCount: 1, containsDrafted: false, isStructural: false };
      this.tell(channelId, { type: 'fragment', fragment });
      if (this.setting.fault === 'cut') return this.socket.destroy();
      if (this.setting.fault === 'error') return this.fail(channelId, 'Too much to do.');
    }
    for (const [index, call] of (answer.calls ?? []).entries()) {
      this.tell(channelId, { type: 'toolCallGenerationStart' });
      const toolCallRequest = { type: 'function', id: String(index), ...call };
      this.tell(channelId, { type: 'toolCallGenerationEnd', toolCallRequest });
    }
    if (answer.unreadableCall)
      this.tell(channelId, { type: 'toolCallGenerationFailed', error: describeError(answer.unreadableCall) });
    const stopReason = this.cancelled.has(channelId) ? 'userStopped' : (answer.stopReason ?? 'eosFound');
    const stats = {
      stopReason,
      promptTokensCount: 7,
      predictedTokensCount: pieces.length,
      totalTokensCount: 7 + pieces.length,
    };
    const none = { fields: [] };
    this.tell(channelId, {
      type: 'success',
      stats,
      modelInfo: this.describe(model),
      loadModelConfig: none,
      predictionConfig: none,
    });
  }

  private tell(channelId: number, message: object) {
    this.send({ type: 'channelSend', channelId, message });
  }

  private fail(channelId: number, title: string) {
    this.send({ type: 'channelError', channelId, error: describeError(title) });
  }

  private describeInstance({ specifier }: Message) {
    const model = this.loaded.find(specifier.instanceReference);
    if (!model) throw new Error(UNLOADED);
    return this.describe(model);
  }

  private describe(id: string) {
    const { contextLength } = this.setting;
    return {
      type: 'llm',
      modelKey: id,
      identifier: id,
      instanceReference: this.loaded.referenceTo(id),
      displayName: id.toUpperCase(),
      path: `played/${id}`,
      format: 'gguf',
      sizeBytes: 1,
      vision: false,
      trainedForToolUse: true,
      maxContextLength: 2 * contextLength,
      contextLength: this.loaded.contextOf(id) ?? contextLength,
    };
  }
}

const fieldsOf = ({ layers }: Message): Message[] => layers.flatMap((layer: Message) => layer.config.fields);

const describeError = (title: string) => ({ title, rootTitle: title });

/** Converts the messages to the form of other services, in which each tool result is a separate message. */
function readHistory({ messages }: Message): Asked['messages'] {
  return messages.flatMap(({ role, content }: Message) =>
    role === 'tool'
      ? content.map((part: Message) => ({ role, content: part.content }))
      : { role, content: content.map((part: Message) => part.text ?? '').join('') },
  );
}
