import { z } from 'zod';
import { DateTime, stored } from './common';
import { ModelConfig, ProviderKey, ReasoningEffort } from './models';

const text = z.string().nullish();

export const ChatConversationKind = z.enum(['standard', 'character']);
export type ChatConversationKind = z.infer<typeof ChatConversationKind>;

/** The types of attachments, in the order of the picker's tabs. */
export const ChatAttachmentType = z.enum(['loreEntry', 'note', 'scene', 'chapter', 'act', 'novel']);
export type ChatAttachmentType = z.infer<typeof ChatAttachmentType>;

export const ChatMessageRole = z.enum(['system', 'user', 'assistant', 'tool']);
export type ChatMessageRole = z.infer<typeof ChatMessageRole>;

export const ChatToolInvocationStatus = z.enum(['preparing', 'running', 'completed', 'canceled', 'error']);
export type ChatToolInvocationStatus = z.infer<typeof ChatToolInvocationStatus>;

export const ChatAttachmentRef = z.object({ type: ChatAttachmentType, entityId: z.string() });
export type ChatAttachmentRef = z.infer<typeof ChatAttachmentRef>;

export const ChatSessionSelection = z.object({
  promptId: z.string().nullable(),
  modelConfig: ModelConfig.nullable(),
  reasoningEffort: ReasoningEffort.nullish(),
});
export type ChatSessionSelection = z.infer<typeof ChatSessionSelection>;

// Conversations

const conversationFields = {
  novelId: text,
  title: z.string().optional(),
  /** True when the writer has named the chat, so that no automatic title replaces the name. */
  userRenamed: z.boolean().optional(),
  kind: ChatConversationKind.optional(),
  characterLoreEntryId: text,
  characterName: text,
  promptId: text,
  providerConnectionId: text,
  modelId: text,
  summary: text,
  activeBranchId: text,
  permanentAttachments: z.array(ChatAttachmentRef).optional(),
};

export const ChatConversationInput = z.object(conversationFields);
export type ChatConversationInput = z.infer<typeof ChatConversationInput>;

export const ChatConversationPatch = ChatConversationInput;
export type ChatConversationPatch = ChatConversationInput;

export const ChatConversation = z.object({
  ...conversationFields,
  ...stored,
  novelId: z.string().nullable(),
  title: z.string(),
  userRenamed: z.boolean(),
  kind: ChatConversationKind.default('standard'),
  characterLoreEntryId: z.string().nullable(),
});
export type ChatConversation = z.infer<typeof ChatConversation>;

/** A row of the conversation list. */
export const ChatConversationSummary = z.object({
  ...stored,
  title: z.string(),
  novelId: z.string().nullable(),
  novelTitle: z.string().nullable(),
  kind: ChatConversationKind.default('standard'),
  characterLoreEntryId: text,
  characterName: text,
  activeBranchId: text,
  userRenamed: z.boolean(),
  lastMessageAt: DateTime.nullable(),
});
export type ChatConversationSummary = z.infer<typeof ChatConversationSummary>;

// Branches

export const ChatBranchInput = z.object({
  conversationId: z.string(),
  /** The parent branch; a root branch has none. */
  parentBranchId: text,
  /** The message of the parent branch after which this branch continues. */
  forkedFromMessageId: text,
  title: text,
});
export type ChatBranchInput = z.infer<typeof ChatBranchInput>;

export const ChatBranch = z.object({ ...ChatBranchInput.shape, ...stored });
export type ChatBranch = z.infer<typeof ChatBranch>;

/** A place in a conversation where branches offer alternatives. */
export const ChatBranchSlot = z.object({
  slotId: z.string(),
  anchorMessageId: z.string(),
  selectedVariantBranchId: z.string(),
  variantBranchIds: z.array(z.string()).min(2),
});
export type ChatBranchSlot = z.infer<typeof ChatBranchSlot>;

// Messages

const count = z.number().optional();

/** The prompt, model and size of an answer, which are shown below it. */
export const ChatGenerationInfo = z.object({
  prompt: z.object({ promptId: text, promptName: text }).optional(),
  model: z
    .object({
      connectionId: text,
      connectionName: text,
      providerKey: ProviderKey.nullish(),
      providerName: text,
      modelId: text,
      modelLabel: text,
    })
    .optional(),
  usage: z.object({ promptTokens: count, contextLength: count, percentUsed: count }).optional(),
});
export type ChatGenerationInfo = z.infer<typeof ChatGenerationInfo>;

/** Data about a message. Unknown keys are kept. */
export const ChatMessageMetadata = z.looseObject({
  reasoningText: z.string().optional(),
  reasoning: z.union([z.string(), z.object({ text: z.string().optional() })]).optional(),
  tokenUsage: z
    .looseObject({
      promptTokens: count,
      predictedTokens: count,
      totalTokens: count,
      contextLength: count,
      tokensPerSecond: count,
      stopReason: z.string().optional(),
      isPromptCut: z.boolean().optional(),
    })
    .optional(),
  generationInfo: ChatGenerationInfo.optional(),
  /**
   * True while a reply is being written, and for one that has failed or was interrupted. The chat then offers to ask
   * again.
   */
  isUnfinished: z.boolean().optional(),
  /** True for a reply that the writer has stopped. */
  isStopped: z.boolean().optional(),
  /** The answer and question that this message replaces. */
  regeneration: z.object({ sourceAssistantMessageId: text, sourceUserMessageId: text }).optional(),
  edited: z
    .object({ editedAt: DateTime, kind: z.enum(['in_place', 'regenerated']), sourceMessageId: text })
    .optional(),
});
export type ChatMessageMetadata = z.infer<typeof ChatMessageMetadata>;

export const ChatMessageInput = z.object({
  conversationId: z.string(),
  branchId: z.string(),
  role: ChatMessageRole,
  content: z.string(),
  toolCallsJson: z.unknown().optional(),
  metadataJson: ChatMessageMetadata.nullish(),
  /** True for an answer to a question that was edited since. */
  isStale: z.boolean().optional(),
});
export type ChatMessageInput = z.infer<typeof ChatMessageInput>;

export const ChatMessage = z.object({ ...ChatMessageInput.shape, ...stored, isStale: z.boolean() });
export type ChatMessage = z.infer<typeof ChatMessage>;

/** An attached record as it was when the message was sent, with the text for the model. */
export const ChatAttachmentSnapshot = z.object({
  ...ChatAttachmentRef.shape,
  title: z.string(),
  rendered: z.string(),
});
export type ChatAttachmentSnapshot = z.infer<typeof ChatAttachmentSnapshot>;

export const ChatMessageAttachmentInput = z.object({
  messageId: z.string(),
  type: ChatAttachmentType,
  entityId: z.string(),
  snapshotJson: ChatAttachmentSnapshot.nullish(),
});
export type ChatMessageAttachmentInput = z.infer<typeof ChatMessageAttachmentInput>;

export const ChatMessageAttachment = z.object({ ...ChatMessageAttachmentInput.shape, id: z.string() });
export type ChatMessageAttachment = z.infer<typeof ChatMessageAttachment>;

export const ChatToolInvocationInput = z.object({
  messageId: z.string(),
  branchId: z.string(),
  toolName: z.string(),
  argsJson: z.unknown().optional(),
  resultJson: z.unknown().optional(),
  status: ChatToolInvocationStatus,
  error: text,
});
export type ChatToolInvocationInput = z.infer<typeof ChatToolInvocationInput>;

export const ChatToolInvocation = z.object({ ...ChatToolInvocationInput.shape, ...stored });
export type ChatToolInvocation = z.infer<typeof ChatToolInvocation>;

// Answers of the chat's operations

const changed = {
  branch: ChatBranch,
  conversation: ChatConversation,
  attachments: z.array(ChatAttachmentRef),
};

export const ChatRegenerationPlan = z.object({
  ...changed,
  text: z.string(),
  promptId: z.string().nullable(),
  modelConfig: ModelConfig.nullable(),
  sourceAssistantMessageId: z.string(),
  sourceUserMessageId: z.string(),
});
export type ChatRegenerationPlan = z.infer<typeof ChatRegenerationPlan>;

export const ChatEditMessageResult = z.object(changed);
export type ChatEditMessageResult = z.infer<typeof ChatEditMessageResult>;

export const ChatDeleteFromMessageResult = z.object({
  conversation: ChatConversation,
  activeBranchId: z.string().nullable(),
  anchorMessageId: text,
  deletedBranchIds: z.array(z.string()).optional(),
});
export type ChatDeleteFromMessageResult = z.infer<typeof ChatDeleteFromMessageResult>;

// Token estimates

interface EstimateRequest {
  text: string;
  attachments?: ChatAttachmentRef[];
  modelConfig?: ModelConfig | null;
  promptId?: string | null;
}

export interface ChatTokenEstimateRequest extends EstimateRequest {
  conversationId: string;
  branchId: string;
}

/** An estimate for a message that has no conversation yet. */
export interface ChatDraftTokenEstimateRequest extends EstimateRequest {
  novelId?: string | null;
}

export interface TokenEstimate {
  promptTokens?: number | null;
  messageTokens?: number | null;
  attachmentTokens?: number | null;
  systemTokens?: number | null;
  toolTokens?: number | null;
  contextLength?: number | null;
  contextLengthSource?: 'runtime' | 'max' | 'unknown';
  providerKey?: ProviderKey;
  modelId?: string;
  /** False when the model's own tokenizer has counted. */
  isEstimate?: boolean;
}
