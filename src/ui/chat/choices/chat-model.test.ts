/*
 * Checks that chooseChatModel keeps a usable chosen model and takes its raw id as the label when
 * no name is known for it.
 */
import { expect, test } from 'vitest';
import type { ProviderConnection } from '#shared/records/models';
import { buildModelOptions } from '../../models/model-options';
import { chooseChatModel } from './chat-model';

test('a chosen model that its service does not list any more is shown by its own name', () => {
  const connection = (id: string, settings = {}) =>
    ({
      id,
      providerKey: 'ollama',
      name: id,
      enabled: true,
      settings,
      modelsCache: null,
    }) as ProviderConnection;
  // Study comes first and has a model in its settings, so a fallback to it would fail the
  // expectations below.
  const connections = [connection('study', { model: 'small' }), connection('attic')];
  // The key joins connection id and model id. Attic has neither a model in its settings nor a
  // cached list.
  const availabilityMap = { 'attic:large': true };
  const { enabledConnections, options: modelOptions } = buildModelOptions({ connections, availabilityMap });
  const models = { connections, enabledConnections, availabilityMap, modelOptions };
  const chosen = { connectionId: 'attic', modelId: 'large' };
  const choice = chooseChatModel(models, null, [chosen]);
  expect(choice).toMatchObject({ modelConfig: chosen, providerLabel: 'attic (Ollama)', modelLabel: 'large' });
  expect(choice.shown).toMatchObject({ selectedModelLabel: 'large', modelSourceLabel: 'large' });
});
