/*
 * Works out the labels, the selectable models and the new drafts for the entries of a prompt. The
 * functions keep no state: components pass in the translator and the loaded data, and get a text
 * or a new object back. `ModelChoice` and `defaultModelChoice` both use `enabledModels`, so a new
 * entry starts with a model that its menu offers.
 */
import { providerDefinitions } from '#shared/models/providers';
import type { ProviderConnection, ProviderModel } from '#shared/records/models';
import type { PromptModel } from '#shared/records/prompts';
import { type ByModel, modelOptionKey } from '../model-options';

/** The editable fields of a prompt's model. */
export type PromptModelDraft = Pick<PromptModel, 'name' | 'connectionId' | 'modelId' | 'settings'>;

type Translate = (key: string, values?: object) => string;

export function connectionDisplayName(translate: Translate, connection?: ProviderConnection): string {
  if (!connection) return translate('prompts.modelEditor.unknownProvider');
  const { name, providerKey } = connection;
  return name.trim() || providerDefinitions[providerKey].displayName;
}

export const missingModelLabel = (translate: Translate, modelId: string) =>
  translate('prompts.modelEditor.missingModelLabel', { modelId });

export function modelDisplayLabel(
  translate: Translate,
  { modelId }: Pick<PromptModelDraft, 'modelId'>,
  connection?: ProviderConnection,
): string {
  // Without a connection there is no list to look the name up in, so the id itself is shown.
  if (!connection) return modelId || translate('prompts.modelEditor.notConfigured');
  if (!modelId) return translate('prompts.modelEditor.useProviderDefault_action_command');
  // Searches all cached models, so one that is not enabled still shows its name.
  const cached = connection.modelsCache?.chat.find(({ id }) => id === modelId);
  return cached ? nameOf(cached) : missingModelLabel(translate, modelId);
}

export const nameOf = ({ id, name }: Pick<ProviderModel, 'id' | 'name'>) => name.trim() || id;

/** The enabled models of a connection. */
export const enabledModels = (
  connection: ProviderConnection | undefined,
  availabilityMap: ByModel<boolean>,
) =>
  (connection?.modelsCache?.chat ?? []).filter(
    ({ id }) => availabilityMap[modelOptionKey({ connectionId: connection!.id, modelId: id })],
  );

/** The default for a new entry: the first connection with an enabled model, or else the first connection. */
export function defaultModelChoice(connections: ProviderConnection[], availabilityMap: ByModel<boolean>) {
  const connection =
    connections.find((one) => enabledModels(one, availabilityMap).length > 0) ?? connections[0];
  // Reached only with an empty list, as any first connection would have been taken above.
  if (!connection) return null;
  return { connectionId: connection.id, modelId: enabledModels(connection, availabilityMap)[0]?.id ?? null };
}

/** Sets the model. An entry without a name takes the name of the model. */
export function withModel(
  draft: PromptModelDraft,
  model?: Pick<ProviderModel, 'id' | 'name'>,
): PromptModelDraft {
  // Without a model, the name stays as it is. A blank name with the model 'Alpha ' becomes
  // 'Alpha', and a later choice keeps it, because the entry has a name by then.
  const name = draft.name.trim() || !model ? draft.name : nameOf(model);
  return { ...draft, modelId: model?.id ?? null, name };
}
