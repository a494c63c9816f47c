import type { ModelCapabilities, ModelTraits } from '../records/models';

/** Traits that are known from a model's name. */
const traitsByName: { pattern: RegExp; traits: ModelTraits }[] = [
  {
    pattern: /(?:^|\/)gpt-oss-(?:20b|120b)(?=$|[:\s-])/,
    traits: { family: 'gpt-oss', supportsReasoningEffort: true },
  },
  {
    pattern: /phi-4-reasoning/,
    traits: { family: 'phi-4-reasoning', reasoningWrapper: 'think-tag' },
  },
];

interface TraitSources {
  /** The model's id and name. */
  candidates: (string | null | undefined)[];
  capabilities?: ModelCapabilities | null;
  runtimeTraits?: ModelTraits | null;
  userOverrides?: ModelTraits | null;
}

/**
 * Combines all known traits. The writer's overrides come first, then those detected in a run, the server's, and those
 * by name.
 */
export function resolveModelTraits(sources: TraitSources): ModelTraits {
  const names = sources.candidates.flatMap((name) => name?.trim().toLowerCase() || []);
  const byName = traitsByName.filter(({ pattern }) => names.some((name) => pattern.test(name)));
  return [
    ...byName.map(({ traits }) => traits),
    traitsFromCapabilities(sources.capabilities),
    sources.runtimeTraits,
    sources.userOverrides,
  ].reduce<ModelTraits>(mergeModelTraits, {});
}

function traitsFromCapabilities(capabilities?: ModelCapabilities | null): ModelTraits {
  const { tools, vision, reasoning } = capabilities ?? {};
  return {
    ...(typeof tools === 'boolean' && { supportsTools: tools }),
    ...(typeof vision === 'boolean' && { supportsVision: vision }),
    ...(typeof reasoning === 'boolean' && { supportsReasoningEffort: reasoning }),
  };
}

/** Merges traits field by field, and `extra` by its keys. Null in the patch clears a field. */
export function mergeModelTraits(base?: ModelTraits | null, patch?: ModelTraits | null): ModelTraits {
  const definedTraits = Object.entries(patch ?? {}).filter(([, value]) => value !== undefined);
  const { extra, ...merged }: ModelTraits = { ...base, ...Object.fromEntries(definedTraits) };
  if (!extra) return merged;
  return { ...merged, extra: { ...base?.extra, ...extra } };
}

export function isEmptyModelTraits(traits?: ModelTraits | null): boolean {
  const { extra, ...fields } = traits ?? {};
  return Object.values(fields).every((value) => value === undefined) && !Object.keys(extra ?? {}).length;
}
