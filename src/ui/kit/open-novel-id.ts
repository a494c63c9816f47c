import { useMatch } from 'react-router';

export function useOpenNovelId(): string | null {
  const inMainWindow = useMatch('/novels/:novelId/*');
  const inChatWindow = useMatch('/chat-window/:novelId/:conversationId');
  return (inMainWindow ?? inChatWindow)?.params.novelId ?? null;
}
