import type { RuntimeConfig } from '../../runtime-resolver';

type Model = Pick<RuntimeConfig, 'connection' | 'modelId'>;
const keyOf = ({ connection, modelId }: Model) => `${connection.id}:${modelId}`;

/** The time for which Ollama keeps a model loaded after its last answer. */
const KEEP_ALIVE_MS = 5 * 60_000;

/**
 * The context with which each model is loaded. Ollama loads a model again for any other size, even a smaller one, so a
 * short prompt uses the context that is loaded.
 */
export class LoadedContexts {
  private readonly loaded = new Map<string, { context: number; until: number }>();

  /** `needed` is undefined when the default context is enough. */
  contextToRequest(model: Model, needed = 0): number | undefined {
    const { context = 0, until = 0 } = this.loaded.get(keyOf(model)) ?? {};
    return (until > Date.now() ? Math.max(context, needed) : needed) || undefined;
  }

  /** Records the context of an answer. */
  record(model: Model, context = 0): void {
    this.loaded.set(keyOf(model), { context, until: Date.now() + KEEP_ALIVE_MS });
  }
}
