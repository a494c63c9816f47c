/*
 * Builds the chat service with its stores, the selection of a session and the windows of detached
 * chats. The stores, the selection and the service share one `db`, while providers, tools and the
 * search index come from services that were built before. Changes flow outwards through callbacks,
 * which broadcast them on the chat channels.
 */
import * as channels from '#shared/channels/index';
import { ChatService } from '../chat/chat-service';
import { ChatSessionSelectionStore } from '../chat/session-selection';
import { buildChatStores } from '../chat/stores';
import type { buildChatTools } from './chat-tools';
import { DetachedChats } from './detached-chats';
import type { buildModels } from './models';
import type { ProgramContext } from './services';
import type { buildStory } from './story';

type Collaborators = Pick<ReturnType<typeof buildStory>, 'entitySearchIndex'> &
  ReturnType<typeof buildModels> &
  ReturnType<typeof buildChatTools>;

/** The services for chats and for the windows of single chats. */
export function buildChat(
  { db, broadcast, windows, unsentRequests, onWillQuit }: ProgramContext,
  collaborators: Collaborators,
) {
  const stores = buildChatStores(db);
  const detachedChats = new DetachedChats(windows);
  const chatSelection = new ChatSessionSelectionStore(db, {
    llmProvidersModel: collaborators.llmProviders,
    modelAvailabilityModel: collaborators.modelAvailability,
    onSelectionUpdated: (selection) => broadcast(channels.chat.onSessionSelectionUpdated, { selection }),
  });
  const chat = new ChatService(db, {
    ...stores,
    sessionSelectionStore: chatSelection,
    llmService: collaborators.llm,
    llmProvidersModel: collaborators.llmProviders,
    toolRegistry: collaborators.chatTools,
    savePages: unsentRequests.savePages,
    entitySearchIndexService: collaborators.entitySearchIndex,
    // Two receivers need the change: the window of a detached chat for its title, and the pages
    // for the conversation itself.
    onConversationUpdated: (conversation) => {
      detachedChats.showChatTitle(conversation);
      broadcast(channels.chat.onConversationUpdated, { conversation });
    },
    onAutoTitleStatusChanged: (status) => broadcast(channels.chat.onAutoTitleStatusChanged, status),
  });
  // The callback reads `chat.turns` only when the program is about to quit, so it also covers
  // turns begun after this line.
  onWillQuit(() => chat.turns.interruptAll());
  return { chat, chatStores: stores, chatSelection, detachedChats };
}
