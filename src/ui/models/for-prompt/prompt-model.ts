import { providerDefinitions } from '#shared/models/providers';
import type { ProviderConnection, ProviderModel } from '#shared/records/models';
import type { PromptModel } from '#shared/records/prompts';
import { modelOptionKey, type OfModels } from '../model-options';

/** What the writer edits of a model that a prompt brings along. */
export type PromptModelDraft = Pick<PromptModel, 'name' | 'connectionId' | 'modelId' | 'settings'>;

type Translate = (key: string, values?: object) => string;

export function connectionDisplayName(translate: Translate, connection?: ProviderConnection): string {
  if (!connection) return translate('prompts.modelEditor.unknownProvider');
  const { name, providerKey } = connection;
  return name.trim() || providerDefinitions[providerKey]?.displayName || providerKey;
}

export const missingModelLabel = (translate: Translate, modelId: string) =>
  translate('prompts.modelEditor.missingModelLabel', { modelId });

export function modelDisplayLabel(
  translate: Translate,
  { modelId }: Pick<PromptModelDraft, 'modelId'>,
  connection?: ProviderConnection,
): string {
  if (!connection) return modelId || translate('prompts.modelEditor.notConfigured');
  if (!modelId) return translate('prompts.modelEditor.useProviderDefault', { context: 'action_command' });
  const cached = connection.modelsCache?.chat.find(({ id }) => id === modelId);
  return cached ? nameOf(cached) : missingModelLabel(translate, modelId);
}

export const nameOf = ({ id, name }: Pick<ProviderModel, 'id' | 'name'>) => name.trim() || id;

/** The models of a connection that are switched on. */
export const allowedModels = (
  connection: ProviderConnection | undefined,
  availabilityMap: OfModels<boolean>,
) =>
  (connection?.modelsCache?.chat ?? []).filter(
    ({ id }) => availabilityMap[modelOptionKey({ connectionId: connection!.id, modelId: id })],
  );

/** What a prompt is given first: a connection that has a model to offer, if there is one. */
export function firstChoice(connections: ProviderConnection[], availabilityMap: OfModels<boolean>) {
  const connection =
    connections.find((one) => allowedModels(one, availabilityMap).length > 0) ?? connections[0];
  if (!connection) return null;
  return { connectionId: connection.id, modelId: allowedModels(connection, availabilityMap)[0]?.id ?? null };
}

/** A choice without a name is called like its model. */
export function withModel(
  draft: PromptModelDraft,
  model?: Pick<ProviderModel, 'id' | 'name'>,
): PromptModelDraft {
  const name = draft.name.trim() || !model ? draft.name : nameOf(model);
  return { ...draft, modelId: model?.id ?? null, name };
}
