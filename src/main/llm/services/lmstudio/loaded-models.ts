import type { LLM, LLMNamespace } from '@lmstudio/sdk';
import { classifyProviderError } from '../../errors/kinds';
import type { Run } from '../client';
import { contextFor } from '../context';

/** The least context to request: a chat with its tools has room in it, and what they read of the story. */
const CHAT_CONTEXT = 16_384;

/**
 * The models that LM Studio has loaded. They stay loaded, because other windows and programs may be using them. Only one that
 * this program has loaded is loaded again, when a request needs more room.
 */
export class LoadedModels {
  /** The requests that are being answered, each with the instance of its model. */
  private readonly running = new Map<Run, string>();

  /** Runs a request with its model, which LM Studio loads if it has to. */
  async use(llm: LLMNamespace, run: Run, signal: AbortSignal, request: (model: LLM) => Promise<void>) {
    const { model, instance } = await this.getWithRoom(llm, run, signal);
    this.running.set(run, instance);
    try {
      await request(model);
    } finally {
      this.running.delete(run);
    }
  }

  private async getWithRoom(llm: LLMNamespace, run: Run, signal: AbortSignal) {
    const { messages, tools, opts, runtime, report } = run;
    const { modelId, modelSummary, traits } = runtime;
    const { maxContextLength = Number.POSITIVE_INFINITY, runtimeContextLength = 0 } = modelSummary ?? {};
    const needed = contextFor({ messages, tools: tools?.schemas }, opts.maxTokens, maxContextLength) ?? 0;
    const wanted = Math.min(Math.max(needed, CHAT_CONTEXT, runtimeContextLength), maxContextLength);
    const getOrLoad = async () => {
      const loadedBefore = await llm.listLoaded();
      const model = await load(llm, modelId, wanted, signal);
      const { instanceReference: instance, contextLength } = await model.getModelInfo();
      const isNew = !loadedBefore.some(({ identifier }) => identifier === model.identifier);
      const hasRoom = contextLength >= needed;
      // One that got too little would not get more the next time.
      if (isNew && hasRoom) report.onDetectedTraits({ extra: { loadedInstance: instance } });
      return { model, instance, hasRoom };
    };
    const loaded = await getOrLoad();
    const { model, instance, hasRoom } = loaded;
    const isOwn = traits.extra?.loadedInstance === instance;
    if (hasRoom || !isOwn || [...this.running.values()].includes(instance)) return loaded;
    await model.unload();
    return getOrLoad();
  }
}

/** Returns a model. If LM Studio has to load it, it gets as much of the wanted context as the machine has memory for. */
async function load(llm: LLMNamespace, modelId: string, wanted: number, signal: AbortSignal): Promise<LLM> {
  const options = { signal, verbose: false };
  for (let contextLength = wanted; contextLength >= Math.min(wanted, CHAT_CONTEXT); contextLength >>= 1) {
    try {
      return await llm.model(modelId, { ...options, config: { contextLength } });
    } catch (error) {
      if (classifyProviderError(error) !== 'model_load_failed') throw error;
    }
  }
  // The writer's own settings in LM Studio are for this machine.
  return llm.model(modelId, options);
}
