/*
 * Connects the channels for prompts, the prompt library and the models, inputs and messages of
 * prompts to their services. The four record areas get the five standard channels from
 * `answerRecords`, and further operations are added one by one. Results reach the page in two
 * ways: `answerData` wraps them as `{ data }`, while `router.answer` takes the reply as the
 * handler returns it.
 */
import * as channels from '#shared/channels/index';
import type { Router } from '../router';
import type { Services } from '../services';
import { answerData, answerRecords } from './records';

export function registerPrompts(router: Router, services: Services): void {
  const { prompts, promptLibrary, promptModels, promptInputs, promptMessages } = services;

  answerRecords(router, channels.prompts, prompts);
  // The flat payload is split here: `{ id: 'p1', name: 'Copy' }` becomes `duplicate('p1', { name:
  // 'Copy' })`.
  answerData(router, channels.prompts.duplicate, ({ id, name }) => prompts.duplicate(id, { name }));
  answerData(router, channels.prompts.getMissingComponents, (id) => prompts.findMissingComponents(id));
  answerData(router, channels.prompts.getMissingContext, (id) => prompts.findMissingContext(id));
  answerData(router, channels.prompts.exportToEncoded, (id) => prompts.exportToEncoded(id));
  answerData(router, channels.prompts.importFromEncoded, (text) => prompts.importFromEncoded(text));

  // The list goes out without a further `{ data }` wrapper, so `list` must return the complete
  // reply of this channel.
  router.answer(channels.promptLibrary.getList, (params) => promptLibrary.list(params));
  answerData(router, channels.promptLibrary.getOne, (id) => promptLibrary.getOne(id));
  answerData(router, channels.promptLibrary.addToMyPrompts, (id) => promptLibrary.addToMyPrompts(id));

  answerRecords(router, channels.promptModels, promptModels);
  answerData(router, channels.promptModels.clone, (request) => promptModels.clone(request));
  router.answer(channels.promptModels.reorder, ({ promptId, orderedIds }) =>
    promptModels.reorder(promptId, orderedIds),
  );
  answerRecords(router, channels.promptInputs, promptInputs);
  router.answer(channels.promptInputs.reorder, ({ promptId, orderedInputIds }) =>
    promptInputs.reorder(promptId, orderedInputIds),
  );
  answerRecords(router, channels.promptMessages, promptMessages);
  router.answer(channels.promptMessages.reorder, ({ promptId, orderedMessageIds }) =>
    promptMessages.reorder(promptId, orderedMessageIds),
  );
}
