import * as channels from '#shared/channels/index';
import { LlmProvidersModel } from '../llm/connections';
import { createLlmService } from '../llm/service';
import { ModelAvailabilityModel, ModelOverridesModel } from '../llm/stored-models';
import type { Ground } from './services';

/** The writer's connections, and the one service through which everything reaches a model. */
export function buildModels({ db, broadcast }: Ground) {
  const llmProviders = new LlmProvidersModel(db);
  const modelOverrides = new ModelOverridesModel(db);
  const modelAvailability = new ModelAvailabilityModel(db);
  const llm = createLlmService(llmProviders, modelOverrides, modelAvailability, {
    onProviderRuntimeStatusChanged: ({ providerId }) =>
      broadcast(channels.llmProviders.onChange, { reason: 'updated', providerId }),
  });
  return { llmProviders, modelOverrides, modelAvailability, llm };
}
