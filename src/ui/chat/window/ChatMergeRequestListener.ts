import { useEffect } from 'react';
import { useNavigate, useSearchParams } from 'react-router';
import { bridge } from '../../kit/bridge';
import { showInSidebar } from '../../kit/pending-chat-merge';
import { useOpenNovelId } from '../../kit/refreshers';

/** A chat comes back from its own window: the sidebar of its novel takes it up. */
export function ChatMergeRequestListener() {
  const navigate = useNavigate();
  useNamedChat();
  useEffect(
    () =>
      bridge.chat?.onMergeRequest((merge) => {
        if (!merge.novelId) return;
        showInSidebar(merge);
        const manuscript = `/novels/${merge.novelId}/manuscript`;
        // Who is there already keeps their view of it, and the menu that they have just opened.
        if (!location.hash.startsWith(`#${manuscript}`)) navigate(manuscript);
      }),
    [navigate],
  );
  return null;
}

/** A main window that is opened for a chat finds it in its address. */
function useNamedChat() {
  const novelId = useOpenNovelId();
  const [asked, setAsked] = useSearchParams();
  const conversationId = asked.get('chat');
  useEffect(() => {
    if (!conversationId || !novelId) return;
    showInSidebar({ conversationId, novelId });
    setAsked({}, { replace: true });
  }, [conversationId, novelId, setAsked]);
}
