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
import type { ChatSendRequest } from '../../src/shared/channels/chat';
import type { ChatConversation, ChatConversationInput } from '../../src/shared/records/chat';
import type { LlmMessage } from '../../src/shared/records/generation';
import { createTestDatabase } from './database';

/** One run of a model whose part the test plays. */
export interface PlayedRun extends GenerationCallbacks, CompletionOpts, GenerateOptions {
  messages: LlmMessage[];
}

interface TalkOptions {
  /** The database in which the talk goes on; an empty one by default. */
  handles?: DatabaseHandles;
  /** Reaches the services of the connections; otherwise the test plays the model. */
  isConnected?: boolean;
}

/** A chat service, and a model that says what the test says. */
export async function startTalk({ handles = createTestDatabase(), isConnected }: TalkOptions = {}) {
  const { db, sqlite } = handles;
  const stores = buildChatStores(db);
  const runs: PlayedRun[] = [];
  const titled: string[] = [];
  const told: ChatConversation[] = [];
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
    onConversationUpdated: (conversation) => told.push(conversation),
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
    /** The chats for which a title was looked for. */
    titled,
    /** The events on chats that went to all windows. */
    told,
    /** The texts whose tokens the model was asked to count. */
    measured,
    llmProvidersModel,
    toolRegistry,
    async begin(input: ChatConversationInput = {}) {
      const { conversation, branch } = await chat.createConversation(input);
      return { conversationId: conversation.id, branchId: branch.id };
    },
    /** Answers what the page hears, in order, and how the sending itself ended. */
    send(request: ChatSendRequest) {
      const heard: [string, unknown][] = [];
      const note = (kind: string) => (event: unknown) => void heard.push([kind, event]);
      const callbacks: ChatStreamCallbacks = {
        onData: note('data'),
        onThinking: note('thinking'),
        onReasoning: note('reasoning'),
        onTool: note('tool'),
        onUsage: note('usage'),
        onComplete: note('complete'),
        onError: note('error'),
      };
      return { heard, sent: chat.sendMessage(request, callbacks) };
    },
    /** The messages of a branch, as `role: text`. */
    shown: (branch: { conversationId: string; branchId: string }) =>
      chat.listMessages(branch).data.map(({ role, content }) => `${role}: ${content}`),
  };
}
