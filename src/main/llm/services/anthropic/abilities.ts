import type Anthropic from '@anthropic-ai/sdk';
import type { ModelInfo } from '@anthropic-ai/sdk/resources/models';
import type { ReasoningCapability, ReasoningEffort } from '#shared/records/models';
import { createPromiseCache } from '../promise-cache';

/** The features of a model that a request depends on. */
export interface Abilities {
  /** The maximum answer in tokens, including reasoning. */
  maxTokens: number;
  /** The way to ask for reasoning: the model decides ('adaptive'), or a token budget. */
  thinking: 'adaptive' | 'budget' | null;
  efforts: ReasoningEffort[];
}

const ANY_EFFORT: ReasoningEffort[] = ['off', 'low', 'medium', 'high'];

/** Features by model name, for services that do not report them. The first match counts. */
const families: { name: RegExp; maxTokens: number; thinking: Abilities['thinking'] }[] = [
  { name: /claude-(?:3-(?:opus|sonnet|haiku)|2|instant)/, maxTokens: 4096, thinking: null },
  { name: /claude-3-5/, maxTokens: 8192, thinking: null },
  { name: /claude-(?:opus-4|4-opus)(?!-[6-9])/, maxTokens: 32_000, thinking: 'budget' },
  { name: /claude-(?:3-7|(?:sonnet|haiku)-4)(?!-[6-9])/, maxTokens: 64_000, thinking: 'budget' },
  { name: /claude/, maxTokens: 64_000, thinking: 'adaptive' },
];

export function abilitiesOf(id: string, info?: ModelInfo | null): Abilities {
  const { maxTokens, thinking } = families.find(({ name }) => name.test(id)) ?? {
    maxTokens: 4096,
    thinking: null,
  };
  const reported = info?.capabilities?.thinking;
  if (!reported)
    return { maxTokens: info?.max_tokens ?? maxTokens, thinking, efforts: thinking ? ANY_EFFORT : [] };
  const { adaptive, enabled, disabled } = reported.types;
  return {
    maxTokens: info.max_tokens ?? maxTokens,
    thinking: adaptive.supported ? 'adaptive' : enabled.supported ? 'budget' : null,
    efforts: reported.supported ? ANY_EFFORT.filter((effort) => effort !== 'off' || disabled.supported) : [],
  };
}

export function reasoningOf({ efforts }: Abilities): ReasoningCapability | false {
  return efforts.length > 0 && { allowedOptions: efforts, defaultOption: efforts[0] };
}

const cached = createPromiseCache<Abilities>();

/** Reads the model's features from the service. Compatible services may not offer that, so the name decides there. */
export async function findAbilities({ models, baseURL }: Anthropic, id: string, signal: AbortSignal) {
  try {
    const options = { signal, maxRetries: 0 };
    return await cached(`${baseURL} ${id}`, async () =>
      abilitiesOf(id, await models.retrieve(id, null, options)),
    );
  } catch {
    return abilitiesOf(id);
  }
}
