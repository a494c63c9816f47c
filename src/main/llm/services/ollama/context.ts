import type { RuntimeConfig } from '../../runtime';

/** What most machines give a model when nobody asks for more. What does not fit is cut off without a word. */
const USUAL_CONTEXT = 4096;
const ROOM_FOR_ANSWER = 2048;

/** Enough for prose in any script: a token has seldom more than three bytes. */
const countGenerously = (text: string) => Math.ceil(Buffer.byteLength(text) / 3);

/** The context to ask for, or nothing when the usual one is enough. */
export function contextFor(
  request: object,
  maxTokens = ROOM_FOR_ANSWER,
  modelLength = Number.POSITIVE_INFINITY,
) {
  const needed = countGenerously(JSON.stringify(request)) + Math.max(maxTokens, ROOM_FOR_ANSWER);
  if (needed <= USUAL_CONTEXT) return undefined;
  return Math.min(2 ** Math.ceil(Math.log2(needed)), modelLength);
}

type Model = Pick<RuntimeConfig, 'connection' | 'modelId'>;
const keyOf = ({ connection, modelId }: Model) => `${connection.id}:${modelId}`;

/** In milliseconds: Ollama keeps a model in memory for so long after its last answer. */
const STAYS_LOADED = 5 * 60_000;

/**
 * Every other context makes Ollama load the model again, also a smaller one. There are few sizes for that reason, and
 * what needs little room is asked in the room that is there.
 */
export class LoadedContexts {
  private readonly loaded = new Map<string, { context: number; until: number }>();

  /** `needed`: nothing when the usual context is enough. */
  roomFor(model: Model, needed = 0): number | undefined {
    const { context = 0, until = 0 } = this.loaded.get(keyOf(model)) ?? {};
    return (until > Date.now() ? Math.max(context, needed) : needed) || undefined;
  }

  /** The model has answered in this room. */
  keep(model: Model, context = 0): void {
    this.loaded.set(keyOf(model), { context, until: Date.now() + STAYS_LOADED });
  }
}
