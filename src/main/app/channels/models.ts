/*
 * Connects the channels for providers, model overrides and model availability to their services.
 * The handlers hand the payload to a service method, and `answerData` wraps the result as `{ data
 * }`. The three removals use `router.answer` directly, so they choose the shape of their reply
 * themselves.
 */
import * as channels from '#shared/channels/index';
import type { Router } from '../router';
import type { Services } from '../services';
import { answerData } from './records';

export function registerModels(router: Router, services: Services): void {
  const { llmProviders, modelOverrides, modelAvailability, connectionTester } = services;

  const connections = channels.llmProviders;
  answerData(router, connections.list, async () => {
    // Awaited before `list`, so the list is read only once the check of the keys has ended. If the
    // check rejects, no list is read.
    await llmProviders.checkKeys();
    return llmProviders.list();
  });
  answerData(router, connections.create, (input) => llmProviders.create(input));
  answerData(router, connections.update, ({ id, data }) => llmProviders.update(id, data));
  // The result of `remove` is not passed on. A removal that throws never reaches the success
  // reply.
  router.answer(connections.remove, (id) => {
    llmProviders.remove(id);
    return { success: true };
  });
  answerData(router, connections.reorder, (request) => llmProviders.reorder(request));
  answerData(router, connections.test, (id) => connectionTester.testConnection(id));

  const overrides = channels.llmProviderModelOverrides;
  answerData(router, overrides.list, ({ providerId }) => modelOverrides.list(providerId));
  answerData(router, overrides.upsert, (input) => modelOverrides.upsert(input));
  router.answer(overrides.remove, (model) => modelOverrides.remove(model));

  const availability = channels.llmProviderModelAvailability;
  answerData(router, availability.list, ({ providerId }) => modelAvailability.list(providerId));
  answerData(router, availability.upsert, (input) => modelAvailability.upsert(input));
  router.answer(availability.remove, (model) => modelAvailability.remove(model));
}
