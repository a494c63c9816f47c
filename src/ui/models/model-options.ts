import { providerDefinitions } from '#shared/models/providers';
import { resolveReasoningOptions } from '#shared/models/reasoning';
import { defaultModelOf, missingSettingOf } from '#shared/models/settings';
import { resolveModelTraits } from '#shared/models/traits';
import type {
  ModelConfig,
  ModelTraits,
  ProviderConnection,
  ProviderConnectionStatus,
  ProviderModel,
  ProviderModelAvailability,
  ReasoningCapability,
} from '#shared/records/models';
import type { Prompt } from '#shared/records/prompts';

/** A model that the writer can choose. */
export interface ModelOption extends ModelConfig {
  key: string;
  modelName: string;
  /** The name of the kind of provider. */
  providerName: string;
  connectionName: string;
  providerStatus: ProviderConnectionStatus;
  providerHasError: boolean;
  traits: ModelTraits;
  reasoningControl: ReasoningCapability | null;
}

/** Values for single models. The keys are those of `modelOptionKey`. */
export type ByModel<Value> = Record<string, Value>;
type Availability =
  ByModel<boolean> | Pick<ProviderModelAvailability, 'providerId' | 'modelId' | 'enabled'>[];

export const modelOptionKey = ({ connectionId, modelId }: ModelConfig) => `${connectionId}:${modelId}`;

export function toAvailabilityMap(availability: Availability): ByModel<boolean> {
  if (!Array.isArray(availability)) return availability;
  return Object.fromEntries(
    availability.map(({ providerId, modelId, enabled }) => [
      modelOptionKey({ connectionId: providerId, modelId }),
      enabled,
    ]),
  );
}

const providerNameOf = ({ providerKey }: ProviderConnection) => providerDefinitions[providerKey].displayName;

interface Connected {
  connections: ProviderConnection[];
  availabilityMap: ByModel<boolean>;
  overrideMap?: ByModel<ModelTraits>;
}

/** The enabled models of all enabled connections, and the default model of each. */
export function buildModelOptions({ connections, availabilityMap, overrideMap = {} }: Connected) {
  const enabledConnections = connections.filter(({ enabled }) => enabled);
  const options = new Map<string, ModelOption>();
  for (const connection of enabledConnections) {
    const defaultId = defaultModelOf(connection);
    const isOffered = ({ id }: ProviderModel) =>
      id === defaultId || availabilityMap[modelOptionKey({ connectionId: connection.id, modelId: id })];
    const offeredModels: ProviderModel[] = (connection.modelsCache?.chat ?? []).filter(isOffered);
    if (defaultId && !offeredModels.some(({ id }) => id.trim() === defaultId))
      offeredModels.push({ id: defaultId, name: defaultId });
    for (const model of offeredModels) {
      const option = toOption(connection, model, overrideMap);
      // Listed ids may have blanks around them, so two of them can name one model.
      if (option.modelId && !options.has(option.key)) options.set(option.key, option);
    }
  }
  return { enabledConnections, options: [...options.values()] };
}

function toOption(
  connection: ProviderConnection,
  { id, name, capabilities, traits: runtimeTraits }: ProviderModel,
  overrides: ByModel<ModelTraits>,
): ModelOption {
  const modelId = id.trim();
  const key = modelOptionKey({ connectionId: connection.id, modelId });
  const traits = resolveModelTraits({
    candidates: [modelId, name],
    capabilities,
    runtimeTraits,
    userOverrides: overrides[key],
  });
  const providerName = providerNameOf(connection);
  return {
    key,
    modelId,
    modelName: name || modelId,
    providerName,
    connectionName: connection.name || providerName,
    connectionId: connection.id,
    providerStatus: connection.lastStatus,
    providerHasError: connection.lastStatus === 'error',
    traits,
    reasoningControl: resolveReasoningOptions({ capabilities, traits }),
  };
}

export function findModelOption(options: ModelOption[], selection?: ModelConfig | null): ModelOption | null {
  if (!selection) return null;
  const key = modelOptionKey(selection);
  return options.find((option) => option.key === key) ?? null;
}

/** The first model of a connection, or else the first one of all. */
export function firstConnectionOption(
  options: ModelOption[],
  connection?: ProviderConnection | null,
): ModelOption | null {
  return options.find(({ connectionId }) => connectionId === connection?.id) ?? options[0] ?? null;
}

const withKind = (name: string, kind: string) => (kind && kind !== name ? `${name} (${kind})` : name);

/** Labels the connection of a model as in "Study (Ollama)". */
function optionProviderLabel(option: ModelOption): string {
  const kind = option.providerName.trim();
  const name = option.connectionName.trim();
  return name ? withKind(name, kind) : kind || option.connectionId;
}

export function connectionLabel(connection: ProviderConnection): string {
  const kind = providerNameOf(connection);
  return withKind(connection.name || kind, kind);
}

export interface ModelChoice {
  /** The model that the writer has chosen. It is requested even if it is not offered any more. */
  preferredModel: ModelConfig | null;
  /** The first model of the prompt. It may not be among `modelOptions`. */
  promptDefaultOption: ModelOption | null;
  modelOptions: ModelOption[];
  /** The connection of the chosen model, or else of the prompt's one, or else any. */
  activeConnection: ProviderConnection | null;
}

/** Finds the model for a request, and the labels that its job shows. */
export function resolveModelOption({
  preferredModel,
  promptDefaultOption,
  modelOptions,
  activeConnection,
}: ModelChoice) {
  const defaultId = activeConnection && defaultModelOf(activeConnection);
  const providerDefault = defaultId ? { connectionId: activeConnection.id, modelId: defaultId } : null;
  const modelOption = preferredModel
    ? findModelOption(modelOptions, preferredModel)
    : (promptDefaultOption ??
      findModelOption(modelOptions, providerDefault) ??
      firstConnectionOption(modelOptions, activeConnection));
  const modelConfig =
    preferredModel ??
    (modelOption && { connectionId: modelOption.connectionId, modelId: modelOption.modelId });
  return {
    modelOption,
    modelConfig,
    providerLabel: modelOption
      ? optionProviderLabel(modelOption)
      : activeConnection
        ? connectionLabel(activeConnection)
        : (modelConfig?.connectionId ?? null),
    modelLabel: modelOption?.modelName || (modelConfig && cachedName(activeConnection, modelConfig.modelId)),
  };
}

const cachedName = (connection: ProviderConnection | null, modelId: string) =>
  connection?.modelsCache?.chat.find(({ id }) => id === modelId)?.name || modelId;

/** Whether a stored choice can still be used. */
export function isModelUsable(
  selection: Partial<ModelConfig> | null | undefined,
  { connections, availability }: { connections: ProviderConnection[]; availability: Availability },
): boolean {
  const { connectionId, modelId } = selection ?? {};
  const connection = connections.find(({ id }) => id === connectionId);
  if (!connectionId || !modelId || !connection?.enabled) return false;
  if (modelId === defaultModelOf(connection)) return true;
  return toAvailabilityMap(availability)[modelOptionKey({ connectionId, modelId })] ?? false;
}

/** The model for requests when none was chosen: the default one of the first connection that has any. */
export function firstUsableModel({
  connections,
  availability,
}: {
  connections: ProviderConnection[];
  availability: Availability;
}): ModelConfig | null {
  const availabilityMap = toAvailabilityMap(availability);
  for (const connection of connections.filter(({ enabled }) => enabled)) {
    const prefix = modelOptionKey({ connectionId: connection.id, modelId: '' });
    const enabledModels = Object.keys(availabilityMap)
      .filter((key) => availabilityMap[key] && key.startsWith(prefix))
      .map((key) => key.slice(prefix.length));
    const modelId = defaultModelOf(connection, enabledModels);
    if (modelId) return { connectionId: connection.id, modelId };
  }
  return null;
}

/** A text that changes whenever the context length of a model may have changed. */
export function connectionsFingerprint(connections: ProviderConnection[]): string {
  const ofModel = ({ id, runtimeContextLength, maxContextLength }: ProviderModel) =>
    [id, runtimeContextLength, maxContextLength].join(':');
  const ofConnection = ({ id, position, updatedAt, lastTestedAt, modelsCache }: ProviderConnection) => {
    const models = (modelsCache?.chat ?? []).toSorted((a, b) => a.id.localeCompare(b.id));
    return [
      id,
      position ?? 0,
      updatedAt,
      lastTestedAt,
      modelsCache?.fetchedAt,
      models.map(ofModel).join(),
    ].join('|');
  };
  return connections.map(ofConnection).sort().join('||');
}

type Named = ModelConfig & { name?: string };

/** Finds a model among the offered ones. For others, such as those of a disabled connection, it builds an option. */
function findOrBuildOption(
  { connectionId, modelId, name }: Named,
  options: ModelOption[],
  connections: ProviderConnection[],
): ModelOption {
  const connection = connections.find(({ id }) => id === connectionId);
  const existing = findModelOption(options, { connectionId, modelId });
  return (
    existing ?? {
      key: modelOptionKey({ connectionId, modelId }),
      connectionId,
      modelId,
      modelName: name || modelId,
      providerName: connection ? providerNameOf(connection) : '',
      connectionName: connection?.name || connectionId,
      providerStatus: 'disconnected',
      providerHasError: false,
      traits: resolveModelTraits({ candidates: [modelId, name] }),
      reasoningControl: null,
    }
  );
}

export function modelsOfPrompt(
  { models = [] }: Pick<Prompt, 'models'>,
  options: ModelOption[],
  connections: ProviderConnection[],
): ModelOption[] {
  return models.flatMap(({ modelId, ...model }) =>
    modelId ? [findOrBuildOption({ ...model, modelId }, options, connections)] : [],
  );
}

/** The model for requests when neither the writer nor the prompt chooses one. */
export function defaultModelOption(
  connections: ProviderConnection[],
  availability: ByModel<boolean>,
  options: ModelOption[],
): ModelOption | null {
  const complete = connections.filter((connection) => !missingSettingOf(connection));
  const model = firstUsableModel({ connections: complete, availability });
  return model && findOrBuildOption(model, options, connections);
}
