import { resolveReasoningOptions } from '#shared/models/reasoning';
import { defaultModelOf } from '#shared/models/settings';
import type { ModelConfig } from '#shared/records/models';
import type { Prompt } from '#shared/records/prompts';
import {
  connectionLabel,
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
  const firstUsable = firstUsableModel({ connections, availability });
  const isUsable = (model: Partial<ModelConfig> | null): model is ModelConfig =>
    isModelUsable(model, { connections, availability });
  const preferredModel = candidates.find(isUsable) ?? firstUsable;
  const selectedModelKey = preferredModel && modelOptionKey(preferredModel);
  const promptModelOptions = prompt ? modelsOfPrompt(prompt, modelOptions, allConnections) : [];
  const promptDefaultOption = promptModelOptions[0] ?? null;

  const firstConnection = connections[0] ?? null;
  const providerDefaultModelId = firstConnection && defaultModelOf(firstConnection);
  const preferredOption = modelOptions.find(({ key }) => key === selectedModelKey);
  const preferredName = preferredOption?.modelName ?? preferredModel?.modelId;
  const connectionId = (preferredModel ?? promptDefaultOption)?.connectionId;
  const activeConnection = connections.find(({ id }) => id === connectionId) ?? firstConnection;
  const resolved = resolveModelOption({
    preferredModel,
    promptDefaultOption,
    modelOptions,
    activeConnection,
  });
  const providerDefaultLabel =
    firstConnection &&
    (modelOptions.find(
      ({ connectionId, modelId }) =>
        connectionId === firstConnection.id && modelId === providerDefaultModelId,
    )?.modelName ??
      providerDefaultModelId ??
      firstConnectionOption(modelOptions, firstConnection)?.modelName);
  const { modelOption: option } = resolved;
  return {
    ...resolved,
    firstUsable,
    preferredModel,
    reasoningControl: option && (option.reasoningControl ?? resolveReasoningOptions(option)),
    /** The properties of the model selector. */
    shown: {
      selectedModelKey,
      promptModelOptions,
      selectedModelLabel: preferredName ?? providerDefaultLabel ?? undefined,
      modelSourceLabel: preferredName ?? promptDefaultOption?.modelName ?? providerDefaultLabel ?? undefined,
      promptDefaultLabel: promptDefaultOption?.modelName,
      providerDefaultLabel: providerDefaultLabel ?? undefined,
      moderatedProviderLabel: activeConnection?.moderated ? connectionLabel(activeConnection) : null,
    },
  };
}
