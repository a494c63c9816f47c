import { Secrets } from '#host';
import { LlmProviderHealthScheduler } from '../llm/connecting/health';
import { LlmProviderConnectionTester } from '../llm/connecting/tester';
import { LlmProvidersModel } from '../llm/connections';
import { createLlmService } from '../llm/service';
import { ModelAvailabilityModel, ModelOverridesModel } from '../llm/stored-models';
import { ModelNews } from './model-news';
import type { Ground } from './services';

/** The writer's connections, and the one service through which everything reaches a model. */
export function buildModels({ db, broadcast, dataFolder, isScripted, startedAt, onWillQuit }: Ground) {
  const modelNews = new ModelNews(broadcast);
  const llmProviders = new LlmProvidersModel(db, new Secrets(dataFolder));
  const modelOverrides = new ModelOverridesModel(db);
  const modelAvailability = new ModelAvailabilityModel(db);
  const llm = createLlmService(llmProviders, modelOverrides, modelAvailability, {
    onProviderRuntimeStatusChanged: ({ providerId }) => modelNews.tell('updated', providerId),
  });
  const connectionTester = new LlmProviderConnectionTester(llmProviders, (id) => {
    const tested = llmProviders.getById(id);
    if (tested) modelAvailability.offerFirst(tested);
    return modelNews.tellAndCheck('tested', id);
  });
  if (!isScripted) {
    const health = new LlmProviderHealthScheduler(llmProviders, connectionTester);
    health.start(startedAt);
    onWillQuit(() => health.stop());
  }
  return { modelNews, connectionTester, llmProviders, modelOverrides, modelAvailability, llm };
}
