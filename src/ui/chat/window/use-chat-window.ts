import { useEffect } from 'react';
import { useNotify } from 'react-admin';
import { useNavigate, useParams, useSearchParams } from 'react-router';
import type { ChatConversation } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { holdKeys } from '../../kit/keys/key-queue';
import { useChatActions } from '../chat-actions';
import { useConversation, useConversations, useReportShownChats, useShownBranch } from '../chat-queries';
import { chatWindowPath } from '../conversations';
import { leavingChat } from '../navigation-guard';
import { useAttempt, useLoadWarning } from '../notify-failures';
import { questionField } from '../question-field';

/** The chat of the window, and the actions that switch to another chat or to the main window. */
export function useChatWindow() {
  const { novelId: addressNovelId, conversationId = null } = useParams();
  const { data: conversation = null, isLoading, error } = useConversation(conversationId);
  // The address may not name the novel yet. The controls that need it appear with the chat, which would move otherwise.
  const novelId = addressNovelId ?? conversation?.novelId ?? null;
  const { data: conversations = [], error: listError } = useConversations(novelId);
  useLoadWarning(error ?? listError);
  const attempt = useAttempt();
  const notify = useNotify();
  const navigate = useNavigate();
  useBranchInAddress(conversation);
  useReportShownChats(conversationId ? [conversationId] : []);
  useEffect(() => void focusFieldWhenReady(questionField()), []);

  useEffect(() => {
    // The writer may have added the chat to a novel after the window was opened.
    if (conversationId && novelId && !addressNovelId)
      navigate(chatWindowPath({ id: conversationId, novelId }), { replace: true });
  }, [conversationId, novelId, addressNovelId, navigate]);

  /** Switches to another chat, unless that is open in another window. Keys wait for its question field. */
  const switchTo = async ({ id }: { id: string }) => {
    const keys = holdKeys('field');
    const switched = await attempt(() => bridge.chat.rebindDetached({ conversationId: id }));
    if (switched?.success) {
      navigate(chatWindowPath({ id, novelId }));
      focusFieldWhenReady(questionField(id), keys);
      return;
    }
    keys.end();
    if (switched) notify('chat.sidebar.detachedTitle', { type: 'warning' });
  };
  const { begin, clone, remove, rename, dialog } = useChatActions(switchTo);
  return {
    novelId,
    conversation,
    conversations,
    isLoading,
    dialog,
    rename: (title: string) => rename(conversation!, title),
    choose: leavingChat((id: string) => switchTo({ id })),
    begin: leavingChat(() => begin({ novelId }).finally(holdKeys('field').end)),
    clone: leavingChat(() => clone(conversation!).finally(holdKeys('field').end)),
    /** Deletes the chat. The program closes its window then. */
    remove: leavingChat(() => remove(conversation!)),
    merge: () => attempt(() => bridge.chat.mergeToMain({ conversationId: conversation!.id })),
  };
}

/** Shows the branch that is named in the address of the window. */
function useBranchInAddress(conversation: ChatConversation | null) {
  const [searchParams, setSearchParams] = useSearchParams();
  const branchId = searchParams.get('branchId');
  const [shownBranchId, selectBranch] = useShownBranch(conversation);
  useEffect(() => {
    if (!branchId || !shownBranchId) return;
    if (branchId !== shownBranchId) selectBranch(branchId);
    setSearchParams({}, { replace: true });
  }, [branchId, shownBranchId, selectBranch, setSearchParams]);
}
