/*
 * Decides from a model's name, and the few facts the service lists about it, whether the model can
 * chat, which reasoning efforts it offers and which reasoning options a request carries. These
 * answers are computed from name patterns and small tables without a request. The answer limit is
 * the exception: it is asked from the service through a shared cache.
 */
import { type GoogleGenAI, type Model, type ThinkingConfig, ThinkingLevel } from '@google/genai/web';
import type { ReasoningCapability, ReasoningEffort } from '#shared/records/models';
import { createPromiseCache } from '../promise-cache';

/**
 * Nothing anchors the pattern, so a word counts anywhere in the name: gemini-2.5-flash-image is
 * left out because of its ending.
 */
const NO_CHAT = /embedding|aqa|image|imagen|banana|tts|audio|live|veo|lyria|robotics|computer-use|omni/;

export function canChat({ name = '', supportedActions }: Model): boolean {
  // A model that lists no actions passes; only a list without generateContent rules it out.
  return !NO_CHAT.test(name) && (supportedActions?.includes('generateContent') ?? true);
}

/** Reasoning efforts by model name, since the service does not list them. The first match counts. */
const families: { name: RegExp; efforts: ReasoningEffort[] }[] = [
  { name: /gemini-(?:1|2\.0)/, efforts: [] },
  { name: /gemini-2\.5-pro/, efforts: ['low', 'medium', 'high'] },
  { name: /gemini-2\.5/, efforts: ['off', 'low', 'medium', 'high'] },
  { name: /gemini-3-pro/, efforts: ['low', 'high'] },
  { name: /gemini/, efforts: ['low', 'medium', 'high'] },
];

export function reasoningOf({ name = '', thinking }: Model): ReasoningCapability | false {
  // For gemini-2.5-flash the pro entry does not match and the next one does, which gives four
  // efforts with medium as the default. For gemini-3-pro, which has no medium, the default is low.
  // An unknown name gets no efforts and so false.
  const { efforts = [] } = families.find((family) => family.name.test(name)) ?? {};
  if (thinking === false || efforts.length === 0) return false;
  return { allowedOptions: efforts, defaultOption: efforts.includes('medium') ? 'medium' : 'low' };
}

const budgets: Record<ReasoningEffort, number> = { off: 0, low: 2048, on: 8192, medium: 8192, high: 24_576 };
const levels: { [Effort in ReasoningEffort]?: ThinkingLevel } = {
  low: ThinkingLevel.LOW,
  medium: ThinkingLevel.MEDIUM,
  high: ThinkingLevel.HIGH,
};

/** The reasoning options: a token budget for older models, a level for newer ones. */
export function thinkingConfig(modelId: string, effort?: ReasoningEffort): ThinkingConfig | undefined {
  if (/gemini-(?:1|2\.0)/.test(modelId)) return undefined;
  if (!effort) return { includeThoughts: true };
  const includeThoughts = effort !== 'off';
  // An effort of off sends a budget of 0 and asks for no thoughts; high sends 24,576.
  if (/gemini-2/.test(modelId)) return { includeThoughts, thinkingBudget: budgets[effort] };
  return { includeThoughts, thinkingLevel: levels[effort] };
}

const cached = createPromiseCache<number | undefined>();

/** The maximum answer of a model in tokens; undefined when the service does not report it. */
export async function findMaxTokens(
  { models }: GoogleGenAI,
  model: string,
  endpoint: string,
  abortSignal: AbortSignal,
) {
  try {
    // The endpoint is part of the key, so that two servers offering the same model name keep
    // separate limits.
    return await cached(`${endpoint} ${model}`, async () => {
      const { outputTokenLimit } = await models.get({ model, config: { abortSignal } });
      return outputTokenLimit;
    });
  } catch {
    // A failed lookup does not stop the run; the request is then built without a known limit.
    return undefined;
  }
}
