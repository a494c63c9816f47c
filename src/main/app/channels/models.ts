import * as channels from '#shared/channels/index';
import type { Router } from '../router';
import type { Services } from '../services';
import { answerData } from './records';

export function registerModels(router: Router, services: Services): void {
  const { llmProviders, modelOverrides, modelAvailability, modelNews, connectionTester } = services;

  const connections = channels.llmProviders;
  answerData(router, connections.list, async () => {
    await llmProviders.tryKeys();
    return llmProviders.list();
  });
  answerData(router, connections.create, async (input) => {
    const connection = await llmProviders.create(input);
    await modelNews.tellAndCheck('created', connection.id);
    return connection;
  });
  answerData(router, connections.update, async ({ id, data }) => {
    const connection = await llmProviders.update(id, data);
    await modelNews.tellAndCheck('updated', id);
    return connection;
  });
  router.answer(connections.remove, async (id) => {
    llmProviders.remove(id);
    await modelNews.tellAndCheck('deleted', id);
    return { success: true };
  });
  answerData(router, connections.reorder, async (request) => {
    const ordered = await llmProviders.reorder(request);
    await modelNews.tellAndCheck('reordered');
    return ordered;
  });
  answerData(router, connections.test, (id) => connectionTester.testConnection(id));

  const overrides = channels.llmProviderModelOverrides;
  answerData(router, overrides.list, ({ providerId }) => modelOverrides.list(providerId));
  answerData(router, overrides.upsert, (input) => {
    const stored = modelOverrides.upsert(input);
    modelNews.tell('model-overrides', stored.providerId);
    return stored;
  });
  router.answer(overrides.remove, (model) => {
    const done = modelOverrides.remove(model);
    modelNews.tell('model-overrides', model.providerId);
    return done;
  });

  const availability = channels.llmProviderModelAvailability;
  answerData(router, availability.list, ({ providerId }) => modelAvailability.list(providerId));
  answerData(router, availability.upsert, async (input) => {
    const stored = modelAvailability.upsert(input);
    await modelNews.tellAndCheck('model-availability', stored.providerId);
    return stored;
  });
  router.answer(availability.remove, async (model) => {
    const done = modelAvailability.remove(model);
    await modelNews.tellAndCheck('model-availability', model.providerId);
    return done;
  });
}
