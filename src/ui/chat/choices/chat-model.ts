/*
 * Turns the known models, a prompt and an ordered list of candidates into the model for a request
 * and the labels for its selector. The preferred model is settled first. The prompt's first option
 * and the active connection come next, and resolveModelOption combines them all. Its result is
 * spread into the returned object, next to the reasoning control and the labels.
 */
import { resolveReasoningOptions } from '#shared/models/reasoning';
import { defaultModelOf } from '#shared/models/settings';
import type { ModelConfig } from '#shared/records/models';
import type { Prompt } from '#shared/records/prompts';
import {
  connectionLabel,
  findModelOption,
  firstConnectionOption,
  firstUsableModel,
  isModelUsable,
  modelOptionKey,
  modelsOfPrompt,
  resolveModelOption,
} from '../../models/model-options';
import type { useModels } from '../../models/use-models';

type Models = Pick<
  ReturnType<typeof useModels>,
  'connections' | 'enabledConnections' | 'availabilityMap' | 'modelOptions'
>;

/** Chooses the model for a chat: the first of the given ones that is usable, or else the first usable one of all. */
export function chooseChatModel(
  models: Models,
  prompt: Prompt | null,
  candidates: (Partial<ModelConfig> | null)[],
) {
  const { connections: allConnections, enabledConnections: connections, modelOptions } = models;
  const { availabilityMap: availability } = models;
  // As a type guard this lets `find` return a full ModelConfig, although a candidate may be null
  // or lack an id.
  const isUsable = (model: Partial<ModelConfig> | null): model is ModelConfig =>
    isModelUsable(model, { connections, availability });
  const preferredModel = candidates.find(isUsable) ?? firstUsableModel({ connections, availability });
  const selectedModelKey = preferredModel && modelOptionKey(preferredModel);
  // This lookup gets all connections, whereas usability and the active connection depend on the
  // enabled ones.
  const promptModelOptions = prompt ? modelsOfPrompt(prompt, modelOptions, allConnections) : [];
  const promptDefaultOption = promptModelOptions[0] ?? null;

  const firstConnection = connections[0] ?? null;
  // A usable model without an option is shown by its id, such as "large". Without a preferred
  // model the name stays undefined.
  const preferredName = findModelOption(modelOptions, preferredModel)?.modelName ?? preferredModel?.modelId;
  const connectionId = (preferredModel ?? promptDefaultOption)?.connectionId;
  // If the wanted connection is not enabled, or there is none, the first enabled one steps in.
  // With no enabled connection this is null.
  const activeConnection = connections.find(({ id }) => id === connectionId) ?? firstConnection;
  const resolved = resolveModelOption({
    preferredModel,
    promptDefaultOption,
    modelOptions,
    activeConnection,
  });
  // A default id also proves that there is a first connection. Without one, the label comes from
  // that connection's first option.
  const defaultId = firstConnection && defaultModelOf(firstConnection);
  const providerDefaultLabel = defaultId
    ? (findModelOption(modelOptions, { connectionId: firstConnection.id, modelId: defaultId })?.modelName ??
      defaultId)
    : firstConnectionOption(modelOptions, firstConnection)?.modelName;
  const { modelOption: option } = resolved;
  return {
    ...resolved,
    reasoningControl: option && (option.reasoningControl ?? resolveReasoningOptions(option)),
    /** The properties of the model selector. Without a name it shows the provider's default. */
    shown: {
      selectedModelKey,
      promptModelOptions,
      selectedModelLabel: preferredName,
      modelSourceLabel: preferredName ?? promptDefaultOption?.modelName,
      promptDefaultLabel: promptDefaultOption?.modelName,
      providerDefaultLabel,
      moderatedProviderLabel: activeConnection?.moderated ? connectionLabel(activeConnection) : null,
    },
  };
}
