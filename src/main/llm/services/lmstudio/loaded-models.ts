import type { LLM, LLMNamespace } from '@lmstudio/sdk';
import { addressOf } from '#shared/models/settings';
import { classifyProviderError } from '../../errors/kinds';
import type { Run } from '../client';
import { contextFor } from '../context';
import { rejectOnAbort } from '../reject-on-abort';

/** The least context to request: a chat with its tools has room in it, and what they read of the story. */
const CHAT_CONTEXT = 16_384;

interface LoadedModel {
  model: LLM;
  /** LM Studio's reference to it, which changes each time that it is loaded. */
  instance: string;
}

/**
 * The models that LM Studio has loaded. They stay loaded, because other windows and programs may be using them. Only one that
 * this program has loaded is loaded again, when a request needs more room.
 */
export class LoadedModels {
  /** The instances that this program has loaded since it started. Those of earlier days are stored with their models. */
  private readonly own = new Set<string>();
  /** The answers that are being written, each with the instance of its model. */
  private readonly answers = new Map<Promise<void>, string>();
  /** The last request for a model of each server. */
  private readonly requests = new Map<string | null, Promise<unknown>>();

  /** Asks a model, which LM Studio loads if it has to. */
  async use(llm: LLMNamespace, run: Run, signal: AbortSignal, ask: (model: LLM) => Promise<void>) {
    const server = addressOf(run.runtime.connection);
    // Requests get their models one after another, so that none loses its model to the next one.
    const getting = Promise.resolve(this.requests.get(server)).then(() =>
      Promise.race([this.getWithRoom(llm, run, signal), rejectOnAbort(signal)]),
    );
    this.requests.set(
      server,
      getting.catch(() => {}),
    );
    const { model, instance } = await getting;
    const answer = ask(model);
    this.answers.set(answer, instance);
    return answer.finally(() => this.answers.delete(answer));
  }

  private async getWithRoom(llm: LLMNamespace, run: Run, signal: AbortSignal): Promise<LoadedModel> {
    const { messages, tools, opts, runtime, storeLoaded } = run;
    const { modelId, modelSummary } = runtime;
    const { maxContextLength = Number.POSITIVE_INFINITY, runtimeContextLength = 0 } = modelSummary ?? {};
    const needed = contextFor({ messages, tools: tools?.schemas }, opts.maxTokens, maxContextLength) ?? 0;
    // No less than the last time, which may have been the writer's own choice.
    const wanted = Math.min(Math.max(needed, CHAT_CONTEXT, runtimeContextLength), maxContextLength);
    const getOrLoad = async (least: number) => {
      const loadedBefore = await llm.listLoaded();
      const model = await load(llm, modelId, { wanted, least }, signal);
      const { instanceReference: instance, contextLength } = await model.getModelInfo();
      const isNew = !loadedBefore.some(({ identifier }) => identifier === model.identifier);
      const hasRoom = contextLength >= needed;
      // A chat warns of questions that exceed the known length. A first length is not stored, because it would only make the
      // chat warn of questions for which the model is loaded again anyway.
      if (runtimeContextLength && contextLength > runtimeContextLength)
        storeLoaded({ runtimeContextLength: contextLength });
      // One that got too little would not get more the next time.
      if (isNew && hasRoom) {
        this.own.add(instance);
        storeLoaded({ loadedInstance: instance });
      }
      return { model, instance, contextLength, hasRoom };
    };
    const loaded = await getOrLoad(Math.min(wanted, CHAT_CONTEXT));
    const { model, instance, contextLength, hasRoom } = loaded;
    const isOwn = this.own.has(instance) || modelSummary?.loadedInstance === instance;
    if (hasRoom || !isOwn) return loaded;
    const others = [...this.answers].flatMap(([answer, used]) => (used === instance ? answer : []));
    if (others.length > 0) {
      await Promise.allSettled(others);
      // The writer may have loaded another one meanwhile.
      return this.getWithRoom(llm, run, signal);
    }
    await model.unload();
    return getOrLoad(contextLength);
  }
}

/** Returns a model. If LM Studio has to load it, it gets as much of the wanted context as the machine has memory for. */
async function load(
  llm: LLMNamespace,
  modelId: string,
  { wanted, least }: Record<'wanted' | 'least', number>,
  signal: AbortSignal,
): Promise<LLM> {
  const request = (config = {}) => {
    // The library only notices a signal that aborts later.
    signal.throwIfAborted();
    return llm.model(modelId, { signal, verbose: false, config });
  };
  for (let contextLength = wanted; ; contextLength = Math.max(contextLength >> 1, least)) {
    try {
      return await request({ contextLength });
    } catch (error) {
      if (classifyProviderError(error) !== 'model_load_failed') throw error;
    }
    // The writer's own settings in LM Studio are for this machine.
    if (contextLength === least) return request();
  }
}
