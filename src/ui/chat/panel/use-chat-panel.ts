import { useEffect, useRef, useState } from 'react';
import type { ChatConversation } from '#shared/records/chat';
import type { LoreEntryOutline } from '#shared/records/lore';
import { bridge } from '../../kit/bridge';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { useChatActions } from '../chat-actions';
import { useConversations, useDetachedChats, useReportShownChats } from '../chat-queries';
import { hasDraft } from '../composer/drafts';
import { useDraftHandover } from '../composer/use-chat-draft';
import { confirmChatNavigation } from '../navigation-guard';
import { useAttempt, useLoadWarning } from '../notify-failures';
import { useOpenEdit } from '../thread/open-edits';
import type { EnsureConversation } from '../thread/ThreadComposer';
import type { ChatSidebarProps } from './ChatSidebar';

/** The chat that the sidebar shows, and the actions that switch to another one. */
export function useChatPanel(props: ChatSidebarProps) {
  const { activeConversationId, onSelectConversation, onSelectBranch } = props;
  const novelId = useOpenNovelId();
  const { data: conversations, isLoading, error } = useConversations(novelId);
  useLoadWarning(error);
  const detachedIds = useDetachedChats();
  const actions = useChatActions();
  const attempt = useAttempt();
  /** Whether a new chat is shown. It is created with its first message. */
  const [isNew, setNew] = useState(false);
  const available = conversations?.filter(({ id }) => !detachedIds.includes(id));
  const shown = available?.find(({ id }) => id === activeConversationId) ?? null;

  const branchId = shown?.activeBranchId ?? null;
  const isEdited = useOpenEdit(branchId).messageId !== null;
  useDraftHandover({ conversationId: shown?.id ?? null, novelId }, isEdited);

  const areAllDetached = available?.length === 0;
  // When all chats are open in their own windows, the first one that is closed there is shown here at once.
  useReportShownChats((areAllDetached ? conversations! : shown ? [shown] : []).map(({ id }) => id));

  const isElsewhere = activeConversationId !== null && detachedIds.includes(activeConversationId);
  const needsChoice = available && !isNew && (!activeConversationId || isElsewhere);
  const nextId = (needsChoice && nextOf(available)?.id) || null;
  useEffect(() => {
    if (needsChoice) onSelectConversation(nextId);
  }, [needsChoice, nextId, onSelectConversation]);
  // Another part of the page can open a chat while a new one is shown.
  useEffect(() => {
    if (activeConversationId) setNew(false);
  }, [activeConversationId]);
  useEffect(() => onSelectBranch(branchId), [onSelectBranch, branchId]);

  const show = (id: string | null) => {
    setNew(id === null);
    onSelectConversation(id);
  };
  const creation = useRef<ReturnType<EnsureConversation>>(null);
  const create = (title?: string) => {
    creation.current ??= actions.begin({ novelId, title }).then((created) => {
      creation.current = null;
      if (!created) return null;
      show(created.conversation.id);
      return { conversationId: created.conversation.id, branchId: created.branch.id };
    });
    return creation.current;
  };
  /**
   * Returns the shown chat, or creates one for the first message. A chat that cannot be loaded is not created again.
   */
  const ensure: EnsureConversation = async () => {
    if (!shown) return novelId ? create() : null;
    const { id: conversationId, activeBranchId } = shown;
    if (activeBranchId) return { conversationId, branchId: activeBranchId };
    const branches = await attempt(() => bridge.chat.listBranches({ conversationId }));
    const branchId = branches?.data[0]?.id;
    return branchId ? { conversationId, branchId } : null;
  };

  return {
    novelId,
    conversations: conversations ?? [],
    detachedIds,
    isLoading,
    shown,
    areAllDetached: areAllDetached && conversations!.length > 0,
    dialog: actions.dialog,
    ensure,
    openWindow: actions.openWindow,
    choose: async (id: string | null) => {
      if (await confirmChatNavigation()) show(id);
    },
    /** Shows a new chat. Keys that are pressed before its text field exists are inserted there. */
    beginNew: async () => {
      if (!(await confirmChatNavigation())) return;
      show(null);
      focusFieldWhenReady('aside [data-chat=new] [data-disabled=false] .ProseMirror');
    },
    beginWith: async ({ id: characterLoreEntryId }: LoreEntryOutline) => {
      const created = await actions.begin({ novelId, kind: 'character', characterLoreEntryId });
      if (created) show(created.conversation.id);
      return Boolean(created);
    },
    rename: async (title: string) => {
      if (!shown)
        await create(title).then((chat) => chat && actions.rename({ id: chat.conversationId }, title));
      else await actions.rename(shown, title);
    },
    clone: async (chat: ChatConversation) => {
      const copy = (await confirmChatNavigation()) && (await actions.clone(chat));
      if (copy) show(copy.id);
    },
    remove: async (chat: ChatConversation) => {
      if (await confirmChatNavigation()) await actions.remove(chat, () => show(null));
    },
  };
}

/** The next chat to show: one with a draft, or else the newest. */
const nextOf = (chats: ChatConversation[]) =>
  chats.find(({ id, novelId }) => hasDraft({ conversationId: id, novelId })) ?? chats[0];
