import { ChatService } from '../../src/main/chat/chat-service';
import { ChatSessionSelectionStore } from '../../src/main/chat/session-selection';
import { buildChatStores } from '../../src/main/chat/stores';
import { ChatToolRegistry } from '../../src/main/chat/tools';
import type { ChatStreamCallbacks } from '../../src/main/chat/turn';
import { LlmProvidersModel } from '../../src/main/llm/connections';
import type {
  CompletionOpts,
  GenerateOptions,
  GenerationCallbacks,
  LlmService,
  TokenEstimateRequest,
} from '../../src/main/llm/generation';
import { createLlmService } from '../../src/main/llm/service';
import { ModelAvailabilityModel, ModelOverridesModel } from '../../src/main/llm/stored-models';
import type { DatabaseHandles } from '../../src/main/storage/database';
import { EntitySearchIndexService } from '../../src/main/story/search/entity-index';
import type { ChatSendRequest } from '../../src/shared/channels/chat';
import type { ChatConversation, ChatConversationInput } from '../../src/shared/records/chat';
import type { LlmMessage } from '../../src/shared/records/generation';
import { createTestDatabase } from './database';

/** A request to the model, which the test answers itself. */
interface PlayedRun extends GenerationCallbacks, CompletionOpts, GenerateOptions {
  messages: LlmMessage[];
}

interface ChatServiceOptions {
  /** The database; an empty one by default. */
  handles?: DatabaseHandles;
  /** Whether to use the model services of the connections. Otherwise the test answers in place of the model. */
  isConnected?: boolean;
}

/** Starts the chat service of the program with a model that the test controls. */
export async function startChatService({
  handles = createTestDatabase(),
  isConnected,
}: ChatServiceOptions = {}) {
  const { db, sqlite } = handles;
  const stores = buildChatStores(db);
  const runs: PlayedRun[] = [];
  const titled: string[] = [];
  const updates: ChatConversation[] = [];
  const measured: TokenEstimateRequest[] = [];
  const played: LlmService = {
    generate: async (messages, callbacks, _model, options, more) => {
      runs.push({ messages, ...callbacks, ...options, ...more });
    },
    estimateTokens: async (request) => {
      measured.push(request);
      return null;
    },
  };
  const llmProvidersModel = new LlmProvidersModel(db, {
    seal: async (secret) => secret,
    open: async (sealed) => sealed,
  });
  const modelAvailabilityModel = new ModelAvailabilityModel(db);
  const llmService = isConnected
    ? createLlmService(llmProvidersModel, new ModelOverridesModel(db), modelAvailabilityModel)
    : played;
  const toolRegistry = new ChatToolRegistry();
  const chat = new ChatService(db, {
    ...stores,
    llmService,
    llmProvidersModel,
    toolRegistry,
    savePages: async () => {},
    entitySearchIndexService: new EntitySearchIndexService(db),
    onConversationUpdated: (conversation) => updates.push(conversation),
    onAutoTitleStatusChanged: ({ conversationId }) => titled.push(conversationId),
    sessionSelectionStore: new ChatSessionSelectionStore(db, {
      llmProvidersModel,
      modelAvailabilityModel,
    }),
  });

  return {
    db,
    sqlite,
    stores,
    chat,
    runs,
    /** The chats for which a title was generated. */
    titled,
    /** The events about chats that were sent to all windows. */
    updates,
    /** The texts whose tokens the model was asked to count. */
    measured,
    llmProvidersModel,
    toolRegistry,
    async begin(input: ChatConversationInput = {}) {
      const { conversation, branch } = chat.createConversation(input);
      return { conversationId: conversation.id, branchId: branch.id };
    },
    /** Sends a message. Returns the events that the page receives, in order, and the result of the request. */
    send(request: ChatSendRequest) {
      const events: [string, unknown][] = [];
      const record = (kind: string) => (event: unknown) => void events.push([kind, event]);
      const callbacks: ChatStreamCallbacks = {
        onData: record('data'),
        onThinking: record('thinking'),
        onReasoning: record('reasoning'),
        onTool: record('tool'),
        onUsage: record('usage'),
        onComplete: record('complete'),
        onError: record('error'),
      };
      return { events, sent: chat.turns.sendMessage(request, callbacks) };
    },
    /** The messages of a branch, as `role: text`. */
    shown: (branch: { conversationId: string; branchId: string }) =>
      chat.listMessages(branch).data.map(({ role, content }) => `${role}: ${content}`),
  };
}
