import { useMatch } from 'react-router';

/** The id of the open novel, from the address of the page. */
export function useOpenNovelId(): string | null {
  const inMainWindow = useMatch('/novels/:novelId/*');
  const inChatWindow = useMatch('/chat-window/:novelId/:conversationId');
  return (inMainWindow ?? inChatWindow)?.params.novelId ?? null;
}
