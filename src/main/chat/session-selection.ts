/*
 * Holds one selection in memory and checks it against freshly read prompts, connections and
 * enabled models whenever it is asked for or set. Reading returns the stored selection while it is
 * still valid; otherwise it builds a new one from defaults, so a read can change state and notify.
 * Both ways of changing it end in the same commit step, which compares by value, stores and then
 * calls the listener. The helpers below the class take the choices as an argument, so one call
 * works with one set of lists.
 */
import { defaultModelOf } from '#shared/models/settings';
import { findDefaultPrompt } from '#shared/prompts/default-prompt';
import type { ChatSessionSelection } from '#shared/records/chat';
import type { ModelConfig, ProviderConnection, ProviderModelAvailability } from '#shared/records/models';
import type { LlmProvidersModel } from '../llm/connections';
import type { ModelAvailabilityModel } from '../llm/stored-models';
import type { Database } from '../storage/database';
import { listPromptChoices } from './default-prompts';

interface Collaborators {
  llmProvidersModel: LlmProvidersModel;
  modelAvailabilityModel: ModelAvailabilityModel;
  onSelectionUpdated?: (selection: ChatSessionSelection) => void;
}

/** The prompts and models that the writer can choose now. */
interface Choices {
  prompts: ReturnType<typeof listPromptChoices>;
  connections: ProviderConnection[];
  enabledModels: ProviderModelAvailability[];
}

/**
 * The prompt, model and reasoning effort that every new message starts with. The selection lasts until the program
 * ends. A prompt or model that is no longer available is replaced by the default.
 */
export class ChatSessionSelectionStore {
  private current: ChatSessionSelection | null = null;

  constructor(
    private readonly db: Database,
    private readonly collaborators: Collaborators,
  ) {}

  getSelection(): ChatSessionSelection {
    const choices = this.readChoices();
    const { current } = this;
    if (
      current &&
      isPromptAvailable(choices, current.promptId) &&
      isModelAvailable(choices, current.modelConfig)
    )
      return current;
    // Prompt and model are both taken from the defaults here, even if just one of them has become
    // unavailable. The effort carries over, and is null before anything was stored.
    return this.commit({
      promptId: defaultPromptId(choices),
      modelConfig: defaultModelConfig(choices),
      reasoningEffort: current?.reasoningEffort ?? null,
    });
  }

  /** Replaces an unavailable or missing prompt or model by the default. A missing effort stays as it was. */
  setSelection({
    promptId,
    modelConfig,
    reasoningEffort,
  }: Partial<ChatSessionSelection>): ChatSessionSelection {
    const choices = this.readChoices();
    const keepsPrompt = promptId !== undefined && isPromptAvailable(choices, promptId);
    const keepsModel = modelConfig !== undefined && isModelAvailable(choices, modelConfig);
    return this.commit({
      promptId: keepsPrompt ? promptId : defaultPromptId(choices),
      modelConfig: keepsModel ? modelConfig : defaultModelConfig(choices),
      reasoningEffort:
        reasoningEffort === undefined ? (this.current?.reasoningEffort ?? null) : reasoningEffort,
    });
  }

  /** Called when prompts, connections or models have changed. */
  revalidate(): ChatSessionSelection {
    return this.getSelection();
  }

  private commit(selection: ChatSessionSelection): ChatSessionSelection {
    // An equal selection is neither stored nor announced. With nothing stored, the key is
    // [null,null,null,null], so a selection without prompt, model and effort leaves `current`
    // null, and the next read works out the defaults again.
    if (keyOf(selection) === keyOf(this.current)) return selection;
    this.current = selection;
    // Comes after the assignment, so a listener that asks for the selection at once gets the new
    // one.
    this.collaborators.onSelectionUpdated?.(selection);
    return selection;
  }

  private readChoices(): Choices {
    const { llmProvidersModel, modelAvailabilityModel } = this.collaborators;
    return {
      prompts: listPromptChoices(this.db, 'chat'),
      connections: llmProvidersModel.list(),
      enabledModels: modelAvailabilityModel.list().filter(({ enabled }) => enabled),
    };
  }
}

function keyOf(selection: ChatSessionSelection | null): string {
  const { promptId, modelConfig, reasoningEffort } = selection ?? {};
  const values = [promptId, modelConfig?.connectionId, modelConfig?.modelId, reasoningEffort];
  // Missing values and nulls give the same key. The JSON array keeps the values apart: "a", "bc"
  // and "ab", "c" would be equal if they were simply joined.
  return JSON.stringify(values.map((value) => value ?? null));
}

const defaultPromptId = ({ prompts }: Choices): string | null =>
  findDefaultPrompt(prompts, 'chat')?.id ?? null;

function isPromptAvailable(choices: Choices, promptId: string | null): boolean {
  // Having no prompt is valid only while there is no default. As soon as one exists, a stored null
  // is replaced by it at the next read.
  if (promptId === null) return defaultPromptId(choices) === null;
  return choices.prompts.some(({ id }) => id === promptId);
}

function defaultModelConfig(choices: Choices): ModelConfig | null {
  // The order of the connections decides: the first enabled one that yields a default model wins,
  // and those without one are passed over.
  for (const connection of choices.connections.filter(({ enabled }) => enabled)) {
    const modelId = defaultModelOf(connection, enabledModelsOf(choices, connection));
    if (modelId) return { connectionId: connection.id, modelId };
  }
  return null;
}

function isModelAvailable(choices: Choices, model: ModelConfig | null): boolean {
  if (model === null) return defaultModelConfig(choices) === null;
  const connection = choices.connections.find(({ id }) => id === model.connectionId);
  if (!connection?.enabled || !model.modelId) return false;
  const enabledModels = enabledModelsOf(choices, connection);
  // The default model counts even if it is not in the enabled list. This accepts whatever
  // defaultModelConfig picks, so a selection made from defaults passes its own check.
  return enabledModels.includes(model.modelId) || defaultModelOf(connection, enabledModels) === model.modelId;
}

function enabledModelsOf({ enabledModels }: Choices, { id }: ProviderConnection): string[] {
  return enabledModels.flatMap(({ providerId, modelId }) => (providerId === id ? modelId : []));
}
