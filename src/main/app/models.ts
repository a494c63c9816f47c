/*
 * Builds the services for connections and models around one LlmProvidersModel, which the language
 * model service, the connection tester and the health scheduler share. A scripted run gets the
 * mock service and no health scheduler.
 */
import { Secrets } from '#host';
import { LlmProviderConnectionTester } from '../llm/connecting/connection-tester';
import { LlmProviderHealthScheduler } from '../llm/connecting/health';
import { LlmProvidersModel } from '../llm/connections';
import { createLlmService } from '../llm/service';
import { ModelAvailabilityModel, ModelOverridesModel } from '../llm/stored-models';
import { MockLlmService } from '../scripted/mock-llm-service';
import type { ProgramContext } from './services';

/** The services for connections and models. */
export function buildModels({
  db,
  dataFolder,
  unsentRequests,
  isScripted,
  startedAt,
  onWillQuit,
}: ProgramContext) {
  const llmProviders = new LlmProvidersModel(db, new Secrets(dataFolder));
  const modelOverrides = new ModelOverridesModel(db);
  const modelAvailability = new ModelAvailabilityModel(db);
  const llm = isScripted
    ? new MockLlmService(llmProviders)
    : createLlmService(llmProviders, modelOverrides, modelAvailability, unsentRequests.hasAny);
  const connectionTester = new LlmProviderConnectionTester(llmProviders, (id) => {
    // The tester passes only an id, so the connection is read here. If none is found, no model is
    // enabled.
    const tested = llmProviders.getById(id);
    if (tested) modelAvailability.enableFirstModel(tested);
  });
  if (!isScripted) {
    const health = new LlmProviderHealthScheduler(llmProviders, connectionTester);
    health.start(startedAt);
    // The stop is registered right after the start, so that the scheduler ends when the program
    // begins to quit, before the cleanup tasks run.
    onWillQuit(() => health.stop());
  }
  return { connectionTester, llmProviders, modelOverrides, modelAvailability, llm };
}
