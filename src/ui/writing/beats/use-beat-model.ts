import { useEffect, useMemo } from 'react';
import { useNotify } from 'react-admin';
import { resolveReasoningOptions } from '#shared/models/reasoning';
import { resolveModelTraits } from '#shared/models/traits';
import type { ModelConfig } from '#shared/records/models';
import type { Prompt } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import {
  connectionLabel,
  defaultModelOption,
  findModelOption,
  type ModelOption,
  modelOptionKey,
  modelsOfPrompt,
} from '../../models/model-options';
import { useModels, useResolvedModelOption } from '../../models/use-models';
import { connectionCaption } from '../../prompts/choices/model-items';

/** The deleted or disabled connections that the writer has been told about. */
const reported = new Set<string>();
const labelOf = (option: ModelOption) => `${option.modelName} • ${connectionCaption(option)}`;

/** The model of a beat: its own, that of its prompt, or the default one of the connections. */
export function useBeatModel(ownModel: ModelConfig | null, prompt: Prompt | null) {
  const translate = useTexts();
  const notify = useNotify();
  const models = useModels();
  const { connections, enabledConnections, modelOptions, availabilityMap, overrideMap } = models;
  const { isModelLoading, modelError } = models;
  const isKnown = !isModelLoading && !modelError;
  // The beat keeps its model, because a disabled connection may come back.
  const isGone =
    isKnown && ownModel !== null && !enabledConnections.some(({ id }) => id === ownModel.connectionId);
  useEffect(() => {
    if (!isKnown || !ownModel) return;
    if (!isGone) reported.delete(ownModel.connectionId);
    else if (!reported.has(ownModel.connectionId)) {
      reported.add(ownModel.connectionId);
      notify('editor.beatBlock.modelRemoved', { type: 'warning' });
    }
  }, [isKnown, isGone, ownModel, notify]);

  const preferredModel = isGone ? null : ownModel;
  const promptModelOptions = useMemo(
    () => (prompt ? modelsOfPrompt(prompt, modelOptions, connections) : []),
    [prompt, modelOptions, connections],
  );
  const promptDefaultOption = promptModelOptions[0] ?? null;
  const providerDefaultOption = useMemo(
    () => defaultModelOption(connections, availabilityMap, modelOptions),
    [connections, availabilityMap, modelOptions],
  );
  const selected = findModelOption(modelOptions, preferredModel);
  const defaultOption = promptDefaultOption ?? providerDefaultOption;
  const connectionId = (preferredModel ?? defaultOption)?.connectionId;
  const activeConnection =
    (connectionId ? enabledConnections.find(({ id }) => id === connectionId) : enabledConnections[0]) ?? null;
  const resolved = useResolvedModelOption({
    preferredModel,
    promptDefaultOption: defaultOption,
    modelOptions,
    activeConnection,
  });

  const { modelOption, modelConfig } = resolved;
  const traits =
    modelOption?.traits ??
    (modelConfig &&
      resolveModelTraits({
        candidates: [modelConfig.modelId],
        userOverrides: overrideMap[modelOptionKey(modelConfig)],
      }));
  const reasoningControl =
    modelOption?.reasoningControl ?? (traits ? resolveReasoningOptions({ traits }) : null);
  const providerDefault = translate('prompts.selector.providerDefaultLabel');
  const providerDefaultLabel = providerDefaultOption
    ? `${providerDefault} • ${labelOf(providerDefaultOption)}`
    : undefined;
  const selectedLabel = selected ? labelOf(selected) : (preferredModel?.modelId ?? undefined);
  const promptDefaultLabel = promptDefaultOption ? labelOf(promptDefaultOption) : undefined;
  const named = (source: string, label: string) => `${translate(`prompts.selector.${source}`)}: ${label}`;
  return {
    preferredModel,
    hasProviders: !isKnown || enabledConnections.length > 0,
    isKnown,
    enabledConnections,
    reasoningControl,
    job: {
      modelSelectionForQueue: modelConfig,
      providerLabel: resolved.providerLabel,
      modelLabel: resolved.modelLabel,
    },
    choose(key: string | null): ModelConfig | null {
      const chosen = [...modelOptions, ...promptModelOptions].find((offered) => offered.key === key);
      return chosen ? { connectionId: chosen.connectionId, modelId: chosen.modelId } : null;
    },
    selector: {
      modelOptions,
      promptModelOptions,
      selectedModelKey: preferredModel && modelOptionKey(preferredModel),
      isModelLoading,
      modelError,
      onModelMenuOpen: () => void (modelError && models.refreshModels()),
      selectedModelLabel: selectedLabel ?? providerDefaultLabel,
      modelSourceLabel: selectedLabel
        ? named('beatOverride', selectedLabel)
        : promptDefaultLabel
          ? named('promptDefault', promptDefaultLabel)
          : providerDefaultLabel,
      promptDefaultLabel,
      providerDefaultLabel,
      moderatedProviderLabel: activeConnection?.moderated ? connectionLabel(activeConnection) : null,
      reasoningControl,
    },
  };
}
