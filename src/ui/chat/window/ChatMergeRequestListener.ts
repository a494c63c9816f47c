import { useEffect } from 'react';
import { useNavigate } from 'react-router';
import { bridge } from '../../shell/bridge';
import { showInSidebar } from '../../shell/sidebar/pending-chat-merge';

/** A chat comes back from its own window: the sidebar of its novel takes it up. */
export function ChatMergeRequestListener() {
  const navigate = useNavigate();
  useEffect(
    () =>
      bridge.chat?.onMergeRequest((merge) => {
        if (!merge.novelId) return;
        showInSidebar(merge);
        navigate(`/novels/${merge.novelId}/manuscript`);
      }),
    [navigate],
  );
  return null;
}
