import { useQuery } from '@tanstack/react-query';
import { findDefaultPrompt } from '#shared/prompts/default-prompt';
import type { ChatConversation } from '#shared/records/chat';
import { bridge } from '../../kit/bridge';
import { useWholeList } from '../../kit/records/whole-list';
import { byName } from '../../prompts/use-prompts';

/**
 * The prompt of a chat, and all others that can be chosen. `sessionPromptId` is the writer's last choice in any chat.
 */
export function useChatPrompt(
  conversation: ChatConversation | null | undefined,
  sessionPromptId: string | null,
) {
  const { data: all = [], isLoading, isSuccess } = useWholeList('prompts', byName);
  const type = conversation?.kind === 'character' ? 'character_chat' : 'chat';
  const ownId = conversation?.promptId ?? null;
  // The chat of a character offers no choice, so it keeps its prompt even if that gets another type.
  const keptId = type === 'character_chat' ? ownId : null;
  const prompts = all.filter((prompt) => prompt.type === type || prompt.id === keptId);
  const ownPrompt = prompts.find(({ id }) => id === ownId);

  // Another prompt that is not in the list was deleted, or its type was changed. Only for a deleted one, the writer has
  // to choose another; otherwise the chat uses the usual prompt.
  const { data: unlistedPrompt } = useQuery({
    queryKey: ['prompts', 'getOne', ownId],
    queryFn: async () => (await bridge.prompts.getOne(ownId!)).data,
    enabled: type === 'chat' && isSuccess && ownId !== null && !ownPrompt,
  });
  const isMissing = type === 'chat' && isSuccess && !ownPrompt && unlistedPrompt === null;

  const lastChosen = all.find((prompt) => prompt.id === sessionPromptId && prompt.type === 'chat');
  const usualPrompt = (type === 'chat' ? lastChosen : undefined) ?? findDefaultPrompt(all, type);
  return {
    prompts,
    isLoading,
    prompt: isMissing ? null : (ownPrompt ?? usualPrompt ?? null),
    /** Whether the chat's prompt was deleted, so that the writer must choose another one. */
    isMissing,
  };
}
