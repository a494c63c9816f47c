import type {
  ChatAttachmentRef,
  ChatBranch,
  ChatBranchSlot,
  ChatConversation,
  ChatConversationInput,
  ChatConversationPatch,
  ChatConversationSummary,
  ChatDeleteFromMessageResult,
  ChatDraftTokenEstimateRequest,
  ChatEditMessageResult,
  ChatMessage,
  ChatRegenerationPlan,
  ChatSessionSelection,
  ChatTokenEstimateRequest,
  ChatToolInvocation,
  TokenEstimate,
} from '../records/chat';
import type { ListResult } from '../records/common';
import type { AnswerPieces } from '../records/generation';
import type { ModelConfig, ReasoningEffort } from '../records/models';
import type { ChatMergeRequest, ChatWindowState } from '../records/windows';
import { area, ask, askFor, type Done, type One, push, stream, tell } from './define';

type OfConversation = { conversationId: string };
type OfBranch = OfConversation & { branchId: string };
type OfMessage = { messageId: string };
type OfNovel = { novelId?: string | null };

export interface ChatSendRequest extends OfBranch {
  text: string;
  attachments?: ChatAttachmentRef[];
  /** Null asks for none; without the field the chat's own prompt is used. */
  promptId?: string | null;
  modelConfig?: ModelConfig | null;
  reasoningEffort?: ReasoningEffort | null;
  /** False keeps the first message of a chat from choosing the chat's prompt and model. */
  persistSelection?: boolean;
  /** The answer that is written anew. */
  sourceAssistantMessageId?: string | null;
  /** The question that is answered anew, or that this one takes the place of. */
  sourceUserMessageId?: string | null;
  /** The same request once more: the question stands in the chat already and is only answered. */
  isRetry?: boolean;
}

export const chat = area('chat', {
  createConversation: askFor<
    ChatConversationInput,
    One<{ conversation: ChatConversation; branch: ChatBranch }>
  >(),
  cloneConversation: askFor<
    OfConversation,
    One<{ conversation: ChatConversation; activeBranchId: string | null }>
  >(),
  listConversations: askFor<OfNovel, ListResult<ChatConversation>>(),
  listConversationSummaries: askFor<OfNovel, ListResult<ChatConversationSummary>>(),
  getConversation: askFor<OfConversation, One<ChatConversation | null>>(),
  updateConversation: askFor<OfConversation & { data: ChatConversationPatch }, One<ChatConversation>>(),
  deleteConversation: askFor<OfConversation, One<ChatConversation>>(),
  getSessionSelection: ask<One<ChatSessionSelection>>(),
  setSessionSelection: askFor<ChatSessionSelection, One<ChatSessionSelection>>(),
  listBranches: askFor<OfConversation, ListResult<ChatBranch>>(),
  listBranchSlots: askFor<OfBranch, ListResult<ChatBranchSlot>>(),
  listMessages: askFor<OfBranch, ListResult<ChatMessage>>(),
  listToolInvocations: askFor<{ branchId?: string; messageId?: string }, ListResult<ChatToolInvocation>>(),
  setActiveBranch: askFor<OfConversation & { branchId?: string | null }, One<ChatConversation>>(),
  forkFromMessage: askFor<OfMessage, One<ChatBranch>>(),
  prepareAssistantRegeneration: askFor<OfMessage, One<ChatRegenerationPlan>>(),
  editMessage: askFor<OfMessage, One<ChatEditMessageResult>>(),
  updateMessage: askFor<OfMessage & { content: string }, One<ChatMessage>>(),
  deleteFromMessage: askFor<OfMessage, One<ChatDeleteFromMessageResult>>(),
  estimateTokens: askFor<ChatTokenEstimateRequest, One<TokenEstimate | null>>(),
  estimateDraftTokens: askFor<ChatDraftTokenEstimateRequest, One<TokenEstimate | null>>(),
  openDetached: askFor<OfConversation & { branchId?: string }, Done>(),
  rebindDetached: askFor<OfConversation, Done>(),
  closeDetached: askFor<OfConversation, Done>(),
  mergeToMain: askFor<OfConversation, Done>(),
  listDetached: ask<One<string[]>>(),
  /** The chats that the page shows, or will show as soon as no other window does. */
  read: tell<{ conversationIds: string[] }>(),
  onConversationUpdated: push<{ conversation: ChatConversation }>('chat:conversation:updated'),
  onAutoTitleStatusChanged: push<OfConversation & { isGenerating: boolean }>('chat:auto-title-status'),
  onWindowState: push<ChatWindowState>('chat:window-state'),
  onSessionSelectionUpdated: push<{ selection: ChatSessionSelection }>('chat:session-selection:updated'),
  onMergeRequest: push<ChatMergeRequest>('chat:merge'),
  sendMessage: stream<ChatSendRequest, AnswerPieces>(
    'chat:sendMessage',
    'chat:stream',
    ['data', 'thinking', 'reasoning', 'tool', 'usage', 'complete', 'error'],
    (request) => request.conversationId || 'unknown',
  ),
  /** A question that has to wait for its model. It stands in the chat from now on, whatever becomes of the page. */
  keepQuestion: askFor<ChatSendRequest, Done>(),
  abort: tell<OfConversation>(),
  /** Whether a model answers in the chat, whichever window has asked. */
  isGenerating: askFor<OfConversation, One<boolean>>(),
});
