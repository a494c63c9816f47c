/*
 * Decides which model a beat writes with and prepares what the job and the model selector need to
 * know about it. The beat's own model comes first, then the first option of its prompt, then the
 * default of the connections. An own model whose connection is not enabled is passed over but
 * stays stored in the beat. Until the models have loaded without an error, nothing is treated as
 * lost or missing.
 */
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

/**
 * The set is shared by all beats, so several beats with the same lost connection cause one notice.
 * When the connection is back, its id is removed, and a later loss is reported again.
 */
function useNoticeOfLostConnection(connectionId: string | undefined, isLost: boolean) {
  const notify = useNotify();
  useEffect(() => {
    if (!connectionId) return;
    if (!isLost) reported.delete(connectionId);
    else if (!reported.has(connectionId)) {
      // The id is added before the notice, so the effects of other beats that run next find it
      // there.
      reported.add(connectionId);
      notify('editor.beatBlock.modelRemoved', { type: 'warning' });
    }
  }, [connectionId, isLost, notify]);
}

/** The model of a beat: its own, that of its prompt, or the default one of the connections. */
export function useBeatModel(ownModel: ModelConfig | null, prompt: Prompt | null) {
  const translate = useTexts();
  const models = useModels();
  const { connections, enabledConnections, modelOptions, availabilityMap, overrideMap } = models;
  const { isModelLoading, modelError } = models;
  const isKnown = !isModelLoading && !modelError;
  // The beat keeps its model, because a disabled connection may come back.
  const isLost =
    isKnown && ownModel !== null && !enabledConnections.some(({ id }) => id === ownModel.connectionId);
  // While the models are unknown, `isLost` is false. Passing the id then would remove it from
  // `reported`, and the same notice would appear again after loading.
  useNoticeOfLostConnection(isKnown ? ownModel?.connectionId : undefined, isLost);
  const preferredModel = isLost ? null : ownModel;
  const promptModelOptions = useMemo(
    () => (prompt ? modelsOfPrompt(prompt, modelOptions, connections) : []),
    [prompt, modelOptions, connections],
  );
  const promptDefaultOption = promptModelOptions[0] ?? null;
  const providerDefaultOption = useMemo(
    () => defaultModelOption(connections, availabilityMap, modelOptions),
    [connections, availabilityMap, modelOptions],
  );
  const defaultOption = promptDefaultOption ?? providerDefaultOption;
  const connectionId = (preferredModel ?? defaultOption)?.connectionId;
  // The first enabled connection is taken only when no model gives an id. If the id belongs to a
  // connection that is not enabled, the result is null rather than some other connection.
  const activeConnection =
    (connectionId ? enabledConnections.find(({ id }) => id === connectionId) : enabledConnections[0]) ?? null;
  const resolved = useResolvedModelOption({
    preferredModel,
    promptDefaultOption: defaultOption,
    modelOptions,
    activeConnection,
  });

  const { modelOption, modelConfig } = resolved;
  // A model may have a config without being among the options. Its traits are then worked out from
  // the model id and the overrides of the user.
  const traits =
    modelOption?.traits ??
    (modelConfig &&
      resolveModelTraits({
        candidates: [modelConfig.modelId],
        userOverrides: overrideMap[modelOptionKey(modelConfig)],
      }));
  // The control of the option wins over one derived from traits. With neither, it is null.
  const reasoningControl =
    modelOption?.reasoningControl ?? (traits ? resolveReasoningOptions({ traits }) : null);
  // If the own model is not among the options, its plain model id serves as the label.
  const selected = findModelOption(modelOptions, preferredModel);
  const labels = selectorLabels(translate, {
    own: selected ? labelOf(selected) : preferredModel?.modelId,
    ofPrompt: promptDefaultOption && labelOf(promptDefaultOption),
    ofProvider: providerDefaultOption && labelOf(providerDefaultOption),
  });
  // `hasProviders` stays true while the models are unknown, so that `useBeat` does not refuse to
  // write for lack of a provider. Such a job starts without final labels, and `useBeat` fills them
  // in once `isKnown` is true.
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
    // A null or unknown key gives null, which `useBeat` stores to mean that the beat has no model
    // of its own. Otherwise just the two ids are stored, not the whole option.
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
      // Opening the menu loads the models again if the last attempt ended in an error.
      onModelMenuOpen: () => void (modelError && models.refreshModels()),
      ...labels,
      moderatedProviderLabel: activeConnection?.moderated ? connectionLabel(activeConnection) : null,
      reasoningControl,
    },
  };
}

const labelOf = (option: ModelOption) => `${option.modelName} • ${connectionCaption(option)}`;

interface ModelLabels {
  own?: string;
  ofPrompt: string | null;
  ofProvider: string | null;
}

/** The labels of the model selector. They tell where the model comes from. */
function selectorLabels(translate: (key: string) => string, { own, ofPrompt, ofProvider }: ModelLabels) {
  const named = (source: string, label: string) => `${translate(`prompts.selector.${source}`)}: ${label}`;
  const providerDefaultLabel = ofProvider
    ? `${translate('prompts.selector.providerDefaultLabel')} • ${ofProvider}`
    : undefined;
  // The own model hides the default of the prompt. If both are absent, `source` is empty and the
  // label of the provider default takes its place below.
  const source = own ? named('beatOverride', own) : ofPrompt && named('promptDefault', ofPrompt);
  return {
    selectedModelLabel: own ?? providerDefaultLabel,
    modelSourceLabel: source || providerDefaultLabel,
    promptDefaultLabel: ofPrompt ?? undefined,
    providerDefaultLabel,
  };
}
