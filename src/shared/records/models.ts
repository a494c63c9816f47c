import { z } from 'zod';
import { chosenId } from './common';

export const PROVIDER_KEYS = ['lmstudio', 'ollama', 'openai', 'anthropic', 'gemini'] as const;
export const ProviderKey = z.enum(PROVIDER_KEYS);
export type ProviderKey = z.infer<typeof ProviderKey>;

export const ProviderConnectionStatus = z.enum(['connected', 'disconnected', 'error']);
export type ProviderConnectionStatus = z.infer<typeof ProviderConnectionStatus>;

// The catalogue of provider kinds

export interface FeatureBadge {
  label: string;
  color: 'default' | 'primary' | 'secondary' | 'success' | 'warning' | 'info';
}

const settings = z.record(z.string(), z.string());

export interface ProviderDefinition {
  displayName: string;
  summary: string;
  description: string;
  helpUrl: string;
  websiteUrl: string;
  /** The name of a new connection. */
  defaultName: string;
  defaultEnabled: boolean;
  defaultStreaming: boolean;
  defaultModerated: boolean;
  defaultSettings: Record<string, string>;
  featureBadges: FeatureBadge[];
}

// Abilities of models

/** The format in which a model marks its reasoning in the text. */
export const ReasoningWrapper = z.enum(['harmony', 'think-tag', 'none']);
export type ReasoningWrapper = z.infer<typeof ReasoningWrapper>;

export const ReasoningEffort = z.enum(['off', 'on', 'low', 'medium', 'high']);
export type ReasoningEffort = z.infer<typeof ReasoningEffort>;

export const ReasoningCapability = z.object({
  allowedOptions: z.array(ReasoningEffort).min(1),
  defaultOption: ReasoningEffort.optional(),
});
export type ReasoningCapability = z.infer<typeof ReasoningCapability>;

export const ModelCapabilities = z.object({
  tools: z.boolean().optional(),
  vision: z.boolean().optional(),
  reasoning: z.union([z.boolean(), ReasoningCapability]).optional(),
});
export type ModelCapabilities = z.infer<typeof ModelCapabilities>;

export const ModelTraits = z.object({
  family: z.string().optional(),
  reasoningWrapper: ReasoningWrapper.optional(),
  /** The tags around reasoning text. */
  reasoningTag: z.object({ start: z.string(), end: z.string() }).nullish(),
  supportsReasoningEffort: z.boolean().optional(),
  supportsTools: z.boolean().optional(),
  supportsVision: z.boolean().optional(),
  extra: z.record(z.string(), z.unknown()).nullish(),
});
export type ModelTraits = z.infer<typeof ModelTraits>;

// Models of a connection

export const ProviderModel = z.object({
  id: z.string(),
  name: z.string(),
  capabilities: ModelCapabilities.optional(),
  traits: ModelTraits.default({}),
  traitsDetectedAt: z.string().optional(),
  maxContextLength: z.number().optional(),
  /** The context length with which the model is loaded now. */
  runtimeContextLength: z.number().optional(),
  /** LM Studio's reference to the model, if this program has loaded it there. */
  loadedInstance: z.string().optional(),
});
export type ProviderModel = z.input<typeof ProviderModel>;

export const ModelsCache = z.object({ fetchedAt: z.string(), chat: z.array(ProviderModel) });
export type ModelsCache = z.input<typeof ModelsCache>;

/** The choice of one model. */
export const ModelConfig = z.object({ connectionId: z.string(), modelId: z.string() });
export type ModelConfig = z.infer<typeof ModelConfig>;

const storedForModel = {
  id: z.string(),
  providerId: z.string(),
  modelId: z.string(),
  createdAt: z.string(),
  updatedAt: z.string(),
};

export const ProviderModelOverride = z.object({ ...storedForModel, overrides: ModelTraits.default({}) });
export type ProviderModelOverride = z.infer<typeof ProviderModelOverride>;

export const ProviderModelAvailability = z.object({ ...storedForModel, enabled: z.boolean().default(false) });
export type ProviderModelAvailability = z.infer<typeof ProviderModelAvailability>;

// Connections

const connectionFields = {
  name: z.string().optional(),
  enabled: z.boolean().optional(),
  enableStreaming: z.boolean().optional(),
  /** True for a service that refuses some contents. The writer is warned before using it. */
  moderated: z.boolean().optional(),
  settings: settings.optional(),
  host: z.string().optional(),
  port: z.string().optional(),
  url: z.string().optional(),
};

export const ProviderConnectionInput = z.object({
  ...connectionFields,
  ...chosenId,
  providerKey: ProviderKey,
});
export type ProviderConnectionInput = z.infer<typeof ProviderConnectionInput>;

export const ProviderConnectionPatch = z.object({
  ...connectionFields,
  lastStatus: ProviderConnectionStatus.optional(),
  lastTestedAt: z.string().nullish(),
});
export type ProviderConnectionPatch = z.infer<typeof ProviderConnectionPatch>;

export const ProviderConnection = z.object({
  id: z.string(),
  providerKey: ProviderKey,
  name: z.string(),
  position: z.int(),
  enabled: z.boolean(),
  enableStreaming: z.boolean(),
  moderated: z.boolean().default(false),
  /** The settings without keys and passwords, which never leave the program. */
  settings: settings.default({}),
  /** Whether a usable API key is stored. An update without `apiKey` keeps it, an empty one deletes it. */
  hasApiKey: z.boolean().default(false),
  host: z.string().nullish(),
  port: z.string().nullish(),
  url: z.string().nullish(),
  /** The models of the connection. Damaged data count as missing, since the next test replaces them. */
  modelsCache: ModelsCache.nullish().catch(null),
  lastStatus: ProviderConnectionStatus.default('disconnected'),
  lastTestedAt: z.string().nullable(),
  createdAt: z.string(),
  updatedAt: z.string(),
});
export type ProviderConnection = z.infer<typeof ProviderConnection>;

export const ProviderReorderRequest = z.object({ orderedIds: z.array(z.string()) });
export type ProviderReorderRequest = z.infer<typeof ProviderReorderRequest>;
