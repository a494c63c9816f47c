import { desc, eq } from 'drizzle-orm';
import { providerDefinitions } from '#shared/models/providers';
import type { ChatSessionSelection } from '#shared/records/chat';
import type { ModelConfig, ProviderConnection } from '#shared/records/models';
import type { LlmProvidersModel } from '../llm/connections';
import type { ModelAvailabilityModel } from '../llm/stored-models';
import type { Database } from '../storage/database';
import { promptsTable } from '../storage/schema';
import { CHAT_SYSTEM_PROMPT_LIBRARY_ID } from './library-prompts';

interface Collaborators {
  llmProvidersModel: LlmProvidersModel;
  modelAvailabilityModel: ModelAvailabilityModel;
  onSelectionUpdated?: (selection: ChatSessionSelection) => void;
}

/** What can be chosen at the moment. */
interface Choices {
  prompts: { id: string; libraryPromptId: string | null }[];
  connections: ProviderConnection[];
  /** As `connection:model`. */
  switchedOn: Set<string>;
}

/**
 * The prompt, model and effort that every composer offers until the writer chooses others. They are kept for as long
 * as the program runs, and what is gone or switched off gives way to what is there.
 */
export class ChatSessionSelectionStore {
  private current: ChatSessionSelection | null = null;

  constructor(
    private readonly db: Database,
    private readonly collaborators: Collaborators,
  ) {}

  async getSelection(): Promise<ChatSessionSelection> {
    const choices = await this.readChoices();
    const { current } = this;
    if (current && isPromptOffered(choices, current.promptId) && isModelOffered(choices, current.modelConfig))
      return current;
    return this.commit({
      promptId: defaultPromptId(choices),
      modelConfig: defaultModelConfig(choices),
      reasoningEffort: current?.reasoningEffort ?? null,
    });
  }

  /** Keeps what can be offered of it, and the effort when it names none. */
  async setSelection({
    promptId,
    modelConfig,
    reasoningEffort,
  }: Partial<ChatSessionSelection>): Promise<ChatSessionSelection> {
    const choices = await this.readChoices();
    const isPromptKept = promptId !== undefined && isPromptOffered(choices, promptId);
    const isModelKept = modelConfig !== undefined && isModelOffered(choices, modelConfig);
    return this.commit({
      promptId: isPromptKept ? promptId : defaultPromptId(choices),
      modelConfig: isModelKept ? modelConfig : defaultModelConfig(choices),
      reasoningEffort:
        reasoningEffort === undefined ? (this.current?.reasoningEffort ?? null) : reasoningEffort,
    });
  }

  /** To be called when prompts, connections or models have changed. */
  revalidate(): Promise<ChatSessionSelection> {
    return this.getSelection();
  }

  private commit(selection: ChatSessionSelection): ChatSessionSelection {
    if (keyOf(selection) === keyOf(this.current)) return this.current ?? selection;
    this.current = selection;
    this.collaborators.onSelectionUpdated?.(selection);
    return selection;
  }

  private async readChoices(): Promise<Choices> {
    const { llmProvidersModel, modelAvailabilityModel } = this.collaborators;
    const connections = await llmProvidersModel.list();
    const { id, libraryPromptId, type, name } = promptsTable;
    const prompts = this.db
      .select({ id, libraryPromptId })
      .from(promptsTable)
      .where(eq(type, 'chat'))
      .orderBy(desc(name))
      .all();
    const switchedOn = modelAvailabilityModel.list().filter(({ enabled }) => enabled);
    return {
      prompts,
      connections,
      switchedOn: new Set(
        switchedOn.map(({ providerId, modelId }) => modelKey({ connectionId: providerId, modelId })),
      ),
    };
  }
}

function keyOf(selection: ChatSessionSelection | null): string {
  const { promptId, modelConfig, reasoningEffort } = selection ?? {};
  const values = [promptId, modelConfig?.connectionId, modelConfig?.modelId, reasoningEffort];
  return JSON.stringify(values.map((value) => value ?? null));
}

const modelKey = ({ connectionId, modelId }: ModelConfig) => `${connectionId}:${modelId}`;

function defaultPromptId({ prompts }: Choices): string | null {
  const standard = prompts.find(({ libraryPromptId }) => libraryPromptId === CHAT_SYSTEM_PROMPT_LIBRARY_ID);
  return (standard ?? prompts[0])?.id ?? null;
}

function isPromptOffered(choices: Choices, promptId: string | null): boolean {
  if (promptId === null) return defaultPromptId(choices) === null;
  return choices.prompts.some(({ id }) => id === promptId);
}

function defaultModelConfig({ connections, switchedOn }: Choices): ModelConfig | null {
  for (const connection of connections.filter(({ enabled }) => enabled)) {
    const connectionId = connection.id;
    const standard = defaultModelOf(connection);
    if (standard) return { connectionId, modelId: standard };
    const models = (connection.modelsCache?.chat ?? []).map(({ id: modelId }) => ({ connectionId, modelId }));
    const model = models.find((candidate) => switchedOn.has(modelKey(candidate)));
    if (model) return model;
  }
  return null;
}

function isModelOffered(choices: Choices, model: ModelConfig | null): boolean {
  if (model === null) return defaultModelConfig(choices) === null;
  const connection = choices.connections.find(({ id }) => id === model.connectionId);
  if (!connection?.enabled || !model.modelId) return false;
  return choices.switchedOn.has(modelKey(model)) || defaultModelOf(connection) === model.modelId;
}

/** The model that the connection's form names. Older forms called the field `model`. */
function defaultModelOf({ providerKey, settings }: ProviderConnection): string | undefined {
  const { defaultSettings } = providerDefinitions[providerKey];
  const isLocal = providerKey === 'lmstudio' || providerKey === 'ollama';
  return (isLocal ? ['model'] : ['defaultModel', 'model'])
    .flatMap((field) => [settings[field], defaultSettings[field]])
    .map((model) => model?.trim())
    .find((model) => model);
}
