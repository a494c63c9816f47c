import { useEffect } from 'react';
import { useNavigate, useSearchParams } from 'react-router';
import { bridge } from '../../kit/bridge';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { showInSidebar } from '../../kit/pending-chat-merge';

/** Shows a chat in the sidebar after its own window was merged into the main window. */
export function ChatMergeRequestListener() {
  const navigate = useNavigate();
  useChatInAddress();
  useEffect(
    () =>
      bridge.chat.onMergeRequest((merge) => {
        if (!merge.novelId) return;
        showInSidebar(merge);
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
    showInSidebar({ conversationId, novelId });
    setSearchParams({}, { replace: true });
  }, [conversationId, novelId, setSearchParams]);
}
