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
import { area, type Done, message, type One, push, request, requestWith, stream } from './define';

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
}

export const chat = area('chat', {
  createConversation: requestWith<
    ChatConversationInput,
    One<{ conversation: ChatConversation; branch: ChatBranch }>
  >(),
  /** The page may choose the id and the title of the copy. A chat with a character keeps its title. */
  cloneConversation: requestWith<
    OfConversation & { id?: string; title?: string },
    One<{ conversation: ChatConversation; activeBranchId: string | null }>
  >(),
  listConversations: requestWith<OfNovel, ListResult<ChatConversation>>(),
  listConversationSummaries: requestWith<OfNovel, ListResult<ChatConversationSummary>>(),
  getConversation: requestWith<OfConversation, One<ChatConversation | null>>(),
  updateConversation: requestWith<OfConversation & { data: ChatConversationPatch }, One<ChatConversation>>(),
  deleteConversation: requestWith<OfConversation, One<ChatConversation>>(),
  getSessionSelection: request<One<ChatSessionSelection>>(),
  setSessionSelection: requestWith<ChatSessionSelection, One<ChatSessionSelection>>(),
  listBranches: requestWith<OfConversation, ListResult<ChatBranch>>(),
  listBranchSlots: requestWith<OfBranch, ListResult<ChatBranchSlot>>(),
  listMessages: requestWith<OfBranch, ListResult<ChatMessage>>(),
  listToolInvocations: requestWith<
    { branchId?: string; messageId?: string },
    ListResult<ChatToolInvocation>
  >(),
  setActiveBranch: requestWith<OfConversation & { branchId?: string | null }, One<ChatConversation>>(),
  forkFromMessage: requestWith<OfMessage, One<ChatBranch>>(),
  prepareAssistantRegeneration: requestWith<OfMessage, One<ChatRegenerationPlan>>(),
  editMessage: requestWith<OfMessage, One<ChatEditMessageResult>>(),
  updateMessage: requestWith<OfMessage & { content: string }, One<ChatMessage>>(),
  deleteFromMessage: requestWith<OfMessage, One<ChatDeleteFromMessageResult>>(),
  estimateTokens: requestWith<ChatTokenEstimateRequest, One<TokenEstimate | null>>(),
  estimateDraftTokens: requestWith<ChatDraftTokenEstimateRequest, One<TokenEstimate | null>>(),
  openDetached: requestWith<OfConversation & { branchId?: string }, Done>(),
  /** Called before a window shows another chat. It fails when that chat is open in another window. */
  rebindDetached: requestWith<OfConversation, Done>(),
  closeDetached: requestWith<OfConversation, Done>(),
  mergeToMain: requestWith<OfConversation, Done>(),
  listDetached: request<One<string[]>>(),
  /** The chats that the page shows, or will show when their own windows close. */
  setShownChats: message<{ conversationIds: string[] }>(),
  onConversationUpdated: push<{ conversation: ChatConversation }>('chat:conversation:updated'),
  onAutoTitleStatusChanged: push<OfConversation & { isGenerating: boolean }>('chat:auto-title-status'),
  onWindowState: push<ChatWindowState>('chat:window-state'),
  onSessionSelectionUpdated: push<{ selection: ChatSessionSelection }>('chat:session-selection:updated'),
  onMergeRequest: push<ChatMergeRequest>('chat:merge'),
  sendMessage: stream<ChatSendRequest, AnswerPieces>(
    'chat:sendMessage',
    'chat:stream',
    ['data', 'thinking', 'reasoning', 'tool', 'usage', 'complete', 'error'],
    // The error of a request that names no chat needs a channel too.
    (request) => request.conversationId || 'unknown',
  ),
  /** Stores a question that waits for its model, so that it is not lost when the page closes. */
  storeWaitingQuestion: requestWith<ChatSendRequest, Done>(),
  abort: message<OfConversation>(),
  /** Whether a model is answering in the chat, for any window. */
  isGenerating: requestWith<OfConversation, One<boolean>>(),
});
