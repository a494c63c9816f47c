/*
 * Answers the pages' requests about conversations, their branches and messages, and streams the
 * replies to sent messages. Plain lists are read from the models, while changes to conversations
 * go through the chat service. Sending, stopping and the question whether a reply is in progress
 * all reach the same `turns` object, with the conversation's id as the key. Chats shown in windows
 * of their own are involved twice: when a conversation is deleted and when a reply needs another
 * page to go to.
 */
import * as channels from '#shared/channels/index';
import { serveDetachedChats } from '../detached-chats';
import type { Router } from '../router';
import type { Services } from '../services';
import { createStreamBatcher } from '../streams/batcher';
import { serveStream } from '../streams/serve';
import { answerData } from './records';

export function registerChat(router: Router, services: Services): void {
  const { chat, chatStores, chatSelection, detachedChats } = services;
  const { conversationsModel, branchesModel } = chatStores;
  const { turns, estimates, forks } = chat;
  const members = channels.chat;

  answerData(router, members.getSessionSelection, () => chatSelection.getSelection());
  answerData(router, members.setSessionSelection, (selection) => chatSelection.setSelection(selection));

  router.answer(members.listConversations, (filter) => conversationsModel.list({ filter }));
  router.answer(members.listConversationSummaries, (filter) => conversationsModel.listSummaries(filter));
  answerData(router, members.getConversation, ({ conversationId }) =>
    conversationsModel.getOne(conversationId),
  );
  answerData(router, members.createConversation, (input) => chat.createConversation(input));
  answerData(router, members.cloneConversation, (request) => chat.cloneConversation(request));
  answerData(router, members.updateConversation, ({ conversationId, data }) =>
    chat.updateConversation(conversationId, data),
  );
  // The order matters: the detached chat is dropped before its conversation is deleted, so no
  // window is left showing a deleted one. If dropping it fails, the conversation stays. An empty
  // id is refused before either step.
  answerData(router, members.deleteConversation, async ({ conversationId }) => {
    if (!conversationId) throw new Error('Missing conversation id.');
    await detachedChats.dropDetachedChat(conversationId);
    return chat.deleteConversation(conversationId);
  });

  router.answer(members.listBranches, (filter) => branchesModel.list(filter));
  router.answer(members.listBranchSlots, (branch) => chat.listBranchSlots(branch));
  // A request without a branch id passes on `null`, never `undefined`. So `{ conversationId: 'c1'
  // }` becomes `setActiveBranch('c1', null)`.
  answerData(router, members.setActiveBranch, ({ conversationId, branchId = null }) =>
    chat.setActiveBranch(conversationId, branchId),
  );
  answerData(router, members.forkFromMessage, ({ messageId }) => forks.forkFromMessage(messageId));

  router.answer(members.listMessages, (branch) => chat.listMessages(branch));
  router.answer(members.listToolInvocations, (filter) => chat.listToolInvocations(filter));
  answerData(router, members.updateMessage, (change) => chat.updateMessage(change));
  answerData(router, members.editMessage, (request) => chat.editMessage(request));
  answerData(router, members.prepareAssistantRegeneration, (request) =>
    chat.prepareAssistantRegeneration(request),
  );
  answerData(router, members.deleteFromMessage, (request) => chat.deleteFromMessage(request));
  answerData(router, members.estimateTokens, (request) => estimates.estimateTokens(request));
  answerData(router, members.estimateDraftTokens, (request) => estimates.estimateDraftTokens(request));

  // The reply carries no data. It reports success only if storing the question did not throw.
  router.answer(members.storeWaitingQuestion, (request) => {
    turns.storeWaitingQuestion(request);
    return { success: true };
  });
  answerData(router, members.isGenerating, ({ conversationId }) => turns.isGenerating(conversationId));
  serveStream(router, {
    stream: members.sendMessage,
    batch: createStreamBatcher,
    // The conversation's id is required here because the callbacks below find the running reply by
    // it. A missing or empty id throws before a turn begins.
    run: (request, callbacks) => {
      if (!request.conversationId) throw new Error('Missing conversation id.');
      return turns.sendMessage(request, callbacks);
    },
    // The writer can stop a reply in any window. It also ends when all pages that show its chat have closed.
    abort: members.abort,
    onAbort: (conversationId) => turns.abort(conversationId),
    // Looks for a page that shows the same conversation, so that a reply need not depend on the
    // page that asked for it.
    findOtherPage: (conversationId) => detachedChats.findPageShowing(conversationId),
    // Goes to `interrupt` and not to `abort`, which keeps a reply that lost its readers apart from
    // one that the writer stopped.
    onUnread: (conversationId) => turns.interrupt(conversationId),
  });
  // The detached chats get a lookup function instead of the model, so each call reads the
  // conversation as it is at that time.
  serveDetachedChats(router, detachedChats, (id) => conversationsModel.getOne(id));
}
