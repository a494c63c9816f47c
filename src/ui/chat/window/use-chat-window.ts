import { useEffect } from 'react';
import { useNotify } from 'react-admin';
import { useNavigate, useParams, useSearchParams } from 'react-router';
import type { ChatConversation } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import { useAttempt, useLoadWarning } from '../attempts';
import { useChatActions } from '../chat-actions';
import { chatWindowPath } from '../conversations';
import {
  useConversation,
  useConversations,
  useDetachedChats,
  useReading,
  useShownBranch,
} from '../known-chats';
import { confirmChatNavigation } from '../navigation-guard';

/** The chat that the window shows, and what leads to another one or back to the main window. */
export function useChatWindow() {
  const { novelId = null, conversationId = null } = useParams();
  const { data: conversation = null, isLoading, error } = useConversation(conversationId);
  const { data: conversations = [], error: listError } = useConversations(novelId);
  useLoadWarning(error ?? listError);
  const detachedIds = useDetachedChats();
  const actions = useChatActions();
  const attempt = useAttempt();
  const notify = useNotify();
  const navigate = useNavigate();
  useAskedBranch(conversation);
  useReading(conversationId ? [conversationId] : []);

  const ownNovelId = conversation?.novelId;
  useEffect(() => {
    // The chat has come to belong to a novel meanwhile.
    if (conversationId && ownNovelId && !novelId)
      navigate(chatWindowPath({ id: conversationId, novelId: ownNovelId }), { replace: true });
  }, [conversationId, ownNovelId, novelId, navigate]);

  /** Two windows never show the same chat. */
  const turnTo = async (id: string) => {
    const turned = await attempt(() => bridge.chat.rebindDetached({ conversationId: id }));
    if (turned?.success) navigate(chatWindowPath({ id, novelId }));
    else if (turned) notify('chat.sidebar.detachedTitle', { type: 'warning' });
  };
  return {
    novelId,
    conversation,
    conversations,
    detachedIds,
    isLoading,
    dialog: actions.dialog,
    rename: (title: string) => conversation && actions.rename(conversation, title),
    choose: async (id: string) => {
      if (await confirmChatNavigation()) await turnTo(id);
    },
    begin: async () => {
      const created = (await confirmChatNavigation()) && (await actions.begin({ novelId }));
      if (created) await turnTo(created.conversation.id);
    },
    clone: async () => {
      const copy = conversation && (await confirmChatNavigation()) && (await actions.clone(conversation));
      if (copy) await turnTo(copy.id);
    },
    /** The window closes with its chat. */
    remove: async () => {
      if (conversation && (await confirmChatNavigation())) await actions.remove(conversation);
    },
    merge: () => attempt(() => bridge.chat.mergeToMain({ conversationId: conversation!.id })),
  };
}

/** The window may be opened for one branch of the chat. */
function useAskedBranch(conversation: ChatConversation | null) {
  const [asked, setAsked] = useSearchParams();
  const branchId = asked.get('branchId');
  const [shownBranchId, selectBranch] = useShownBranch(conversation);
  useEffect(() => {
    if (!branchId || !shownBranchId) return;
    if (branchId !== shownBranchId) selectBranch(branchId);
    setAsked({}, { replace: true });
  }, [branchId, shownBranchId, selectBranch, setAsked]);
}
