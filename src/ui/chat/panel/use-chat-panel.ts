import { useEffect, useRef, useState } from 'react';
import type { ChatConversation, ChatConversationInput } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { typeInNewChat, useChatActions, useOpenWindow } from '../chat-actions';
import { useConversations, useDetachedChats, useReportShownChats } from '../chat-queries';
import { hasDraft } from '../composer/drafts';
import type { EnsureConversation } from '../composer/NewMessage';
import { useDraftHandover } from '../composer/use-chat-draft';
import { leavingChat } from '../navigation-guard';
import { useAttempt, useLoadWarning } from '../notify-failures';
import { questionField } from '../question-field';
import { useOpenEdit } from '../thread/open-edits';
import type { ChatSidebarProps } from './ChatSidebar';

/** The chat that the sidebar shows, and the actions that switch to another one. */
export function useChatPanel(props: ChatSidebarProps) {
  const { activeConversationId, onSelectConversation } = props;
  const novelId = useOpenNovelId();
  const { data: conversations, isLoading, error } = useConversations(novelId);
  useLoadWarning(error);
  const detachedIds = useDetachedChats();
  const openWindow = useOpenWindow();
  const attempt = useAttempt();
  /** Whether a new chat is shown. It is created with its first message. */
  const [isNew, setNew] = useState(false);
  const available = conversations?.filter(({ id }) => !detachedIds.includes(id));
  const conversation = available?.find(({ id }) => id === activeConversationId) ?? null;

  const branchId = conversation?.activeBranchId ?? null;
  const isEdited = useOpenEdit(branchId).messageId !== null;
  useDraftHandover({ conversationId: conversation?.id ?? null, novelId }, isEdited);

  const areAllDetached = Boolean(conversations?.length) && available!.length === 0;
  // When all chats are open in their own windows, the first one that is closed there is shown here at once. It is
  // reported now, so that its reply goes on.
  const shownChats = areAllDetached ? conversations! : [conversation].filter((chat) => chat !== null);
  useReportShownChats(shownChats.map(({ id }) => id));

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

  const show = ({ id }: { id: string | null }) => {
    setNew(id === null);
    onSelectConversation(id);
  };
  /** Shows a new chat. Keys that are pressed before its text field exists are inserted there. */
  const showNew = () => {
    show({ id: null });
    focusFieldWhenReady(`aside ${questionField('new')}`);
  };
  const { begin, clone, remove, rename, dialog } = useChatActions(show);
  /** The creation under way. The writer may name a new chat while its first message is already creating it. */
  const creation = useRef<ReturnType<typeof begin>>(null);
  const create = (title?: string) => {
    creation.current ??= begin({ novelId, title }).finally(() => {
      creation.current = null;
    });
    return creation.current;
  };
  /** Returns the shown chat, or creates one for the first message. Null if that fails, of which the writer is told. */
  const ensure: EnsureConversation = async () => {
    const chat = conversation ?? (await create())?.conversation;
    if (!chat) return null;
    const conversationId = chat.id;
    if (chat.activeBranchId) return { conversationId, branchId: chat.activeBranchId };
    const branches = await attempt(() => bridge.chat.listBranches({ conversationId }));
    const branchId = branches?.data[0]?.id;
    return branchId ? { conversationId, branchId } : null;
  };

  return {
    novelId,
    conversations: conversations ?? [],
    isLoading,
    shown: conversation,
    areAllDetached,
    dialog,
    ensure,
    beginWithCharacter: (chat: ChatConversationInput) => typeInNewChat(begin(chat)),
    openWindow: () => openWindow(conversation!),
    choose: leavingChat((id: string) => show({ id })),
    beginNew: leavingChat(showNew),
    rename: async (title: string) => {
      const chat = conversation ?? (await create(title))?.conversation;
      if (chat) await rename(chat, title);
    },
    clone: leavingChat(() => clone(conversation!)),
    remove: leavingChat(() => remove(conversation!, () => show({ id: null }))),
  };
}

/** The next chat to show: one with a draft, or else the newest. */
const nextOf = (chats: ChatConversation[]) =>
  chats.find(({ id, novelId }) => hasDraft({ conversationId: id, novelId })) ?? chats[0];
