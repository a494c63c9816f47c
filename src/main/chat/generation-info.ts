/*
 * Collects the facts shown with an answer: its prompt and model, the size of the context window
 * and how much of it was used. Names are looked up among the stored connections and their cached
 * model lists, and ids remain when a lookup finds nothing. Token counts reported by a server are
 * checked before they are calculated with.
 */
import { providerDefinitions } from '#shared/models/providers';
import type { ChatGenerationInfo } from '#shared/records/chat';
import type { TokenUsage } from '#shared/records/generation';
import type { ModelConfig, ProviderConnection } from '#shared/records/models';
import type { LlmProvidersModel } from '../llm/connections';
import { resolveContextLength } from '../llm/context-length';
import type { ChatPrompts } from './chat-prompts';

interface Sources {
  llmProvidersModel: LlmProvidersModel;
  prompts: ChatPrompts;
}

/** The prompt and the model of an answer, as they are shown below it. */
export function resolveGenerationInfo(
  { llmProvidersModel, prompts }: Sources,
  { promptId, model }: { promptId: string | null; model: ModelConfig | null },
): ChatGenerationInfo | undefined {
  // Either half may be missing on its own; only without both is there no info.
  if (!promptId && !model) return undefined;
  const connection = model && llmProvidersModel.getById(model.connectionId);
  return {
    prompt: promptId ? { promptId, promptName: prompts.nameOf(promptId) } : undefined,
    model: model ? describeModel(connection, model) : undefined,
  };
}

/**
 * The connection may be null, and the ids still identify the model then. Names are trimmed, so a
 * connection called "  " gets null, and a model with such a name is labelled with its id.
 */
function describeModel(connection: ProviderConnection | null, { connectionId, modelId }: ModelConfig) {
  const providerKey = connection?.providerKey ?? null;
  return {
    connectionId,
    connectionName: connection?.name.trim() || null,
    providerKey,
    providerName: providerKey && providerDefinitions[providerKey].displayName,
    modelId,
    modelLabel: findModel(connection, modelId)?.name.trim() || modelId,
  };
}

/** The size of the model's context window, in tokens. */
export async function resolveContextLengthForModel(
  llmProvidersModel: LlmProvidersModel,
  { connectionId, modelId }: ModelConfig,
): Promise<number | undefined> {
  const access = await llmProvidersModel.accessTo(connectionId);
  const modelSummary = findModel(access.connection, modelId) ?? null;
  const { contextLength } = await resolveContextLength(
    { ...access, modelId, modelSummary },
    llmProvidersModel,
  );
  return contextLength ?? undefined;
}

/**
 * Gives undefined when the connection is null, has no cached models or does not list this id among
 * its chat models.
 */
function findModel(connection: ProviderConnection | null, modelId: string) {
  return connection?.modelsCache?.chat.find(({ id }) => id === modelId);
}

/** The share of the context window that the conversation has filled. */
export function buildGenerationUsageSnapshot(usage: TokenUsage): ChatGenerationInfo['usage'] {
  const promptTokens = finite(usage.promptTokens);
  const contextLength = finite(usage.contextLength);
  // One known number is still worth returning, without a percentage.
  if (promptTokens === undefined && contextLength === undefined) return undefined;
  // A context length of 0 counts as unknown here, which avoids dividing by it.
  const share = promptTokens !== undefined && contextLength ? promptTokens / contextLength : undefined;
  // Rounds to one decimal: 1234 of 8000 tokens is 0.15425, then 154 after rounding, then 15.4.
  // With 9000 of 8000 the 112.5 is capped at 100. A share of 0 stays 0 and does not become
  // undefined.
  const percentUsed = share && Math.min(100, Math.max(0, Math.round(share * 1000) / 10));
  return { promptTokens, contextLength, percentUsed };
}

/** Leaves out a value that is no number. Servers may report anything in its place. */
function finite(value: number | undefined): number | undefined {
  // Unlike the global isFinite, this converts nothing, so a string such as "12" is dropped too.
  return Number.isFinite(value) ? value : undefined;
}
