/*
 * Connects the stores of the chats with branching, answering, titles, search and the notices to
 * the pages. A change typically goes to a store or helper first; then the search index is updated
 * where titles or texts changed, and `onConversationUpdated` passes on the conversation. Creating
 * and copying a chat run in a database transaction, so a failure halfway leaves no partial chat.
 * What a branch shows and offers is worked out from the branch tree on each call and is not kept
 * here.
 */
import type {
  ChatBranchSlot,
  ChatConversation,
  ChatConversationInput,
  ChatConversationPatch,
  ChatDeleteFromMessageResult,
  ChatEditMessageResult,
  ChatMessage,
  ChatRegenerationPlan,
  ChatToolInvocation,
} from '#shared/records/chat';
import type { ListResult } from '#shared/records/common';
import type { LlmProvidersModel } from '../llm/connections';
import type { LlmService } from '../llm/generation';
import { definedFields } from '../records/patches';
import type { Database } from '../storage/database';
import type { EntitySearchIndexService } from '../story/search/entity-index';
import { ChatAttachmentRenderer } from './attachment-renderer';
import { AutoTitles } from './auto-titles';
import { buildBranchSlots } from './branch-slots';
import {
  buildCharacterConversationTitle,
  isCharacterConversation,
  validateCharacterConversationTarget,
} from './character-chats';
import { ChatPrompts } from './chat-prompts';
import { copyConversation } from './copy-conversation';
import { findDefaultPromptId } from './default-prompts';
import { ChatForks } from './forks';
import { listToolInvocations } from './list-tool-invocations';
import { deleteFromMessage, editMessageInPlace } from './message-edits';
import { ChatSearchIndex } from './search-index';
import type { ChatSessionSelectionStore } from './session-selection';
import { type ChatStores, readBranchTree } from './stores';
import { TokenEstimates } from './token-estimates';
import type { ChatToolRegistry } from './tools';
import { ChatTurns } from './turns';

/**
 * The options contain the chat stores themselves, so the same object is handed to the helpers that
 * expect `ChatStores`.
 */
export interface ChatServiceOptions extends ChatStores {
  sessionSelectionStore: ChatSessionSelectionStore;
  llmService: LlmService;
  llmProvidersModel: LlmProvidersModel;
  toolRegistry: ChatToolRegistry;
  /** Stores what the writer has done, before a model or a tool reads it. */
  savePages: (deletedIds?: string[]) => Promise<void>;
  entitySearchIndexService: EntitySearchIndexService;
  onConversationUpdated: (conversation: ChatConversation) => void;
  onAutoTitleStatusChanged: (status: OfConversation & { isGenerating: boolean }) => void;
}

type OfConversation = { conversationId: string };
type OfBranch = OfConversation & { branchId: string };
type OfMessage = { messageId: string };

/** The chats about the story: creates, changes, branches and answers them. */
export class ChatService {
  readonly forks: ChatForks;
  private readonly searchIndex: ChatSearchIndex;
  readonly turns: ChatTurns;
  readonly estimates: TokenEstimates;

  /**
   * The order matters: `ChatTurns` receives the forks and the search index, so both must exist
   * before it is built.
   */
  constructor(
    private readonly db: Database,
    private readonly options: ChatServiceOptions,
  ) {
    this.forks = new ChatForks(db, options);
    this.searchIndex = new ChatSearchIndex(db, options.entitySearchIndexService);
    // The callbacks bring the outcome of a title back into the service: a new title is indexed and
    // announced, and the end of the work is reported for the conversation.
    const titles = new AutoTitles({
      ...options,
      onTitled: (conversation) => this.indexAndNotify(conversation),
      onEnd: (conversationId) => options.onAutoTitleStatusChanged({ conversationId, isGenerating: false }),
    });
    // Estimates and turns share the same prompts and attachment renderer, so both work from the
    // same sources.
    const collaborators = {
      ...options,
      db,
      prompts: new ChatPrompts(db),
      attachmentRenderer: new ChatAttachmentRenderer(db),
    };
    this.estimates = new TokenEstimates(collaborators);
    this.turns = new ChatTurns({
      ...collaborators,
      forks: this.forks,
      searchIndex: this.searchIndex,
      // The promise is dropped on purpose. A title may take its own time, and the turn that
      // triggered it does not wait for it.
      onFirstAnswer: (exchange) => void titles.autoGenerateTitleIfNeeded(exchange),
    });
  }

  createConversation(input: ChatConversationInput = {}) {
    const { conversationsModel, branchesModel, sessionSelectionStore } = this.options;
    const { promptId, modelConfig } = sessionSelectionStore.getSelection();
    const { novelId = null, kind = 'standard' } = input;
    const isCharacter = isCharacterConversation({ kind });
    // This is false for a standard chat and otherwise the checked character. The check comes
    // before the transaction, so an unsuitable character throws before anything is written.
    const character = isCharacter && validateCharacterConversationTarget(this.db, input);
    // The branch needs the id of the conversation, and the conversation then needs the id of the
    // branch as its active one. The three writes go together, or a chat without a branch could
    // remain.
    const created = this.db.transaction(() => {
      const { id } = conversationsModel.create({
        novelId,
        kind,
        characterLoreEntryId: character ? character.id : null,
        promptId: isCharacter ? findDefaultPromptId(this.db, 'character_chat') : promptId,
        providerConnectionId: modelConfig?.connectionId,
        modelId: modelConfig?.modelId,
        title: character ? buildCharacterConversationTitle(character.name) : input.title,
      });
      const branch = branchesModel.create({ conversationId: id, title: 'Main' });
      return { branch, conversation: conversationsModel.setActiveBranch(id, branch.id) };
    });
    // Runs after the transaction has ended, so the pages hear only of a chat that is really
    // stored. For a character such as Ann, the title is `Chat with Ann` even if the input brought
    // its own.
    this.indexAndNotify(created.conversation);
    return created;
  }

  /** A character chat keeps its character, its prompt and its title, whatever the patch says. */
  updateConversation(conversationId: string, patch: ChatConversationPatch): ChatConversation {
    const conversation = this.findConversation(conversationId);
    // Checked before any write, so a patch that names a branch of another chat changes nothing at
    // all.
    this.checkBranch(conversationId, patch.activeBranchId);
    // The named fields are taken out only to leave `rest` without them. For a character chat, a
    // patch of title, `userRenamed` and `promptId` leaves no change, and the stored conversation
    // is returned without a write or a notice; a standard chat uses the whole patch.
    const { kind, characterLoreEntryId, promptId, title, userRenamed, ...rest } = patch;
    const changes = definedFields(isCharacterConversation(conversation) ? rest : patch);
    if (!changes) return conversation;
    const updated = this.options.conversationsModel.update(conversationId, changes);
    this.indexAndNotify(updated);
    return updated;
  }

  /**
   * Null is accepted and leaves the chat without an active branch.
   */
  setActiveBranch(conversationId: string, branchId: string | null): ChatConversation {
    this.checkBranch(conversationId, branchId);
    const conversation = this.options.conversationsModel.setActiveBranch(conversationId, branchId);
    return this.notify({ conversation }).conversation;
  }

  async cloneConversation({
    conversationId,
    ...chosen
  }: OfConversation & { id?: string; title?: string }): Promise<{
    conversation: ChatConversation;
    activeBranchId: string | null;
  }> {
    const id = conversationId?.trim();
    if (!id) throw new Error('Missing conversation id.');
    // An answer that is still being written could otherwise end up unfinished in the copy.
    if (this.turns.isGenerating(id)) throw new Error('Cannot clone a chat while it is generating.');
    // Everything up to here runs without waiting, so the copy exists as soon as the call returns
    // its promise. `chosen` holds the id and title that the caller may have set.
    const copyId = this.db.transaction(() => copyConversation(this.db, this.options, id, chosen));
    const conversation = this.findConversation(copyId);
    // The writer may rename or delete the copy while its messages are indexed, so the pages are told about it before.
    this.options.onConversationUpdated(conversation);
    await this.searchIndex.syncWholeConversation(copyId);
    // The conversation was read before the indexing, so a rename made in the meantime is not in
    // this result.
    return { conversation, activeBranchId: conversation.activeBranchId ?? null };
  }

  deleteConversation(conversationId: string): ChatConversation {
    // Stops a running answer first, so that it does not go on for a chat that is being removed.
    this.turns.abort(conversationId);
    return this.options.conversationsModel.remove(conversationId);
  }

  /**
   * Makes the branch for the new wording but does not store the question; that is left to the
   * caller, and until then the branch is empty.
   */
  editMessage({ messageId }: OfMessage): ChatEditMessageResult {
    return this.notify(this.forks.editMessage(messageId));
  }

  /**
   * The plan holds the new branch and the text of the question. The caller stores both the
   * question and the new answer in that branch.
   */
  prepareAssistantRegeneration({ messageId }: OfMessage): ChatRegenerationPlan {
    return this.notify(this.forks.prepareAssistantRegeneration(messageId));
  }

  updateMessage({ messageId, content }: OfMessage & { content: string }): ChatMessage {
    // The edited message comes first, followed by its copies in other branches. A question with a
    // regenerated answer is stored twice, so both ids must be indexed again.
    const [message, ...copiesInBranches] = editMessageInPlace(this.db, this.options, messageId, content);
    this.searchIndex.syncMessageIndex([message!, ...copiesInBranches].map(({ id }) => id));
    this.options.onConversationUpdated(this.findConversation(message!.conversationId));
    return message!;
  }

  deleteFromMessage({ messageId }: OfMessage): ChatDeleteFromMessageResult {
    // The check is passed as a function, so the deletion can ask about running answers without
    // knowing the turns.
    return this.notify(
      deleteFromMessage(this.db, this.options, messageId, (id) => this.turns.isGenerating(id)),
    );
  }

  /** The messages that a branch shows, or all messages of the chat if no branch is given. */
  listMessages({ conversationId, branchId }: Partial<OfBranch>): ListResult<ChatMessage> {
    // This lists messages as stored. With a branch but no conversation id, the result lacks what
    // the branch takes over from others, because that needs the tree of the whole chat.
    if (!conversationId || !branchId) return this.options.messagesModel.list({ conversationId, branchId });
    const data = readBranchTree(this.options, conversationId).history(branchId);
    return { data, total: data.length };
  }

  listBranchSlots({ conversationId, branchId }: OfBranch): ListResult<ChatBranchSlot> {
    const data = buildBranchSlots(readBranchTree(this.options, conversationId), branchId);
    return { data, total: data.length };
  }

  listToolInvocations(filter: { branchId?: string; messageId?: string }): ListResult<ChatToolInvocation> {
    // Whether a message is still being answered is known to the turns only, so the listing asks
    // them.
    const data = listToolInvocations(this.options, filter, (id) => this.turns.isMessageRunning(id));
    return { data, total: data.length };
  }

  private findConversation(conversationId: string): ChatConversation {
    const conversation = this.options.conversationsModel.getOne(conversationId);
    if (!conversation) throw new Error('Chat conversation not found.');
    return conversation;
  }

  private checkBranch(conversationId: string, branchId: string | null | undefined): void {
    // No id means that there is nothing to check: the patch does not touch the active branch, or
    // clears it.
    if (!branchId) return;
    const branch = this.options.branchesModel.getOne(branchId);
    // A branch that does not exist gives undefined here and fails like one of another chat.
    if (branch?.conversationId !== conversationId) throw new Error('Chat branch not found.');
  }

  /**
   * Returns the very result it was given, so a caller can announce and return it in one step.
   */
  private notify<Result extends { conversation: ChatConversation }>(result: Result): Result {
    this.options.onConversationUpdated(result.conversation);
    return result;
  }

  /**
   * For changes that can alter the title. The index call comes first, so a page that searches in
   * response to the notice does so after it.
   */
  private indexAndNotify(conversation: ChatConversation): void {
    this.searchIndex.syncConversationIndex([conversation.id]);
    this.options.onConversationUpdated(conversation);
  }
}
