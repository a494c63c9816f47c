import { desc, eq } from 'drizzle-orm';
import { defaultModelOf } from '#shared/models/settings';
import type { ChatSessionSelection } from '#shared/records/chat';
import type { ModelConfig, ProviderConnection, ProviderModelAvailability } from '#shared/records/models';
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
  switchedOn: ProviderModelAvailability[];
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

  getSelection(): ChatSessionSelection {
    const choices = this.readChoices();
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
  setSelection({
    promptId,
    modelConfig,
    reasoningEffort,
  }: Partial<ChatSessionSelection>): ChatSessionSelection {
    const choices = this.readChoices();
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
  revalidate(): ChatSessionSelection {
    return this.getSelection();
  }

  private commit(selection: ChatSessionSelection): ChatSessionSelection {
    if (keyOf(selection) === keyOf(this.current)) return this.current ?? selection;
    this.current = selection;
    this.collaborators.onSelectionUpdated?.(selection);
    return selection;
  }

  private readChoices(): Choices {
    const { llmProvidersModel, modelAvailabilityModel } = this.collaborators;
    const { id, libraryPromptId, type, name } = promptsTable;
    const prompts = this.db
      .select({ id, libraryPromptId })
      .from(promptsTable)
      .where(eq(type, 'chat'))
      .orderBy(desc(name))
      .all();
    return {
      prompts,
      connections: llmProvidersModel.list(),
      switchedOn: modelAvailabilityModel.list().filter(({ enabled }) => enabled),
    };
  }
}

function keyOf(selection: ChatSessionSelection | null): string {
  const { promptId, modelConfig, reasoningEffort } = selection ?? {};
  const values = [promptId, modelConfig?.connectionId, modelConfig?.modelId, reasoningEffort];
  return JSON.stringify(values.map((value) => value ?? null));
}

function defaultPromptId({ prompts }: Choices): string | null {
  const standard = prompts.find(({ libraryPromptId }) => libraryPromptId === CHAT_SYSTEM_PROMPT_LIBRARY_ID);
  return (standard ?? prompts[0])?.id ?? null;
}

function isPromptOffered(choices: Choices, promptId: string | null): boolean {
  if (promptId === null) return defaultPromptId(choices) === null;
  return choices.prompts.some(({ id }) => id === promptId);
}

function defaultModelConfig(choices: Choices): ModelConfig | null {
  for (const connection of choices.connections.filter(({ enabled }) => enabled)) {
    const modelId = defaultModelOf(connection, switchedOnFor(choices, connection));
    if (modelId) return { connectionId: connection.id, modelId };
  }
  return null;
}

function isModelOffered(choices: Choices, model: ModelConfig | null): boolean {
  if (model === null) return defaultModelConfig(choices) === null;
  const connection = choices.connections.find(({ id }) => id === model.connectionId);
  if (!connection?.enabled || !model.modelId) return false;
  const switchedOn = switchedOnFor(choices, connection);
  return switchedOn.includes(model.modelId) || defaultModelOf(connection, switchedOn) === model.modelId;
}

function switchedOnFor({ switchedOn }: Choices, { id }: ProviderConnection): string[] {
  return switchedOn.flatMap(({ providerId, modelId }) => (providerId === id ? modelId : []));
}
