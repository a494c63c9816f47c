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
  /** Null uses no prompt. When the field is missing, the chat's own prompt is used. */
  promptId?: string | null;
  modelConfig?: ModelConfig | null;
  reasoningEffort?: ReasoningEffort | null;
  /** False does not store the prompt and model with a new chat. */
  persistSelection?: boolean;
  /** The answer to regenerate. */
  sourceAssistantMessageId?: string | null;
  /** The question that is answered again, or replaced by this one. */
  sourceUserMessageId?: string | null;
  /** True repeats a request whose question is already stored in the chat. */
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
  /** The chats that the page shows, or will show when another window closes them. */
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
  /** Stores a question that waits for its model, so that it is not lost when the page closes. */
  keepQuestion: askFor<ChatSendRequest, Done>(),
  abort: tell<OfConversation>(),
  /** Whether a model is answering in the chat, for any window. */
  isGenerating: askFor<OfConversation, One<boolean>>(),
});
