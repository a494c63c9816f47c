import { useLocation, useMatch } from 'react-router';

export function useOpenNovelId(): string | null {
  const inMainWindow = useMatch('/novels/:novelId/*');
  const inChatWindow = useMatch('/chat-window/:novelId/:conversationId');
  return (inMainWindow ?? inChatWindow)?.params.novelId ?? null;
}

/** Whether this is the window of a chat. It has no other pages, so they open in dialogs there. */
export const useIsChatWindow = () => useLocation().pathname.startsWith('/chat-window');
