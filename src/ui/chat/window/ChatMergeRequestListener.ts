import { useEffect } from 'react';
import { useNavigate, useSearchParams } from 'react-router';
import type { ChatMergeRequest } from '#shared/records/windows';
import { bridge } from '../../kit/bridge';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { showInSidebar } from '../../kit/pending-chat-merge';
import { questionField } from '../question-field';

/**
 * The writer goes on with the question that they were typing in the chat's own window. Their keys wait for it here before
 * that window closes, and it is complete only then.
 */
async function showMerged(chat: ChatMergeRequest) {
  const { conversationId } = chat;
  focusFieldWhenReady(`aside ${questionField(conversationId)}`);
  await bridge.chat.closeDetached({ conversationId });
  showInSidebar(chat);
}

/** Shows a chat in the sidebar when its own window is merged into the main window. */
export function ChatMergeRequestListener() {
  const navigate = useNavigate();
  useChatInAddress();
  useEffect(
    () =>
      bridge.chat.onMergeRequest((merge) => {
        if (!merge.novelId) return;
        showMerged(merge);
        const manuscript = `/novels/${merge.novelId}/manuscript`;
        // If the manuscript is open already, it keeps its scroll position and open menus.
        if (!location.hash.startsWith(`#${manuscript}`)) navigate(manuscript);
      }),
    [navigate],
  );
  return null;
}

/** Shows the chat that is named in the address. A new main window is opened with such an address. */
function useChatInAddress() {
  const novelId = useOpenNovelId();
  const [searchParams, setSearchParams] = useSearchParams();
  const conversationId = searchParams.get('chat');
  useEffect(() => {
    if (!conversationId || !novelId) return;
    showMerged({ conversationId, novelId });
    setSearchParams({}, { replace: true });
  }, [conversationId, novelId, setSearchParams]);
}
